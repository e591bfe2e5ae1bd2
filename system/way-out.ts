import { connect as connectPlain, type createConnection, isIP, type Socket } from 'node:net';
import tls from 'node:tls';
import { Agent, Client, type Dispatcher, ProxyAgent, setGlobalDispatcher } from 'undici';
import { isLoopbackHost, portOfUrl } from '@/common/text/web-address.pure';
import { lookupHere } from './loopback';

/**
 * The way out of this computer. Windows go through the proxy that the system names, and trust the certificates that it
 * keeps. Node does neither by itself, so in many companies only the windows would reach the cloud.
 */

/** What the system says for an address, such as `PROXY proxy.example:8080; DIRECT`. */
type FindProxy = (url: string) => Promise<string>;

let findProxy: FindProxy | undefined;
let trustsSystem = false;

/** From now on all requests of this process go the system's way; those to this computer never leave it. */
export function takeSystemsWayOut(find: FindProxy): void {
  findProxy = find;
  setGlobalDispatcher(connectionsOut());
}

/** Connections with settings of their own, which go the same way. */
export function connectionsOut(options: Agent.Options = {}): Dispatcher {
  const proxies = new Map<string, ProxyAgent>();
  const through = (uri: string) => {
    const proxy = proxies.get(uri) ?? new ProxyAgent({ ...options, uri });
    proxies.set(uri, proxy);
    return proxy;
  };
  return new Agent(options).compose((direct) => (request, handler) => {
    const url = new URL(String(request.origin));
    if (!findProxy || isLoopbackHost(url.hostname)) return direct(request, handler);
    proxyFor(url)
      .then((proxy) => (proxy ? through(proxy).dispatch(request, handler) : direct(request, handler)))
      .catch((error) => handler.onResponseError?.(null as never, error));
    return true;
  });
}

/** The same for a WebSocket, as what opens its connection. */
export function socketOut(address: string): typeof createConnection {
  const open = (_options: unknown, done: (error: Error | null, socket?: Socket) => void) => {
    openSocket(new URL(address.replace(/^ws/i, 'http'))).then((socket) => done(null, socket), done);
  };
  // Requests also take a socket that comes later, which the types don't know.
  return open as never;
}

async function openSocket(url: URL): Promise<Socket> {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const port = portOfUrl(url);
  const proxy = isLoopbackHost(host) ? undefined : await proxyFor(url);
  const socket = proxy?.startsWith('http') ? await tunnel(proxy, `${url.hostname}:${port}`) : undefined;
  const target = { host, port, lookup: lookupHere };
  if (url.protocol === 'http:') return socket ?? connectPlain(target);
  return tls.connect({ ...target, socket, servername: isIP(host) ? '' : host });
}

async function tunnel(proxy: string, path: string): Promise<Socket> {
  const { statusCode, socket } = await new Client(proxy).connect({ path, headers: { host: path } });
  if (statusCode === 200) return socket as Socket;
  socket.on('error', () => {}).destroy();
  throw new Error(`The proxy ${proxy} refused the connection (${statusCode}).`);
}

const SCHEMES: NodeJS.Dict<string> = { PROXY: 'http', HTTPS: 'https', SOCKS5: 'socks5' };

/** The address of the proxy for a request; none where the way is free, or where nobody can say. */
async function proxyFor({ origin }: URL): Promise<string | undefined> {
  trustSystemsCertificates();
  const said = (await findProxy?.(origin).catch(() => undefined)) ?? 'DIRECT';
  for (const choice of said.split(';')) {
    const [kind = '', host] = choice.trim().split(/\s+/);
    if (kind === 'DIRECT') return undefined;
    if (SCHEMES[kind] && host) return `${SCHEMES[kind]}://${host}`;
  }
  return undefined;
}

/** Companies and virus scanners look into what is encrypted, with a certificate that only the system knows. */
function trustSystemsCertificates(): void {
  if (trustsSystem) return;
  trustsSystem = true;
  // Older runtimes, on which only tests run, have neither.
  const { getCACertificates: known, setDefaultCACertificates: trust } = tls as {
    getCACertificates?(kind: 'default' | 'system'): string[];
    setDefaultCACertificates?(certificates: string[]): void;
  };
  try {
    if (known) trust?.([...new Set([...known('default'), ...known('system')])]);
  } catch (error) {
    console.error("[Brimlet] The system's certificates can't be read:", error);
  }
}
