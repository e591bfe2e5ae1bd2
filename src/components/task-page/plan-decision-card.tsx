'use client';

import { useState } from 'react';
import type { ProjectTask, TaskRunner } from '@/common/records/project-task';
import { roleLabel } from '@/common/tasks/roles.pure';
import { categoryMeta } from '@/common/tasks/task-vocabulary.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { plural } from '@/common/text/title-case.pure';
import { stepRunsOn } from '@/src/components/conversation/thread/runner-line';
import { Button, ErrorNote, FoldArrow, IconRenderer, useBusyWith, useFailure } from '@/src/components/kit';
import { StepRunOn } from '@/src/components/tasks/step-run-on';

/**
 * Both the most steps listed and the limit for starting unfolded. A plan of 6 starts open; one of
 * 7 starts folded and, once opened, lists 6 with a link for the 1 that is left.
 */
const SHOWN = 6;

/** A plan that waits for the owner: what would be done, by whom, and the two answers to it. */
export function TaskDecisionCard({
  subtasks,
  filing,
  willRunOn,
  runnerError = false,
  onRetryRunners,
  onDecide,
  onRunOn,
  onShowSubtasks,
}: {
  subtasks: readonly ProjectTask[];
  /** The manager still writes the plan. */
  filing: boolean;
  /** What steps run on that name nothing of their own. */
  willRunOn?: Partial<TaskRunner>;
  /** The saved runners couldn't be read. */
  runnerError?: boolean;
  /**
   * Used only by the note that `runnerError` brings up.
   */
  onRetryRunners?: () => void;
  /** Rejects with the reason when the decision couldn't be recorded. */
  onDecide: (decision: 'approved' | 'declined') => Promise<unknown>;
  /**
   * Takes effect only on steps whose runner is still `planned`; without it all runners are
   * read-only.
   */
  onRunOn?: (subtask: ProjectTask, runner: Partial<TaskRunner>) => unknown;
  onShowSubtasks?: () => void;
}) {
  // The length counts on the first render only. A plan that grows from 4 to 8 steps while it is
  // being filed stays open, then shows 6 and a link for 2 more.
  const [open, setOpen] = useState(subtasks.length <= SHOWN);
  const [asked, during] = useBusyWith<'approved' | 'declined'>();
  /** Taken: the card goes as soon as the task says so, and asks for nothing until then. */
  const [decided, setDecided] = useState<'approved' | 'declined' | null>(null);
  // Covers the whole time from the click until the card goes: first the decision being sent, then
  // the one that was taken. Both buttons stay disabled throughout, so no second answer can follow
  // the first. A failure never sets `decided`, which lets the owner try again.
  const deciding = asked ?? decided;
  const [error, setError] = useFailure('Your decision on the plan');
  // Zero or negative for a short plan, such as -2 for 4 steps, hence the check for more than zero
  // before the link is shown.
  const more = subtasks.length - SHOWN;
  // Undefined leaves the buttons without a tooltip once the plan is filed.
  const wait = filing ? 'Wait for the manager to finish filing the plan.' : undefined;

  // Clears the last error before it sends anything, so an old reason doesn't stand beside a new
  // attempt. Both outcomes are handled in one `then`: the buttons ignore the returned promise, and
  // a rejection from `onDecide` would otherwise go unhandled. An empty message falls back to a
  // general sentence.
  const decide = async (decision: 'approved' | 'declined') => {
    setError(null);
    await during(decision, onDecide(decision)).then(
      () => setDecided(decision),
      (failure) => setError(messageOf(failure) || 'Your decision couldn’t be saved. Try again.'),
    );
  };
  // While folded, the header names the roles in place of the steps, each once: three steps by two
  // roles give two names. The error and both buttons stand outside the folding part, so the plan
  // can be answered, and a failure seen, without opening it. While filing, both answers are
  // disabled, as steps may still be added.
  return (
    <section
      aria-label="The plan"
      className="max-w-[40rem] overflow-hidden rounded-lg border border-(--bm-warning-dot)/45 bg-surface shadow-sm"
    >
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus -outline-offset-2 flex w-full items-center gap-2 px-4 py-3 text-left"
      >
        <span className="font-semibold text-base">The plan</span>
        <span className="text-faint text-xs">{plural(subtasks.length, 'subtask')}</span>
        {open ? null : (
          <span className="min-w-0 flex-1 truncate text-muted-foreground text-xs">
            {[...new Set(subtasks.map(({ role }) => roleLabel(role)))].join(', ')}
          </span>
        )}
        <FoldArrow open={open} className="ml-auto size-4 shrink-0 text-faint" />
      </button>
      <p className="px-4 pb-2 text-muted-foreground">
        Nothing has started, and nothing will until you say so. This is how the team would do it.
      </p>
      {open ? (
        <div className="px-4 pb-1">
          {runnerError ? (
            <ErrorNote
              className="mt-2"
              reason="Saved model assignments are unavailable."
              onRetry={onRetryRunners}
            />
          ) : null}
          <ol className="mt-2 divide-y">
            {subtasks.slice(0, SHOWN).map((subtask, index) => (
              <Step
                key={subtask.id}
                subtask={subtask}
                index={index}
                willRunOn={willRunOn}
                onRunOn={onRunOn && ((runner) => onRunOn(subtask, runner))}
              />
            ))}
          </ol>
          {more > 0 ? (
            <Button variant="link" size="xs" className="px-0" onClick={onShowSubtasks}>
              {plural(more, 'more subtask')} in the panel
            </Button>
          ) : null}
        </div>
      ) : null}
      {error ? <ErrorNote className="mx-4 mb-2" reason={error} /> : null}
      <footer className="flex flex-wrap items-center gap-2 border-t px-4 py-3">
        <Button
          size="sm"
          disabled={filing || deciding !== null}
          title={wait}
          onClick={() => decide('approved')}
        >
          {deciding === 'approved' ? 'Approving…' : 'Approve'}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          disabled={filing || deciding !== null}
          title={wait}
          onClick={() => decide('declined')}
        >
          Not now
        </Button>
        <p className="min-w-40 flex-1 text-right text-faint text-xs">
          {filing
            ? 'The manager is still writing — more steps may yet be added.'
            : 'You can still change the subtasks in the panel.'}
        </p>
      </footer>
    </section>
  );
}

/**
 * One row of the plan. It only displays the step and its runner; there are no controls to stop or
 * retry, since nothing has started yet.
 */
function Step({
  subtask,
  index,
  willRunOn,
  onRunOn,
}: {
  subtask: ProjectTask;
  /**
   * Counts from zero and is shown from one with two digits: 0 becomes '01' and 11 becomes '12'.
   */
  index: number;
  willRunOn?: Partial<TaskRunner>;
  /**
   * Already bound to its subtask by the card, so it takes the runner alone.
   */
  onRunOn?: (runner: Partial<TaskRunner>) => unknown;
}) {
  // A step without a known category has no icon, and its text moves left into that space.
  const category = categoryMeta(subtask.category);
  // `planned` decides whether the runner can be changed. If it isn't set, StepRunOn gets no
  // `onChange`, even when the card was given a handler.
  const runsOn = stepRunsOn(subtask, willRunOn);
  return (
    <li className="flex items-start gap-2.5 py-2">
      <span className="w-5 shrink-0 pt-px text-faint text-xs tabular-nums">
        {String(index + 1).padStart(2, '0')}
      </span>
      {category ? (
        <span title={category.label} className="pt-0.5 text-muted-foreground">
          <IconRenderer icon={category.icon} size={15} strokeWidth={1.75} />
        </span>
      ) : null}
      <div className="min-w-0 flex-1">
        <p>{subtask.title}</p>
        <div className="flex min-w-0 items-center gap-2 text-faint text-xs">
          <span className="shrink-0">{roleLabel(subtask.role)}</span>
          <StepRunOn step={subtask.title} runsOn={runsOn} onChange={runsOn.planned ? onRunOn : undefined} />
        </div>
      </div>
    </li>
  );
}
