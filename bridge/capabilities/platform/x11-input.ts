import { setTimeout as sleep } from 'node:timers/promises';
import type { Direction, InputDriver, MouseButton } from './desktop-types';
import { connectX11, InputEvent, screenArea } from './x11-connection';

const KEYSYMS: Readonly<Record<string, number>> = {
  super: 0xffeb,
  control: 0xffe3,
  alt: 0xffe9,
  shift: 0xffe1,
  return: 0xff0d,
  tab: 0xff09,
  escape: 0xff1b,
  space: 0x20,
  backspace: 0xff08,
  delete: 0xffff,
  home: 0xff50,
  left: 0xff51,
  up: 0xff52,
  right: 0xff53,
  down: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  capslock: 0xffe5,
  printscreen: 0xff61,
  insert: 0xff63,
  numlock: 0xff7f,
  scrolllock: 0xff14,
  pause: 0xff13,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`f${index + 1}`, 0xffbe + index])),
};

/** Latin letters have their old numbers, all others that of their character. */
function keysymOf(name: string): number {
  if (Object.hasOwn(KEYSYMS, name)) return KEYSYMS[name]!;
  const character = name.codePointAt(0)!;
  return character < 0x100 ? character : 0x1000000 + character;
}

const BUTTONS: Record<MouseButton, number> = { left: 1, middle: 2, right: 3 };
const WHEEL: Record<Direction, number> = { up: 4, down: 5, left: 6, right: 7 };

/** What the server tells of the keyboard beside the pointer's place. */
const CAPS_LOCK = 2;
const LAYOUT_BITS = 13;

/** How long applications may take to hear that a key means something else now. */
const NEW_MEANING_MS = 40;

export async function x11Input(): Promise<InputDriver> {
  const x = await connectX11();
  const { first, count } = x.keycodes;
  const layout = await x.ask<number[][]>('GetKeyboardMapping', first, count);

  const { keyMask } = await x.ask<{ keyMask: number }>('QueryPointer', x.root);
  /** Where the layout in use stands in the table. It has room for two; what a third one types is lent to a key. */
  const inUse =
    [
      [0, 1],
      [2, 3],
    ][(keyMask >> LAYOUT_BITS) & 3] ?? [];

  /** A key and whether Shift must be held for it. */
  const locate = (keysym: number, levels: number[]) => {
    for (const level of levels) {
      const index = layout.findIndex((keysyms) => keysyms[level] === keysym);
      if (index >= 0) return { code: first + index, shifted: level % 2 === 1 };
    }
    return undefined;
  };
  const shift = locate(KEYSYMS.shift!, [0])?.code;
  const press = ({ code, shifted }: { code: number; shifted: boolean }, down: boolean) => {
    const event = down ? InputEvent.KeyPress : InputEvent.KeyRelease;
    // Shift is the first down and the last up.
    const codes = shifted && shift ? [shift, code] : [code];
    for (const each of down ? codes : codes.reverse()) x.play(event, each);
  };

  /** It changes some characters and leaves others, by each layout's own rules: text is typed without it. */
  const capsLock = locate(KEYSYMS.capslock!, [0]);
  const wasLocked = (keyMask & CAPS_LOCK) !== 0;
  let isLocked = wasLocked;
  const setCapsLock = (locked: boolean) => {
    if (!capsLock || isLocked === locked) return;
    isLocked = locked;
    press(capsLock, true);
    press(capsLock, false);
  };

  /** A key that stands for nothing lends itself to characters that the layout lacks. */
  const spare = first + layout.findLastIndex((keysyms) => keysyms.every((keysym) => keysym === 0));
  let lent = 0;
  const lend = async (keysym: number) => {
    await x.ask('ChangeKeyboardMapping', spare, 2, [keysym, keysym]);
    lent = keysym;
    await sleep(NEW_MEANING_MS);
  };

  return {
    async pointer() {
      const { rootX, rootY } = await x.ask<{ rootX: number; rootY: number }>('QueryPointer', x.root);
      return { x: rootX, y: rootY };
    },
    screenSize: () => screenArea(x),
    movePointer: (to) => x.play(InputEvent.Motion, 0, Math.round(to.x), Math.round(to.y)),
    button: (button, down) =>
      x.play(down ? InputEvent.ButtonPress : InputEvent.ButtonRelease, BUTTONS[button]),
    scroll(direction, steps) {
      for (let step = 0; step < steps; step++) {
        x.play(InputEvent.ButtonPress, WHEEL[direction]);
        x.play(InputEvent.ButtonRelease, WHEEL[direction]);
      }
    },
    key(name, down) {
      // Applications know a shortcut by the keys of the first layout, whichever is in use.
      const key = locate(keysymOf(name), [...inUse, 0, 1]);
      if (!key) throw new Error(`The keyboard of this computer has no key "${name}".`);
      press(key, down);
    },
    async character(text) {
      setCapsLock(false);
      const keysym = keysymOf(text);
      let key = locate(keysym, inUse);
      if (!key) {
        if (spare < first) throw new Error(`The keyboard layout of this computer can't type "${text}".`);
        if (lent !== keysym) await lend(keysym);
        key = { code: spare, shifted: false };
      }
      press(key, true);
      press(key, false);
      // It must not mean something else before this has been read.
      if (key.code === spare) await sleep(NEW_MEANING_MS);
    },
    async finish() {
      setCapsLock(wasLocked);
      if (lent) await lend(0);
      else await x.ask('GetInputFocus');
    },
  };
}
