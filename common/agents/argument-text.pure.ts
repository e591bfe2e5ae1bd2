/** An argument list as the one line a person edits; arguments with white space stand in double quotes. */
export function formatArgs(args: readonly string[] | undefined): string {
  return (args ?? []).map((arg) => (/\s/.test(arg) ? `"${arg}"` : arg)).join(' ');
}

/** The arguments of an edited line. A quote counts only where an argument begins, and only if it is closed. */
export function parseArgs(text: string): string[] {
  return [...text.matchAll(/"([^"]*)"|'([^']*)'|(\S+)/g)]
    .map((match) => match[1] ?? match[2] ?? match[3] ?? '')
    .filter((arg) => arg !== '');
}
