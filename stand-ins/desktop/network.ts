import { AsyncLocalStorage } from 'node:async_hooks';
import { lookup } from 'node:dns';
import { Agent, DecoratorHandler, type Dispatcher, interceptors } from 'undici';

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

/** Browsers find every name under "localhost" on this computer; the system may ask the network for it. */
const connections = new Agent({
  connect: {
    lookup: (host, options, done) =>
      lookup(host.endsWith('.localhost') ? 'localhost' : host, options, done as never),
  },
}).compose(noteReceived, interceptors.cache({ type: 'private' }));

/** A request over the network, and what came back as it was received. */
export async function fetchNoting(request: Request): Promise<{ response: Response; rawHeaders: string[] }> {
  const rawHeaders: Received = [];
  const ask = () => fetch(request, { dispatcher: connections } as RequestInit);
  return { response: await received.run(rawHeaders, ask), rawHeaders };
}
