import { win32 } from 'node:path';
import { isScriptEntry } from './script-runtime.pure';

/**
 * Reads the batch files that npm puts on a Windows PATH, and those of npm itself. `%dp0%` and `%~dp0` are the shim's own folder
 * with a trailing separator.
 */

const OWN_FOLDER_TEXT = /%(?:dp0%|~dp0)[\\/]+([^"]*)"/gi;

/** The script a shim runs, or nothing when it has another shape. What it names before only helps to find it. */
export function scriptFromCmdShim(text: string, folder: string): string | undefined {
  const entry = ownFolderTexts(text).findLast(isScriptEntry);
  return entry === undefined ? undefined : win32.join(folder, entry);
}

/**
 * The program a shim hands its arguments on to. Only lines with `%*` count: others name
 * `%dp0%\node.exe` while they look for an interpreter.
 */
export function executableFromCmdShim(text: string, folder: string): string | undefined {
  for (const line of text.split(/\r?\n/).reverse()) {
    if (!line.includes('%*')) continue;
    const entries = ownFolderTexts(line);
    if (entries.some(isScriptEntry)) return undefined;
    const entry = entries.find((path) => /\.(exe|com)$/i.test(path));
    if (entry !== undefined) return win32.resolve(folder, entry);
  }
  return undefined;
}

function ownFolderTexts(text: string): string[] {
  return [...text.matchAll(OWN_FOLDER_TEXT)].map((match) => match[1] ?? '').filter((path) => path !== '');
}
