import { win32 } from 'node:path';
import { isScriptEntry } from './script-runtime.pure';

/**
 * Reading the batch files that npm puts on a Windows PATH, and writing a command line for those that
 * can't be read. `%dp0%` is the shim's own folder with a trailing separator.
 */

const OWN_FOLDER_TEXT = /"%dp0%[\\/]+([^"]*)"/gi;

/** The script a shim runs, or nothing when it has another shape. */
export function scriptFromCmdShim(text: string, folder: string): string | undefined {
  const entry = ownFolderTexts(text).find(isScriptEntry);
  return entry === undefined ? undefined : win32.join(folder, entry);
}

/**
 * The program a shim hands its arguments on to. Only lines with `%*` count: others name
 * `%dp0%\node.exe` while they look for an interpreter.
 */
export function executableFromCmdShim(text: string, folder: string): string | undefined {
  for (const line of text.split(/\r?\n/).reverse()) {
    if (!line.includes('%*')) continue;
    const entry = ownFolderTexts(line).find((path) => /\.(exe|com)$/i.test(path));
    if (entry !== undefined) return win32.resolve(folder, entry);
  }
  return undefined;
}

function ownFolderTexts(text: string): string[] {
  return [...text.matchAll(OWN_FOLDER_TEXT)].map((match) => match[1] ?? '').filter((path) => path !== '');
}

/** One argument as Windows programs read it back: backslashes count only before a quote. */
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
export function quoteForCmd(batchFile: string, args: readonly string[]): string {
  const command = escapeForCmd(batchFile).replace(/[ ,;=]/g, '^$&');
  return `"${[command, ...args.map((arg) => escapeForCmd(escapeForCmd(quoteArgv(arg))))].join(' ')}"`;
}
