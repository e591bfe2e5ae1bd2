import { powerSaveBlocker } from '@/desktop/runtime';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { hearChanges } from '@/system/changes';

/**
 * Nobody sits there while agents work for half an hour. After a few minutes the computer would go to sleep, and they with it. Its
 * display may still go dark, and a closed lid still sends it to sleep.
 */
export function stayAwakeForAgents(): void {
  let held: number | undefined;
  hearChanges(({ kind }) => {
    if (kind !== 'runs') return;
    const isAtWork = listActiveRuns().length > 0;
    if (isAtWork) held ??= powerSaveBlocker.start('prevent-app-suspension');
    else if (held !== undefined) {
      powerSaveBlocker.stop(held);
      held = undefined;
    }
  });
}
