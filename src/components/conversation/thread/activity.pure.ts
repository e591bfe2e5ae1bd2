import type { ConversationStep } from '@/common/records/conversation';
import { displayStepTitle } from '@/src/components/conversation/steps/step-reading.pure';
import { kindOfStep, type StepKind, stepUnderWay } from '@/src/components/conversation/steps/work-log.pure';

export type ActivityKind =
  'thinking' | 'asking' | 'planning' | 'reading' | 'running' | 'writing' | 'configuring' | 'publishing';

/** What an agent does right now, in one line. */
export interface Activity {
  kind: ActivityKind;
  text: string;
  /** Its last step is over and the next has not begun. */
  settled: boolean;
  /** Steps it finished. */
  done: number;
  /** When the step under way began. */
  openedAt: string | null;
}

const ACTIVITY: Partial<Record<StepKind, ActivityKind>> = {
  mcp: 'running',
  skill: 'reading',
  reference: 'reading',
  read: 'reading',
  write: 'writing',
  knowledge: 'writing',
  command: 'running',
  configure: 'configuring',
  publish: 'publishing',
};
const PLANS = new Set(['todo', 'task', 'subtask']);

/** `spoke`: the agent has said something already. */
export function activityFrom(steps: readonly ConversationStep[], spoke = false): Activity {
  const done = steps.filter(({ status }) => status === 'completed').length;
  const open = stepUnderWay(steps);
  if (!open) {
    const settled = spoke || steps.length > 0;
    const text = settled ? 'Thinking about the next action' : 'Starting up';
    return { kind: 'thinking', text, settled, done, openedAt: null };
  }
  const asks = open.ref_type === 'local_ask';
  const kind = PLANS.has(open.type) ? 'planning' : (ACTIVITY[kindOfStep(open)] ?? 'thinking');
  return {
    kind: asks ? 'asking' : kind,
    text: asks ? 'Waiting for your answer' : displayStepTitle(open),
    settled: false,
    done,
    openedAt: open.started_at ?? open.created_at,
  };
}

/** What it is at, or what it thinks about. */
export const activityText = ({ text, settled }: Activity) => (settled ? text : `${text}…`);

/** What the line says once it has gone on in silence for too long. */
export const stallText = (silenceMs: number) =>
  `No activity for ${Math.round(silenceMs / 60_000)} min — it may be on a long step, or it may have stopped.`;
