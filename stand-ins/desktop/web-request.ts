/*
 * Keeps at most one listener with its filter for each request event and decides whether a given
 * request reaches it. Registering or removing one updates the map first and then runs the callback
 * given to the constructor, so `has` already gives the new state there. `ask` and `tell` share the
 * same filter check: the first waits for the listener's answer, the second drops it.
 */
import type { WebRequestFilter } from 'electron';

export interface RequestDetails {
  id: number;
  url: string;
  method: string;
  resourceType: string;
  webContentsId?: number;
  frame?: unknown;
  initiatorOrigin?: string;
  referrer: string;
  timestamp: number;
}

export interface ResponseDetails extends RequestDetails {
  statusCode: number;
  statusLine: string;
  responseHeaders: Record<string, string[]>;
}

type Listener = (details: never, callback: (response: never) => void) => void;
interface Hook {
  filter: WebRequestFilter | undefined;
  listener: Listener;
}

const HOOKS = [
  'onBeforeRequest',
  'onBeforeSendHeaders',
  'onSendHeaders',
  'onHeadersReceived',
  'onResponseStarted',
  'onCompleted',
  'onErrorOccurred',
] as const;
export type HookName = (typeof HOOKS)[number];

type Register = {
  [name in HookName]: (filter: WebRequestFilter | Listener | null, listener?: Listener | null) => void;
};

/** The one listener that a session allows for each moment of a request. */
export class WebRequest implements Register {
  readonly #hooks = new Map<HookName, Hook>();
  readonly #changed: () => void;

  constructor(changed: () => void) {
    this.#changed = changed;
  }

  /**
   * Must stand above the `on...` fields, whose initialisers call it.
   */
  #register =
    (name: HookName): Register[HookName] =>
    (first, second) => {
      // Takes `(listener)`, `(filter, listener)`, `(null)` and `(filter, null)`; the last two
      // remove what was registered.
      const listener = typeof first === 'function' || first === null ? first : second;
      const filter = typeof first === 'function' || first === null ? undefined : first;
      if (listener) this.#hooks.set(name, { filter, listener });
      else this.#hooks.delete(name);
      this.#changed();
    };

  onBeforeRequest = this.#register('onBeforeRequest');
  onBeforeSendHeaders = this.#register('onBeforeSendHeaders');
  onSendHeaders = this.#register('onSendHeaders');
  onHeadersReceived = this.#register('onHeadersReceived');
  onResponseStarted = this.#register('onResponseStarted');
  onCompleted = this.#register('onCompleted');
  onErrorOccurred = this.#register('onErrorOccurred');

  has = (...names: HookName[]) => names.some((name) => this.#hooks.has(name));

  #for(name: HookName, details: RequestDetails): Listener | undefined {
    const hook = this.#hooks.get(name);
    if (!hook) return undefined;
    // An empty `urls` lets every address through, while an empty `types` lets none.
    const { urls = [], types, excludeUrls = [] } = hook.filter ?? {};
    const listed = (patterns: string[]) => patterns.some((pattern) => matchesPattern(pattern, details.url));
    if (urls.length > 0 && !listed(urls)) return undefined;
    if (listed(excludeUrls)) return undefined;
    if (types && !(types as string[]).includes(details.resourceType)) return undefined;
    return hook.listener;
  }

  /** Asks the listener, which may change the request or answer. No listener, no change. */
  ask<T extends object>(name: HookName, details: RequestDetails): Promise<Partial<T>> {
    const listener = this.#for(name, details);
    if (!listener) return Promise.resolve({});
    // Stays pending until the listener calls back; if it throws before that, the promise rejects.
    return new Promise((done) => listener(details as never, done));
  }

  tell(name: HookName, details: RequestDetails): void {
    this.#for(name, details)?.(details as never, () => {});
  }
}

/** Patterns such as `https://*.example.com/*` and `<all_urls>`. */
function matchesPattern(pattern: string, url: string): boolean {
  if (pattern === '<all_urls>') return true;
  const [, scheme = '*', host = '*', path = '/*'] = /^(\*|[^:]+):\/\/([^/]*)(\/.*)?$/.exec(pattern) ?? [];
  const parts = new URL(url);
  // Escaping comes first, or it would also escape the dot of each `.*` put in for a star.
  const glob = (text: string, value: string) =>
    new RegExp(`^${text.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replace(/\*/g, '.*')}$`).test(value);
  const schemeFits =
    scheme === '*' ? /^(https?|wss?):$/.test(parts.protocol) : `${scheme}:` === parts.protocol;
  // A pattern without a port fits any port.
  const wanted = host.includes(':') ? parts.host : parts.hostname;
  // `slice(1)` keeps the dot: `*.example.com` fits `example.com` and `a.example.com`, but not
  // `badexample.com`.
  const hostFits = host.startsWith('*.')
    ? wanted === host.slice(2) || wanted.endsWith(host.slice(1))
    : glob(host, wanted);
  // The query counts as part of the path, the fragment is left out.
  return schemeFits && hostFits && glob(path, parts.pathname + parts.search);
}
