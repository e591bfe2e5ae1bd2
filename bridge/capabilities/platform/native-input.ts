import type { Direction, InputDriver } from './desktop-types';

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
  const held = new Set<string>();
  let dragging = false;

  return {
    pointer: async () => robot.getMousePos(),
    screenSize: async () => robot.getScreenSize(),
    movePointer: ({ x, y }) => (dragging ? robot.dragMouse(x, y) : robot.moveMouse(x, y)),
    button(button, down, count) {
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
      // On macOS each key says itself which others are held with it.
      const together = isMac ? MODIFIERS.filter((each) => held.has(each)).map(nameOf) : [];
      robot.keyToggle(nameOf(name), down ? 'down' : 'up', together);
      if (down) held.add(name);
    },
    async character(text) {
      for (let unit = 0; unit < text.length; unit++) robot.unicodeTap(text.charCodeAt(unit));
    },
    finish: async () => {},
  };
}

const nameOf = (name: string) => NAMES[name] ?? name;
