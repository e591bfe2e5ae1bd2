/** What an agent's output refers to, told from a path or address alone: name, kind, and whether it can be looked at. */
export type ReferenceType =
  | 'Folder'
  | 'Image'
  | 'Spreadsheet'
  | 'Presentation'
  | 'Video'
  | 'Audio'
  | 'PDF'
  | 'Document'
  | 'Page'
  | 'Data'
  | 'Code'
  | 'File';

/**
 * Spreads each list into single entries, so "heic" leads to Image. Keys are lower case, and a
 * lookup has to be so too.
 */
const TYPE_OF_EXTENSION: ReadonlyMap<string, ReferenceType> = new Map(
  Object.entries({
    Image: 'png jpg jpeg webp gif svg bmp ico avif heic heif tif tiff',
    Spreadsheet: 'csv xlsx xls ods numbers',
    Presentation: 'key keynote ppt pptx odp',
    Video: 'mp4 mov webm avi mkv m4v',
    Audio: 'wav mp3 m4a ogg flac aac',
    PDF: 'pdf',
    Document: 'md txt doc docx rtf pages',
    Page: 'html htm',
    Data: 'json yaml yml xml',
    Code: 'py ts tsx js jsx css sql sh go rs',
  }).flatMap(([type, extensions]) =>
    extensions.split(' ').map((extension) => [extension, type as ReferenceType] as const),
  ),
);

/**
 * Asked only when the extension says nothing, so a stated format never overrules a known
 * extension.
 */
const TYPE_OF_FORMAT: ReadonlyMap<string, ReferenceType> = new Map([
  ['image', 'Image'],
  ['spreadsheet', 'Spreadsheet'],
  ['document', 'Document'],
  ['page', 'Page'],
  ['video', 'Video'],
  ['data', 'Data'],
  ['code', 'Code'],
]);

/**
 * Parsing throws on a malformed address and decoding on a broken percent sequence; both end as
 * undefined, which leaves the choice of a substitute to the caller.
 */
function pathOfAddress(address: string): string | undefined {
  try {
    return decodeURIComponent(new URL(address).pathname);
  } catch {
    return undefined;
  }
}

export function referenceFileName(reference: string, fallback = ''): string {
  const value = reference || fallback;
  const path = /^https?:\/\//i.test(value) ? (pathOfAddress(value) ?? fallback) : value;
  return path.split(/[\\/]/).pop() || fallback;
}

export function referenceType(reference: string, format?: string, title?: string): ReferenceType {
  // A folder may be called "shots.png", so this has to come before the extension is looked at.
  if (format === 'folder') return 'Folder';
  const extension = referenceFileName(reference, title).split('.').pop()?.toLowerCase() ?? '';
  return TYPE_OF_EXTENSION.get(extension) ?? TYPE_OF_FORMAT.get(format ?? '') ?? 'File';
}

export function referenceMediaKind(
  reference: string,
  format?: string,
  title?: string,
): 'image' | 'video' | 'audio' | null {
  // Goes through the type, so a title or format can settle the kind where the reference has no
  // known extension.
  const type = referenceType(reference, format, title);
  if (type === 'Image') return 'image';
  if (type === 'Video') return 'video';
  return type === 'Audio' ? 'audio' : null;
}

/** The file on this computer whose own icon can be asked for. */
export function nativeIconPath(reference: string): string | null {
  const value = reference.trim();
  if (/^file:/i.test(value)) return pathOfAddress(value)?.replace(/^\/(?=[a-z]:\/)/i, '') ?? null;
  if (/^[a-z]:[\\/]/i.test(value)) return value;
  // A relative path gives null, because nothing here tells which folder it starts from.
  return value.startsWith('/') || value.startsWith('\\\\') ? value : null;
}
