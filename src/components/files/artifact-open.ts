import { referenceType } from '@/common/files/file-reference.pure';
import {
  type ArtifactViewer,
  artifactOpensIn,
  artifactViewer,
  type OpeningPlace,
  viewerRenders,
} from '@/common/files/open-rules.pure';
import { fileAddressOf, localArtifactPath, parentPathOf, toSlashes } from '@/common/files/path-text.pure';
import { previewKindOf } from '@/common/files/preview-kind.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { openExternalUrl, tellFailure } from '@/src/components/common/open-links';
import { isPanelTab } from '@/src/components/common/panel-tabs.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type Deliverable, fileNameFor, isFolderKind, toDeliverable } from './deliverables.pure';
import type { Openers } from './openers';
import type { PreviewedFile } from './preview-content';

type Place = Pick<Deliverable, 'href' | 'local'>;

/** Opens a thing outside: a web address in the browser, a file in the program this computer uses for it. */
export async function openArtifact({ href, local }: Place, cwd?: string | null): Promise<void> {
  if (!href) return;
  if (!local) return openExternalUrl(href);
  const path = localArtifactPath(href, cwd);
  if (path) await tellFailure(desktopApi()?.collabOpenInNativeApp(path));
}

/** Whether a path that somebody wrote leads to a folder here: its name doesn't say so. */
export const isFolderHere = async (path: string | null): Promise<boolean> => {
  const entries = path && desktopApi()?.collabListDirectoryShallow(path);
  return entries
    ? entries.then(
        () => true,
        () => false,
      )
    : false;
};

/** Shows a file where it lies. */
export async function revealArtifact({ href, local }: Place, cwd?: string | null): Promise<void> {
  const path = local ? localArtifactPath(href, cwd) : null;
  if (path) await tellFailure(desktopApi()?.collabOpenInFinder(path));
}

export type ArtifactOpeners = Pick<
  Openers,
  'onOpenTab' | 'onOpenPage' | 'onOpenArtifactSet' | 'onOpenEntity'
>;

/** What shows a thing inside Brimlet, and where. A tab that the panel beside the conversation doesn't have is no place. */
export function placeOfArtifact(
  card: Pick<Deliverable, 'kind' | 'href' | 'title' | 'documentId'>,
  hasAppTab: boolean,
): {
  viewer: ArtifactViewer;
  place: OpeningPlace;
} {
  const { kind, href } = card;
  if (card.documentId) return { viewer: 'text', place: { where: 'tab', tab: 'docs' } };
  const told = artifactViewer(kind, href);
  // Its name says more: what a Word document or a presentation says can be read here.
  const shown = previewKindOf({ name: fileNameFor(card) });
  const isRead = (told === 'file' && shown !== 'generic') || (told === 'link' && shown === 'pptx');
  const viewer = isRead ? 'text' : told;
  const place = artifactOpensIn(kind, viewer);
  const hasTab =
    place.where === 'tab' &&
    (place.tab === 'target' ? hasAppTab : isPanelTab(place.tab)) &&
    (place.tab !== 'report' || isReport(href));
  return { viewer, place: place.where === 'tab' && !hasTab ? { where: 'dialog' } : place };
}

/** The tab of reports shows an app's own; what else is called a report, such as a PDF, is looked at by itself. */
const isReport = (href: string | null | undefined) => /[\\/]reports[\\/][^\\/]+\.json$/.test(href ?? '');

/** A document or a drawn page is shown itself, files in the folder that was pressed or in the one in which a file lies. */
function tabAt(tab: string, { kind, href, local, documentId }: Deliverable, cwd?: string | null): string {
  if (documentId) return `${tab}/${documentId}`;
  if (tab === 'design' && local) return `${tab}/${localArtifactPath(href, cwd) ?? ''}`;
  if (tab !== 'files' || !local || !href) return tab;
  const folder = localArtifactPath(isFolderKind(kind) ? href : parentPathOf(href), cwd);
  const nameOf = (path: string) => toSlashes(path).replace(/\/+$/, '');
  return folder && nameOf(folder) !== nameOf(cwd ?? '') ? `${tab}/${nameOf(folder)}` : tab;
}

/** Shows a thing inside Brimlet, at the first place that this screen has for it. */
export function openArtifactRow(
  deliverable: Deliverable,
  viewer: ArtifactViewer,
  place: OpeningPlace,
  handlers: ArtifactOpeners & {
    id: string;
    /** The folder that its path begins in. */
    cwd?: string | null;
    onDialog: (deliverable: Deliverable) => void;
  },
): void {
  const { id, cwd, onOpenTab, onOpenPage, onOpenArtifactSet, onOpenEntity, onDialog } = handlers;
  const { href, local, title, documentId } = deliverable;
  if (documentId && onOpenEntity) onOpenEntity('docs', documentId);
  else if (place.where === 'tab' && onOpenTab) onOpenTab(tabAt(place.tab, deliverable, cwd));
  else if (onOpenPage && viewer === 'page' && local && href) onOpenPage(href, title);
  else if (onOpenArtifactSet && local && href && viewerRenders(viewer)) {
    onOpenArtifactSet(id, title, [{ id, title, path: href }]);
  } else onDialog(deliverable);
}

/** Pictures that were made together open together, at the one that was pressed. Answers whether it was one of them. */
export const openTogether =
  (pictures: readonly ConversationArtifact[], onOpenArtifactSet: ArtifactOpeners['onOpenArtifactSet']) =>
  ({ id }: ConversationArtifact): boolean => {
    const local = pictures.map(toDeliverable).filter((card) => card.local && card.href);
    if (!onOpenArtifactSet || !local.some((card) => card.id === id)) return false;
    const entries = local.map((card) => ({ id: card.id, title: card.title, path: card.href! }));
    onOpenArtifactSet(`artifacts:${entries[0]!.id}`, 'Pictures', entries, id);
    return true;
  };

const TYPE_OF_VIEWER: Partial<Record<ArtifactViewer, string>> = {
  image: 'image',
  video: 'video',
  audio: 'audio',
  pdf: 'pdf',
  table: 'sheet',
  text: 'code',
};

/** What a viewer says of a file whose name says nothing. */
export const typeOfViewer = (viewer: ArtifactViewer) => ({
  type: TYPE_OF_VIEWER[viewer],
  mime_type: viewer === 'page' ? 'text/html' : null,
});

/** What the previews read of it: the file here, and its copy in the cloud where there is one. Null when it is nowhere. */
export function previewedFile(card: Deliverable, cwd?: string | null): PreviewedFile | null {
  const path = localArtifactPath(card.path, cwd);
  const remote = card.local ? null : card.href;
  const url = path ? fileAddressOf(path) : remote;
  if (!url) return null;
  const told = typeOfViewer(artifactViewer(card.kind, card.href));
  const mime_type = card.mime_type ?? told.mime_type;
  const type = isFolderKind(card.kind) ? 'directory' : told.type;
  return { name: fileNameFor(card), type, mime_type, url, copy: path ? remote : null };
}

/** What kind of file it is and where it lies, as short as somebody knows who works in that folder: "PDF · offers". */
export function captionOf(card: Deliverable, cwd?: string | null): string {
  const { href, local, kind } = card;
  const folder = cwd ? `${toSlashes(cwd).replace(/\/+$/, '')}/` : null;
  const path = toSlashes(href ?? '');
  const near = folder !== null && path.startsWith(folder) ? path.slice(folder.length) : path;
  const place = local ? parentPathOf(near) : URL.parse(href ?? '')?.host;
  return [referenceType(fileNameFor(card), kind), place].filter(Boolean).join(' · ');
}
