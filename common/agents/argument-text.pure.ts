/** An argument list as the one line a person edits. What would fall apart there stands in the quotes that it doesn't hold. */
export function formatArgs(args: readonly string[] | undefined): string {
  const quoted = (arg: string) => (arg.includes('"') ? `'${arg}'` : `"${arg}"`);
  return (args ?? []).map((arg) => (/\s|^["']/.test(arg) ? quoted(arg) : arg)).join(' ');
}

/** The arguments of an edited line. A quote counts only where an argument begins, and only if it is closed. */
export function parseArgs(text: string): string[] {
  return [...text.matchAll(/"([^"]*)"|'([^']*)'|(\S+)/g)]
    .map((match) => match[1] ?? match[2] ?? match[3] ?? '')
    .filter((arg) => arg !== '');
}
