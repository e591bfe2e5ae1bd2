import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { getAdapter } from '@/quarn/daemon/agents/agent-adapters';
import { eachEvent } from '@/quarn/daemon/agents/agent-output';
import { workedMs } from '@/stand-ins/desktop/standstill';
import type { Figure } from './daemon';

const LINES = 100_000;
const RECORDED = 'quarn/daemon/agents/recorded';

/** An agent that prints its recorded lines again and again, as fast as they are read. */
const AGENT = `
  const [file, count] = process.argv.slice(1);
  const text = require('node:fs').readFileSync(file, 'utf8');
  const lines = text.trim().split('\\n').length;
  const print = (left) => {
    if (left < lines) return process.stdout.write(text.split('\\n').slice(0, left).join('\\n') + '\\n');
    process.stdout.write(text, () => print(left - lines));
  };
  print(Number(count));
`;

/**
 * How long everything else waits while an agent prints a hundred thousand lines at once: a window must
 * still answer a click. The lines are those of the real tools.
 */
export async function measureAdapters(): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const file of readdirSync(RECORDED)) {
    const tool = file.replace('.jsonl', '');
    const waits: number[] = [];
    // One collection of garbage at a bad moment is no property of the code.
    for (let round = 0; round < 5; round++) waits.push(await readOnce(file, tool));
    const value = waits.sort((a, b) => a - b)[2] ?? Number.NaN;
    figures.push({
      name: `100,000 lines of ${tool}: longest wait for anything else`,
      value,
      limit: 20,
      unit: 'ms',
    });
  }
  return figures;
}

async function readOnce(file: string, tool: string): Promise<number> {
  const adapter = getAdapter(tool === 'claude' ? 'claude_code' : tool);
  if (!adapter) throw new Error(`No adapter reads ${file}.`);
  const agent = spawn(process.execPath, ['-e', AGENT, join(RECORDED, file), String(LINES)]);
  await once(agent.stdout, 'readable');
  let events = 0;
  const longest = await longestWait(() =>
    eachEvent(agent.stdout, adapter, () => {
      events++;
    }),
  );
  if (events !== LINES) throw new Error(`${tool}: read ${events} of ${LINES} lines.`);
  return longest;
}

/** The longest stretch of work between two turns of the event loop. */
export async function longestWait(work: () => Promise<void>): Promise<number> {
  let longest = 0;
  let last = workedMs();
  let running = true;
  const tick = () => {
    const now = workedMs();
    longest = Math.max(longest, now - last);
    last = now;
    if (running) setImmediate(tick);
  };
  setImmediate(tick);
  await work();
  running = false;
  return longest;
}
