'use client';

import {
  DndContext,
  DragOverlay,
  KeyboardSensor,
  PointerSensor,
  useDraggable,
  useDroppable,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import {
  Circle,
  CircleAlert,
  CircleCheck,
  CircleDashed,
  CircleDot,
  Eye,
  type LucideIcon,
  PackageCheck,
  Plus,
  UserCheck,
} from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { ProjectTask } from '@/common/records/project-task';
import { onceWorkIsPlanned } from '@/src/components/composer/autonomy.pure';
import { usePlanAutonomy } from '@/src/components/composer/plan-autonomy';
import {
  Button,
  cn,
  EmptyState,
  PageHeading,
  PanelFailed,
  panelFailure,
  Skeleton,
  useScrolledTo,
} from '@/src/components/kit';
import { countWithEarlier, EarlierTasks } from '@/src/components/tasks/earlier-tasks';
import { AWAITING, boardColumnLabel, COLUMNS, type ColumnId, mayStandIn } from './board.pure';
import { ANNOUNCEMENTS, columnByColumn, columnUnder, INSTRUCTIONS, KEYS } from './drag-keys';
import { NewTaskDialog } from './new-task-dialog';
import { TaskCard } from './task-card';
import { useBoard } from './use-board';
import { usePlanRequest } from './use-plan-request';

/**
 * Typed by ColumnId, so a new column doesn't compile until it has an icon and a colour. The colour
 * shows only while the column has cards; an empty one is drawn faint.
 */
const LOOK: Record<ColumnId, [icon: LucideIcon, colour: string]> = {
  awaiting: [UserCheck, 'text-warning'],
  backlog: [CircleDashed, 'text-faint'],
  todo: [Circle, 'text-faint'],
  working: [CircleDot, 'text-link'],
  checking: [Eye, 'text-success'],
  failed: [CircleAlert, 'text-warning'],
  ready: [PackageCheck, 'text-warning'],
  accepted: [CircleCheck, 'text-faint'],
};

/** The project's tasks in the columns that work passes through. */
export function ProjectBoard({ projectId, views }: { projectId: string; views?: ReactNode }) {
  const { columns, isEmpty, loading, error, reload, move, add, earlier, readEarlier } = useBoard(projectId);
  const requestPlan = usePlanRequest(projectId);
  // Used only for the sentence in the empty state, which tells what happens once the work is
  // planned.
  const [autonomy] = usePlanAutonomy(projectId);
  const [filing, setFiling] = useState(false);
  // The task under way in a drag, null at other times. The overlay draws it, and the columns use
  // it to tell whether they may take it.
  const [carried, setCarried] = useState<ProjectTask | null>(null);
  const sensors = useSensors(
    // A press that doesn't travel opens the task.
    useSensor(PointerSensor, { activationConstraint: { distance: 6 } }),
    useSensor(KeyboardSensor, { keyboardCodes: KEYS, coordinateGetter: columnByColumn }),
  );
  // A failed reading takes the panel's place only while there are no tasks to show. Once some were
  // read, a later failure leaves the board standing.
  const failure = isEmpty ? panelFailure(error) : null;
  // Stands in one of two places: in the heading when there are tasks, in the empty state when
  // there are none.
  const newTask = (
    <Button size="sm" onClick={() => setFiling(true)}>
      <Plus aria-hidden="true" />
      New task
    </Button>
  );
  // An empty board shows the failure, the skeleton or the invitation to file a task. The
  // invitation waits until loading is over, so it doesn't appear before it is known that there are
  // no tasks.
  return (
    <div className="flex h-full flex-col">
      <PageHeading title="Board" beside={views} className="px-8 pb-3">
        {isEmpty ? null : newTask}
      </PageHeading>
      {failure ? <PanelFailed failure={failure} onRetry={reload} /> : null}
      {loading ? <LoadingColumns /> : null}
      {isEmpty && !failure && !loading ? (
        <EmptyState icon={<CircleDashed />} title="No tasks yet" action={newTask}>
          Say what should change. The manager plans the work, and {onceWorkIsPlanned(autonomy)}.
        </EmptyState>
      ) : null}
      {isEmpty ? null : (
        <DndContext
          id="board"
          sensors={sensors}
          collisionDetection={columnUnder}
          accessibility={{ announcements: ANNOUNCEMENTS, screenReaderInstructions: INSTRUCTIONS }}
          onDragStart={({ active }) => setCarried(active.data.current as ProjectTask)}
          onDragCancel={() => setCarried(null)}
          onDragEnd={({ active, over }) => {
            // Done first, so that the overlay goes away wherever the card was dropped.
            setCarried(null);
            // This is the task that MovableCard gave to `useDraggable` as its data, which is what
            // makes the cast hold.
            const task = active.data.current as ProjectTask;
            if (over && over.id !== task.status) void move(task.id, String(over.id));
          }}
        >
          <div className="flex min-h-0 flex-1 gap-2 overflow-x-auto px-8 pb-4">
            {COLUMNS.map((id) => (
              <Column
                key={id}
                id={id}
                tasks={columns[id]}
                projectId={projectId}
                carried={carried}
                earlier={id === 'accepted' ? earlier : 0}
                onEarlier={readEarlier}
              />
            ))}
          </div>
          <DragOverlay dropAnimation={null}>
            {carried ? (
              <TaskCard task={carried} projectId={projectId} className="rotate-1 shadow-lg" />
            ) : null}
          </DragOverlay>
        </DndContext>
      )}
      {filing ? (
        <NewTaskDialog
          projectId={projectId}
          onCreated={(task) => {
            // Put on the board before planning is asked for, so the card is there even if that
            // request is refused.
            add(task);
            return requestPlan(task);
          }}
          onClose={() => setFiling(false)}
        />
      ) : null}
    </div>
  );
}

/** More than a column has room for. */
const CARDS = 15;

interface ColumnProps {
  /**
   * Also the droppable's id, and so the status that a card dropped here is moved to.
   */
  id: ColumnId;
  tasks: readonly ProjectTask[];
  projectId: string;
  /**
   * Whatever is being dragged on the board, from this column or another.
   */
  carried: ProjectTask | null;
  /** How many more there are than those that were read; null where nobody knows. */
  earlier: number | null;
  /**
   * Handed to each column, but the board passes 0 as `earlier` to the others, so only the accepted
   * column can offer it.
   */
  onEarlier: () => void;
}

/** A column without tasks is a narrow strip, so that the others have room; cards can still be put there. */
function Column({ id, tasks, projectId, carried, earlier, onEarlier }: ColumnProps) {
  // `shown` is the part of the tasks that is drawn, while the heading counts all of `tasks`. As
  // long as there is an `end`, the button for earlier tasks is held back, so that those already
  // read come first.
  const [shown, end] = useScrolledTo(tasks, CARDS);
  // dnd-kit leaves disabled droppables out when it looks for what a card is over. A column that
  // may not hold the carried task is therefore neither highlighted nor reported to `onDragEnd`.
  // With nothing carried, the column stays enabled.
  const { setNodeRef, isOver } = useDroppable({ id, disabled: carried !== null && !mayStandIn(id, carried) });
  const [Icon, colour] = LOOK[id];
  const label = boardColumnLabel(id);
  const empty = tasks.length === 0;
  // The droppable ref sits on the section and not on the list, because an empty column has no list
  // and must still take cards.
  return (
    <section
      ref={setNodeRef}
      aria-label={label}
      className={cn(
        'flex flex-col rounded-lg bg-muted/70 transition-colors',
        empty ? 'w-10 shrink-0 items-center' : 'min-w-60 max-w-96 flex-1',
        isOver && carried && 'bg-primary-soft ring-1 ring-primary/40',
      )}
    >
      <h2
        className={cn(
          'flex shrink-0 items-center gap-2 font-medium text-xs',
          empty ? 'px-3 text-faint [writing-mode:vertical-rl]' : 'h-10 px-3',
        )}
      >
        <Icon aria-hidden="true" className={cn('size-3.5 shrink-0', empty ? 'text-faint' : colour)} />
        {label}
        {empty ? null : (
          <span className="font-normal text-faint tabular-nums">
            {countWithEarlier(tasks.length, earlier)}
          </span>
        )}
      </h2>
      {empty ? null : (
        <ul className="min-h-0 flex-1 space-y-2 overflow-y-auto px-2 pb-2 [scrollbar-width:thin]">
          {shown.map((task) => (
            <li key={task.id}>
              {id === AWAITING ? (
                <TaskCard task={task} projectId={projectId} />
              ) : (
                <MovableCard task={task} projectId={projectId} />
              )}
            </li>
          ))}
          {end}
          {end || earlier === 0 ? null : (
            <li>
              <EarlierTasks onClick={onEarlier} />
            </li>
          )}
        </ul>
      )}
    </section>
  );
}

/**
 * Makes a card draggable. Cards in the awaiting column are drawn without this wrapper, so they
 * can't be carried away.
 */
function MovableCard({ task, projectId }: { task: ProjectTask; projectId: string }) {
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, isDragging } = useDraggable({
    id: task.id,
    data: task,
  });
  // The listeners go on the whole article, so it can be grabbed anywhere. The title link is the
  // activator: dnd-kit's keyboard sensor then starts only when the key is pressed on that link,
  // not on another control in the card. Of the attributes only the description is passed on, since
  // the others would announce the link as a button.
  return (
    <TaskCard
      ref={setNodeRef}
      task={task}
      projectId={projectId}
      dragging={isDragging}
      titleRef={setActivatorNodeRef}
      titleProps={{ 'aria-describedby': attributes['aria-describedby'] }}
      {...listeners}
    />
  );
}

/**
 * Uses the widths of a filled column, so that little shifts when the tasks arrive.
 */
const LoadingColumns = () => (
  <div className="flex gap-2 px-8">
    {[1, 2, 3, 4].map((column) => (
      <Skeleton key={column} className="h-72 min-w-60 max-w-96 flex-1 rounded-lg" />
    ))}
  </div>
);
