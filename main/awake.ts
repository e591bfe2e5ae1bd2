import { powerSaveBlocker } from '@/desktop/runtime';
import { activeRuns } from '@/quarn/daemon/runs/active-runs';
import { listAsks } from '@/quarn/daemon/runs/agent-asks';
import { hearChanges } from '@/system/changes';

/**
 * Nobody sits there while agents work for half an hour. After a few minutes the computer would go to sleep, and they with it. Its
 * display may still go dark, and a closed lid still sends it to sleep. So does a question that nobody is there to answer.
 */
export function stayAwakeForAgents(): void {
  let held: number | undefined;
  hearChanges(({ kind }) => {
    if (kind !== 'runs' && kind !== 'asks') return;
    const waiting = new Set(listAsks({ all: true }).map(({ runKey }) => runKey));
    const isAtWork = [...activeRuns.keys()].some((key) => !waiting.has(key));
    if (isAtWork) held ??= powerSaveBlocker.start('prevent-app-suspension');
    else if (held !== undefined) {
      powerSaveBlocker.stop(held);
      held = undefined;
    }
  });
}
