import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { djb2 } from '@/common/text/hash.pure';
import { processAlive } from './child-registry';
import { runProcess } from './run-process';

/**
 * Agent tools start commands in process groups of their own, which outlive a tool that was killed, and agents outlive
 * an app that was killed. So every agent carries a mark in its environment, which all that it starts inherits.
 */
export const MARK = 'BRIMLET_PROCESS_MARK';

/** Says whose agent it is: of which home folder, of which process. */
export const newMark = () => `${homeMark()}-${process.pid}-${randomUUID()}`;
const homeMark = () => (djb2(homedir()) >>> 0).toString(36);

const GRACE_MS = 2_000;

/** Ends what an agent has left behind. Resolves when nothing of it runs. */
export const endLeftovers = (mark: string): Promise<number> => endWhere((found) => found === mark);

/** Ends the agents, and what they left running, of an app that is no more. For the start, before any run. */
export const endAbandonedAgents = (): Promise<number> => endOf((pid) => !processAlive(pid));

/** Ends everything that agents of this process still have running, such as dev servers. For the end of the app. */
export const endOwnLeftovers = (): Promise<number> => endOf((pid) => pid === process.pid);

/** Whether an agent of this app has started one of these processes. */
export async function isOfAgent(pids: readonly number[]): Promise<boolean> {
  return (await markedProcesses()).some(
    ({ pid, mark }) => pids.includes(pid) && mark.startsWith(`${homeMark()}-`),
  );
}

const endOf = (isMeant: (pid: number) => boolean) =>
  endWhere((mark) => {
    const [home, pid] = mark.split('-');
    return home === homeMark() && isMeant(Number(pid));
  });

async function endWhere(isMeant: (mark: string) => boolean): Promise<number> {
  const ended = new Set<number>();
  for (const until = Date.now() + GRACE_MS; ; ) {
    const left = (await markedProcesses()).filter(({ mark }) => isMeant(mark));
    if (left.length === 0) return ended.size;
    const isLate = Date.now() > until;
    for (const { pid } of left) {
      if (isLate || !ended.has(pid)) signal(pid, isLate ? 'SIGKILL' : 'SIGTERM');
      ended.add(pid);
    }
    if (Date.now() > until + GRACE_MS) return ended.size;
    await sleep(50);
  }
}

async function markedProcesses(): Promise<{ pid: number; mark: string }[]> {
  // On Windows the whole tree ends with the agent.
  if (process.platform === 'win32') return [];
  const environments = process.platform === 'linux' ? await fromProc() : await fromPs();
  const pattern = new RegExp(`(?:^|[\\0 ])${MARK}=([\\w-]+)`);
  return environments.flatMap(({ pid, text }) => {
    const mark = pattern.exec(text)?.[1];
    return mark && pid !== process.pid ? [{ pid, mark }] : [];
  });
}

async function fromProc() {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  return Promise.all(
    pids.map(async (pid) => {
      // Of somebody else, or gone meanwhile.
      const text = await readFile(`/proc/${pid}/environ`, 'latin1').catch(() => '');
      return { pid: Number(pid), text };
    }),
  );
}

async function fromPs() {
  const { stdout } = await runProcess('ps', ['-Ewwx', '-o', 'pid=,command=']);
  return stdout.split('\n').map((text) => ({ pid: Number.parseInt(text, 10), text }));
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended meanwhile.
  }
}
