import { EventEmitter } from 'node:events';
import { vi } from 'vitest';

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
  loadURL = async () => {};
  focus = vi.fn();
  getBounds = () => this.bounds;
  setBounds = (bounds: object) => {
    this.bounds = bounds;
  };
  show = () => this.showInactive();
  showInactive = () => {
    this.visible = true;
  };
  hide = () => {
    this.visible = false;
  };
  close = () => {
    this.emit('closed');
  };
}
