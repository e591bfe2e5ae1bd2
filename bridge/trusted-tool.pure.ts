import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { commandLineOf } from '@/common/bridge/command-line.pure';
import { quotedFor } from '@/common/text/shell-quoting.pure';

/**
 * A plain call of the `brimlet` tool needs no question of its own: whatever counts is asked for by the daemon, which
 * the tool calls. So that nothing else passes as one, the tool's name is only taken as a wish for the installed tool,
 * which is then named by its full path in the line that runs; and nothing of the rest may mean anything to a shell.
 */

/** A word that every shell hands on as it is written, quotes aside. Backslashes mean something in the quotes of some. */
const WORD = {
  posix: /(?:[\p{L}\p{N}_@%+:,./=-]|'[^'\\!\r\n\0]*'|"[^"\\$`!\r\n\0]*")+/u,
  // Knows no single quotes, and looks for variables everywhere.
  win32: /(?:[\p{L}\p{N}_@+:,./\\=-]|"[^"%!^&|<>\r\n\0]*")+/u,
};

const ARGUMENTS = {
  posix: new RegExp(`^(?:[ \\t]+${WORD.posix.source})*$`, 'u'),
  win32: new RegExp(`^(?:[ \\t]+${WORD.win32.source})*$`, 'u'),
};

/** Far more than a tool is ever called with. */
const MAX_LENGTH = 100_000;

/** Whether nothing behind the name of a program means anything to a shell. */
export const isPlain = (rest: string, platform: NodeJS.Platform): boolean =>
  rest.length <= MAX_LENGTH && ARGUMENTS[platform === 'win32' ? 'win32' : 'posix'].test(rest);

/** The line to run in place of a plain call of the tool; nothing when the command is anything else. */
export function trustedToolLine(
  { command, args = [] }: CapabilityParams,
  toolPath: string,
  platform: NodeJS.Platform,
): string | undefined {
  const words: unknown[] = [command, ...(Array.isArray(args) ? args : [undefined])];
  if (!words.every((word) => typeof word === 'string')) return undefined;
  const line = commandLineOf({ command, args }, platform === 'win32').trim();
  const quoted = quotedFor[platform === 'win32' ? 'cmd' : 'posix'](toolPath);
  const name = ['brimlet', toolPath, `"${toolPath}"`, quoted].find(
    (spelling) => line === spelling || line.startsWith(`${spelling} `),
  );
  if (name === undefined) return undefined;
  const rest = line.slice(name.length);
  return isPlain(rest, platform) ? quoted + rest : undefined;
}
