/*
 * Sums up a task in three titled parts: its properties, its labels and what it touches. It holds
 * no state and fetches nothing; all it shows is derived from the task on each render, mostly
 * through the shared vocabulary helpers. Properties without a value are left out, whereas labels
 * and targets keep their heading and say that there are none. Small local components give the
 * parts, chips and rows one common look.
 */
import { Tag } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ProjectTask } from '@/common/records/project-task';
import { roleLabel } from '@/common/tasks/roles.pure';
import {
  categoryMeta,
  isLeftAlone,
  subtaskProgress,
  taskStatusWord,
} from '@/common/tasks/task-vocabulary.pure';
import { attentionKind } from '@/common/tasks/whose-turn.pure';
import { RoleAvatar } from '@/src/components/agents/role-avatar';
import { Chip, cn, IconRenderer, StatusPill, type Tone } from '@/src/components/kit';
import { ProgressRing } from '@/src/components/tasks/goals/goal-line';
import { TargetChip } from '@/src/components/tasks/target-chip';

/**
 * A status not listed has no tone of its own, and StatusPill is then given undefined.
 * `isLeftAlone` is asked first, so a 'working' task that was left alone shows 'warning', not
 * 'accent'.
 */
const TONE: Partial<Record<string, Tone>> = {
  working: 'accent',
  checking: 'accent',
  ready: 'warning',
  accepted: 'success',
  failed: 'danger',
};

/** What is known about a task besides its plan: where it stands, what kind of work it is, and what it touches. */
export function TaskPropertiesPanel({
  task,
  agentType,
  stacked = false,
}: {
  task: ProjectTask;
  /** What the task's role runs on. */
  agentType?: string | null;
  /** It stands below what it belongs to, not beside it. */
  stacked?: boolean;
}) {
  const category = categoryMeta(task.category);
  // The text decides whether the row appears at all; the ring beside it draws from the two subtask
  // counts directly.
  const progress = subtaskProgress(task);
  // 'Needs approval' is added next to the status and doesn't replace it. Labels are keyed by their
  // own text and targets by kind plus app id, or `ref` where there is no app, so these have to be
  // unique within a task.
  return (
    <aside
      aria-label="About this task"
      className={cn('space-y-4 px-4 py-4', stacked ? 'border-t' : 'min-[1000px]:border-l')}
    >
      <Part title="Properties">
        <div className="space-y-2">
          <p className="flex flex-wrap items-center gap-1.5">
            <StatusPill
              label={taskStatusWord(task)}
              tone={isLeftAlone(task) ? 'warning' : TONE[task.status]}
            />
            {attentionKind(task) === 'task_approval' ? (
              <StatusPill label="Needs approval" tone="warning" />
            ) : null}
          </p>
          {progress ? (
            <Fact icon={<ProgressRing goal={{ taskDone: task.subtaskDone, taskTotal: task.subtaskTotal }} />}>
              {progress}
            </Fact>
          ) : null}
          {category ? (
            <Fact icon={<IconRenderer icon={category.icon} size={15} />}>{category.label}</Fact>
          ) : null}
          {task.role ? (
            <Fact icon={<RoleAvatar size="sm" role={task.role} agentType={agentType} />}>
              {roleLabel(task.role)}
            </Fact>
          ) : null}
        </div>
      </Part>
      <Chips
        title="Labels"
        none="None"
        chips={task.labels.map((label) => (
          <Chip key={label} quiet icon={<Tag aria-hidden="true" />}>
            {label}
          </Chip>
        ))}
      />
      <Chips
        title="Touches"
        none="Nothing yet"
        chips={task.targets.map((target) => (
          <TargetChip key={`${target.kind}:${target.appId ?? target.ref}`} target={target} />
        ))}
      />
    </aside>
  );
}

/**
 * The title is both the visible heading and the name of the section for screen readers.
 */
const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h3 className="mb-1.5 font-medium text-faint text-xs">{title}</h3>
    {children}
  </section>
);

/**
 * Takes finished elements, so the caller sets their keys. An empty array shows `none` in place of
 * the row.
 */
const Chips = ({ title, none, chips }: { title: string; none: string; chips: ReactNode[] }) => (
  <Part title={title}>
    {chips.length > 0 ? (
      <div className="flex flex-wrap gap-x-2 gap-y-1.5">{chips}</div>
    ) : (
      <p className="text-muted-foreground">{none}</p>
    )}
  </Part>
);

/**
 * The icon sits in a box of fixed size, which keeps the texts aligned although rings, avatars and
 * icons differ in size.
 */
const Fact = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <p className="flex items-center gap-2">
    <span className="grid size-5 shrink-0 place-items-center text-muted-foreground">{icon}</span>
    {children}
  </p>
);
