'use client';

import { RotateCcw, Square, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ProjectTask } from '@/common/records/project-task';
import { Button, cn, useBusy } from '@/src/components/kit';
import { retryableTaskSteps } from '@/src/components/tasks/use-task-dispatch';

/**
 * Each handler is also the switch for its button: where one is left out, that button doesn't
 * appear.
 */
export interface SubtaskHandlers {
  onStop?: (subtask: ProjectTask) => unknown;
  onRetry?: (subtask: ProjectTask) => unknown;
  onRemove?: (subtask: ProjectTask) => unknown;
}

/**
 * How long, in milliseconds, the question "Remove it?" stands before the button falls back to
 * "Remove".
 */
const SURE_MS = 4_000;

/** Stops a step of the plan, tries it again, or takes it out. */
export function SubtaskControls({
  subtask,
  active,
  done,
  proposed,
  stopped,
  onStop,
  onRetry,
  onRemove,
}: SubtaskHandlers & {
  subtask: ProjectTask;
  /** It runs now. */
  active: boolean;
  done: boolean;
  /** Its plan still waits for the owner. */
  proposed: boolean;
  /** The owner stopped it. */
  stopped: boolean;
}) {
  // Removing takes two presses: the first only sets this, the second runs the handler.
  const [asks, setAsks] = useState(false);
  useEffect(() => {
    if (!asks) return;
    const timer = setTimeout(() => setAsks(false), SURE_MS);
    // Clears the timer when the question is answered or the component goes away, so that an old
    // one can't cut short a question asked later.
    return () => clearTimeout(timer);
  }, [asks]);

  // One `busy` serves all the buttons, so while a handler runs, each one on show is marked as
  // loading.
  const [busy, run] = useBusy(async (handler: (subtask: ProjectTask) => unknown) => {
    try {
      // Handlers may return anything; awaiting also takes one that returns no promise.
      await handler(subtask);
    } finally {
      // In `finally`, so the question is withdrawn after a failure too, and another try has to be
      // confirmed again.
      setAsks(false);
    }
  });

  // `&&` gives back the handler itself, so these three values both decide whether a button shows
  // and are what it runs.
  const stops = active && onStop;
  // A step whose plan still waits for the owner can't be tried again, though it can be removed.
  // Otherwise it must be at rest, and either stopped by the owner or found retryable.
  const retries = !proposed && !active && (stopped || retryableTaskSteps([subtask]).length > 0) && onRetry;
  // A running step has to be stopped first, and a finished one stays in the plan. So a running
  // step offers at most Stop, and a stopped one that isn't done may offer both "Try again" and
  // "Remove".
  const removes = !active && !done && onRemove;
  // Without this, an empty box with its margins would be left in the row.
  if (!stops && !retries && !removes) return null;

  const title = `"${subtask.title}"`;
  return (
    <div className="-mt-0.5 -mr-1.5 flex shrink-0 items-start">
      {stops ? (
        <Button
          variant="ghost"
          size="xs"
          aria-label={`Stop ${title}`}
          title={`Stop ${title}`}
          onClick={() => run(stops)}
          loading={busy}
          icon={<Square aria-hidden="true" className="fill-current" />}
          className="text-danger hover:text-danger"
        >
          Stop
        </Button>
      ) : null}
      {retries ? (
        <Button
          variant="ghost"
          size="xs"
          aria-label={`Try ${title} again`}
          title={`Try ${title} again`}
          onClick={() => run(retries)}
          loading={busy}
          icon={<RotateCcw aria-hidden="true" />}
        >
          Try again
        </Button>
      ) : null}
      {removes ? (
        <Button
          variant="ghost"
          size="xs"
          aria-label={asks ? `Confirm removing ${title}` : `Remove ${title}`}
          title={asks ? `Remove ${title} from the plan` : `Remove ${title}`}
          onClick={() => (asks ? run(removes) : setAsks(true))}
          loading={busy}
          icon={<Trash2 aria-hidden="true" />}
          className={cn(
            'text-faint',
            asks && 'bg-danger/12 text-danger hover:bg-danger/20 hover:text-danger',
          )}
        >
          {asks ? 'Remove it?' : 'Remove'}
        </Button>
      ) : null}
    </div>
  );
}
