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
import { Circle, CircleCheck, CircleDot, Eye, type LucideIcon, Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { to } from '@/common/daemon/routes';
import type { WorkItemRow } from '@/common/records/work-item';
import {
  isStatus,
  STATUS_META,
  WORK_ITEM_STATUSES,
  type WorkItemStatus,
} from '@/common/tasks/work-items.pure';
import { columnByColumn, columnUnder, KEYS } from '@/src/components/board/drag-keys';
import {
  Button,
  cn,
  ErrorNote,
  IconButton,
  PageHeading,
  PanelFailed,
  panelFailure,
  Skeleton,
  useFailure,
} from '@/src/components/kit';
import { isLocalBoardMode, resetLocalBoard, setLocalBoardMode } from '@/src/quarn-client/local-board';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { WorkItemCard } from './work-item-card';
import { WorkItemDialog } from './work-item-dialog';

/** Agents move cards too. */
const LOOK_MS = 10_000;

/**
 * The record is keyed by the status type, so a status added there without a look here doesn't
 * compile.
 */
const LOOK: Record<WorkItemStatus, [icon: LucideIcon, colour: string]> = {
  backlog: [Circle, 'text-faint'],
  'in-progress': [CircleDot, 'text-link'],
  'in-review': [Eye, 'text-warning'],
  done: [CircleCheck, 'text-success'],
};

/**
 * The columns are registered for dropping under their status, so the id that a drag reports is a
 * status as well. Away from them there is no id, and the text says "no column".
 */
const nameOf = (status: string | number | undefined) =>
  isStatus(status) ? STATUS_META[status].label : 'no column';
const ACCESSIBILITY = {
  screenReaderInstructions: {
    draggable:
      'Press Space to move this card to another column, then the left and right arrow keys. Space puts it down, Escape leaves it where it was.',
  },
  announcements: {
    onDragStart: () => 'Card picked up.',
    onDragOver: ({ over }: { over: { id: string | number } | null }) => `Over ${nameOf(over?.id)}.`,
    // Letting go outside the columns also counts as an end, not as a cancel, so both outcomes need
    // words here.
    onDragEnd: ({ over }: { over: { id: string | number } | null }) =>
      over ? `Card put down on ${nameOf(over.id)}.` : 'Card left where it was.',
    onDragCancel: () => 'Card left where it was.',
  },
};

const NO_ROOM =
  'There is no room for sample cards in this window’s storage. Free some space on this computer, then try again.';

/**
 * A move made on this board that the list may not show yet. Without `since` it is still being
 * saved, and wins over whatever is read.
 */
interface Move {
  status: WorkItemStatus;
  /** When it was saved: what was read of the card since has it. */
  since?: string;
}

/** The cards of a project: what people and agents noted to be done, by how far it is. */
export function WorkItemBoard({ projectId, views }: { projectId: string; views?: ReactNode }) {
  const call = useQuarnAction();
  // The stored mode is read for the first render only. After that `tryOut` changes both, and has
  // to keep them in step.
  const [trying, setTrying] = useState(() => isLocalBoardMode(projectId));
  const { data, error, loading, reload } = useQuarnFetch(
    to('/projects/:projectId/work-items', { projectId }),
    { refreshMs: LOOK_MS },
  );
  // The map is replaced, never changed in place: React compares the reference and would skip a
  // render otherwise.
  const [moves, setMoves] = useState<ReadonlyMap<string, Move>>(new Map());
  const [refusal, setRefusal] = useFailure('Board');
  const [carried, setCarried] = useState<WorkItemRow | null>(null);
  // `null` means closed. An empty object opens a new card without a column, `{ status }` one for
  // that column, and `{ item }` a card that exists.
  const [open, setOpen] = useState<{ item?: WorkItemRow; status?: WorkItemStatus } | null>(null);
  // A pointer has to travel 6 pixels before a drag begins. A press that moves less remains a click
  // and opens the card.
  const sensors = useSensors(
    useSensor(PointerSensor, { activationConstraint: { distance: 6 } }),
    useSensor(KeyboardSensor, { keyboardCodes: KEYS, coordinateGetter: columnByColumn }),
  );
  // What was moved here is laid over what was read, until the reading has caught up. Say a move
  // was saved at 10:00:05: a row from 10:00:03 is shown in the column of that move, while a row
  // from 10:00:05 or later stands as it was read. So a later move by somebody else shows, even
  // though the old entry is still in the map.
  const items = (data ?? []).map((item) => {
    const own = moves.get(item.id);
    const isRead = !own || (own.since !== undefined && item.updatedAt >= own.since);
    return isRead ? item : { ...item, status: own.status };
  });
  // When a repeated reading fails while cards are there, they stay on the screen. The panel for
  // failures is for a board that has nothing to show.
  const failure = data ? null : panelFailure(error);

  // The mode is stored first, and nothing else changes if that fails: the board stays on the side
  // it was on and says why. On the way out the sample cards are dropped only after the mode is
  // off. The reading at the end replaces the list of the other side.
  const tryOut = (on: boolean) => {
    const isKept = setLocalBoardMode(projectId, on);
    setRefusal(isKept ? null : NO_ROOM);
    if (!isKept) return;
    if (!on) resetLocalBoard(projectId);
    setTrying(on);
    reload();
  };
  // The card jumps at once, before the request is answered. A refusal takes the entry away again,
  // which puts the card back where the last reading has it.
  const move = async ({ id, status: before }: WorkItemRow, status: WorkItemStatus) => {
    // Dropped on its own column, a card needs no request.
    if (status === before) return;
    setRefusal(null);
    // This object is also the mark of this one move: the check after the reply compares by
    // identity, not by status.
    const own: Move = { status };
    setMoves((known) => new Map(known).set(id, own));
    const reply = await call({
      path: to('/projects/:projectId/work-items/:cardId', { projectId, cardId: id }),
      method: 'PATCH',
      body: { status },
    });
    // The map may have changed during the request, so the newest one is taken from React and not
    // from this closure. If a card went to "in-review" and then on to "done" before the first
    // answer, that answer finds another object here and leaves it alone.
    setMoves((known) => {
      // Moved on meanwhile, the card stands where it was brought last.
      if (known.get(id) !== own) return known;
      // A saved move stays in the map with the time of its saving, because a reading that began
      // earlier may still arrive with the old status. Deleting it here would let the card jump
      // back for a moment.
      const next = new Map(known);
      if (reply.ok) next.set(id, { status, since: reply.data.updatedAt });
      else next.delete(id);
      return next;
    });
    // The refusal is shown even if the card was moved on meanwhile.
    if (reply.ok) reload();
    else setRefusal(reply.error.message || "Couldn't move this work item.");
  };
  return (
    <div className="flex h-full flex-col">
      <PageHeading title="Board" beside={views} className="px-8 pb-3">
        {!trying && data?.length === 0 ? (
          <Button size="sm" variant="ghost" onClick={() => tryOut(true)}>
            Try it with sample cards
          </Button>
        ) : null}
        <Button size="sm" onClick={() => setOpen({})}>
          <Plus aria-hidden="true" />
          New card
        </Button>
      </PageHeading>
      {trying ? (
        <p role="status" className="mx-8 mb-3 flex items-center gap-3 rounded-md bg-primary-soft px-3 py-2">
          <span className="min-w-0 flex-1">
            You are trying the board out. These cards are kept in this window’s storage only: your team
            doesn’t see them, and no agent works on them.
          </span>
          <Button size="xs" variant="outline" onClick={() => tryOut(false)}>
            Throw them away
          </Button>
        </p>
      ) : null}
      {refusal ? <ErrorNote className="mx-8 mb-3" reason={refusal} /> : null}
      {failure ? <PanelFailed failure={failure} onRetry={reload} /> : null}
      {loading ? <Skeleton className="mx-8 h-72 rounded-lg" /> : null}
      {data ? (
        <DndContext
          id="cards"
          sensors={sensors}
          collisionDetection={columnUnder}
          accessibility={ACCESSIBILITY}
          onDragStart={({ active }) => setCarried(active.data.current as WorkItemRow)}
          onDragCancel={() => setCarried(null)}
          onDragEnd={({ active, over }) => {
            // This goes first and happens wherever the card was let go, or the copy under the
            // pointer would stay on the screen.
            setCarried(null);
            // The check leaves out a drop beside the columns, where `over` is `null`. The row was
            // attached by the card when it registered for dragging. `move` deals with its own
            // failures, so nothing waits for it.
            if (isStatus(over?.id)) void move(active.data.current as WorkItemRow, over.id);
          }}
        >
          <div className="flex min-h-0 flex-1 gap-2 overflow-x-auto px-8 pb-4">
            {WORK_ITEM_STATUSES.map((status) => (
              <WorkItemColumn
                key={status}
                status={status}
                items={items.filter((item) => item.status === status)}
                carried={carried}
                onOpenItem={(item) => setOpen({ item })}
                onCreateItem={() => setOpen({ status })}
              />
            ))}
          </div>
          <DragOverlay dropAnimation={null}>
            {carried ? <WorkItemCard item={carried} className="rotate-1 shadow-lg" /> : null}
          </DragOverlay>
        </DndContext>
      ) : null}
      {open ? (
        <WorkItemDialog
          {...open}
          projectId={projectId}
          dispatches={!trying}
          onSaved={reload}
          onClose={() => setOpen(null)}
        />
      ) : null}
    </div>
  );
}

/**
 * One status as a column: a place to drop cards, their number, and two ways to add one. The list
 * gets all of its rows from the board, so a card changes columns only by a change of its status
 * there.
 */
function WorkItemColumn({
  status,
  items,
  carried,
  onOpenItem,
  onCreateItem,
}: {
  status: WorkItemStatus;
  items: readonly WorkItemRow[];
  carried: WorkItemRow | null;
  onOpenItem: (item: WorkItemRow) => void;
  onCreateItem: () => void;
}) {
  // The id must be the status itself, since the end of a drag takes `over.id` as the new status.
  const { setNodeRef, isOver } = useDroppable({ id: status });
  const [Icon, colour] = LOOK[status];
  const { label } = STATUS_META[status];
  return (
    <section
      ref={setNodeRef}
      aria-label={label}
      className={cn(
        'group/column flex w-68 min-w-60 flex-col rounded-lg bg-muted/70 transition-colors',
        isOver && carried && 'bg-primary-soft ring-1 ring-primary/40',
      )}
    >
      <h2 className="flex h-10 shrink-0 items-center gap-2 px-3 font-medium text-xs">
        <Icon aria-hidden="true" className={cn('size-3.5', colour)} />
        {label}
        <span className="flex-1 font-normal text-faint tabular-nums">{items.length}</span>
        <IconButton
          size="xs"
          label={`Add item to ${label}`}
          onClick={onCreateItem}
          className="-mr-1 opacity-0 focus-visible:opacity-100 group-hover/column:opacity-100"
        >
          <Plus aria-hidden="true" />
        </IconButton>
      </h2>
      <ul className="min-h-30 flex-1 space-y-2 overflow-y-auto px-2 pb-2 [scrollbar-width:thin]">
        {items.map((item) => (
          <li key={item.id}>
            <MovableCard item={item} onOpen={() => onOpenItem(item)} />
          </li>
        ))}
        <li>
          <Button
            variant="ghost"
            size="sm"
            onClick={onCreateItem}
            className={cn('w-full text-faint', items.length === 0 && 'border border-input border-dashed')}
          >
            {items.length === 0 ? 'Add first item' : 'Add item'}
          </Button>
        </li>
      </ul>
    </section>
  );
}

/**
 * The listeners go to the whole article, so a pointer can grab it anywhere, while the title's
 * button is named as the activator. The keyboard sensor reacts only to keys pressed on the
 * activator. Of the `attributes` only the description is passed on: the rest would make the
 * article a second button around the real one, with its own tab stop.
 */
function MovableCard({ item, onOpen }: { item: WorkItemRow; onOpen: () => void }) {
  // `data` is what the board gets back as `active.data.current`. It needs the full row there, for
  // the overlay as well as for the move.
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, isDragging } = useDraggable({
    id: item.id,
    data: item,
  });
  return (
    <WorkItemCard
      ref={setNodeRef}
      item={item}
      onOpen={onOpen}
      className={cn(isDragging && 'opacity-40')}
      titleProps={{ ref: setActivatorNodeRef, 'aria-describedby': attributes['aria-describedby'] }}
      {...listeners}
    />
  );
}
