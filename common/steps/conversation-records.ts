/** The `ref_type` of a step that stands for a task of a cloud agent, named by `ref_id`: its cards show there. */
export const AI_TASK_REF = 'ai_agent_task';

const SETTLED: ReadonlySet<string> = new Set(['completed', 'cancelled', 'skipped', 'failed']);
/** Whether nothing more will come of a step. */
export const isSettledStep = (step: { status: string }) => SETTLED.has(step.status);
