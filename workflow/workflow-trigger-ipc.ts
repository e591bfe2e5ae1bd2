/*
 * Ties the one trigger scheduler of this process to the pages: their requests become calls on it,
 * and what fires goes out to them as a broadcast. Setup creates the scheduler and keeps it, with
 * the function that ends listening, for the stop to use.
 */
import type { WorkflowRequests } from '@/common/channels/workspace';
import { hearChanges } from '@/system/changes';
import { answerPages, pageChannels } from '@/system/page-channels';
import { type TriggerPorts, WorkflowTriggerScheduler } from './workflow-trigger-scheduler';

const DONE = { success: true } as const;
const outcome = (error: string | undefined) => (error ? ({ success: false, error } as const) : DONE);

let scheduler: WorkflowTriggerScheduler | undefined;
let stopHearing: (() => void) | undefined;

/** Starts the clock of scheduled workflows, and lets the pages say what it has to know. */
export async function setupWorkflowTriggers(ports: Omit<TriggerPorts, 'tellPages'>): Promise<void> {
  const { broadcast } = pageChannels();
  const clock = new WorkflowTriggerScheduler({
    ...ports,
    tellPages: (fired) => broadcast('workflow:triggerFired', fired),
  });
  scheduler = clock;
  // syncSoon sets its timer anew each time, so ten changes less than 500 ms apart end in one sync.
  stopHearing = hearChanges(({ kind }) => {
    if (kind === 'workflows') clock.syncSoon();
  });

  answerPages<WorkflowRequests>({
    'workflow:syncTriggers': async (_page, projectId) => {
      const error = await clock.syncAllTriggers(projectId);
      return { ...outcome(error), count: clock.activeCount };
    },
    'workflow:registerTrigger': (_page, ...trigger) => outcome(clock.registerTrigger(...trigger)),
    'workflow:unregisterTrigger': (_page, triggerId) => {
      clock.unregisterTrigger(triggerId);
      return DONE;
    },
    // Schedules are read with this computer's own sign-in, so a page's needn't be kept.
    'workflow:setAuthToken': () => DONE,
    'workflow:getTriggerStatus': () => clock.getStatus(),
  });

  // A fresh scheduler knows no project, so this sync registers nothing by itself: schedules come
  // once a page names a project.
  await clock.initialize();
}

export function stopWorkflowTriggers(): void {
  // Ends before destroy, so that no late change sets a sync timer on a scheduler already cleared.
  stopHearing?.();
  scheduler?.destroy();
  scheduler = undefined;
}
