/** An argument list as the one line a person edits. What would fall apart there stands in quotes. */
export function formatArgs(args: readonly string[] | undefined): string {
  return (args ?? []).map((arg) => (/^$|\s|^["']/.test(arg) ? inQuotes(arg) : arg)).join(' ');
}

/** The arguments of an edited line. A quote counts only where an argument begins, and only if it is closed. */
export function parseArgs(text: string): string[] {
  return [...text.matchAll(/((?:"[^"]*"|'[^']*')+)|\S+/g)]
    .filter(([token]) => token !== '""' && token !== "''")
    .map(([token, quoted]) => quoted?.replace(/"([^"]*)"|'([^']*)'/g, '$1$2') ?? token);
}

/** Each part stands in the quotes that it doesn't hold: `it's "x"` becomes `"it's "'"x"'`. */
function inQuotes(arg: string): string {
  // An empty pair alone is one that somebody has yet to fill.
  if (arg === '') return `""''`;
  const parts = arg.match(/^[^']+$|[^"]+|[^']+/g) ?? [];
  return parts.map((part) => (part.includes('"') ? `'${part}'` : `"${part}"`)).join('');
}
