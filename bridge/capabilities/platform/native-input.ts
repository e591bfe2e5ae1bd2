import { displayFacts } from './desktop-services';
import type { Direction, InputDriver, ScreenPoint } from './desktop-types';

const isMac = process.platform === 'darwin';

/** The driver's names, where they are others than ours. */
const NAMES: Readonly<Record<string, string>> = { super: 'command', return: 'enter', numlock: 'numpad_lock' };

/** One notch of a wheel. */
const STEP = isMac ? 40 : 120;
const WHEEL: Record<Direction, [x: number, y: number]> = {
  up: [0, STEP],
  down: [0, -STEP],
  left: [STEP, 0],
  right: [-STEP, 0],
};

const MODIFIERS = ['super', 'control', 'alt', 'shift'];

/** Characters that share a key with another one. The driver would press that key and give the other one, or none. */
const SECOND_ON_KEY = /^[~!@#$%^&*()_+{}|:"<>?]$/;

/** Mouse and keyboard of macOS and Windows. */
export async function nativeInput(): Promise<InputDriver> {
  const { default: robot } = await import('@jitsi/robotjs').catch(() => {
    throw new Error(
      "The part of Brimlet that moves mouse and keyboard is missing or doesn't run on this computer. Install Brimlet again.",
    );
  });
  // Its own pauses would hold up the whole app.
  robot.setMouseDelay(0);
  robot.setKeyboardDelay(0);
  // It measures the displays once and would miss the pointer's place after one is plugged in.
  robot.updateScreenMetrics();
  const held = new Set<string>();
  let dragging = false;
  const type = (text: string) => {
    for (let unit = 0; unit < text.length; unit++) robot.unicodeTap(text.charCodeAt(unit));
  };
  // On macOS the driver knows no places left of the main display or above it.
  const pointer = (): ScreenPoint => (isMac ? displayFacts().cursorPosition : robot.getMousePos());

  return {
    pointer: async () => pointer(),
    screenSize: async () => robot.getScreenSize(),
    movePointer(to) {
      if (dragging) assertInReach(to);
      (dragging ? robot.dragMouse : robot.moveMouse)(to.x, to.y);
    },
    button(button, down, count) {
      if (down) assertInReach(pointer());
      else if (!dragging) return;
      dragging = down;
      // macOS wants to be told that a click is the second one, and takes only whole ones then.
      if (isMac && count === 2) {
        if (down) robot.mouseClick(button, true);
      } else {
        robot.mouseToggle(down ? 'down' : 'up', button);
      }
    },
    scroll(direction, steps) {
      const [x, y] = WHEEL[direction];
      robot.scrollMouse(x * steps, y * steps);
    },
    key(name, down) {
      if (!down) held.delete(name);
      if (SECOND_ON_KEY.test(name)) {
        if ([...held].every((other) => other === 'shift')) return down ? type(name) : undefined;
        if (isMac) throw new Error(`"${name}" shares its key with another character. Name that one instead.`);
      }
      // On macOS each key says itself which others are held with it.
      const together = isMac ? MODIFIERS.filter((each) => held.has(each)).map(nameOf) : [];
      try {
        robot.keyToggle(nameOf(name), down ? 'down' : 'up', together);
      } catch {
        throw new Error(`The keyboard of this computer has no key "${name}".`);
      }
      if (down) held.add(name);
    },
    character: async (text) => type(text),
    finish: async () => {},
  };
}

/** A button would go down at the edge of the main display instead, on whatever is there. */
function assertInReach({ x, y }: ScreenPoint): void {
  if (!isMac || (x >= 0 && y >= 0)) return;
  throw new Error(
    "On a Mac Brimlet can't click left of the main display or above its top edge. Move the window to the main display first.",
  );
}

const nameOf = (name: string) => NAMES[name] ?? name;
