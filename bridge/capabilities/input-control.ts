/*
 * Moves, clicks, scrolls and types on the desktop for an agent. Each method reads its parameters,
 * then takes one of two ways: the Peekaboo tool where it is available and can express the request,
 * or a callback given to `act`, which receives the object that does the moving and pressing. Some
 * calls, such as moving, holding keys and asking for the pointer, go through `act` in any case.
 * Clicks and drags by that second way share the helpers at the end, which keep the order of move,
 * wait and press.
 */
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { agentsTurn } from '@/system/hands-off';
import { keyList, resolveKeys } from './key-names.pure';
import { handleNativeFileDialog, handleNativeFolderDialog, isNativeDialogOpen } from './native-dialogs';
import { numberOr, paramTextOr, requiredNumber, requiredText } from './params.pure';
import { act } from './platform/desktop-automation';
import type { Direction, MouseButton, ScreenPoint } from './platform/desktop-types';
import {
  isPeekabooAvailable,
  peekaboo,
  peekabooClick,
  peekabooDrag,
  peekabooPress,
  peekabooScroll,
} from './platform/macos-desktop';
import { findSeenElement } from './platform/windows-desktop';
import type { CapabilityModule } from './types';

/** The owner's mouse and keyboard. On a Mac with Peekaboo that tool does most of it, and what it refuses is refused. */
export const inputControl = {
  async mouseClick(params) {
    const at = pointIn(params, 'x', 'y');
    // An empty text counts as missing, so both mean the left button.
    const button = paramTextOr(params.button, '') || 'left';
    const doubleClick = Boolean(params.doubleClick);
    // Peekaboo knows no middle button, and would press the left one.
    const canClick = button !== 'middle' && (await isPeekabooAvailable());
    if (canClick) await peekabooClick(at, { button, doubleClick });
    else await click(at, button, doubleClick ? 2 : 1);
    return { success: true, ...at, button, doubleClick };
  },

  async mouseMove(params) {
    const to = pointIn(params, 'x', 'y');
    // There is no Peekaboo branch here, so a move goes the same way on each system.
    await act(async (action) => action.move(to));
    return { success: true, ...to };
  },

  async mouseDrag(params) {
    const from = pointIn(params, 'startX', 'startY');
    const to = pointIn(params, 'endX', 'endY');
    if (await isPeekabooAvailable()) await peekabooDrag(from, to);
    else await drag(from, to);
    return { success: true, startX: from.x, startY: from.y, endX: to.x, endY: to.y };
  },

  async mouseScroll(params) {
    const direction = paramTextOr(params.direction, '') || 'down';
    const amount = numberOr(params.amount, 3);
    // Checked ahead of both ways, so a wrong word reaches neither of them. It also narrows the
    // text to a `Direction` for the calls below.
    if (!isDirection(direction)) throw new Error(`Invalid scroll direction: "${direction}"`);
    if (await isPeekabooAvailable()) await peekabooScroll(direction, amount);
    else await act(async (action) => action.scroll(direction, Math.min(amount, MAX_STEPS)));
    return { success: true, direction, amount };
  },

  mouseGetPosition: pointerPosition,

  async keyboardType(params) {
    const text = requiredText(params, 'text');
    // After "--" the tool takes no text for an option.
    if (await isPeekabooAvailable()) await peekaboo('type', ...(text.startsWith('-') ? ['--'] : []), text);
    else await act((action) => action.type(text));
    // Counted in UTF-16 units, so an emoji may count as two.
    return { success: true, length: text.length };
  },

  async keyboardPress(params) {
    // A comma among several keys would be read as a border between combinations, so ["ctrl", ","]
    // goes through `act`. A comma alone can't be mistaken and may go to the tool.
    const keys = keyList(params.keys);
    // Its combinations are separated by commas.
    const canSay = keys.length === 1 || !keys.includes(',');
    if (canSay && (await isPeekabooAvailable())) {
      await peekabooPress(keys);
    } else {
      // Peekaboo gets the names as they were given, while this way needs the resolved ones.
      // Resolving before `act` lets an unknown key fail before anything is pressed.
      const resolved = resolveKeys(keys);
      await act((action) => action.chord(resolved));
    }
    return { success: true, keys };
  },

  async keyboardHold(params) {
    const keys = resolveKeys(params.keys);
    const durationMs = numberOr(params.durationMs, 100);
    // The same chord as for a press, but with a time to hold it, 100 ms if none is given.
    await act((action) => action.chord(keys, durationMs));
    return { success: true, keys: params.keys, durationMs };
  },

  getMousePosition: pointerPosition,

  // Screen size and pointer are read within one `act`, so they belong to the same action.
  getCursorInfo: () =>
    act(async (action) => {
      const { width, height } = await action.screenSize();
      return { ...(await action.pointer()), screenWidth: width, screenHeight: height };
    }),

  async clickOnRef(params) {
    const ref = requiredText(params, 'ref');
    if (await isPeekabooAvailable()) {
      // The tool takes the ref itself in place of a point, so no position is returned here.
      await peekabooClick(ref);
      return { success: true, ref };
    }
    if (process.platform !== 'win32') {
      throw new Error(
        'clickOnRef is not supported on this platform. Use mouseClick with x,y coordinates instead.',
      );
    }
    // Taken before the search, which needs time, and passed on to the click. So the click runs
    // under the signal that held when the call began, not under one fetched after the search.
    const turn = agentsTurn();
    // Finds only elements that were seen before, so a look at the screen has to come first.
    const at = await findSeenElement(ref);
    if (!at) {
      throw new Error(`Element ref "${ref}" not found. Run seeScreen first to get current element refs.`);
    }
    await click(at, 'left', 1, turn);
    return { success: true, ref, ...at };
  },

  handleNativeFileDialog,
  handleNativeFolderDialog,
  isNativeDialogOpen,
} satisfies CapabilityModule;

/** A wheel that an agent turns by millions would keep the desktop busy for minutes. */
const MAX_STEPS = 1_000;
/** Applications take a drag for one only when they see the pointer on its way. */
const DRAG_STEPS = 20;
/** The system takes a moment to move the pointer. A button that goes down before acts where the pointer was. */
const MOVED_AFTER_MS = 10;

const isDirection = (text: string): text is Direction => ['up', 'down', 'left', 'right'].includes(text);

/**
 * `x` and `y` are the names of the parameters to read, such as "startX" and "startY", not the
 * coordinates.
 */
const pointIn = (params: CapabilityParams, x: string, y: string): ScreenPoint => ({
  x: requiredNumber(params, x),
  y: requiredNumber(params, y),
});

/**
 * Serves two capability names, `mouseGetPosition` and `getMousePosition`, which therefore give the
 * same answer.
 */
function pointerPosition(): Promise<ScreenPoint> {
  return act((action) => action.pointer());
}

function click(at: ScreenPoint, button: string, times: number, turn?: AbortSignal): Promise<void> {
  // Texts other than "right" and "middle" end up as the left button.
  const known: MouseButton = button === 'right' || button === 'middle' ? button : 'left';
  // Move, wait and click stay in one `act`, under the caller's signal if there is one. A double
  // click is one call with `times` 2, not two clicks with a wait between them.
  return act(async (action) => {
    action.move(at);
    await action.wait(MOVED_AFTER_MS);
    action.click(known, times);
  }, turn);
}

function drag(from: ScreenPoint, to: ScreenPoint): Promise<void> {
  return act(async (action) => {
    action.move(from);
    await action.wait(MOVED_AFTER_MS);
    // The button goes down only once the pointer had time to reach the start, or the drag would
    // pick up whatever lay under it before.
    action.press('left');
    // Starts at 1 because the pointer is at the start already. From x 0 to 100 the steps are 5, 10
    // and so on, and step 20 makes `way` exactly 1, so the drag ends on the target itself. With
    // its waits the way takes at least 200 ms.
    for (let step = 1; step <= DRAG_STEPS; step++) {
      const way = step / DRAG_STEPS;
      action.move({ x: from.x + (to.x - from.x) * way, y: from.y + (to.y - from.y) * way });
      await action.wait(MOVED_AFTER_MS);
    }
    // The wait after the last step has passed by now, so the button is let go at the target and
    // not short of it.
    action.release('left');
  });
}
