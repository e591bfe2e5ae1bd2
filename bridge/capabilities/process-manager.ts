import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { messageOf } from '@/common/text/error-message.pure';
import { paramTextOr } from './params.pure';
import { cliOutput, runCli } from './platform/cli-runner';
import { openPath, openUrl } from './platform/desktop-services';
import type { CapabilityModule } from './types';

const TIMEOUT = 10_000;
const SHOWN = 50;
const COLUMNS = 'pid,ppid,user,%cpu,%mem,vsz,rss,stat,start,time,command';

/** The processes of this computer, and what the system opens with its own programs. */
export const processManager = {
  async listProcesses(params) {
    const filter = paramTextOr(params.filter, '');
    try {
      const processes = filterProcesses(await processLines(), filter);
      return { processes, count: processes.length, ...(filter && { filter }) };
    } catch (error) {
      return { processes: [], error: messageOf(error) };
    }
  },

  async getProcessInfo(params) {
    const pid = pidIn(params);
    const [command, args] =
      process.platform === 'win32'
        ? ['tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/V']]
        : ['ps', ['-ww', '-p', String(pid), '-o', COLUMNS]];
    try {
      const { stdout, stderr, exitCode } = await runCli(command, { args, timeout: TIMEOUT });
      if (exitCode === 0) return { found: true, pid, info: stdout.trim() };
      return { found: false, pid, error: stderr.trim() || `No process has the id ${pid}.` };
    } catch (error) {
      return { found: false, pid, error: messageOf(error) };
    }
  },

  /** The system itself refuses what belongs to another user. */
  async killProcess(params) {
    const pid = pidIn(params);
    const signal = paramTextOr(params.signal, 'SIGTERM');
    try {
      process.kill(pid, signal);
      return { success: true, pid, signal };
    } catch (error) {
      return { success: false, pid, signal, error: messageOf(error) };
    }
  },

  async openUrl(params) {
    const url = paramTextOr(params.url, '');
    if (!URL.canParse(url)) throw new Error(`Invalid URL: "${url}"`);
    try {
      await openUrl(url);
      return { success: true, url };
    } catch (error) {
      return { success: false, url, error: messageOf(error) };
    }
  },

  async openPath(params) {
    const path = paramTextOr(params.path, '');
    const error = await openPath(path).catch(messageOf);
    return error ? { success: false, path, error } : { success: true, path };
  },
} satisfies CapabilityModule;

/** One line for each process; the first names the columns, except on Windows. */
export async function processLines(): Promise<string[]> {
  const output = await (process.platform === 'win32'
    ? cliOutput('tasklist', { args: ['/FO', 'CSV', '/NH'], timeout: TIMEOUT })
    : // Without "ww" macOS cuts each line where a terminal would end.
      cliOutput('ps', { args: ['auxww'], timeout: TIMEOUT }));
  return output.split(/\r?\n/).filter((line) => line.trim() !== '');
}

/** The filter is plain text. Without one a long list is cut, except on Windows, where lines are short. */
export function filterProcesses(lines: string[], filter: string, platform = process.platform): string[] {
  const titles = platform === 'win32' ? 0 : 1;
  if (!filter) return titles ? lines.slice(0, SHOWN) : lines;
  const wanted = filter.toLowerCase();
  return lines.filter((line, index) => index < titles || line.toLowerCase().includes(wanted));
}

/** Zero and negative numbers would stand for whole groups of processes. */
function pidIn({ pid }: CapabilityParams): number {
  const number = typeof pid === 'string' && /^\d+$/.test(pid) ? Number(pid) : pid;
  if (typeof number !== 'number' || !Number.isInteger(number) || number <= 0) {
    throw new Error('pid must be a positive integer');
  }
  return number;
}
