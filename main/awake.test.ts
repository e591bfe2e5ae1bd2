import { expect, test, vi } from 'vitest';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { announceChange } from '@/system/changes';
import { setPageChannels } from '@/system/page-channels';
import { stayAwakeForAgents } from './awake';

const held = vi.hoisted(() => new Set<number>());
vi.mock('@/desktop/runtime', () => {
  let made = 0;
  const start = () => {
    held.add(made);
    return made++;
  };
  return { powerSaveBlocker: { start, stop: (id: number) => held.delete(id) } };
});

test('the computer stays awake until the last agent has ended, and again for the next one', () => {
  setPageChannels({ handle: () => () => {}, broadcast: () => {}, sendTo: () => {} });
  stayAwakeForAgents();
  const isAwakeWith = (...keys: string[]) => {
    activeRuns.clear();
    for (const key of keys) activeRuns.set(key, {} as ActiveRun);
    announceChange({ kind: 'runs' });
    return held.size;
  };
  expect([isAwakeWith(), isAwakeWith('a'), isAwakeWith('a', 'b'), isAwakeWith('b')]).toEqual([0, 1, 1, 1]);
  expect([isAwakeWith(), isAwakeWith('c'), isAwakeWith()]).toEqual([0, 1, 0]);
});
