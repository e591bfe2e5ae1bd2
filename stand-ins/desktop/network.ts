import { AsyncLocalStorage } from 'node:async_hooks';
import { lookup } from 'node:dns';
import { Agent, DecoratorHandler, type Dispatcher, interceptors, ProxyAgent } from 'undici';
import { isLoopbackHost } from '@/common/text/web-address.pure';

/** The header fields of one answer as they came over the network, name and value by turns. */
type Received = string[];
const received = new AsyncLocalStorage<Received>();

/** Notes what the network answers. It stands below the cache, so a file from there leaves no trace. */
const noteReceived: Dispatcher.DispatcherComposeInterceptor = (dispatch) => (options, handler) => {
  const fields = received.getStore();
  return dispatch(options, fields ? new Noting(handler, fields) : handler);
};

class Noting extends DecoratorHandler {
  readonly #fields: Received;
  constructor(handler: Dispatcher.DispatchHandler, fields: Received) {
    super(handler);
    this.#fields = fields;
  }
  onResponseStart(...told: Parameters<NonNullable<Dispatcher.DispatchHandler['onResponseStart']>>) {
    const [, , headers] = told;
    const fields = Object.entries(headers).flatMap(([name, values]) =>
      [values ?? []].flat().flatMap((value) => [name, value]),
    );
    this.#fields.splice(0, Number.POSITIVE_INFINITY, ...fields);
    // @ts-expect-error The types of the base class leave its methods out.
    super.onResponseStart(...told);
  }
}

/**
 * The proxy for an address. Where no desktop keeps that setting, Chromium takes the variables that other programs read, and
 * goes to this computer without one.
 */
export function resolveProxy(address: string): string {
  const { protocol, hostname } = new URL(address);
  const said = (name: string) => process.env[name] || process.env[name.toUpperCase()] || '';
  const named = said('all_proxy') || said(`${protocol.slice(0, -1)}_proxy`);
  const isFree = (name: string) => name !== '' && `.${hostname}`.endsWith(`.${name.replace(/^\*?\./, '')}`);
  if (
    !named ||
    isLoopbackHost(hostname) ||
    said('no_proxy')
      .split(/[\s,]+/)
      .some(isFree)
  )
    return 'DIRECT';
  return `PROXY ${new URL(named.includes('://') ? named : `http://${named}`).host}`;
}

const asBrowser = (connections: Dispatcher) =>
  connections.compose(noteReceived, interceptors.cache({ type: 'private' }));

/** Browsers find every name under "localhost" on this computer; the system may ask the network for it. */
const direct = asBrowser(
  new Agent({
    connect: {
      lookup: (host, options, done) =>
        lookup(host.endsWith('.localhost') ? 'localhost' : host, options, done as never),
    },
  }),
);

const proxies = new Map<string, Dispatcher>();

function connectionsTo(url: string): Dispatcher {
  const [, proxy] = resolveProxy(url).split(' ');
  if (!proxy) return direct;
  const connections = proxies.get(proxy) ?? asBrowser(new ProxyAgent(`http://${proxy}`));
  proxies.set(proxy, connections);
  return connections;
}

/** A request over the network, and what came back as it was received. */
export async function fetchNoting(request: Request): Promise<{ response: Response; rawHeaders: string[] }> {
  const rawHeaders: Received = [];
  const ask = () => fetch(request, { dispatcher: connectionsTo(request.url) } as RequestInit);
  return { response: await received.run(rawHeaders, ask), rawHeaders };
}
