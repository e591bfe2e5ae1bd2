import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { messageOf } from '@/common/text/error-message.pure';

/**
 * Keeps a program of the owner's from writing anywhere but in its own folder, with what macOS brings. It reads what it
 * likes: interpreters and libraries lie in more places than a list could name.
 */

export const isSandboxAvailable = (platform: NodeJS.Platform = process.platform) => platform === 'darwin';

/** Rules match the resolved path, and on macOS two of these are links. */
const TEMPORARY = ['/tmp', '/private/tmp', '/var/folders', '/private/var/folders'];

const quoted = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`;

function buildProfile(cwd: string): string {
  const writable = [resolve(cwd), ...TEMPORARY, join(homedir(), '.cache')];
  return [
    '(version 1)',
    '; Made by Brimlet for a single run. Changes to this file have no effect.',
    '(allow default)',
    '(deny file-write*)',
    '(allow file-write*',
    ...writable.map((folder) => `  (subpath ${quoted(folder)})`),
    ...['/dev/null', '/dev/stdout', '/dev/stderr', '/dev/ptmx'].map((file) => `  (literal ${quoted(file)})`),
    '  (regex #"^/dev/ttys[0-9]+$"))',
    '',
  ].join('\n');
}

export interface Spawn {
  command: string;
  args: string[];
}

export function wrapSpawn(command: string, args: string[], cwd = process.cwd()): Spawn {
  if (!isSandboxAvailable()) return { command, args };
  try {
    const profile = writeProfileFile(buildProfile(realpathSync(cwd)));
    return { command: 'sandbox-exec', args: ['-f', profile, command, ...args] };
  } catch (error) {
    console.warn(
      '[Brimlet Code] Could not build Seatbelt sandbox profile; running unsandboxed:',
      messageOf(error),
    );
    return { command, args };
  }
}

function writeProfileFile(profile: string): string {
  const path = join(mkdtempSync(join(tmpdir(), 'quarn-seatbelt-')), 'profile.sb');
  writeFileSync(path, profile);
  return path;
}
