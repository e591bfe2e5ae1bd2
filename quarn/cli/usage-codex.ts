import type { Dirent } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { AgentUsage } from '@/common/agents/detection';
import { parseJson, recordOf } from '@/common/daemon/json.pure';
import { killTree } from '@/system/run-process';
import { walkFolder } from '@/system/walk-folder';
import { agentPathEnv } from './agent-path';
import { startAgentTool } from './run-agent-tool';
import {
  type CodexRateLimits,
  codexUsageFromAppServerResponse,
  codexUsageFromRateLimits,
  isGeneralCodexRateLimits,
} from './usage-mappers.pure';

const APP_SERVER_TIMEOUT_MS = 5_000;
const MAX_ROLLOUTS = 48;
const MAX_TAIL_BYTES = 512 * 1024;

/** Asked of Codex itself, which keeps the login; else what its latest sessions wrote down. */
export async function readCodexUsage(): Promise<AgentUsage> {
  const live = await readCodexUsageFromAppServer();
  if (live) return live;
  for (const file of await recentCodexRollouts(MAX_ROLLOUTS)) {
    const found = await lastRateLimitsIn(file);
    if (found) return asItIsNow(codexUsageFromRateLimits(found.limits, found.at));
  }
  return {
    id: 'codex',
    status: 'no_data',
    windows: [],
    fetchedAt: new Date().toISOString(),
    message: "Codex hasn't reported usage on this computer yet. Run one Codex turn and it will show up here.",
  };
}

/** A limit that was reset since it was noted is whole again: any turn after that would have noted it anew. */
const asItIsNow = (usage: AgentUsage): AgentUsage => ({
  ...usage,
  windows: usage.windows.map((window) =>
    Date.parse(window.resetsAt ?? '') <= Date.now()
      ? { ...window, usedPercent: 0, resetsAt: undefined }
      : window,
  ),
});

/** One question over Codex's app server: a JSON message a line in both directions. */
async function readCodexUsageFromAppServer(): Promise<AgentUsage | undefined> {
  const child = startAgentTool('codex', ['app-server', '--stdio'], { env: await agentPathEnv() });
  const send = (message: object) => child.stdin.write(`${JSON.stringify(message)}\n`);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const answer = await new Promise<AgentUsage | undefined>((done) => {
    timer = setTimeout(() => done(undefined), APP_SERVER_TIMEOUT_MS);
    child.once('error', () => done(undefined));
    child.once('close', () => done(undefined));
    child.stdin.on('error', () => done(undefined));
    child.stderr.resume();
    createInterface({ input: child.stdout }).on('line', (line) => {
      const { id, result, error } = recordOf(parseJson(line));
      if (error && (id === 1 || id === 2)) done(undefined);
      else if (id === 1) {
        send({ method: 'initialized' });
        send({ id: 2, method: 'account/rateLimits/read', params: null });
      } else if (id === 2) done(codexUsageFromAppServerResponse(result));
    });
    const clientInfo = { name: 'brimlet', title: 'Brimlet', version: '1' };
    send({ id: 1, method: 'initialize', params: { clientInfo } });
  });
  clearTimeout(timer);
  void killTree(child);
  return answer;
}

/** The newest session files. Their folders and names begin with the date, so the last names come first. */
async function recentCodexRollouts(bound: number): Promise<string[]> {
  const files: string[] = [];
  const sessions = join(homedir(), '.codex', 'sessions');
  const order = (a: Dirent, b: Dirent) => (a.name < b.name ? 1 : -1);
  for await (const { path, entry } of walkFolder(sessions, { order })) {
    if (files.length >= bound) break;
    if (!entry.isDirectory() && path.endsWith('.jsonl')) files.push(join(sessions, path));
  }
  const dated = await Promise.all(
    files.map(async (file) => ({
      file,
      at: await stat(file).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      ),
    })),
  );
  return dated.sort((a, b) => b.at - a.at).map(({ file }) => file);
}

/** The last allowance a session noted. Sessions grow to tens of megabytes: only the end is read. */
async function lastRateLimitsIn(file: string): Promise<{ limits: CodexRateLimits; at?: string } | undefined> {
  for (const line of (await readTail(file)).split('\n').reverse()) {
    if (!line.includes('"rate_limits"')) continue;
    const event = recordOf(parseJson(line));
    const limits = (event.payload as { rate_limits?: unknown } | undefined)?.rate_limits ?? event.rate_limits;
    if (typeof limits !== 'object' || limits === null || !isGeneralCodexRateLimits(limits)) continue;
    return { limits, at: typeof event.timestamp === 'string' ? event.timestamp : undefined };
  }
  return undefined;
}

async function readTail(path: string): Promise<string> {
  try {
    const file = await open(path);
    try {
      const { size } = await file.stat();
      const length = Math.min(size, MAX_TAIL_BYTES);
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
      return buffer.toString('utf8', 0, bytesRead);
    } finally {
      await file.close();
    }
  } catch {
    return '';
  }
}
