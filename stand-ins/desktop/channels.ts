/*
 * Keeps at most one answering function per channel name and turns a page's message into what is
 * delivered back to that page. `receive` is the way in: a message of kind 'send' becomes an event
 * for the listeners of its channel, while any other kind is looked up in the map and answered, or
 * refused, under its own id.
 */
import { EventEmitter } from 'node:events';
import type { IpcMain, IpcMainInvokeEvent } from 'electron';
import type { PageDelivery, PageMessage } from './page-bootstrap';

type Answer = Parameters<IpcMain['handle']>[1];

/** Requests and messages of pages, as the process answers them. */
class Channels extends EventEmitter implements Pick<IpcMain, 'handle' | 'handleOnce' | 'removeHandler'> {
  readonly #answers = new Map<string, Answer>();

  handle(channel: string, answer: Answer): void {
    if (this.#answers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    this.#answers.set(channel, answer);
  }

  handleOnce(channel: string, answer: Answer): void {
    this.handle(channel, (event, ...args) => {
      // Removing comes before answering, so a second request that arrives while the first is still
      // being worked on is refused, and the channel is free for a new `handle`.
      this.removeHandler(channel);
      return answer(event, ...args);
    });
  }

  removeHandler(channel: string): void {
    this.#answers.delete(channel);
  }

  answers(channel: string): boolean {
    return this.#answers.has(channel);
  }

  /** Answers one message of a page; messages that expect no answer get none. */
  async receive(event: IpcMainInvokeEvent, message: PageMessage): Promise<PageDelivery | undefined> {
    const { kind, id, channel, args } = message;
    if (kind === 'send') {
      this.emit(channel, event, ...args);
      return undefined;
    }
    try {
      const answer = this.#answers.get(channel);
      if (!answer) throw new Error(`No handler registered for '${channel}'`);
      // The `await` belongs inside the `try`: without it a promise that rejects later would escape
      // the `catch`, and the page would get no refusal.
      return { kind: 'answer', id, value: await answer(event, ...args) };
    } catch (error) {
      return { kind: 'refusal', id, message: `Error invoking remote method '${channel}': ${error}` };
    }
  }
}

export const ipcMain = new Channels();
