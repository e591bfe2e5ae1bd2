import { messageOf } from '@/common/text/error-message.pure';
import type { Area } from './desktop-types';

/** The one connection to the X server of this desktop. It is made when it is needed and made anew once it is lost. */
export interface X11 {
  root: number;
  keycodes: { first: number; count: number };
  /** Sends a request and waits for the server's reply, or for its word that there was nothing to complain about. */
  ask<T = void>(request: string, ...args: (number | string | object)[]): Promise<T>;
  /** Plays an event of mouse or keyboard. It is on its way when this returns, even if the process ends now. */
  play(event: InputEvent, detail: number, x?: number, y?: number): void;
}

export enum InputEvent {
  KeyPress = 2,
  KeyRelease = 3,
  ButtonPress = 4,
  ButtonRelease = 5,
  Motion = 6,
}

let connection: Promise<X11> | undefined;

export function connectX11(): Promise<X11> {
  connection ??= connect().catch((error) => {
    connection = undefined;
    throw error;
  });
  return connection;
}

async function connect(): Promise<X11> {
  const { DISPLAY, XDG_SESSION_TYPE } = process.env;
  if (XDG_SESSION_TYPE === 'wayland') {
    throw new Error(
      'This desktop runs on Wayland, which keeps applications from seeing and using each other. To let agents work here, sign out and choose an X11 ("Xorg") session when you sign in.',
    );
  }
  if (!DISPLAY) {
    throw new Error(
      'Brimlet runs without a desktop here, so there is no screen, mouse or keyboard. Start it from a desktop session.',
    );
  }
  const { default: x11 } = await import('x11');
  return new Promise((done, fail) => {
    const refuse = (error: unknown) =>
      fail(new Error(`The desktop (display ${DISPLAY}) can't be reached: ${messageOf(error)}`));
    let lose: (error: Error) => void = () => {};
    const lost = new Promise<never>((_, reject) => {
      lose = reject;
    });
    lost.catch(() => {});
    const client = x11.createClient({ shm: 'off' }, (error, display) => {
      if (error || !display?.screen[0]) return refuse(error ?? 'it has no screen');
      const { root } = display.screen[0];
      const { min_keycode: first, max_keycode: last } = display;
      const ask: X11['ask'] = (request, ...args) => {
        const reply = new Promise<unknown>((answer, reject) => {
          client[request]!(...args, (problem, value) => {
            if (problem) reject(problem);
            else answer(value);
            return true;
          });
        });
        return Promise.race([reply, lost]) as Promise<never>;
      };
      client.require('xtest', (problem, extension) => {
        if (problem) return refuse(problem);
        const { FakeInput } = extension as { FakeInput(...args: number[]): void };
        const play: X11['play'] = (event, detail, x = 0, y = 0) => FakeInput(event, detail, 0, root, x, y);
        done({ root, keycodes: { first, count: last - first + 1 }, ask, play });
      });
    });
    const end = (error?: Error) => {
      connection = undefined;
      lose(error ?? new Error('The desktop session has ended.'));
    };
    client.on('end', () => end());
    // A refused request has the number of that request and ends nothing.
    client.on('error', (error) => {
      if (error && !('seq' in error)) end(error);
    });
  });
}

/** All displays together. */
export async function screenArea({ ask, root }: X11): Promise<Area> {
  const { width, height } = await ask<Area>('GetGeometry', root);
  return { x: 0, y: 0, width, height };
}

export const atomOf = ({ ask }: X11, name: string) => ask<number>('InternAtom', 0, name);

/** A property of a window; empty when it has none of that name. */
export async function propertyOf(x: X11, window: number, name: string): Promise<Buffer> {
  const { data } = await x.ask<{ data: Buffer }>(
    'GetProperty',
    0,
    window,
    await atomOf(x, name),
    0,
    0,
    100_000,
  );
  return data;
}

/** The numbers that a property holds. */
export async function numbersOf(x: X11, window: number, name: string): Promise<number[]> {
  const data = await propertyOf(x, window, name);
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}
