import { expect, test, vi } from 'vitest';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { cancelAsk, createAsk } from '@/quarn/daemon/runs/agent-asks';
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
  expect([isAwakeWith(), isAwakeWith('c')]).toEqual([0, 1]);
  // Its owner may be away until tomorrow.
  const question = { runKey: 'c', type: 'question', title: 'Which colour?', message: '', timeoutSeconds: 60 };
  const { ask } = createAsk(question as Parameters<typeof createAsk>[0]);
  expect(held.size).toBe(0);
  cancelAsk(ask.id);
  expect([held.size, isAwakeWith()]).toEqual([1, 0]);
});
