import { lstat } from 'node:fs/promises';
import { arch, cpus, freemem, hostname, platform, release, totalmem, uptime } from 'node:os';
import type { BridgeApprovals } from '@/bridge/bridge-approvals';
import { getBridgeClient } from '@/bridge/bridge-ipc';
import { filesystem } from '@/bridge/capabilities/filesystem';
import { windowContext } from '@/bridge/capabilities/window-context';
import { done } from '@/collab/done';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import type { VoiceDesktopRequests, VoiceSystemInfo } from '@/common/channels/desktop';
import { isRecord } from '@/common/daemon/json.pure';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { messageOf } from '@/common/text/error-message.pure';
import { clipboard } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';

/** What the voice assistant does on this computer, and who lets it. */
export function registerVoiceDesktopChannels(approvals: BridgeApprovals): void {
  answerPages<VoiceDesktopRequests>({
    'voice:permit': (_page, tool, params) =>
      done(() => permit(approvals, tool, isRecord(params) ? params : {})),
    'voice:read-file': (_page, path) =>
      answerWith(async () => {
        await permitPlace(approvals, 'readFile', path);
        return { content: (await filesystem.readFile({ path })).content.slice(0, MOST_READ) };
      }),
    'voice:list-folder': (_page, path) =>
      answerWith(async () => {
        await permitPlace(approvals, 'listDirectory', path);
        const { items } = await filesystem.listDirectory({ path });
        return { entries: await Promise.all(items.map(withSize)) };
      }),
    'voice:quit-app': (_page, name) => done(() => quitApp(textOr(name, 'App name is required'))),
    'voice:focus-window': (_page, title) =>
      done(() => windowContext.focusWindow({ title: textOr(title, 'Window title is required') })),
    'voice:system-info': () => systemInfo(),
    'voice:clipboard-read': () => clipboard.readText(),
    'voice:clipboard-write': (_page, text) => done(() => clipboard.writeText(text)),
  });
}

/** More than is ever told aloud. */
const MOST_READ = 10_000;

/** A file's size; for a link, too, whose end may lie where nobody may look, it isn't known. */
async function withSize<Entry extends { path: string }>(entry: Entry): Promise<Entry & { size?: number }> {
  const found = await lstat(entry.path).catch(() => undefined);
  return found?.isFile() ? { ...entry, size: found.size } : entry;
}

async function answerWith<T extends object>(
  work: () => Promise<T>,
): Promise<({ success: true } & T) | { success: false; error: string }> {
  try {
    return { success: true, ...(await work()) };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/** Voice agents guess at names: nobody is asked about a place that isn't there. */
async function permitPlace(
  approvals: BridgeApprovals,
  tool: 'readFile' | 'listDirectory',
  path: string,
): Promise<void> {
  await filesystem.fileInfo({ path });
  await permit(approvals, tool, { path });
}

function textOr(value: unknown, problem: string): string {
  if (typeof value !== 'string' || value === '') throw new Error(problem);
  return value;
}

/** The voice agent is one of the cloud: the owner's rules hold for it, and the owner is asked what they are always asked. */
async function permit(approvals: BridgeApprovals, tool: string, given: CapabilityParams): Promise<void> {
  const timestamp = Date.now();
  const bridge = getBridgeClient();
  if (!bridge) throw new Error('Brimlet isn’t ready for this yet. Try again in a moment.');
  const call = bridge.resolveToolCall(tool, given);
  const log = (entry: Pick<BridgeActivityEntry, 'result' | 'error' | 'approvalAction'>) => {
    const { capability, method, params } =
      call.status === 'ok' ? call : { capability: 'tool', method: tool, params: given };
    bridge.recordActivity({
      capability,
      method,
      params,
      timestamp,
      executionTimeMs: Date.now() - timestamp,
      ...entry,
    });
  };
  if (call.status === 'error') {
    log({ result: 'denied', error: call.reason });
    throw new Error(call.reason);
  }
  const { capability, method, params } = call;
  const request = { id: null, capability, method, params };
  if (!call.requiresApproval || (!call.everyTime && approvals.isAlwaysAllowed(request)))
    return log({ result: 'success' });
  const decision = await approvals.ask(request, call.everyTime);
  if (decision === 'deny') {
    log({ result: 'denied', approvalAction: 'denied' });
    throw new Error('The user did not allow this.');
  }
  log({
    result: 'success',
    approvalAction: decision === 'allow_always' ? 'allowed_always' : 'allowed_once',
  });
}

async function quitApp(name: string): Promise<void> {
  if (process.platform !== 'darwin' && process.platform !== 'win32') {
    throw new Error('Quit-by-name is not supported on this platform');
  }
  await windowContext.quitApp({ name });
}

const tenth = (value: number) => Math.round(value * 10) / 10;
const GIB = 1024 ** 3;

function systemInfo(): VoiceSystemInfo {
  const [processors, total, free] = [cpus(), totalmem(), freemem()];
  const [first] = processors;
  return {
    platform: platform(),
    arch: arch(),
    release: release(),
    hostname: hostname(),
    uptime_hours: tenth(uptime() / 3600),
    cpu: first ? `${first.model} (${processors.length} cores)` : 'unknown',
    memory_total_gb: tenth(total / GIB),
    memory_free_gb: tenth(free / GIB),
    memory_used_percent: Math.round((1 - free / total) * 100),
  };
}
