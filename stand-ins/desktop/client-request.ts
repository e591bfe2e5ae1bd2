/*
 * Gathers header fields and body parts until `end`, then sends them as one request through the
 * session and tells the outcome as an event: 'redirect', 'response' or 'error'. `end` builds the
 * request before it returns, so fields and parts added later have no effect on it.
 */
import { EventEmitter } from 'node:events';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { ClientRequestConstructorOptions } from 'electron';
import { Session } from './session';

/** A request of the process that is told step by step, redirects included. */
export class ClientRequest extends EventEmitter {
  readonly #options: ClientRequestConstructorOptions;
  readonly #headers: Headers;
  readonly #parts: Buffer[] = [];
  readonly #cancel = new AbortController();

  constructor(options: ClientRequestConstructorOptions) {
    super();
    this.#options = options;
    this.#headers = new Headers(options.headers as Record<string, string>);
  }

  setHeader(name: string, value: string): void {
    this.#headers.set(name, value);
  }

  write(part: string | Buffer): void {
    this.#parts.push(Buffer.from(part as Buffer));
  }

  end(part?: string | Buffer): this {
    if (part) this.write(part);
    // A failure after `abort` is dropped, since the caller wanted the end. Any other becomes an
    // 'error' event, so the caller needs a listener for it.
    void this.#send().catch((error) => this.#cancel.signal.aborted || this.emit('error', error));
    return this;
  }

  abort(): void {
    this.#cancel.abort();
  }

  async #send(): Promise<void> {
    const { url = '', method, redirect = 'follow', bypassCustomProtocolHandlers } = this.#options;
    // `Headers` ignores case, so 'Host' is found as well. Thrown inside the async method, this
    // reaches the caller as an 'error' event and not as an exception of `end`.
    if (RESTRICTED.some((name) => this.#headers.has(name))) throw new Error('net::ERR_INVALID_ARGUMENT');
    const session = (this.#options.session as unknown as Session | undefined) ?? Session.defaultSession;
    const request = new Request(url, {
      method,
      redirect,
      headers: this.#headers,
      signal: this.#cancel.signal,
      body: this.#parts.length > 0 ? Buffer.concat(this.#parts) : undefined,
    });
    const { response, rawHeaders, headers } = await session.ask(request, { bypassCustomProtocolHandlers });
    const { status, body } = response;
    const location = headers.location?.[0];
    if (redirect === 'manual' && status >= 300 && status < 400 && location) {
      // Its cookies stay in the network.
      const { 'set-cookie': _, ...fields } = headers;
      this.emit('redirect', status, method, new URL(location, url).href, fields);
      return;
    }
    const message = body ? Readable.fromWeb(body as ReadableStream) : Readable.from([]);
    // These fields are laid onto the body stream, which so becomes the message itself. Repeated
    // values are joined, ['a', 'b'] to 'a, b', but set-cookie stays a list because a cookie's
    // expiry date may contain a comma.
    const told = {
      statusCode: status,
      statusMessage: response.statusText,
      rawHeaders,
      headers: Object.fromEntries(
        Object.entries(headers).map(([name, values]) => [
          name,
          name === 'set-cookie' ? values : [values].flat().join(', '),
        ]),
      ),
    };
    this.emit('response', Object.assign(message, told));
  }
}

/** What only the network itself may say. */
const RESTRICTED = [
  'content-length',
  'host',
  'trailer',
  'te',
  'upgrade',
  'cookie2',
  'keep-alive',
  'transfer-encoding',
];
