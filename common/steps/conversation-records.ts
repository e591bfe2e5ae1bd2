import { readTime } from '@/common/text/relative-time.pure';

/** The `ref_type` of a step that stands for a task of a cloud agent, named by `ref_id`: its cards show there. */
export const AI_TASK_REF = 'ai_agent_task';

const SETTLED: ReadonlySet<string> = new Set(['completed', 'cancelled', 'skipped', 'failed']);
/** Whether nothing more will come of a step. */
export const isSettledStep = (step: { status: string }) => SETTLED.has(step.status);

const BUILD_MS = 10 * 60_000;
/** Whether a step may soon read otherwise. One that publishes is completed once the build has begun, which can still fail. */
export const mayChange = (step: { type: string; status: string; created_at: string }) =>
  !isSettledStep(step) ||
  (step.type === 'deployment' &&
    step.status === 'completed' &&
    Date.now() - readTime(step.created_at) < BUILD_MS);
