'use client';

import { ListChecks } from 'lucide-react';
import type { ConversationMessage, ConversationStep } from '@/common/records/conversation';
import type { ProjectTask, TaskDetail, TaskRunner } from '@/common/records/project-task';
import { roleLabel } from '@/common/tasks/roles.pure';
import { isUndecided, taskStatusWord } from '@/common/tasks/task-vocabulary.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { RoleIcon } from '@/src/components/agents/role-icon';
import { activityFrom, activityText } from '@/src/components/conversation/thread/activity.pure';
import { isAtWork, workersAtWork } from '@/src/components/conversation/thread/manager-rules.pure';
import { stepRunsOn, stepWillRunOn } from '@/src/components/conversation/thread/runner-line';
import { Button, EmptyState, type Status, StatusDot } from '@/src/components/kit';
import { StepRunOn } from '@/src/components/tasks/step-run-on';
import { lacksPlan } from '@/src/components/tasks/task-presentation.pure';
import { SubtaskControls, type SubtaskHandlers } from './subtask-controls';

/**
 * Only settled states are listed. A status missing here falls back to 'idle' where the table is
 * read, and 'working' never comes from it but from `isAtWork`. 'success' does double duty: it
 * colours the dot and also tells SubtaskControls that the step is done.
 */
const DOT: Readonly<Record<string, Status>> = {
  ready: 'success',
  accepted: 'success',
  archived: 'success',
  failed: 'failed',
};

/**
 * SubtaskList names the props below and passes whatever is left, the handlers, on to
 * SubtaskControls in each row. A prop added here must be taken out by name there, or it ends up
 * among the handlers.
 */
export interface SubtaskListProps extends SubtaskHandlers {
  task: TaskDetail;
  /**
   * Goes to both `isAtWork` and `workersAtWork`, so that the dot and the words of a row rest on
   * the same set.
   */
  activeIds?: ReadonlySet<string> | null;
  /** What was done so far, for a word about what each step is at. */
  steps?: readonly ConversationStep[];
  messages?: readonly ConversationMessage[];
  /**
   * Ids of subtasks. A step counts as stopped for its controls when it is in here or has a
   * `stoppedAt`.
   */
  stopped: ReadonlySet<string>;
  /** What steps run on that name nothing of their own. */
  willRunOn?: Partial<TaskRunner>;
  /**
   * Without it the runner of a step is shown but can't be changed.
   */
  onRunOn?: (subtask: ProjectTask, runner: Partial<TaskRunner>) => unknown;
  /**
   * Without it an empty plan offers no button to ask for one.
   */
  onStartPlanning?: () => unknown;
  planning?: boolean;
  /** Whoever plans waits for the owner. */
  asking?: boolean;
}

/**
 * One array for both defaults, so a caller that leaves them out gets the same reference on each
 * render. `never[]` fits either type of list.
 */
const NOTHING: readonly never[] = [];

/** The plan of a task: every step, who is on it, and what the owner can do about it. */
export function SubtaskList({
  task,
  activeIds,
  steps = NOTHING,
  messages = NOTHING,
  stopped,
  willRunOn,
  onRunOn,
  onStartPlanning,
  planning = false,
  asking = false,
  ...handlers
}: SubtaskListProps) {
  const { subtasks } = task;
  // Asked of the whole task, not of a step, so each row gets the same answer.
  const proposed = isUndecided(task);
  if (subtasks.length === 0) {
    // Planning comes first: a task that is 'ready' but being planned again says so, instead of
    // claiming it was done without a plan.
    if (!planning && (task.status === 'ready' || task.status === 'accepted'))
      return (
        <EmptyState icon={<ListChecks />} title="No subtasks">
          This was done without a plan.
        </EmptyState>
      );
    // Read only while planning; `asking` alone changes nothing on show.
    const manager = asking ? 'The manager waits for your answer' : 'The manager is planning this';
    return (
      <EmptyState
        icon={<ListChecks />}
        title={planning ? manager : 'No subtasks yet'}
        action={
          (proposed || lacksPlan(task)) && !planning && onStartPlanning ? (
            <Button size="sm" onClick={onStartPlanning}>
              Ask the manager to plan this
            </Button>
          ) : null
        }
      >
        {planning
          ? 'Each subtask appears here as soon as it is filed.'
          : `The manager splits the work into steps, and ${task.approvalState === 'approved' ? 'the team starts on them' : 'you decide whether they start'}.`}
      </EmptyState>
    );
  }
  // Ids of subtasks whose agent has said something. The empty array makes flatMap drop messages of
  // other roles and those that belong to no subtask.
  const haveSpoken = new Set(
    messages.flatMap(({ role, subtask_id: id }) => (role === 'assistant' && id ? id : [])),
  );
  // What each working step is at, by subtask id. Only those that `workersAtWork` returns are in
  // it, so a row that is active but missing here says 'Working'.
  const atWork = new Map(
    workersAtWork(subtasks, steps, activeIds).map(({ subtask: { id }, steps: own }) => [
      id,
      activityText(activityFrom(own, haveSpoken.has(id))),
    ]),
  );
  return (
    <ol className="divide-y">
      {subtasks.map((subtask, index) => {
        // Taken once per row, since the runner, the dot, the controls and the words all depend on
        // it.
        const active = isAtWork(subtask, activeIds);
        // Its agent may be why it failed: another one can be chosen before it is tried again.
        const runner = subtask.status === 'failed' && !active ? stepWillRunOn : stepRunsOn;
        const runsOn = runner(subtask, willRunOn);
        // Being at work outranks the stored status. A step still marked 'failed' that is active
        // gets 'working', while an inactive 'ready' one gets 'success' and so counts as done.
        const status = active ? 'working' : (DOT[subtask.status] ?? 'idle');
        // The words beside the dot are chosen in a fixed order: `stopped` first, then activity,
        // then 'Finished' for 'ready', then the usual status word. A step in `stopped` reads
        // 'Stopping…' for as long as it is active and 'Stopped by you' after that.
        return (
          <li key={subtask.id} className="flex gap-2.5 px-4 py-3">
            <span className="w-4 shrink-0 pt-0.5 text-right text-faint text-xs tabular-nums">
              {index + 1}
            </span>
            <div className="min-w-0 flex-1">
              <div className="flex items-start gap-2">
                <p className="min-w-0 flex-1 font-medium">{subtask.title}</p>
                <SubtaskControls
                  subtask={subtask}
                  active={active}
                  done={status === 'success'}
                  proposed={proposed}
                  stopped={stopped.has(subtask.id) || subtask.stoppedAt !== null}
                  {...handlers}
                />
              </div>
              <p className="mt-0.5 flex min-w-0 items-center gap-1.5 text-muted-foreground text-xs">
                <RoleIcon role={subtask.role} size={13} />
                <span className="truncate">{roleLabel(subtask.role)}</span>
                <StatusDot status={status} size={6} className="ml-1" />
                <span className={active ? 'truncate' : 'shrink-0'}>
                  {stopped.has(subtask.id)
                    ? active
                      ? 'Stopping…'
                      : 'Stopped by you'
                    : active
                      ? (atWork.get(subtask.id) ?? 'Working')
                      : subtask.status === 'ready'
                        ? 'Finished' // The owner accepts the whole task, not each step.
                        : taskStatusWord(subtask)}
                </span>
              </p>
              <StepRunOn
                step={subtask.title}
                runsOn={runsOn}
                onChange={runsOn.planned && onRunOn ? (runner) => onRunOn(subtask, runner) : undefined}
              />
              {subtask.summary ? (
                <p className="mt-1 line-clamp-3 text-muted-foreground">{wordsOnly(subtask.summary)}</p>
              ) : null}
            </div>
          </li>
        );
      })}
    </ol>
  );
}
