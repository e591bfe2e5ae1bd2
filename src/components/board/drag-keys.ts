import {
  type Announcements,
  type CollisionDetection,
  closestCenter,
  type KeyboardCoordinateGetter,
  pointerWithin,
} from '@dnd-kit/core';
import { boardColumnLabel, type ColumnId } from './board.pure';

/** Space picks a card up and puts it down; Enter stays with the link that opens the task. */
export const KEYS = { start: ['Space'], cancel: ['Escape'], end: ['Space', 'Enter'] };

/** An arrow carries the card to the next column that takes it. */
export const columnByColumn: KeyboardCoordinateGetter = (event, { context, currentCoordinates }) => {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.code];
  if (!step) return undefined;
  event.preventDefault();
  const places = context.droppableContainers.getEnabled().flatMap(({ id }) => {
    const rect = context.droppableRects.get(id);
    return rect ? [{ id, rect }] : [];
  });
  places.sort((a, b) => a.rect.left - b.rect.left);
  const next = places[places.findIndex(({ id }) => id === context.over?.id) + step];
  if (!next) return undefined;
  // Centre on centre: an empty column is narrower than the card.
  const width = context.collisionRect?.width ?? 0;
  return { x: next.rect.left + (next.rect.width - width) / 2, y: currentCoordinates.y };
};

/** The mouse means the column it points at; a card carried by keys, the one it covers. */
export const columnUnder: CollisionDetection = (args) =>
  args.pointerCoordinates ? pointerWithin(args) : closestCenter(args);

const name = (id: string | number | undefined) => (id ? boardColumnLabel(id as ColumnId) : 'no column');

export const INSTRUCTIONS = {
  draggable:
    'Press Space to move this task to another column, then the left and right arrow keys. Space puts it down, Escape leaves it where it was.',
};

export const ANNOUNCEMENTS: Announcements = {
  onDragStart: () => 'Task picked up.',
  onDragOver: ({ over }) => `Over ${name(over?.id)}.`,
  onDragEnd: ({ over }) => (over ? `Task moved to ${name(over.id)}.` : 'Task left where it was.'),
  onDragCancel: () => 'Task left where it was.',
};
