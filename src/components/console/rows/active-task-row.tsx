'use client';

import { ArrowUpRight, CircleDashed, Play } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import type { ConsoleActiveTask } from '@/common/daemon/console';
import type { ConsoleSession } from '@/src/components/console/guidance.pure';
import { Button, cn, FoldArrow, IconButton } from '@/src/components/kit';
import { presentTask } from '@/src/components/tasks/task-presentation.pure';
import { STARTING_TIMEOUT_MS, useStartTask } from '@/src/components/tasks/use-task-dispatch';
import { ROW_BUTTON, RowFrame, type Variant } from './marks';
import { TaskSteps } from './step-lines';

/** A task in flight, with its steps for whoever wants to see them. */
export function ActiveTaskRow({
  task,
  sessions = [],
  projectId,
  canContinue: mayContinue = false,
  onChanged,
  routing = false,
  onOpen,
  variant = 'notch',
}: {
  task: ConsoleActiveTask;
  /** The live runs of the project. */
  sessions?: readonly ConsoleSession[];
  /**
   * The Continue button needs it to start the task, so it is left out without one.
   */
  projectId?: string;
  /** Offers to go on with a task that nobody is on. */
  canContinue?: boolean;
  /**
   * Called after each try to start the task, whether or not it worked.
   */
  onChanged?: () => void;
  /** The way to the task is being made. */
  routing?: boolean;
  /**
   * Belongs to the arrow at the end of the row. A click on the title folds the steps in or out
   * instead.
   */
  onOpen: () => void;
  variant?: Variant;
}) {
  // Ties the button to the region it unfolds. That region stays in the page while closed, so
  // `aria-controls` has something to point at, but the steps inside are mounted only when open.
  const stepsId = useId();
  const [open, setOpen] = useState(false);
  const { taskId, title, status, key, subtaskDone, subtaskTotal } = task;
  // Decides the colour of the row and takes the Continue button away once somebody is on the task.
  const live = task.work.workers.length > 0;
  // What has no plan is planned on its own page.
  const canContinue = mayContinue && subtaskTotal > 0;
  // A task being checked by a live worker is presented as a check under way. The counts are 0 of
  // 0, as the row has no figures for it.
  const { statusText } = presentTask(task, {
    verification: status === 'checking' && live ? { passed: 0, total: 0, running: true } : null,
    canResume: canContinue,
  });
  // Reads like "3/5 steps". Without subtasks it is null, which the line below the title filters
  // out so that no stray dot is left.
  const steps = subtaskTotal > 0 ? `${subtaskDone}/${subtaskTotal} steps` : null;
  return (
    <RowFrame
      variant={variant}
      icon={
        <CircleDashed aria-hidden="true" className={live ? 'size-4.5 text-link' : 'size-4.5 text-faint'} />
      }
      trailing={
        <IconButton
          size="xs"
          label={`Open ${title} in its channel`}
          title="Open task in its channel"
          onClick={onOpen}
          loading={routing}
        >
          <ArrowUpRight />
        </IconButton>
      }
    >
      <button
        type="button"
        aria-expanded={open}
        aria-controls={stepsId}
        title={open ? 'Hide task details' : 'Show task details'}
        onClick={() => setOpen(!open)}
        className={cn(ROW_BUTTON, 'flex items-start gap-2')}
      >
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{title}</span>
          <span className={cn('block truncate text-xs', live ? 'text-link' : 'text-muted-foreground')}>
            {[statusText, steps, key].filter(Boolean).join(' · ')}
          </span>
        </span>
        <FoldArrow open={open} className="mt-0.5 size-4 shrink-0 text-faint" />
      </button>
      {canContinue && projectId && !live ? (
        <ContinueTask taskId={taskId} projectId={projectId} onChanged={onChanged} />
      ) : null}
      <div id={stepsId} hidden={!open} className="mt-1">
        {open ? <TaskSteps taskId={taskId} sessions={sessions} variant={variant} /> : null}
      </div>
    </RowFrame>
  );
}

/** Goes away as soon as an agent is on the task; until then it says what keeps one from it. */
function ContinueTask({
  taskId,
  projectId,
  onChanged,
}: {
  taskId: string;
  projectId: string;
  onChanged?: () => void;
}) {
  const start = useStartTask(projectId);
  const [starting, setStarting] = useState(false);
  const [message, setMessage] = useState<string | null>(null);

  // Gives up on a start that no agent followed. If a worker shows up first, the row drops this
  // component and the cleanup stops the timer; the cleanup also runs when `starting` is turned off
  // by a refused start.
  useEffect(() => {
    if (!starting) return;
    const timer = setTimeout(() => {
      setStarting(false);
      setMessage('No agent appeared yet. Try again, or open the task for details.');
    }, STARTING_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [starting]);

  const press = async () => {
    setStarting(true);
    // Clears the reason of the last try, so it doesn't stand beside a button that is loading
    // again.
    setMessage(null);
    const { started, reason } = await start(taskId);
    // A start that went through leaves `starting` on. The button keeps loading until a worker
    // appears on the task or the timer ends the wait, since being accepted doesn't yet mean that
    // an agent is there.
    if (!started) {
      setStarting(false);
      setMessage(reason || 'No agent could start this task yet.');
    }
    onChanged?.();
  };
  return (
    <div className="mt-1.5 flex items-center gap-2">
      <Button size="xs" variant="outline" onClick={press} loading={starting} icon={<Play />}>
        {starting ? 'Starting…' : 'Continue'}
      </Button>
      {message ? (
        <span role="status" className="text-muted-foreground text-xs">
          {message}
        </span>
      ) : null}
    </div>
  );
}
