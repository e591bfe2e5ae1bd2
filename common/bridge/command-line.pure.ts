import { quotedFor } from '@/common/text/shell-quoting.pure';
import type { CapabilityParams } from './bridge-types';

/**
 * A command and its arguments in the one line that is judged, asked about and run. An argument that holds white space stays
 * one; any other is the shell's to read, as agents rely on `*.txt` and `>`.
 */
export function commandLineOf({ command, args }: CapabilityParams, isWindows: boolean): string {
  const words = (Array.isArray(args) ? args : []).map((arg) => {
    const text = String(arg ?? '');
    return /\s/.test(text) ? quotedFor[isWindows ? 'cmd' : 'posix'](text) : text;
  });
  return [command, ...words].join(' ');
}
