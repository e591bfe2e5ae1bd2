import { EventEmitter } from 'node:events';
import type { Session as RuntimeSession } from 'electron';
import { Cookies } from './cookies';
import { startedBrowser } from './runtime';
import { type ResponseDetails, WebRequest } from './web-request';

type Handler = (request: Request) => Response | Promise<Response>;
type FetchOptions = RequestInit & { bypassCustomProtocolHandlers?: boolean };

/** Who answers the requests of a scheme in place of the network. */
class Protocols {
  readonly #handlers = new Map<string, Handler>();

  handle(scheme: string, handler: Handler): void {
    if (this.#handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
    this.#handlers.set(scheme, handler);
  }
  unhandle(scheme: string): void {
    this.#handlers.delete(scheme);
  }
  isProtocolHandled = (scheme: string) => this.#handlers.has(scheme);
  handlerOf = (url: string) => this.#handlers.get(new URL(url).protocol.slice(0, -1));
}

/** What came back for a request of the process. */
interface Answer {
  response: Response;
  /** As received: none for a file from the cache, and nothing that a hook changed. */
  rawHeaders: string[];
  /** Whole, by lower-case name. */
  headers: Record<string, string[]>;
}

/** Cookies, storage and request hooks that a group of pages shares. */
export class Session
  extends EventEmitter
  implements Pick<RuntimeSession, 'isPersistent' | 'getUserAgent' | 'clearStorageData' | 'clearCache'>
{
  static readonly #byPartition = new Map<string, Session>();
  static readonly defaultSession = Session.fromPartition('');
  /** Called when a session's request hooks changed. */
  static hooksChanged: () => void = () => {};
  static all = () => [...Session.#byPartition.values()];

  static fromPartition(partition: string): Session {
    let session = Session.#byPartition.get(partition);
    if (!session) {
      session = new Session(partition);
      Session.#byPartition.set(partition, session);
    }
    return session;
  }

  readonly protocol = new Protocols();
  readonly webRequest = new WebRequest(() => Session.hooksChanged());
  readonly cookies = new Cookies(() => this.browserContext());
  readonly #partition: string;
  #context: Promise<string> | undefined;
  #userAgent = '';
  /** How many pages use it. */
  pages = 0;

  private constructor(partition: string) {
    super();
    this.#partition = partition;
  }

  /** The browser's own name for the session; none for the one whose data stays on disk. */
  async browserContext(): Promise<string | undefined> {
    if (this.#partition === '') return undefined;
    this.#context ??= startedBrowser
      .then(({ cdp }) => cdp.send('Target.createBrowserContext', { disposeOnDetach: true }))
      .then(({ browserContextId }) => browserContextId);
    return this.#context;
  }

  isPersistent = () => this.#partition === '';
  getUserAgent = () => this.#userAgent;
  setUserAgent(userAgent: string): void {
    this.#userAgent = userAgent;
  }

  /** As the runtime's own `fetch`: several fields of one name arrive as one. */
  async fetch(input: string | Request, options: FetchOptions = {}): Promise<Response> {
    const { response, headers } = await this.ask(input, options);
    const { status, statusText } = response;
    const body = NO_BODY.has(status) ? null : response.body;
    const told = new Response(body, { status, statusText, headers: joined(headers) });
    Object.defineProperty(told, 'url', { value: response.url });
    return told;
  }

  /** Requests of the process itself. They pass the same hooks as those of pages, as nobody's. */
  async ask(input: string | Request, options: FetchOptions = {}): Promise<Answer> {
    const { bypassCustomProtocolHandlers, ...init } = options;
    const request = new Request(input, init);
    const handler = bypassCustomProtocolHandlers ? undefined : this.protocol.handlerOf(request.url);
    const { response, rawHeaders } = handler
      ? { response: await handler(request), rawHeaders: [] }
      : await (await import('./network')).fetchNoting(request);
    const headers: Record<string, string[]> = {};
    for (const [name, value] of response.headers) headers[name] = [...(headers[name] ?? []), value];
    if (!this.webRequest.has('onHeadersReceived')) return { response, rawHeaders, headers };

    const details: ResponseDetails = {
      id: 0,
      url: request.url,
      method: request.method,
      resourceType: 'other',
      referrer: '',
      timestamp: Date.now(),
      statusCode: response.status,
      statusLine: `HTTP/1.1 ${response.status} ${response.statusText}`,
      responseHeaders: headers,
    };
    const { responseHeaders = headers } = await this.webRequest.ask<ResponseDetails>(
      'onHeadersReceived',
      details,
    );
    return { response, rawHeaders, headers: responseHeaders };
  }

  async clearStorageData(): Promise<void> {
    const { cdp } = await startedBrowser;
    if (this.#context && this.pages === 0) {
      // Nothing of it is on disk: a new one is an empty one.
      const browserContextId = await this.#context;
      this.#context = undefined;
      await cdp.send('Target.disposeBrowserContext', { browserContextId });
      return;
    }
    await cdp.send('Storage.clearCookies', { browserContextId: await this.browserContext() });
  }
  async clearCache(): Promise<void> {}
  /** The browser writes page storage by itself, at the latest when it ends. */
  flushStorageData(): void {}
  resolveProxy = async (url: string) => (await import('./network')).resolveProxy(url);
  /** Without a display nobody is asked, and the browser refuses by itself what needs leave. */
  setPermissionRequestHandler(): void {}
  setPermissionCheckHandler(): void {}
}

const NO_BODY = new Set([101, 204, 205, 304]);

const joined = (headers: Record<string, string[]>) =>
  Object.entries(headers).map(([name, values]): [string, string] => [name, [values].flat().join(', ')]);
