import type { DesignPage } from '@/common/design/design-records';
import type { CanvasMode } from '@/common/design/frame-messages';
import { shortcutKey } from '@/src/components/kit/shortcut';
import { toBoard } from './board-view.pure';
import { MODES } from './canvas-tools';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import type { PageEditing } from './use-page-edits';

/** What the keys of the board act on. */
export interface KeyedBoard {
  mode: CanvasMode;
  /** The page that was picked. */
  page: DesignPage | undefined;
  view: BoardView;
  edits: Pick<PageEditing, 'undo' | 'redo' | 'timeOfStep'>;
  place: Board['place'];
  step: Board['step'];
  timeOfStep: Board['timeOfStep'];
  changeMode: (mode: CanvasMode) => void;
  unpick: () => void;
  show: (pageId: string) => void;
  showAll: () => void;
  addNote: (at: { x: number; y: number }) => void;
  askToDelete: (pageId: string) => void;
}

interface Press {
  shift: boolean;
  /** The board itself has the focus, and no button on it. */
  onBoard: boolean;
}

interface BoardKey {
  keys: readonly string[];
  /** With Ctrl or Cmd. */
  command?: true;
  /** The first of several rows that holds is taken. */
  when?: (board: KeyedBoard, press: Press) => boolean;
  run: (board: KeyedBoard, press: Press) => void;
}

const arranges = ({ mode, page }: KeyedBoard, { onBoard }: Press) =>
  mode === 'pan' && page !== undefined && onBoard;

/**
 * Whoever edits a page takes back edits. Elsewhere it is whatever was done last, on a page or on the board, and what was taken
 * back is made again in its order, unless something newer was done since.
 */
function takeStep({ mode, edits, step, timeOfStep }: KeyedBoard, by: 1 | -1): void {
  const [edited = 0, arranged = 0] = [edits.timeOfStep(by), timeOfStep(by)];
  const isOvertaken = (time: number, newest = 0) => by > 0 && time < newest;
  const canEdit = mode === 'inspect' || (edited > 0 && !isOvertaken(edited, timeOfStep(-1)));
  const canArrange = mode !== 'inspect' && arranged > 0 && !isOvertaken(arranged, edits.timeOfStep(-1));
  const isEditNext = by < 0 ? edited > arranged : edited < arranged;
  if (canArrange && !(canEdit && isEditNext)) step(by);
  else if (canEdit && by < 0) edits.undo();
  else if (canEdit) edits.redo();
}

const KEYS: readonly BoardKey[] = [
  { keys: ['z'], command: true, run: (board, { shift }) => takeStep(board, shift ? 1 : -1) },
  { keys: ['y'], command: true, run: (board) => takeStep(board, 1) },
  ...MODES.map(
    ({ id, key }): BoardKey => ({
      keys: [key],
      run: ({ mode, changeMode }) => changeMode(id === mode ? 'pan' : id),
    }),
  ),
  ...[
    { key: 'arrowleft', dx: -1, dy: 0 },
    { key: 'arrowright', dx: 1, dy: 0 },
    { key: 'arrowup', dx: 0, dy: -1 },
    { key: 'arrowdown', dx: 0, dy: 1 },
  ].flatMap(({ key, dx, dy }): BoardKey[] => [
    {
      keys: [key],
      when: arranges,
      run({ page, place }, { shift }) {
        const { id, x, y, width, height } = page!;
        const far = shift ? 100 : 10;
        place(id, { x: x + dx * far, y: y + dy * far, width, height });
      },
    },
    {
      keys: [key],
      run({ view }, { shift }) {
        const { x, y, zoom } = view.current();
        const far = shift ? 600 : 60;
        view.set({ x: x - dx * far, y: y - dy * far, zoom });
      },
    },
  ]),
  { keys: ['+', '='], run: ({ view }) => view.zoomBy(1.25) },
  { keys: ['-'], run: ({ view }) => view.zoomBy(1 / 1.25) },
  { keys: ['0'], run: ({ view }) => view.zoomBy(1 / view.current().zoom) },
  { keys: ['f'], run: ({ showAll }) => showAll() },
  { keys: ['escape'], when: ({ mode }) => mode === 'pan', run: ({ unpick }) => unpick() },
  { keys: ['escape'], run: ({ changeMode }) => changeMode('pan') },
  {
    keys: ['enter'],
    when: ({ mode }, { onBoard }) => mode === 'note' && onBoard,
    run({ view, addNote }) {
      const { width, height } = view.size();
      addNote(toBoard(view.current(), { x: width / 2, y: height / 2 }));
    },
  },
  {
    keys: ['enter'],
    when: ({ page }, { onBoard }) => page !== undefined && onBoard,
    run: ({ page, show }) => show(page!.id),
  },
  { keys: ['delete', 'backspace'], when: arranges, run: ({ page, askToDelete }) => askToDelete(page!.id) },
];

/** What a key does on the board now; undefined leaves it to whoever else wants it. */
export function actionOf(
  event: Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey'>,
  board: KeyedBoard,
  onBoard: boolean,
): (() => void) | undefined {
  const key = shortcutKey(event);
  const commands = event.ctrlKey || event.metaKey;
  const press = { shift: event.shiftKey, onBoard };
  const found = KEYS.find(
    ({ keys, command = false, when }) =>
      keys.includes(key) && command === commands && (when?.(board, press) ?? true),
  );
  return found && (() => found.run(board, press));
}
