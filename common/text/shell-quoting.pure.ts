/** The one place that writes words for a shell: each kind reads them in its own way, and one read wrongly is a command. */

export type CommandShell = 'posix' | 'powershell' | 'cmd';

/** Makes a text one word of a command line, whatever it holds. For `cmd` it must be a single line: a break ends the command. */
export const quotedFor: Readonly<Record<CommandShell, (text: string) => string>> = {
  posix: (text) => `'${text.replaceAll("'", String.raw`'\''`)}'`,
  powershell: (text) => `'${text.replaceAll("'", "''")}'`,
  // Programs there take a backslash in front of a quote for its escape.
  cmd: (text) => `"${text.replace(/(\\*)"/g, '$1$1""').replace(/\\+$/, '$&$&')}"`,
};

/** One argument as Windows programs read it back where no shell is between: backslashes count only before a quote. */
export function quoteArgv(argument: string): string {
  if (argument === '') return '""';
  if (!/[\s"]/.test(argument)) return argument;
  return `"${argument.replace(/(?<!\\)(\\*)"/g, '$1$1\\"').replace(/(?<!\\)\\+$/, '$&$&')}"`;
}

const escapeForCmd = (text: string) => text.replace(/[()%!^"<>&|]/g, '^$&');

/**
 * A complete line for `cmd.exe /d /s /c` that starts a batch file. The arguments are escaped twice,
 * because the batch file has its `%*` parsed again. The file's own name is parsed once, and its blanks
 * are escaped in place of being quoted: an escaped quote doesn't hold a name together.
 */
export function batchFileLine(batchFile: string, args: readonly string[]): string {
  const command = escapeForCmd(batchFile).replace(/[ ,;=]/g, '^$&');
  return `"${[command, ...args.map((arg) => escapeForCmd(escapeForCmd(quoteArgv(arg))))].join(' ')}"`;
}
