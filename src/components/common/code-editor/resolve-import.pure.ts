const IMPORT = /\b(?:from|require\(|import\()\s*(?:"([^"]+)"|'([^']+)')/;
const SUFFIXES = ['.ts', '.tsx', '.js', '.jsx'];
const INDEX_FILES = SUFFIXES.map((suffix) => `/index${suffix}`);

/** The file of the folder that a line of `currentFile` imports; nothing for packages and files that aren't there. */
export function resolveImport(
  line: string,
  currentFile: string,
  allFiles: readonly string[],
): string | undefined {
  const path = importedPath(line, currentFile);
  if (!path) return undefined;
  const files = new Set(allFiles);
  return ['', ...SUFFIXES, ...INDEX_FILES].map((end) => path + end).find((file) => files.has(file));
}

/** Where a line of `currentFile` imports from, mostly without an ending; nothing where it names no file. */
export function importedPath(line: string, currentFile: string): string | undefined {
  const found = IMPORT.exec(line);
  const specifier = found?.[1] ?? found?.[2];
  return specifier && pathOf(specifier, currentFile);
}

function pathOf(specifier: string, currentFile: string): string | undefined {
  if (specifier.startsWith('@/')) return `src/${specifier.slice(2)}`;
  if (!/^\.\.?\//.test(specifier)) return undefined;
  const segments = currentFile.split('/').slice(0, -1);
  for (const segment of specifier.split('/')) {
    if (segment === '..') segments.pop();
    else if (segment !== '.') segments.push(segment);
  }
  return segments.join('/');
}
