/** Which preview a file gets, by what its record says of it or by its name alone. */
export type ArtifactPreviewKind =
  | 'video'
  | 'audio'
  | 'html'
  | 'image'
  | 'pdf'
  | 'markdown'
  | 'spreadsheet'
  | 'document'
  | 'pptx'
  | 'code'
  | 'generic';

export interface PreviewedRecord {
  name: string;
  type?: string | null;
  mime_type?: string | null;
}

interface Rule {
  kind: ArtifactPreviewKind;
  /** Endings of the name, without their dot. */
  endings?: string;
  types?: readonly string[];
  mime?: RegExp;
  /** The heading it stands under, where its preview is of another kind. */
  listedAs?: ArtifactPreviewKind;
}

/** The first that fits decides. */
const RULES: readonly Rule[] = [
  { kind: 'video', types: ['video'], mime: /^video\//, endings: 'mp4 webm mov avi mkv m4v' },
  { kind: 'audio', types: ['audio'], mime: /^audio\//, endings: 'mp3 wav ogg flac m4a aac wma' },
  // Sound that no page can play.
  { kind: 'generic', listedAs: 'audio', endings: 'aiff' },
  { kind: 'html', mime: /^text\/html$/, endings: 'html htm' },
  { kind: 'image', types: ['image'], mime: /^image\// },
  { kind: 'pdf', types: ['pdf'], mime: /^application\/pdf$/, endings: 'pdf' },
  { kind: 'markdown', mime: /markdown/, endings: 'md markdown' },
  { kind: 'spreadsheet', types: ['sheet'], mime: /spreadsheet|excel/, endings: 'xlsx xls csv' },
  { kind: 'document', mime: /word|document/, endings: 'doc docx' },
  { kind: 'pptx', types: ['pptx'], mime: /presentation/, endings: 'pptx ppt' },
  {
    kind: 'code',
    types: ['code'],
    endings: 'py js ts tsx jsx json css scss sql sh bash yaml yml xml java cpp c go rs rb php swift kt',
  },
  // Notes, settings and logs: shown like code, but none of an app's.
  {
    kind: 'code',
    listedAs: 'generic',
    mime: /^text\/plain$/,
    endings: 'txt env gitignore eslintrc prettierrc log ini cfg conf',
  },
];

const endsWith = (name: string, endings = '') =>
  endings.split(' ').some((end) => end && name.endsWith(`.${end}`));

function ruleFor({ name, type, mime_type }: PreviewedRecord): Rule | undefined {
  const named = name.toLowerCase();
  const mime = mime_type?.toLowerCase() ?? '';
  return RULES.find(
    ({ types, mime: fits, endings }) =>
      types?.includes(type ?? '') || fits?.test(mime) || endsWith(named, endings),
  );
}

export const previewKindOf = (file: PreviewedRecord): ArtifactPreviewKind => ruleFor(file)?.kind ?? 'generic';

/** Under which heading a file is listed. */
export function artifactPreviewKind(file: PreviewedRecord): ArtifactPreviewKind {
  const { listedAs, kind } = ruleFor(file) ?? {};
  return listedAs ?? kind ?? 'generic';
}

export type FilePreviewType =
  'image' | 'video' | 'audio' | 'csv' | 'spreadsheet' | 'markdown' | 'code' | 'generic';

const TYPE_OF_ENDING: ReadonlyMap<string, FilePreviewType> = new Map(
  Object.entries({
    image: 'png jpg jpeg gif webp svg bmp ico tiff tif',
    video: 'mp4 webm mov avi mkv m4v',
    audio: 'mp3 wav ogg flac m4a aac wma',
    csv: 'csv tsv',
    spreadsheet: 'xlsx xls',
    markdown: 'md mdx',
    code:
      'ts tsx js jsx py rb go rs java kt swift c cpp h hpp cs php vue svelte html css scss sass less json yaml yml ' +
      'toml xml sql sh bash zsh fish ps1 bat cmd lua r m pl ex exs erl hs ml scala clj dart zig nim v tf hcl graphql ' +
      'gql proto dockerfile env gitignore editorconfig prettierrc eslintrc ini cfg conf log txt lock',
  }).flatMap(([type, endings]) =>
    endings.split(' ').map((ending) => [ending, type as FilePreviewType] as const),
  ),
);
const BUILD_FILES = ['makefile', 'dockerfile', 'jenkinsfile', 'rakefile', 'gemfile', 'procfile'];

/** How the files of a folder are looked at. A name that only begins with a dot, such as ".env", has no ending. */
export function getFilePreviewType(name: string): FilePreviewType {
  const dot = name.lastIndexOf('.');
  const ending = dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
  return TYPE_OF_ENDING.get(ending) ?? (BUILD_FILES.includes(name.toLowerCase()) ? 'code' : 'generic');
}

/** Whether it is read as bytes for its preview, not as text. */
export const isBinaryPreviewFile = (name: string) =>
  ['image', 'video', 'audio', 'spreadsheet'].includes(getFilePreviewType(name));
export const isTextFile = (name: string) => ['code', 'csv', 'markdown'].includes(getFilePreviewType(name));
