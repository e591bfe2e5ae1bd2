import type { Browser } from './browser';

/**
 * What all parts of this runtime share. The browser starts together with the application; windows
 * made before that wait for it.
 */
let started: (browser: Browser) => void;
export const startedBrowser = new Promise<Browser>((done) => {
  started = done;
});

export const runtime = {
  /** Without a display the windows exist only for the process and its tests. */
  headless:
    process.platform === 'linux'
      ? !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
      : process.env.CI === 'true',
  browserStarted: (value: Browser) => started(value),
  ready: false,
};

/** Much of a runtime can't be used before it has told that it is ready. */
export function requireReady(refusal: string): void {
  if (!runtime.ready) throw new Error(refusal);
}
if (process.env.DESKTOP_HEADLESS) runtime.headless = process.env.DESKTOP_HEADLESS === '1';

/** An event whose default a listener can prevent, with the fields the runtime documents for it. */
export function preventable<T extends object>(fields: T) {
  const event = {
    ...fields,
    defaultPrevented: false,
    preventDefault() {
      event.defaultPrevented = true;
    },
  };
  return event;
}
