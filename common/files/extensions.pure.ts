/** The extensions of each family of files. The rules that ask about files differ; their families don't. */
export const EXTENSIONS = {
  page: ['html', 'htm'],
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif', 'bmp'],
  photo: ['heic', 'heif', 'tif', 'tiff'],
  markdown: ['md', 'markdown'],
  sheet: ['csv', 'tsv', 'xlsx', 'xls'],
  video: ['mp4', 'webm', 'mov', 'm4v'],
  audio: ['mp3', 'wav', 'm4a'],
  pdf: ['pdf'],
  document: ['doc', 'docx'],
  slides: ['ppt', 'pptx'],
  code: [
    'ts',
    'tsx',
    'js',
    'jsx',
    'mjs',
    'cjs',
    'py',
    'go',
    'rs',
    'rb',
    'java',
    'c',
    'cpp',
    'h',
    'hpp',
    'cs',
    'php',
    'sh',
    'bash',
    'zsh',
    'sql',
    'json',
    'yaml',
    'yml',
    'toml',
    'css',
    'scss',
  ],
} as const;

const segments = (path: string) => path.split(/[\\/]+/).filter(Boolean);

/** The last piece of a path, whichever way its slashes lean. */
export const leafOf = (path: string) => segments(path).at(-1) ?? '';

/** The extension in lower case without its dot; nothing for `Makefile` and `.env`. */
export function extensionOf(path: string): string {
  const leaf = leafOf(path);
  const dot = leaf.lastIndexOf('.');
  return dot <= 0 ? '' : leaf.slice(dot + 1).toLowerCase();
}

/** Whether a folder of the path, or its leaf, has one of the names (in lower case). */
export const hasSegment = (path: string, names: ReadonlySet<string>) =>
  segments(path).some((segment) => names.has(segment.toLowerCase()));
