'use client';

import { RotateCcw, Square, Trash2 } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { ProjectTask } from '@/common/records/project-task';
import { Button, cn, Spinner } from '@/src/components/kit';
import { retryableTaskSteps } from '@/src/components/tasks/use-task-dispatch';

export interface SubtaskHandlers {
  onStop?: (subtask: ProjectTask) => unknown;
  onRetry?: (subtask: ProjectTask) => unknown;
  onRemove?: (subtask: ProjectTask) => unknown;
}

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
  const [busy, setBusy] = useState(false);
  const [asks, setAsks] = useState(false);
  useEffect(() => {
    if (!asks) return;
    const timer = setTimeout(() => setAsks(false), SURE_MS);
    return () => clearTimeout(timer);
  }, [asks]);

  const stops = active && onStop;
  const retries = !proposed && !active && (stopped || retryableTaskSteps([subtask]).length > 0) && onRetry;
  const removes = !active && !done && onRemove;
  if (!stops && !retries && !removes) return null;

  const run = (handler: (subtask: ProjectTask) => unknown) => async () => {
    setBusy(true);
    try {
      await handler(subtask);
    } finally {
      setBusy(false);
      setAsks(false);
    }
  };
  const title = `"${subtask.title}"`;
  const icon = (own: ReactNode) => (busy ? <Spinner className="text-inherit [&_svg]:size-3" /> : own);
  return (
    <div className="-mt-0.5 -mr-1.5 flex shrink-0 items-start">
      {stops ? (
        <Button
          variant="ghost"
          size="xs"
          disabled={busy}
          aria-label={`Stop ${title}`}
          title={`Stop ${title}`}
          onClick={run(stops)}
          className="text-danger hover:text-danger"
        >
          {icon(<Square aria-hidden="true" className="fill-current" />)}
          Stop
        </Button>
      ) : null}
      {retries ? (
        <Button
          variant="ghost"
          size="xs"
          disabled={busy}
          aria-label={`Try ${title} again`}
          title={`Try ${title} again`}
          onClick={run(retries)}
        >
          {icon(<RotateCcw aria-hidden="true" />)}
          Try again
        </Button>
      ) : null}
      {removes ? (
        <Button
          variant="ghost"
          size="xs"
          disabled={busy}
          aria-label={asks ? `Confirm removing ${title}` : `Remove ${title}`}
          title={asks ? `Remove ${title} from the plan` : `Remove ${title}`}
          onClick={asks ? run(removes) : () => setAsks(true)}
          className={cn(
            'text-faint',
            asks && 'bg-danger/12 text-danger hover:bg-danger/20 hover:text-danger',
          )}
        >
          {icon(<Trash2 aria-hidden="true" />)}
          {asks ? 'Remove it?' : 'Remove'}
        </Button>
      ) : null}
    </div>
  );
}
