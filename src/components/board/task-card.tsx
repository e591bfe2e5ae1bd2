'use client';

import { Check, CircleAlert } from 'lucide-react';
import Link from 'next/link';
import type { ComponentProps, ReactNode, Ref } from 'react';
import type { ProjectTask, TaskBrief } from '@/common/records/project-task';
import { WITHOUT_PLAN } from '@/common/tasks/attention-words.pure';
import {
  agentLine,
  categoryMeta,
  isLeftAlone,
  isPutOff,
  isUndecided,
} from '@/common/tasks/task-vocabulary.pure';
import { canBeApproved, isBeingPlanned, proposalState } from '@/common/tasks/task-work';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { RoleAvatar } from '@/src/components/agents/role-avatar';
import { taskHref } from '@/src/components/common/page-links.pure';
import {
  Button,
  Chip,
  cn,
  ErrorNote,
  IconRenderer,
  labelChipStyle,
  labelColor,
  StatusDot,
} from '@/src/components/kit';
import { TargetChip } from '@/src/components/tasks/target-chip';
import { presentTask } from '@/src/components/tasks/task-presentation.pure';
import { usePlanDecision } from '@/src/components/tasks/use-plan-decision';
import { type Priority, priorityOf } from './board.pure';

/**
 * Labels beyond this are only counted: five labels give three chips and “+2”.
 */
const MOST_LABELS = 3;

/** How a card draws what is said of a task; null for what it has no room for, or draws with something else. */
const DRAWN = {
  title: null,
  summary: null,
  // `satisfies` checks that each part of a TaskBrief has an entry, yet keeps the exact type of
  // each one. That is why the card can call `DRAWN.category(task)` without testing for null first.
  category: ({ category }) => {
    const kind = categoryMeta(category);
    return kind ? (
      <span className="flex min-w-0 items-center gap-1">
        <IconRenderer icon={kind.icon} size={13} strokeWidth={1.75} className="shrink-0" />
        <span className="truncate">{kind.label}</span>
      </span>
    ) : null;
  },
  priority: ({ priority }) => <PriorityChip priority={priorityOf(priority)} />,
  // Either of the two is enough for an avatar; with neither, nothing is drawn.
  role: ({ role, agentType }) =>
    role || agentType ? <RoleAvatar size="sm" role={role} agentType={agentType} /> : null,
  // The kind is part of the key, so that an app and a setup entry with the same identifier,
  // 'app:x' and 'infra:x', stay apart.
  targets: ({ targets }) =>
    targets.map((target) => (
      <TargetChip key={`${target.kind}:${target.appId ?? target.ref}`} target={target} />
    )),
  labels: ({ labels }) => <Labels labels={labels} />,
  dependsOn: null,
  scopePaths: null,
  estimate: null,
  attachments: null,
  goalId: null,
  phase: null,
  channelId: null,
} satisfies Record<TaskBrief, ((task: ProjectTask) => ReactNode) | null>;

/** A task on the board: what it is, who does it, how far it is, and whether its owner has to act. */
export function TaskCard({
  task,
  projectId,
  dragging = false,
  titleRef,
  titleProps,
  className,
  ...rest
}: ComponentProps<'article'> & {
  task: ProjectTask;
  projectId: string;
  /** It stays behind, faded, while its likeness is carried around. */
  dragging?: boolean;
  /**
   * Points to the title link. The article's own ref comes in with `rest`, along with the drag
   * listeners.
   */
  titleRef?: Ref<HTMLAnchorElement>;
  /**
   * Spread after `href` and `draggable`, so it can replace those, but before `className`, which it
   * can't.
   */
  titleProps?: Partial<ComponentProps<'a'>>;
}) {
  const { key, status, subtaskTotal, subtaskDone } = task;
  const awaiting = isUndecided(task);
  // An undecided task is marked whatever its category. An incident keeps the mark after the
  // decision, for instance while it is 'working', and loses it once it is accepted.
  const needsCare = awaiting || (task.category === 'incident' && status !== 'accepted');
  // The link's `after:` layer covers the whole article, which is `relative` for that reason, so a
  // click anywhere on the card opens the task. `draggable={false}` keeps the browser's own
  // dragging of links from getting in the way of dnd-kit.
  return (
    <article
      className={cn(
        'relative rounded-lg border bg-raised p-3 shadow-sm transition-[border-color,opacity] hover:border-input',
        needsCare && 'border-(--bm-warning-dot)/45 hover:border-(--bm-warning-dot)/70',
        dragging && 'opacity-40',
        className,
      )}
      {...rest}
    >
      <p className="flex h-5 items-center gap-1.5 text-faint text-xs">
        {key ? <span className="shrink-0">{key}</span> : null}
        {DRAWN.category(task)}
        <span className="flex-1" />
        {DRAWN.priority(task)}
        {DRAWN.role(task)}
      </p>
      <Link
        ref={titleRef}
        href={taskHref(task, projectId)}
        draggable={false}
        {...titleProps}
        className="mt-1 block font-medium outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:ring-2 focus-visible:after:ring-ring"
      >
        {task.title}
      </Link>
      {awaiting ? <Proposal task={task} projectId={projectId} /> : null}
      {isPutOff(task) ? <Line>Parked — you said not now.</Line> : null}
      <Progress task={task} />
      <p className="mt-2 flex flex-wrap items-center gap-1 empty:hidden">
        {DRAWN.targets(task)}
        {DRAWN.labels(task)}
        {subtaskTotal > 0 ? (
          <span title="Finished subtasks" className="ml-auto text-faint text-xs tabular-nums">
            {subtaskDone}/{subtaskTotal}
          </span>
        ) : null}
      </p>
    </article>
  );
}

/**
 * A label is its own React key, so a task is expected to have each label once.
 */
const Labels = ({ labels }: Pick<ProjectTask, 'labels'>) => (
  <>
    {labels.slice(0, MOST_LABELS).map((label) => (
      <Chip
        key={label}
        style={labelChipStyle(labelColor(label))}
        icon={<span aria-hidden="true" className="size-1.5 shrink-0 rounded-full bg-current" />}
      >
        {label}
      </Chip>
    ))}
    {labels.length > MOST_LABELS ? (
      <span className="text-faint text-xs">+{labels.length - MOST_LABELS}</span>
    ) : null}
  </>
);

const Line = ({ className, children }: { className?: string; children: ReactNode }) => (
  <p className={cn('mt-1 flex items-center gap-1.5 text-muted-foreground text-xs', className)}>{children}</p>
);

/** A plan can only be approved once it has steps. */
function Proposal({ task, projectId }: { task: ProjectTask; projectId: string }) {
  const { id, title, subtaskTotal } = task;
  // `deciding` names the decision on its way and is null when there is none. Both buttons are
  // disabled meanwhile, so that a second answer can't overtake the first.
  const { deciding, error, decide } = usePlanDecision(projectId);
  if (!canBeApproved(task)) {
    const state = proposalState(task);
    // A plan counts as on its way when it is 'proposed' but can't be approved yet, or while the
    // task is being planned. The exception is 'asks': planning that has come to a question gets
    // the note for that state, since waiting alone wouldn't bring the plan.
    const isMade = state === 'proposed' || (isBeingPlanned(task.work) && state !== 'asks');
    const note = isMade ? 'Waiting for the plan.' : WITHOUT_PLAN[state];
    return <Line className="text-warning">{note}</Line>;
  }
  // The row of buttons is `relative` and comes after the title, which puts it above the link's
  // layer. Without that, a click on Approve would open the task.
  return (
    <>
      <Line className="text-warning">{plural(subtaskTotal, 'subtask')} proposed. Nothing running.</Line>
      {error ? <ErrorNote compact className="mt-1" reason={error} /> : null}
      <div className="relative mt-2 flex gap-1.5">
        <Button
          size="xs"
          aria-label={`Approve: ${title}`}
          disabled={deciding !== null}
          onClick={() => void decide(id, 'approved')}
        >
          <Check aria-hidden="true" />
          {deciding === 'approved' ? 'Approving…' : 'Approve'}
        </Button>
        <Button
          size="xs"
          variant="ghost"
          aria-label={`Not now: ${title}`}
          disabled={deciding !== null}
          onClick={() => void decide(id, 'declined')}
        >
          Not now
        </Button>
      </div>
    </>
  );
}

/**
 * Draws one line at most, and the first case that fits wins: stopped or asking, then the agent at
 * work, then the day of acceptance, then approved but still queued, then sent back. Changing the
 * order changes what a card says when several cases hold.
 */
function Progress({ task }: { task: ProjectTask }) {
  const { state, statusText } = presentTask(task);
  // A stopped task in the failed column isn't reported again here, unless `isLeftAlone` holds for
  // it.
  const hasStopped = isLeftAlone(task) || (state === 'stopped' && task.status !== 'failed');
  // Attention without a question isn't enough; such a task goes on to the cases below.
  const asks = state === 'needs_attention' && task.work.questions.length > 0;
  // What its plan waits for stands there already, and so does that it was put off.
  const isSaid = isUndecided(task) || (isPutOff(task) && !asks);
  // Returns even when the line would only repeat another, so that no later case speaks for a task
  // that has stopped or asks. A task that was put off still gets its line when it has a question.
  if (hasStopped || asks) return isSaid ? null : <Line className="text-warning">{statusText}</Line>;
  // Only a working task names its agent. If there is no such line, the later cases are still
  // tried.
  const who = task.status === 'working' ? agentLine(task) : null;
  if (who) {
    return (
      <Line>
        <StatusDot status="success" size={6} />
        <span className="truncate">{who}</span>
      </Line>
    );
  }
  if (task.status === 'accepted' && task.acceptedAt) {
    // A time that can't be read gives an invalid date, whose `getTime()` is NaN. The tick then
    // stands alone instead of next to “Invalid Date”. The undefined locale leaves the order of day
    // and month to the reader's settings.
    const date = new Date(readTime(task.acceptedAt));
    return (
      <Line className="text-success">
        <Check aria-label="Accepted" className="size-3.5" />
        {Number.isNaN(date.getTime())
          ? null
          : date.toLocaleDateString(undefined, { day: 'numeric', month: 'short' })}
      </Line>
    );
  }
  // Tells the owner that an approved task is waiting its turn, as the proposal is no longer drawn
  // once it is decided.
  if (task.approvalState === 'approved' && state === 'queued') return <Line>{statusText}</Line>;
  if (task.status === 'checking' && task.resultSummary) {
    return (
      <Line className="text-warning">
        <CircleAlert aria-hidden="true" className="size-3.5" />
        sent back once
      </Line>
    );
  }
  return null;
}

const TONE = { danger: 'text-danger', attention: 'text-warning', quiet: 'text-faint' };

/**
 * A priority without a tone gets no chip at all, so ordinary cards stay quiet.
 */
function PriorityChip({ priority: { label, bars, tone } }: { priority: Priority }) {
  if (!tone) return null;
  return (
    <span className={cn('flex shrink-0 items-center gap-1 text-2xs', TONE[tone])}>
      <svg aria-hidden="true" width={13} height={9} fill="currentColor">
        {[1, 2, 3, 4].map((bar) => {
          // Heights run from 3.6 for the first bar to 8.4 for the fourth, and `y` is 9 minus the
          // height, so all stand on the same baseline. The last one starts at 10.5 and is 2.5
          // wide, which ends at the svg's width of 13. With `bars` at 2, the first two are solid
          // and the others faint.
          const height = 2 + 1.6 * bar;
          return (
            <rect
              key={bar}
              x={(bar - 1) * 3.5}
              y={9 - height}
              width={2.5}
              height={height}
              rx={0.75}
              opacity={bar <= bars ? 1 : 0.25}
            />
          );
        })}
      </svg>
      {label}
    </span>
  );
}
