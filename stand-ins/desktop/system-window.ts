import { setTimeout as sleep } from 'node:timers/promises';

/**
 * What the desktop itself is told about a window, where it is X11. A browser can't hide one: moved out of sight it would keep
 * the keyboard, and some desktops bring it back.
 */
export interface SystemWindow {
  /** Only an active one takes the keyboard. */
  show(isActive: boolean): Promise<void>;
  /** It is gone, and the keyboard is where it was before. */
  hide(): Promise<void>;
}

interface Display {
  root: number;
  ask<T = void>(request: string, ...args: (number | string | number[])[]): Promise<T>;
}

/** A new window is there a moment after its page. */
const PATIENCE_MS = 5_000;

let connection: Promise<Display | undefined> | undefined;

async function connect(): Promise<Display | undefined> {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || !DISPLAY || WAYLAND_DISPLAY) return undefined;
  const { default: x11 } = await import('x11');
  return new Promise((done) => {
    const client = x11.createClient({ shm: 'off' }, (error, display) => {
      const root = display?.screen[0]?.root;
      if (error || root === undefined) return done(undefined);
      done({
        root,
        ask: (request, ...args) =>
          new Promise((answer, refuse) => {
            client[request]!(...args, (problem, value) => {
              if (problem) refuse(problem);
              else answer(value as never);
              return true;
            });
          }),
      });
    });
    // Without a desktop the browser has ended, too.
    client.on('error', () => done(undefined));
  });
}

const focusOf = async ({ ask }: Display) => (await ask<{ focus: number }>('GetInputFocus')).focus;

async function propertyOf({ ask }: Display, window: number, name: string): Promise<Buffer> {
  const atom = await ask<number>('InternAtom', 0, name);
  return (await ask<{ data: Buffer }>('GetProperty', 0, window, atom, 0, 0, 1_000)).data;
}

/** Called before the browser `pid` opens a window whose class has the `mark`; what it gives finds that window then. */
export async function expectWindow(
  pid: number | undefined,
  mark: string,
): Promise<() => Promise<SystemWindow | undefined>> {
  connection ??= connect();
  const display = await connection;
  if (!display) return async () => undefined;
  // A window that is to be hidden comes with the keyboard, too.
  const before = await focusOf(display).catch(() => undefined);
  return () => find(display, pid, mark, before).catch(() => undefined);
}

async function find(display: Display, pid: number | undefined, mark: string, before: number | undefined) {
  const isIt = async (window: number) => {
    const [name, owner] = await Promise.all([
      propertyOf(display, window, 'WM_CLASS'),
      propertyOf(display, window, '_NET_WM_PID'),
    ]);
    return name.includes(mark) && owner.length >= 4 && owner.readUInt32LE() === pid;
  };
  for (const until = Date.now() + PATIENCE_MS; Date.now() < until; await sleep(50)) {
    for (const window of await windowsOf(display)) {
      if (await isIt(window).catch(() => false)) return systemWindow(display, window, before);
    }
  }
  return undefined;
}

/** A window manager puts windows into frames of its own. */
async function windowsOf({ ask, root }: Display): Promise<number[]> {
  const inside = async (window: number) =>
    (await ask<{ children: number[] }>('QueryTree', window).catch(() => ({ children: [] }))).children;
  const outer = await inside(root);
  return [...outer, ...(await Promise.all(outer.map(inside))).flat()];
}

function systemWindow(display: Display, id: number, previous: number | undefined): SystemWindow {
  const { ask, root } = display;
  let before = previous;
  return {
    async show(isActive) {
      const focus = await focusOf(display);
      if (focus !== id) before = focus;
      // A window manager gives the keyboard to each new window, but for those that say that nobody asked for them.
      const userTime = await ask<number>('InternAtom', 0, '_NET_WM_USER_TIME');
      if (isActive) await ask('DeleteProperty', id, userTime);
      else await ask('ChangeProperty', REPLACE, id, userTime, CARDINAL, 32, [0]);
      await ask('MapWindow', id);
    },
    async hide() {
      const hadFocus = (await focusOf(display)) === id;
      await ask('UnmapWindow', id);
      // A window manager passes the keyboard on by itself.
      const isManaged = (await propertyOf(display, root, '_NET_SUPPORTING_WM_CHECK')).length > 0;
      if (hadFocus && !isManaged && before !== undefined)
        await ask('SetInputFocus', before, REVERT_TO_PARENT);
    },
  };
}
const REVERT_TO_PARENT = 2;
const REPLACE = 0;
const CARDINAL = 6;
