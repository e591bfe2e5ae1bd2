import { spawn } from 'node:child_process';
import { once } from 'node:events';
import * as os from 'node:os';
import { messageOf } from '@/common/text/error-message.pure';
import { envWithAgentPath } from '@/quarn/cli/agent-path';
import { menuEntries } from './linux-menu';
import { requiredText } from './params.pure';
import { cliOutput, runCli } from './platform/cli-runner';
import { powershell } from './platform/powershell';
import { processLines } from './process-manager';
import type { CapabilityModule } from './types';

const TIMEOUT = 10_000;
const SHOWN = 50;
const GIBIBYTE = 1024 ** 3;

/** What this machine is, how full its disks are, and its applications. */
export const system = {
  async getSystemInfo() {
    const processors = os.cpus();
    return {
      platform: process.platform,
      arch: process.arch,
      hostname: os.hostname(),
      release: os.release(),
      cpuModel: processors[0]?.model ?? 'unknown',
      cpuCores: processors.length,
      totalMemoryGB: oneDecimal(os.totalmem() / GIBIBYTE),
      freeMemoryGB: oneDecimal(os.freemem() / GIBIBYTE),
      uptimeHours: oneDecimal(os.uptime() / 3600),
      homeDir: os.homedir(),
      tempDir: os.tmpdir(),
    };
  },

  async getRunningApplications() {
    try {
      const processes = (await processLines()).slice(0, SHOWN);
      return { processes, count: processes.length };
    } catch (error) {
      return { error: messageOf(error), processes: [] };
    }
  },

  async getDiskUsage() {
    try {
      const { stdout, stderr } = await (process.platform === 'win32'
        ? runCli('powershell', { args: ['-NoProfile', '-Command', WINDOWS_DISKS], timeout: TIMEOUT })
        : runCli('df', { args: ['-h'], timeout: TIMEOUT }));
      // One disk that can't be asked is told as an error beside the figures of all others.
      return stdout.trim() ? { output: stdout.trim() } : { error: stderr.trim() || 'No disk was listed.' };
    } catch (error) {
      return { error: messageOf(error) };
    }
  },

  async openApplication(params) {
    try {
      const appName = requiredText(params, 'appName');
      await startApplication(appName);
      return { success: true, appName };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  },
} satisfies CapabilityModule;

const oneDecimal = (value: number) => Math.round(value * 10) / 10;

const WINDOWS_DISKS =
  'Get-CimInstance Win32_LogicalDisk | Format-Table -AutoSize Caption, FreeSpace, Size | Out-String -Width 80';

export const startApplication = (name: string): Promise<unknown> =>
  OPENERS[process.platform === 'darwin' || process.platform === 'win32' ? process.platform : 'other'](name);

/** Each takes the name as one argument that no command interpreter reads. */
const OPENERS = {
  darwin: (name: string) => cliOutput('open', { args: ['-a', name], timeout: TIMEOUT }),
  win32: (name: string) =>
    powershell("$ErrorActionPreference = 'Stop'; Start-Process $env:BRIMLET_APP_NAME", {
      env: { BRIMLET_APP_NAME: name },
      timeout: TIMEOUT,
    }),
  /** Outlives the app that started it. */
  async other(name: string) {
    const env = envWithAgentPath() as NodeJS.ProcessEnv;
    const program = spawn(name, [], { detached: true, stdio: 'ignore', env });
    program.unref();
    await once(program, 'spawn').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
      const inMenu = menuEntries().find((entry) => entry.name.toLowerCase() === name.toLowerCase());
      throw new Error(
        inMenu
          ? `"${name}" has another name as a program: ${inMenu.program}. Open it by that one.`
          : `There is no application "${name}" on this computer.`,
      );
    });
  },
};
