import type { Cloud } from './cloud';
import type { AiTask, AiTaskStep } from './rows';
import { FINAL } from './trace';

export const TASK_OVER = ['completed', 'failed', 'cancelled'];

const NO_MODEL = 'No cloud model is set up on this machine. Choose an agent on this computer instead.';

/** Changes a task; a final status also closes what still waits below it. */
export function changeAiTask(cloud: Cloud, task: AiTask, changes: Partial<AiTask>): AiTask {
  const { store } = cloud;
  const ends = TASK_OVER.includes(changes.status ?? '') && !TASK_OVER.includes(task.status);
  const changed = store.change('ai_task', task.id, { ...changes, ...(ends && { ended_at: store.now() }) });
  if (!ends) return changed;
  for (const { id } of store.list('ai_request', { under: task.id, where: { status: 'pending' } }))
    store.change('ai_request', id, { status: 'cancelled' });
  for (const step of store.list('ai_task_step', { under: task.id }))
    if (!FINAL.includes(step.status)) store.change('ai_task_step', step.id, { status: 'cancelled' });
  return changed;
}

/** Hands a task to a cloud agent. Its model lives outside this computer, so without a key it can't start. */
export function startCloudAgent(cloud: Cloud, task: AiTask): AiTask {
  return changeAiTask(cloud, task, { status: 'failed', error_message: NO_MODEL });
}

/** The address at which an agent waits until its card is answered, and the token that opens it. */
export function waitpoint(cloud: Cloud, step: AiTaskStep): AiTaskStep {
  const { metadata } = step;
  if (!metadata.genui_type || metadata.waitpoint_token_url) return step;
  const token = cloud.store.issue('waitpoint', step.id);
  return cloud.store.change('ai_task_step', step.id, {
    metadata: {
      ...metadata,
      waitpoint_token_url: `${cloud.url}/waitpoints/${token}`,
      waitpoint_public_access_token: cloud.store.issue('card', step.id),
    },
  });
}
