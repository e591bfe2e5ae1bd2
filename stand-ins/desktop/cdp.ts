import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export type Send = <M extends keyof Commands>(
  method: M,
  ...params: Commands[M]['paramsType']
) => Promise<Commands[M]['returnType']>;

interface Reply {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

/** One conversation with the browser or with one of its pages. */
export class CdpSession {
  readonly #events = new EventEmitter();
  readonly send: Send;
  /** The conversation with a part of the page that runs in a process of its own. */
  readonly part: (sessionId: string) => CdpSession;

  constructor(send: Send, part: (sessionId: string) => CdpSession) {
    this.send = send;
    this.part = part;
    this.#events.setMaxListeners(0);
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): void {
    this.#events.on(event, listener);
  }

  emit(event: string, params: unknown): void {
    this.#events.emit(event, params);
  }
}

/**
 * The browser's own control protocol over its debugging pipe: JSON texts, each ended by a NUL.
 * The pipe opens no port, and the browser ends by itself when the other end is gone.
 */
export class CdpConnection {
  readonly browser = new CdpSession(
    (method, ...params) => this.#send(undefined, method, params[0]),
    (id) => this.session(id),
  );
  readonly #sessions = new Map<string, CdpSession>();
  readonly #waiting = new Map<number, { done(result: unknown): void; fail(error: Error): void }>();
  readonly #to: Writable;
  #lastId = 0;
  #closed = false;

  constructor(to: Writable, from: Readable) {
    this.#to = to;
    to.on('error', () => {
      this.#closed = true;
    });
    from.on('close', () => {
      this.#closed = true;
    });
    let parts: Buffer[] = [];
    from.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        const text = Buffer.concat(parts).toString('utf8');
        parts = [];
        start = end + 1;
        // Each has its own turn: whoever waits for an answer goes on before what came behind it is told.
        setImmediate(() => this.#receive(JSON.parse(text)));
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
  }

  session(id: string): CdpSession {
    let session = this.#sessions.get(id);
    if (!session) {
      session = new CdpSession(
        (method, ...params) => this.#send(id, method, params[0]),
        (part) => this.session(part),
      );
      this.#sessions.set(id, session);
    }
    return session;
  }

  #send<M extends keyof Commands>(
    sessionId: string | undefined,
    method: M,
    params: unknown,
  ): Promise<Commands[M]['returnType']> {
    return new Promise((done, fail) => {
      // Without its browser the app ends too; until then its open calls just wait.
      if (this.#closed) return;
      const id = ++this.#lastId;
      this.#waiting.set(id, { done, fail });
      this.#to.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #receive(message: Reply): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) waiting?.fail(new Error(message.error.message));
      else waiting?.done(message.result);
      return;
    }
    if (!message.method) return;
    const session = message.sessionId ? this.#sessions.get(message.sessionId) : this.browser;
    session?.emit(message.method, message.params);
    if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params as { sessionId: string };
      this.#sessions.delete(sessionId);
    }
  }
}
