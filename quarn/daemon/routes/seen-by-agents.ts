import { type ActiveRun, getActiveRun } from '@/quarn/daemon/runs/active-runs';
import type { Call } from '@/quarn/daemon/server/types';

/**
 * Records as each run knows them, by id. An agent writes a whole text anew, long after it read it: what the owner wrote meanwhile
 * must not go under.
 */
export function seenByAgents<T>(): (call: Pick<Call, 'run' | 'query'>) => Map<string, T> {
  const seen = new WeakMap<ActiveRun, Map<string, T>>();
  return ({ run, query }) => {
    // The `brimlet` command looks up labels to add to them, and shows its agent nothing of the text.
    const active = run && query.get('for') !== 'labels' ? getActiveRun(run.id) : undefined;
    const records = (active && seen.get(active)) ?? new Map<string, T>();
    if (active) seen.set(active, records);
    return records;
  };
}
