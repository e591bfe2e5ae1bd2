import { EXTENSIONS, extensionOf, hasSegment, leafOf } from './extensions.pure';
import { MADE_IN_APPS } from './made-folders.pure';

export type ArtifactKind =
  | 'sheet'
  | 'pdf'
  | 'markdown'
  | 'html'
  | 'image'
  | 'video'
  | 'audio'
  | 'document'
  | 'pptx'
  | 'code'
  | 'other';

/** What the owner can open and judge without developer tools. */
const LOOK_AT_ABLE: ReadonlySet<string> = new Set([
  ...EXTENSIONS.page,
  ...EXTENSIONS.image,
  ...EXTENSIONS.pdf,
  ...EXTENSIONS.markdown,
  ...EXTENSIONS.sheet,
  ...EXTENSIONS.video,
  ...EXTENSIONS.audio,
]);

const NEVER: ReadonlySet<string> = new Set([...MADE_IN_APPS, '.brimlet']);

/** Whether a file that a run made gets a card of its own. Everything else stays in the summary of changes. */
export function isDeliverableFile(path: string | null | undefined): boolean {
  const file = path?.trim();
  if (!file || hasSegment(file, NEVER) || leafOf(file).startsWith('.')) return false;
  return LOOK_AT_ABLE.has(extensionOf(file));
}

const EXT_KIND: ReadonlyMap<string, ArtifactKind> = new Map(
  (
    [
      ['sheet', EXTENSIONS.sheet],
      ['pdf', EXTENSIONS.pdf],
      ['markdown', EXTENSIONS.markdown],
      ['html', EXTENSIONS.page],
      ['image', EXTENSIONS.image],
      ['video', EXTENSIONS.video],
      ['audio', EXTENSIONS.audio],
      ['document', EXTENSIONS.document],
      ['pptx', EXTENSIONS.slides],
      ['code', EXTENSIONS.code],
    ] as const
  ).flatMap(([kind, extensions]) => extensions.map((extension) => [extension, kind] as const)),
);

export function classifyArtifactKind(path: string): ArtifactKind {
  return EXT_KIND.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase()) ?? 'other';
}
