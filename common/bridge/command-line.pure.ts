import type { CapabilityParams } from './bridge-types';

const quotedForShell = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;

/** Programs there take a backslash in front of a quote for its escape. */
const quotedForWindows = (text: string) =>
  `"${text.replace(/(\\*)"/g, '$1$1""').replace(/\\+$/, (slashes) => slashes + slashes)}"`;

/**
 * A command and its arguments in the one line that is judged, asked about and run. An argument that holds white space stays
 * one; any other is the shell's to read, as agents rely on `*.txt` and `>`.
 */
export function commandLineOf({ command, args }: CapabilityParams, isWindows: boolean): string {
  const words = (Array.isArray(args) ? args : []).map((arg) => {
    const text = String(arg ?? '');
    if (!/\s/.test(text)) return text;
    return isWindows ? quotedForWindows(text) : quotedForShell(text);
  });
  return [command, ...words].join(' ');
}
