import { type createConnection, isIPv6, type LookupFunction, type Socket } from 'node:net';
import { Agent, buildConnector, Client, Socks5ProxyAgent, setGlobalDispatcher } from 'undici';
import { messageOf } from '@/common/text/error-message.pure';
import { isLoopbackHost, portOfUrl } from '@/common/text/web-address.pure';
import { certificatesFile, trustSystemsCertificates } from './certificates';
import { lookupHere } from './loopback';
import { NAMES_PROXY, withoutDetour } from './proxy-variables.pure';

/**
 * The way out of this computer. Windows go through the proxy that the system names, and trust the certificates that it
 * keeps. Node does neither by itself, so in many companies only the windows would reach the cloud.
 */
interface WayOut {
  /** What the system says for an address, such as `PROXY proxy.example:8080; DIRECT`: the first that works is taken. */
  findProxy(url: string): Promise<string>;
  /** A proxy lets nobody through without a password, and there is none or a wrong one. */
  passwordWanted?(proxy: string): void;
}

let wayOut: WayOut = { findProxy: async () => 'DIRECT' };

/** From now on all requests of this process go the system's way; those to this computer never leave it. */
export function takeSystemsWayOut(found: WayOut): void {
  wayOut = found;
  setGlobalDispatcher(connectionsOut());
}

interface Connections extends Omit<Agent.Options, 'connect'> {
  /** Finds the address behind a name and fails where that may not be reached, by way of a proxy neither. */
  checked?: LookupFunction;
}

/** Connections with settings of their own, which go the same way. */
export function connectionsOut({ checked, ...options }: Connections = {}): Agent {
  const open = opener(checked);
  return new Agent({
    ...options,
    connect({ protocol, host, servername }, done) {
      open(new URL(`${protocol}//${host}`), servername).then(
        (socket) => done(null, socket),
        (error) => done(error, null),
      );
    },
  });
}

/** The same for a WebSocket, as what opens its connection. */
export function socketOut(address: string): typeof createConnection {
  const open = (_options: unknown, done: (error: Error | null, socket?: Socket) => void) => {
    opener()(new URL(address.replace(/^ws/i, 'http'))).then((socket) => done(null, socket), done);
  };
  // Requests also take a socket that comes later, which the types don't know.
  return open as never;
}

function opener(checked?: LookupFunction): (url: URL, servername?: string) => Promise<Socket> {
  const connector = buildConnector({ lookup: checked ?? lookupHere });
  const connect = (target: buildConnector.Options) =>
    new Promise<Socket>((done, failed) => {
      connector(target, (error, socket) => (error ? failed(error) : done(socket)));
    });
  return async (url, servername) => {
    const { protocol, host } = url;
    const hostname = url.hostname.replace(/^\[|\]$/g, '');
    const port = String(portOfUrl(url));
    const httpSocket = await firstOf(await waysTo(url), async (proxy) => {
      if (!proxy) return connect({ protocol: 'http:', hostname, port });
      return through(proxy, checked ? await addressOf(hostname, checked) : hostname, port);
    });
    if (protocol === 'http:') return httpSocket;
    return connect({ protocol, hostname, host, port, servername, httpSocket });
  };
}

async function firstOf<Way>(ways: Way[], take: (way: Way) => Promise<Socket>): Promise<Socket> {
  let failure: unknown;
  for (const way of ways) {
    try {
      return await take(way);
    } catch (error) {
      failure ??= error;
    }
  }
  throw failure;
}

const addressOf = (name: string, lookup: LookupFunction) =>
  new Promise<string>((done, failed) => {
    lookup(name, {}, (error, found) => (error ? failed(error) : done(String(found))));
  });

const SCHEMES: NodeJS.Dict<string> = { PROXY: 'http', HTTPS: 'https', SOCKS: 'socks5', SOCKS5: 'socks5' };

/** A company's proxy is often named outside of it, too, where it can't be reached: for so long others come first. */
const LOST_MS = 5 * 60_000;
const lostAt = new Map<string, number>();
const isLost = (proxy: URL | undefined) =>
  proxy !== undefined && Date.now() - (lostAt.get(proxy.host) ?? 0) < LOST_MS;

/** The proxies for an address in the order in which they are tried; nothing stands for the free way. */
async function waysTo({ hostname, origin }: URL): Promise<(URL | undefined)[]> {
  if (isLoopbackHost(hostname)) return [undefined];
  trustSystemsCertificates();
  const said = await wayOut.findProxy(origin).catch(() => 'DIRECT');
  const ways = said.split(';').flatMap((choice) => {
    const [kind = '', host] = choice.trim().split(/\s+/);
    if (kind === 'DIRECT') return [undefined];
    return SCHEMES[kind] && host ? [new URL(`${SCHEMES[kind]}://${host}`)] : [];
  });
  if (ways.length === 0) return [undefined];
  return [...ways.filter((way) => !isLost(way)), ...ways.filter(isLost)];
}

/** Like any other that isn't on this computer. Nobody asks for it. */
const OUTSIDE = new URL('https://example.com');

/** The environment of a program that goes the same way, for one whose owner has told it nothing. */
export async function withWayOut(env: NodeJS.Dict<string>): Promise<NodeJS.Dict<string>> {
  const NODE_EXTRA_CA_CERTS = env.NODE_EXTRA_CA_CERTS || (await certificatesFile());
  const told = { ...env, ...(NODE_EXTRA_CA_CERTS && { NODE_EXTRA_CA_CERTS }) };
  if (Object.keys(env).some((name) => NAMES_PROXY.test(name))) return withoutDetour(told);
  const [proxy] = await waysTo(OUTSIDE);
  if (!proxy) return told;
  const address = `${proxy.protocol}//${proxy.host}`;
  return withoutDetour({ ...told, HTTP_PROXY: address, HTTPS_PROXY: address });
}

/** A connection that a proxy hands through. */
const through = (proxy: URL, host: string, port: string) =>
  proxy.protocol === 'socks5:' ? throughSocks(proxy, host, Number(port)) : tunnel(proxy, host, port);

async function tunnel(proxy: URL, host: string, port: string): Promise<Socket> {
  const { username, password } = passwordFor(proxy);
  const basic = Buffer.from(`${username}:${password}`).toString('base64');
  const path = `${isIPv6(host) ? `[${host}]` : host}:${port}`;
  const headers = { host: path, ...(username && { 'proxy-authorization': `Basic ${basic}` }) };
  const client = new Client(proxy.origin, { connect: { timeout: 5_000 }, headersTimeout: 30_000 });
  const { statusCode, socket } = await client.connect({ path, headers }).catch(lost(proxy));
  if (statusCode === 200) return socket as Socket;
  socket.on('error', () => {}).destroy();
  if (statusCode === 407) {
    refusing.add(proxy.host);
    wayOut.passwordWanted?.(proxy.host);
  }
  throw new Error(`The proxy ${proxy.host} refused the connection (${statusCode}).`);
}

function throughSocks(proxy: URL, host: string, port: number): Promise<Socket> {
  // The types leave out what it connects with.
  const socks = new Socks5ProxyAgent(proxy, passwordFor(proxy)) as unknown as {
    createSocks5Connection(host: string, port: number): Promise<Socket>;
  };
  return socks.createSocks5Connection(host, port).catch(lost(proxy));
}

const lost =
  ({ host }: URL) =>
  (error: unknown): never => {
    lostAt.set(host, Date.now());
    // A new one: some kinds of failure would be tried again for ever.
    throw new Error(`The proxy ${host} can't be used: ${messageOf(error)}`);
  };

/** Proxies that didn't take their password. Whoever goes on with a wrong one is locked out in many companies. */
const refusing = new Set<string>();

/**
 * The system keeps passwords to itself. Whoever needs one for their other programs has it in the variables that those read,
 * as a part of the proxy's address.
 */
function passwordFor({ host }: URL): { username?: string; password?: string } {
  if (refusing.has(host)) return {};
  const named = Object.entries(process.env)
    .filter(([name]) => NAMES_PROXY.test(name))
    .flatMap(([, address = '']) => (URL.canParse(address) ? new URL(address) : []))
    .find((proxy) => proxy.host === host && proxy.username !== '');
  if (!named) return {};
  return {
    username: decodeURIComponent(named.username),
    password: decodeURIComponent(named.password),
  };
}
