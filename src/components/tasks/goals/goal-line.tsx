/*
 * Draws a goal as a single clickable row: a small ring for progress, the title with an optional
 * project name, and the sentence on where the goal stands. The ring can be used alone, as it needs
 * only the task counts and the parts. Both numbers and words come from the shared goal functions,
 * so nothing is kept here.
 */
import { ChevronRight } from 'lucide-react';
import type { Goal } from '@/common/records/goal';
import { goalFraction, goalSentence } from './goal-sentences.pure';

/** A goal as one line that leads to it. */
export function GoalLine({
  goal,
  projectName,
  onOpen,
}: {
  goal: Goal;
  projectName?: string | null;
  onOpen: () => void;
}) {
  return (
    <button
      type="button"
      onClick={onOpen}
      className="group bm-focus flex w-full items-center gap-3 rounded-md px-2 py-2 text-left hover:bg-accent"
    >
      <ProgressRing goal={goal} />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className="truncate font-medium">{goal.title}</span>
          {projectName ? <span className="shrink-0 text-faint text-xs">{projectName}</span> : null}
        </span>
        <span className="block truncate text-muted-foreground text-xs">{goalSentence(goal)}</span>
      </span>
      <ChevronRight aria-hidden="true" className="size-4 text-faint opacity-0 group-hover:opacity-100" />
    </button>
  );
}

const RADIUS = 7;
/**
 * The full circumference, about 43.98. At a fraction of 0.5 the dash is 21.99 long, and a gap of a
 * whole round keeps a second dash from showing.
 */
const ROUND = 2 * Math.PI * RADIUS;

/** How much of the work on a goal or a plan is done. Parts are planned one by one: one without any work yet is still ahead. */
export function ProgressRing({ goal }: { goal: Pick<Goal, 'taskDone' | 'taskTotal' | 'progress'> }) {
  const { taskDone, taskTotal, progress } = goal;
  // With 4 of 4 tasks done and one empty part ahead, 4 / 5 keeps the ring from closing and taking
  // the success colour.
  const ahead = progress?.filter(({ state, total }) => state !== 'done' && total === 0).length ?? 0;
  const fraction = goalFraction({ taskDone, taskTotal: (taskTotal ?? 0) + ahead }) ?? 0;
  const circle = { cx: 9, cy: 9, r: RADIUS, fill: 'none', strokeWidth: 2.5 };
  return (
    <svg aria-hidden="true" width={18} height={18} className="-rotate-90 shrink-0">
      <circle {...circle} stroke="var(--bm-fill-strong)" />
      {fraction > 0 ? (
        <circle
          {...circle}
          stroke={fraction === 1 ? 'var(--bm-success-dot)' : 'var(--bm-blue)'}
          strokeLinecap="round"
          strokeDasharray={`${fraction * ROUND} ${ROUND}`}
        />
      ) : null}
    </svg>
  );
}
