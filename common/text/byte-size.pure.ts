/** File sizes as people read them. Each list has its own wording; none says anything of a size that isn't known. */
type Size = number | null | undefined;

const KB = 1024;
const MB = KB * KB;

/** "812 B", "1.5 KB", "3.0 MB": beside a file of a folder. */
export function formatFileSize(bytes: Size): string {
  if (bytes === null || bytes === undefined) return '';
  if (bytes < KB) return `${bytes} B`;
  const [unit, name] = bytes < MB ? [KB, 'KB'] : bytes < MB * KB ? [MB, 'MB'] : [MB * KB, 'GB'];
  return `${(bytes / unit).toFixed(1)} ${name}`;
}

/** "812 B", "1.50 KB", "5120.00 MB": beside something that an agent made. An empty file has no size worth telling. */
export function formatArtifactSize(bytes: Size): string {
  if (!bytes) return '';
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${(bytes / KB).toFixed(2)} KB` : `${(bytes / MB).toFixed(2)} MB`;
}

/** "0 B", "1.5 KB", "5120.0 MB": beside an object of a bucket. */
export function formatObjectSize(bytes: Size): string {
  if (!bytes || bytes < 0) return '0 B';
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}

/** "812 B", "2 KB", "1.5 MB": beside a file that a person hands over, or that their script wrote. */
export function formatUploadSize(bytes: Size): string {
  if (bytes === null || bytes === undefined) return '';
  if (bytes < KB) return `${bytes} B`;
  const [unit, name] = bytes < MB ? [KB, 'KB'] : [MB, 'MB'];
  return `${Number((bytes / unit).toFixed(1))} ${name}`;
}
