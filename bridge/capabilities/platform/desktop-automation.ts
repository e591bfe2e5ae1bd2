import { setTimeout as sleep } from 'node:timers/promises';
import { agentsTurn, takeHandsOff } from '@/system/hands-off';
import type { Direction, InputDriver, MouseButton, ScreenPoint, WindowSystem } from './desktop-types';

/** Mouse, keyboard and windows of this computer, on every system in the same words. */

async function inputDriver(): Promise<InputDriver> {
  if (process.platform === 'linux') return (await import('./x11-input')).x11Input();
  if (process.platform === 'darwin') (await import('./system-permissions')).assertMayControl();
  return (await import('./native-input')).nativeInput();
}

export async function windowSystem(): Promise<WindowSystem> {
  if (process.platform === 'darwin') return (await import('./macos-windows')).macWindows;
  if (process.platform === 'win32') return (await import('./win32-windows')).win32Windows;
  return (await import('./x11-windows')).x11Windows;
}

/**
 * Does something with mouse and keyboard. Whatever it still holds down at its end is let go, however it ends: a key
 * that hangs would make the computer useless to its owner.
 */
export async function act<T>(
  work: (action: Action) => Promise<T>,
  /** Taken when the call began, if something slow came before. */
  turn = agentsTurn(),
): Promise<T> {
  const driver = await inputDriver();
  const action = new Action(driver, turn);
  const letGo = () => action.letGo();
  turn.addEventListener('abort', letGo);
  try {
    return await work(action);
  } finally {
    turn.removeEventListener('abort', letGo);
    letGo();
    await driver.finish();
  }
}
// Keys stay down when the program that pressed them ends.
process.on('exit', takeHandsOff);

export class Action {
  readonly #driver: InputDriver;
  readonly #turn: AbortSignal;
  readonly #held = new Map<string, () => void>();

  constructor(driver: InputDriver, turn: AbortSignal) {
    this.#driver = driver;
    this.#turn = turn;
  }

  pointer = () => this.#driver.pointer();
  screenSize = () => this.#driver.screenSize();

  move(to: ScreenPoint): void {
    this.#turn.throwIfAborted();
    this.#driver.movePointer(to);
  }

  click(button: MouseButton, times: number): void {
    for (let count = 1; count <= times; count++) {
      this.press(button, count);
      this.release(button);
    }
  }

  press(button: MouseButton, count = 1): void {
    this.#turn.throwIfAborted();
    this.#held.set(button, () => this.#driver.button(button, false, count));
    this.#driver.button(button, true, count);
  }

  scroll(direction: Direction, steps: number): void {
    this.#turn.throwIfAborted();
    this.#driver.scroll(direction, steps);
  }

  keyDown(key: string): void {
    this.#turn.throwIfAborted();
    this.#driver.key(key, true);
    this.#held.set(key, () => this.#driver.key(key, false));
  }

  /** Presses keys together and lets them go, the last one first. */
  async chord(keys: readonly string[], heldMs = 0): Promise<void> {
    for (const key of keys) this.keyDown(key);
    if (heldMs > 0) await this.wait(heldMs);
    for (const key of keys.toReversed()) this.release(key);
  }

  async type(text: string, pauseMs = 5): Promise<void> {
    for (const character of text.replaceAll(/\r\n?/g, '\n')) {
      this.#turn.throwIfAborted();
      const key = { '\n': 'return', '\t': 'tab' }[character];
      if (key) await this.chord([key]);
      else await this.#driver.character(character);
      await this.wait(pauseMs);
    }
  }

  /** Lets go of a key or button. */
  release(name: string): void {
    const letGo = this.#held.get(name);
    this.#held.delete(name);
    letGo?.();
  }

  letGo(): void {
    for (const name of [...this.#held.keys()].toReversed()) this.release(name);
  }

  async wait(ms: number): Promise<void> {
    await sleep(ms, undefined, { signal: this.#turn }).catch(() => {});
    this.#turn.throwIfAborted();
  }
}
