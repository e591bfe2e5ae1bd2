/** Which viewer shows an artifact, where it opens, and what the button to it says. */
export type ArtifactViewer =
  'page' | 'image' | 'video' | 'audio' | 'text' | 'table' | 'pdf' | 'link' | 'file';

export type OpeningPlace = { where: 'tab'; tab: string } | { where: 'dialog' };

/** What the screen that asks can do. */
export interface HostAbilities {
  /**
   * With this, any place that is a tab counts as reachable, whatever the viewer.
   */
  tab: boolean;
  page: boolean;
  artifactSet: boolean;
  /** The artifact says where it is. */
  source: boolean;
}

/**
 * Lets several words share one row, parted by single spaces. The result is a Map, so a kind such
 * as "constructor" finds nothing, where a plain object would return an inherited member.
 */
const table = <V extends string>(rows: Record<string, V>): ReadonlyMap<string, V> =>
  new Map(
    Object.entries(rows).flatMap(([keys, value]) => keys.split(' ').map((key) => [key, value] as const)),
  );

const VIEWER_OF_KIND = table<ArtifactViewer>({
  'html page': 'page',
  'image screenshot before_after': 'image',
  'video recording': 'video',
  audio: 'audio',
  'document note summary code': 'text',
  'data spreadsheet': 'table',
  link: 'link',
});

const VIEWER_OF_EXTENSION = table<ArtifactViewer>({
  'png jpg jpeg gif webp svg': 'image',
  'html htm': 'page',
  'mp4 webm mov': 'video',
  'mp3 wav m4a': 'audio',
  pdf: 'pdf',
  'md txt log json yaml yml ts tsx js py sql css scss toml env': 'text',
  'csv tsv xlsx': 'table',
});

/**
 * Kinds that have a screen of their own. They go there even if a viewer could show the file.
 */
const TAB_OF_KIND = table({
  'app web_app mobile_app service deployment': 'target',
  design: 'design',
  walkthrough: 'walkthrough',
  report: 'report',
  'docs document_set': 'docs',
  'decision decisions memory': 'memory',
  checks: 'checks',
});

const TAB_LABEL: Readonly<Record<string, string>> = {
  target: 'Open the app in Brimlet',
  docs: 'Open in Docs',
  memory: 'Open in Decisions',
  checks: 'Open in Checks',
  delivered: 'Open in Delivered',
  walkthrough: 'Open the walkthrough',
  design: 'Open in Design',
  report: 'Open the report',
  files: 'Open in Files',
};

/**
 * Kinds are compared trimmed and in lower case, so " Screenshot " counts as "screenshot"; an
 * absent kind becomes an empty key, which no table holds.
 */
const keyOf = (kind: string | null | undefined) => (kind ?? '').trim().toLowerCase();

export function artifactViewer(
  kind: string | null | undefined,
  address: string | null | undefined,
): ArtifactViewer {
  // The query and fragment go first: "/work/report.PDF?x=1#p2" has the extension "pdf".
  const [path = ''] = (address ?? '').split(/[?#]/, 1);
  const extension = path.includes('.') ? path.slice(path.lastIndexOf('.') + 1).toLowerCase() : '';
  // Agents call a page or a PDF a document too: then the file itself says how it is looked at.
  const byKind = VIEWER_OF_KIND.get(keyOf(kind));
  const byFile = VIEWER_OF_EXTENSION.get(extension);
  // The kind normally outranks the extension. For "document" it is the reverse: "a.pdf" opens as a
  // PDF, and a file of unknown extension as text. If neither is known, a web address becomes a
  // link and the rest a file.
  return (
    (keyOf(kind) === 'document' ? (byFile ?? byKind) : (byKind ?? byFile)) ??
    (/^https?:\/\//i.test(address ?? '') ? 'link' : 'file')
  );
}

export function artifactOpensIn(kind: string | null | undefined, viewer: ArtifactViewer): OpeningPlace {
  // A "web_app" goes to "target" whatever its viewer. Without a tab for the kind, only the viewer
  // "file" leads to "files"; the others get a dialog.
  const tab = TAB_OF_KIND.get(keyOf(kind)) ?? (viewer === 'file' ? 'files' : undefined);
  return tab ? { where: 'tab', tab } : { where: 'dialog' };
}

export function artifactBrimletOpenLabel(place: OpeningPlace, viewer: ArtifactViewer): string {
  if (place.where === 'tab') return TAB_LABEL[place.tab] ?? 'Open in Brimlet';
  return viewer === 'page' ? 'Open preview in Brimlet' : 'Preview in Brimlet';
}

/** A page runs in a tab of its own, never inside a dialog. */
const viewerNeedsPreviewTab = (viewer: ArtifactViewer) => viewer === 'page';
export const viewerRenders = (viewer: ArtifactViewer) => viewer !== 'file' && viewer !== 'link';

export function hasBrimletArtifactDestination(
  place: OpeningPlace,
  viewer: ArtifactViewer,
  host: HostAbilities,
): boolean {
  // Where the host can't open tabs, a place that is a tab isn't refused yet: the viewer decides
  // below, so an image can still be shown.
  if (place.where === 'tab' && host.tab) return true;
  // A page needs both its source and a host that can show it, either as a page or in an artifact
  // set.
  if (viewerNeedsPreviewTab(viewer)) return host.source && (host.page || host.artifactSet);
  return viewerRenders(viewer);
}
