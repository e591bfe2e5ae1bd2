export interface PromptFile {
  type: 'file';
  id: string;
  filename: string;
  mediaType: string;
  /** Of this page only while the file is attached; once sent, its content as a data address. */
  url: string;
  note?: string;
}

/** Which files a prompt takes. */
export interface FileLimits {
  /** MIME types, separated by commas; `image/*` takes all of a kind. */
  accept?: string;
  maxFiles?: number;
  /** In bytes. */
  maxFileSize?: number;
}

export interface PromptFileError {
  code: 'accept' | 'max_file_size' | 'max_files' | 'unreadable' | 'pending';
  message: string;
}

type FileLike = Pick<File, 'type' | 'size'>;

function isAccepted({ type }: FileLike, accept: string | undefined): boolean {
  const patterns = (accept ?? '').split(',').map((pattern) => pattern.trim());
  if (patterns.every((pattern) => pattern === '')) return true;
  return patterns.some((pattern) =>
    pattern.endsWith('/*') ? type.startsWith(pattern.slice(0, -1)) : type === pattern,
  );
}

/** The files that fit beside those attached already, and what to say about the rest. */
export function takeFiles<F extends FileLike>(
  files: readonly F[],
  attached: number,
  { accept, maxFiles, maxFileSize }: FileLimits,
): { taken: F[]; error?: PromptFileError } {
  const accepted = files.filter((file) => isAccepted(file, accept));
  if (files.length > 0 && accepted.length === 0) {
    return { taken: [], error: { code: 'accept', message: 'No files match the accepted types.' } };
  }
  const fitting = accepted.filter(({ size }) => maxFileSize === undefined || size <= maxFileSize);
  if (accepted.length > 0 && fitting.length === 0) {
    return { taken: [], error: { code: 'max_file_size', message: 'All files exceed the maximum size.' } };
  }
  const room = maxFiles === undefined ? fitting.length : Math.max(0, maxFiles - attached);
  if (fitting.length <= room) return { taken: fitting };
  const message = 'Too many files. Some were not added.';
  return { taken: fitting.slice(0, room), error: { code: 'max_files', message } };
}
