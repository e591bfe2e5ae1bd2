import * as os from 'node:os';
import { appFacts, displayFacts, powerStatus, themeFacts } from './platform/desktop-services';
import type { CapabilityModule } from './types';

const GIBIBYTE = 1024 ** 3;

/** The state of the desktop, and of the process that answers. */
export const systemInfo = {
  getPowerStatus: async () => powerStatus(),
  getDisplayInfo: async () => displayFacts(),
  getTheme: async () => themeFacts(),

  async getPerformanceMetrics() {
    const processors = os.cpus();
    const total = os.totalmem();
    const free = os.freemem();
    const used = total - free;
    const { rss, heapUsed, heapTotal, external } = process.memoryUsage();
    return {
      cpu: {
        model: processors[0]?.model ?? 'unknown',
        cores: processors.length,
        loadAvg: os.loadavg(),
        usage: process.cpuUsage(),
      },
      memory: {
        totalGB: twoDecimals(total / GIBIBYTE),
        freeGB: twoDecimals(free / GIBIBYTE),
        usedGB: twoDecimals(used / GIBIBYTE),
        usagePercent: twoDecimals((used / total) * 100),
        process: { rss, heapUsed, heapTotal, external },
      },
      uptime: { system: os.uptime(), process: process.uptime() },
    };
  },

  async getEnvironment() {
    const { username, shell } = account();
    return {
      platform: process.platform,
      arch: process.arch,
      ...appFacts(),
      hostname: os.hostname(),
      username,
      homeDir: os.homedir(),
      tempDir: os.tmpdir(),
      ...(shell && { shell }),
    };
  },
} satisfies CapabilityModule;

const twoDecimals = (value: number) => Math.round(value * 100) / 100;

/** A user without an entry in the system's list, as in a container, still has a name in the environment. */
function account(): { username: string; shell?: string | null } {
  try {
    return os.userInfo();
  } catch {
    return { username: process.env.USER ?? process.env.USERNAME ?? '' };
  }
}
