'use client';

import {
  ArrowRightLeft,
  Eraser,
  type LucideIcon,
  Move,
  Pencil,
  Play,
  SquareMousePointer,
  StickyNote,
} from 'lucide-react';
import { useState } from 'react';
import { INK_COLORS } from '@/common/design/annotations.pure';
import type { CanvasMode } from '@/common/design/frame-messages';
import { cn, Tooltip } from '@/src/components/kit';
import { INK_NAMES } from './canvasAnnotations.pure';

/** In the order of the toolbar. Each is also chosen by its key. */
export const MODES: readonly {
  /**
   * Handed to `onMode` when the button is pressed and compared with the current mode to mark the
   * button as pressed.
   */
  id: CanvasMode;
  /**
   * Shown only where the board is wide enough. On a narrow one it is hidden from sight but still
   * names the button for screen readers.
   */
  label: string;
  /**
   * Shown in the tooltip together with the key: "Click to leave a sticky note (N)".
   */
  hint: string;
  /**
   * The component itself, not an element. The toolbar renames it to `Icon`, as JSX takes a
   * lower-case name for an HTML tag.
   */
  icon: LucideIcon;
  /**
   * In lower case and different for each tool. Only the tooltip turns it into a capital.
   */
  key: string;
}[] = [
  {
    id: 'pan',
    label: 'Arrange',
    icon: Move,
    key: 'v',
    hint: 'Drag a screen to move it, the background to pan',
  },
  {
    id: 'use',
    label: 'Use',
    icon: Play,
    key: 'u',
    hint: 'Press the buttons and follow the links, like a real app',
  },
  {
    id: 'inspect',
    label: 'Edit',
    icon: SquareMousePointer,
    key: 'e',
    hint: 'Click any element to change how it looks',
  },
  {
    id: 'connect',
    label: 'Connect',
    icon: ArrowRightLeft,
    key: 'c',
    hint: 'Drag from one screen to another to show where it leads',
  },
  { id: 'draw', label: 'Draw', icon: Pencil, key: 'd', hint: 'Circle the bit you mean' },
  { id: 'note', label: 'Note', icon: StickyNote, key: 'n', hint: 'Click to leave a sticky note' },
];

/**
 * Follows from what `useTools` returns, so a field added there is known to everything that takes
 * the tools.
 */
export type Tools = ReturnType<typeof useTools>;

/** What one does on the board, and with what. */
export function useTools() {
  // Each call of this hook has a state of its own. The board therefore calls it once and hands the
  // result on.
  const [mode, setMode] = useState<CanvasMode>('pan');
  /** A key is held that makes every tool move the board. */
  const [held, setHeld] = useState(false);
  // Begins with the first ink, so one colour is checked as soon as the ink bar opens.
  const [color, setColor] = useState<string>(INK_COLORS[0]);
  // Kept apart from the colour, so that the colour is still known after rubbing out.
  const [erasing, setErasing] = useState(false);
  return { mode, setMode, held, setHeld, color, setColor, erasing, setErasing };
}

const BAR = 'flex items-center gap-0.5 rounded-xl bg-raised p-1 shadow-lg';

/** What one does on the board now. */
export function ModeToolbar({
  tools: { mode, color, setColor, erasing, setErasing },
  onMode,
}: {
  tools: Tools;
  /**
   * Used in place of `tools.setMode`, because the board has more to do when the mode changes, such
   * as cancelling an arrow.
   */
  onMode: (mode: CanvasMode) => void;
}) {
  const choose = (id: CanvasMode) => {
    // Pressing the tool in use goes back to arranging: Draw pressed in `draw` gives `pan`, while
    // Note pressed in `draw` gives `note`.
    onMode(id === mode ? 'pan' : id);
    // Choosing another tool puts the rubber down. Pressing Draw itself leaves it as it is.
    if (id !== 'draw') setErasing(false);
  };
  return (
    <div className="flex flex-col items-center gap-2" data-board-panel>
      {mode === 'draw' ? (
        <div className={BAR} role="toolbar" aria-label="Ink">
          <div className="flex gap-0.5" role="radiogroup" aria-label="Colour">
            {INK_COLORS.map((ink, i) => (
              <label
                key={ink}
                title={INK_NAMES[i]}
                className="relative grid size-8 place-items-center rounded-md has-focus-visible:outline-2 has-focus-visible:outline-ring"
              >
                <input
                  type="radio"
                  name="ink"
                  aria-label={INK_NAMES[i]}
                  checked={ink === color && !erasing}
                  onChange={() => {
                    setColor(ink);
                    // No colour counts as checked while erasing, so even the colour used last can
                    // be pressed again. This line then makes it show as checked.
                    setErasing(false);
                  }}
                  className="peer sr-only"
                />
                <span
                  className="size-4 rounded-full ring-1 ring-border transition-transform peer-checked:scale-140 peer-checked:ring-2 peer-checked:ring-foreground/40"
                  style={{ background: ink }}
                />
              </label>
            ))}
          </div>
          <span className="mx-1 h-5 w-px bg-border" />
          <button
            type="button"
            title="Rub out a mark"
            aria-label="Rub out a mark"
            aria-pressed={erasing}
            className={cn(
              'bm-focus grid size-8 place-items-center rounded-md text-muted-foreground hover:bg-accent',
              erasing && 'bg-primary text-primary-foreground hover:bg-primary',
            )}
            onClick={() => setErasing(!erasing)}
          >
            <Eraser aria-hidden="true" className="size-4" />
          </button>
        </div>
      ) : null}
      <div className={BAR} role="toolbar" aria-label="What to do on the board">
        {MODES.map(({ id, label, hint, icon: Icon, key }) => (
          <Tooltip key={id} label={`${hint} (${key.toUpperCase()})`}>
            <button
              type="button"
              aria-pressed={id === mode}
              className={cn(
                'bm-focus flex h-8 items-center gap-1.5 rounded-lg px-2.5 font-medium text-muted-foreground text-sm transition-colors hover:bg-accent hover:text-foreground',
                id === mode &&
                  'bg-primary text-primary-foreground hover:bg-primary hover:text-primary-foreground',
              )}
              onClick={() => choose(id)}
            >
              <Icon aria-hidden="true" className="size-4" />
              <span className="sr-only @3xl/board:not-sr-only">{label}</span>
            </button>
          </Tooltip>
        ))}
      </div>
    </div>
  );
}
