/*
 * Stands in for desktop windows in tests: what the code under test does to one ends up in plain
 * fields and spies, or nowhere, and 'show' and 'closed' are emitted before the call returns. The
 * maker keeps each window it creates in a list, closed ones too, and passes their 'show' events on
 * to a single callback.
 */
import { EventEmitter } from 'node:events';
import { vi } from 'vitest';
import type { AppWindows } from '@/main/app-window';

/** As much of a window as the shell's small ones use, to look at from a test. */
export class FakeWindow extends EventEmitter {
  webContents = Object.assign(new EventEmitter(), {
    id: 7,
    session: {},
    send: vi.fn(),
    isDestroyed: () => false,
    executeJavaScript: vi.fn(async () => {}),
  });
  visible = false;
  bounds = {};
  isVisible = () => this.visible;
  isDestroyed = () => false;
  setAlwaysOnTop() {}
  setVisibleOnAllWorkspaces() {}
  setPosition() {}
  focus = vi.fn();
  getBounds = () => this.bounds;
  setBounds = (bounds: object) => {
    this.bounds = bounds;
  };
  show = () => this.showInactive();
  showInactive = () => {
    this.visible = true;
    this.emit('show');
  };
  hide = () => {
    this.visible = false;
  };
  /**
   * Only the flag and the event tell of the end: isDestroyed goes on answering false.
   */
  close = () => {
    this.visible = false;
    this.emit('closed');
  };
}

/** Makes these in place of the app's windows, and keeps them. */
export function fakeWindows(): { windows: AppWindows; made: FakeWindow[] } {
  const made: FakeWindow[] = [];
  let shown = () => {};
  const windows = {
    createFloatingWindow: () => {
      const window = new FakeWindow();
      // The callback is looked up when the event comes, so one registered after the window was
      // made is still called.
      window.on('show', () => shown());
      made.push(window);
      return window;
    },
    loadPage: async () => {},
    floatingWindows: () => made.filter(({ visible }) => visible),
    onFloatingWindowShown: (callback: () => void) => {
      shown = callback;
    },
  };
  return { windows: windows as unknown as AppWindows, made };
}
