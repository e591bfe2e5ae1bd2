import { toast } from 'sonner';
import {
  type ArtifactViewer,
  artifactOpensIn,
  artifactViewer,
  type OpeningPlace,
  viewerRenders,
} from '@/common/files/open-rules.pure';
import { localArtifactPath } from '@/common/files/path-text.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { isPanelTab } from '@/src/components/tasks/panel/panel-tabs.pure';
import type { Openers } from '@/src/components/tasks/thread/types';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import type { Deliverable } from './deliverables.pure';

type Place = Pick<Deliverable, 'href' | 'local'>;

/** Opens a thing outside: a web address in the browser, a file in the program this computer uses for it. */
export async function openArtifact({ href, local }: Place, cwd?: string | null): Promise<void> {
  if (!href) return;
  if (!local) return openExternalUrl(href);
  const path = localArtifactPath(href, cwd);
  if (path) await tellFailure(desktopApi()?.collabOpenInNativeApp(path));
}

/** Shows a file where it lies. */
export async function revealArtifact({ href, local }: Place, cwd?: string | null): Promise<void> {
  const path = local ? localArtifactPath(href, cwd) : null;
  if (path) await tellFailure(desktopApi()?.collabOpenInFinder(path));
}

/** A press that leads nowhere says so. */
async function tellFailure(
  opening: Promise<{ success: true } | { success: false; error: string }> | undefined,
): Promise<void> {
  const answer = await opening?.catch(() => ({ success: false as const, error: '' }));
  if (answer && !answer.success) toast.error(answer.error || 'Couldn’t open that — it may have been moved.');
}

export type ArtifactOpeners = Pick<Openers, 'onOpenTab' | 'onOpenPage' | 'onOpenArtifactSet'>;

/** What shows a thing inside Brimlet, and where. A tab that the panel beside the conversation doesn't have is no place. */
export function placeOf({ kind, href }: Pick<Deliverable, 'kind' | 'href'>): {
  viewer: ArtifactViewer;
  place: OpeningPlace;
} {
  const viewer = artifactViewer(kind, href);
  const place = artifactOpensIn(kind, viewer);
  return { viewer, place: place.where === 'tab' && !isPanelTab(place.tab) ? { where: 'dialog' } : place };
}

/** Shows a thing inside Brimlet, at the first place that this screen has for it. */
export function openArtifactRow(
  deliverable: Deliverable,
  viewer: ArtifactViewer,
  place: OpeningPlace,
  handlers: ArtifactOpeners & { id: string; onDialog: (deliverable: Deliverable) => void },
): void {
  const { id, onOpenTab, onOpenPage, onOpenArtifactSet, onDialog } = handlers;
  const { href, local, title } = deliverable;
  if (place.where === 'tab' && onOpenTab) onOpenTab(place.tab);
  else if (onOpenPage && viewer === 'page' && local && href) onOpenPage(href, title);
  else if (onOpenArtifactSet && local && href && viewerRenders(viewer)) {
    onOpenArtifactSet(id, title, [{ id, title, path: href }]);
  } else onDialog(deliverable);
}
