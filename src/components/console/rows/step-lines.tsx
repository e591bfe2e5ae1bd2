/*
 * Draws the steps of a task in two settings. TaskSteps reads the shared task detail and matches
 * each subtask with a running session, and SubtaskLine then shows the progress and the agent at
 * work. PlanStepLine shows a step as it is planned, with no session involved, and leaves the
 * reading to its caller. In a line for a task in flight, a running session outranks what the
 * subtask has on record.
 */
import { Check, LoaderCircle } from 'lucide-react';
import type { ProjectTask } from '@/common/records/project-task';
import { roleLabel, roleMeta } from '@/common/tasks/roles.pure';
import { statusLabel } from '@/common/tasks/task-vocabulary.pure';
import { RoleIcon } from '@/src/components/agents/role-icon';
import type { ConsoleSession } from '@/src/components/console/guidance.pure';
import { RunnerLine, stepRunsOn } from '@/src/components/conversation/thread/runner-line';
import { cn, ErrorNote } from '@/src/components/kit';
import { useSharedTaskDetail } from '@/src/components/tasks/task-detail-store';
import { RoleAgentMark, type Variant } from './marks';

/**
 * The label is the text at the end of the line; done only decides whether a check mark stands
 * before it.
 */
interface StepState {
  label: string;
  done: boolean;
}

/**
 * These are the statuses with words of their own here. The type claims an entry for any string,
 * but a lookup can still miss, which is why stepState has a fallback to the common status label.
 */
const BADGES: Readonly<Record<string, StepState>> = {
  ready: { label: 'Ready for you', done: true },
  accepted: { label: 'Done', done: true },
  archived: { label: 'Done', done: true },
  failed: { label: "Didn't finish", done: false },
  working: { label: 'In progress', done: false },
  todo: { label: 'Ready to start', done: false },
};

/** Where a step stands, to somebody who follows the whole task. */
function stepState(status: string, live: boolean): StepState {
  // A session wins over the stored status, so a step still marked 'failed' reads "Working" once an
  // agent is on it again.
  if (live) return { label: 'Working', done: false };
  return BADGES[status] ?? { label: statusLabel(status), done: false };
}

/** The plan of a task under its row: read only while it is open. */
export function TaskSteps({
  taskId,
  sessions,
  variant = 'notch',
}: {
  taskId: string;
  sessions: readonly ConsoleSession[];
  variant?: Variant;
}) {
  const { data, loading, error, reload } = useSharedTaskDetail(taskId);
  // Data is looked at before loading and error, so a later read that is slow or fails leaves the
  // steps on screen. With no data, the error shows only when nothing is loading; a retry therefore
  // goes back to the loading words once loading is set.
  if (!data) {
    if (loading || !error) return <p className="py-1 text-muted-foreground text-xs">Loading subtasks…</p>;
    return <ErrorNote reason="Couldn’t load the subtasks." onRetry={reload} />;
  }
  // A plan that was read and is empty gets its own words, so it can't be taken for one that is
  // still loading.
  if (data.subtasks.length === 0) {
    return <p className="py-1 text-muted-foreground text-xs">No subtasks have been added yet.</p>;
  }
  // Sessions are matched by subtask id. If two work on the same step, the first in the list is the
  // one shown.
  return (
    <ol className="space-y-1.5 py-1">
      {data.subtasks.map((subtask, index) => (
        <SubtaskLine
          key={subtask.id}
          subtask={subtask}
          index={index}
          live={sessions.find(({ subtaskId }) => subtaskId === subtask.id)}
          variant={variant}
        />
      ))}
    </ol>
  );
}

/** One step of a task in flight: who is on it, on what, and how far it is. */
function SubtaskLine({
  subtask,
  index,
  live,
  variant = 'notch',
}: {
  subtask: ProjectTask;
  index: number;
  /** The agent that works on it right now. */
  live?: ConsoleSession;
  variant?: Variant;
}) {
  const { role, title, status, agentType, agentModel: model, agentEffort: effort } = subtask;
  // What counts is that a session exists, not that it names its agent, so a session without one
  // still reads "Working".
  const { label, done } = stepState(status, live !== undefined);
  // The runner comes from the first source that has one: the agent of the session, then the agent
  // on the subtask, then whatever stepRunsOn gives.
  let runner = agentType ? { agentType, model, effort, planned: false } : stepRunsOn(subtask);
  if (live?.agent) {
    // The model and effort come from the session along with its agent and are never filled in from
    // the subtask. If the session has no model, the line gets null, because the subtask's model
    // may belong to another agent.
    const { agent, model: liveModel = null, effort: liveEffort = null } = live;
    runner = { agentType: agent, model: liveModel, effort: liveEffort, planned: false };
  }
  // The number is padded to two digits: index 0 shows as 01 and index 9 as 10.
  return (
    <li className={cn('flex items-start gap-2', variant === 'deck' ? 'text-base' : 'text-sm')}>
      <span className="w-4 shrink-0 pt-1 text-faint text-xs tabular-nums">
        {String(index + 1).padStart(2, '0')}
      </span>
      <RoleAgentMark role={role} agent={runner.agentType} small />
      <span className="min-w-0 flex-1">
        <span className="block truncate">{title}</span>
        <span className="flex min-w-0 items-center gap-1.5 text-muted-foreground text-xs">
          <span className="shrink-0">{roleMeta(role)?.label ?? 'Teammate'}</span>
          <RunnerLine {...runner} />
        </span>
      </span>
      <span
        className={cn(
          'flex shrink-0 items-center gap-1 pt-0.5 text-xs',
          live ? 'text-link' : status === 'failed' ? 'text-danger' : 'text-muted-foreground',
        )}
      >
        {live ? <LoaderCircle aria-hidden="true" className="size-3 animate-spin" /> : null}
        {done ? <Check aria-hidden="true" className="size-3 text-success" /> : null}
        {label}
      </span>
    </li>
  );
}

/** One step of a plan that waits for the owner's word. */
export function PlanStepLine({
  step,
  index,
  variant = 'notch',
}: {
  step: ProjectTask;
  index: number;
  variant?: Variant;
}) {
  // There is no session to ask here, so the runner comes from stepRunsOn alone, and its line is
  // left out when no agent is named.
  const runner = stepRunsOn(step);
  const { role } = step;
  return (
    <li className={cn('flex items-start gap-2', variant === 'deck' ? 'text-base' : 'text-sm')}>
      <span className="w-4 shrink-0 pt-px text-right text-faint text-xs tabular-nums">{index + 1}</span>
      {role ? (
        <span className="pt-0.5 text-muted-foreground">
          <RoleIcon role={role} size={14} />
        </span>
      ) : null}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{step.title}</span>
        {runner.agentType ? <RunnerLine {...runner} /> : null}
      </span>
      <span className="shrink-0 text-faint text-xs">
        {[role && roleLabel(role), step.status === 'todo' ? null : statusLabel(step.status)]
          .filter(Boolean)
          .join(' · ')}
      </span>
    </li>
  );
}
