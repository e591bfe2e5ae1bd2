import type { Cloud } from './cloud';
import type { AiRequestRow, AiTaskRow, AiTaskStepRow } from './rows';
import { FINAL } from './trace';

export const TASK_OVER = ['completed', 'failed', 'cancelled'];

/** A new task. One that follows another takes over where and how that one worked. */
export function insertAiTask(
  { store }: Cloud,
  place: { project_id: string; user_id: string },
  fields: Partial<AiTaskRow> & { task: string },
  followed: AiTaskRow | null = null,
): AiTaskRow {
  return store.insert('ai_task', place.project_id, {
    name: null,
    provider: null,
    model: null,
    device_id: null,
    employee_ai_agent_id: null,
    trigger_id: null,
    workflow_execution_id: null,
    files: [],
    metadata: {},
    ...fields,
    ...place,
    task_input: fields.task,
    status: 'pending',
    category: fields.category ?? followed?.category ?? 'auto',
    is_collab: fields.is_collab ?? followed?.is_collab ?? false,
    directory: fields.directory ?? followed?.directory ?? null,
    is_primary: followed ? false : (fields.is_primary ?? true),
    primary_task_id: followed ? (followed.primary_task_id ?? followed.id) : null,
    current_step: null,
    error_message: null,
    ended_at: null,
  });
}

/** Nobody closes a question when its time is up: it reads as expired from then on. */
export function requestNow(request: AiRequestRow): AiRequestRow {
  const life = (request.timeout_seconds ?? 0) * 1000;
  const late = life > 0 && Date.now() > new Date(request.created_at).getTime() + life;
  return request.status === 'pending' && late ? { ...request, status: 'expired' } : request;
}

/** Changes a task; a final status also closes what still waits below it. */
export function changeAiTask(cloud: Cloud, task: AiTaskRow, changes: Partial<AiTaskRow>): AiTaskRow {
  const { store } = cloud;
  const ends = TASK_OVER.includes(changes.status ?? '') && !TASK_OVER.includes(task.status);
  const changed = store.change('ai_task', task.id, { ...changes, ...(ends && { ended_at: store.now() }) });
  if (!ends) return changed;
  for (const request of store.list('ai_request', { under: task.id, where: { status: 'pending' } })) {
    const { status } = requestNow(request);
    store.change('ai_request', request.id, { status: status === 'pending' ? 'cancelled' : status });
  }
  for (const step of store.list('ai_task_step', { under: task.id }))
    if (!FINAL.includes(step.status)) store.change('ai_task_step', step.id, { status: 'cancelled' });
  // Where a conversation refers to it, it is over, too.
  for (const { id } of store.list('step', { where: { ref_id: task.id, ended_at: null } }))
    store.change('step', id, { status: changed.status, ended_at: changed.ended_at });
  return changed;
}

/** What an agent does or says inside a task. */
export function addTaskStep(
  { store }: Cloud,
  task: string,
  type: string,
  name: string,
  status: string,
  more: Partial<AiTaskStepRow> = {},
): AiTaskStepRow {
  return store.insert('ai_task_step', task, {
    ai_agent_task_id: task,
    name,
    type,
    status,
    description: null,
    category: null,
    agent_id: null,
    results: null,
    errors: null,
    error_message: null,
    metadata: {},
    duration_ms: null,
    step_order: store.next(`ai-step:${task}`),
    ...more,
  });
}

/** The address at which an agent waits until its card is answered, and the token that opens it. */
export function waitpoint(cloud: Cloud, step: AiTaskStepRow): AiTaskStepRow {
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
