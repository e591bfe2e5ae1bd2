/*
 * Puts a relay on this computer between a page's WebSockets and local servers, so that a session's
 * onBeforeSendHeaders hooks see the handshake and can change or cancel it. A script put into the
 * page's HTML replaces WebSocket and leads local addresses to the relay's port, with the real
 * address packed into the path. The relay asks the hooks, writes the handshake anew to the target
 * and from then on passes bytes both ways.
 */
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import type { Session } from './session';
import type { RequestDetails } from './web-request';

/**
 * The browser tells of no WebSocket before it has opened it. For a session whose hooks want to see their headers, pages in
 * frames open those to this computer through here, and see no difference.
 */

const relays = new WeakMap<Session, Promise<Server>>();

/** The page, a byte a letter, with a script before all others that leads its sockets here. */
export async function withSocketsSeen(html: string, session: Session): Promise<string> {
  const relay = relays.get(session) ?? open(session);
  // The promise is stored before anything is awaited, so pages of one session that load at the
  // same time share one relay.
  relays.set(session, relay);
  const { port } = (await relay).address() as AddressInfo;
  const script = `<script>(${leadSockets})(${port});document.currentScript.remove()</script>`;
  // The script goes behind the doctype, since anything but comments and space ahead of it would
  // put the page into quirks mode. The byte order mark shows up as three letters because each byte
  // is one.
  const [start = ''] =
    /^(?:ï»¿)?(?:\s|<!--.*?-->|<!doctype[^>]*>|<html(?:\s[^>]*)?>|<head(?:\s[^>]*)?>)*/is.exec(html) ?? [];
  return start + script + html.slice(start.length);
}

/** Runs in the page, as text. */
function leadSockets(port: number): void {
  // Only this function's text reaches the page, so it can use nothing from the module's scope; the
  // port comes in as an argument.
  window.WebSocket = new Proxy(WebSocket, {
    construct(target, [address, ...rest], made) {
      const url = URL.parse(address, location.href);
      const isHere = url && /^(localhost|.*\.localhost|127\.0\.0\.1|\[::1\])$/.test(url.hostname);
      if (!isHere || !/^(ws|http):$/.test(url.protocol))
        return Reflect.construct(target, [address, ...rest], made);
      url.protocol = 'ws:';
      const way = `ws://${url.hostname}:${port}/${encodeURIComponent(url.href)}`;
      return Object.defineProperty(Reflect.construct(target, [way, ...rest], made), 'url', {
        value: url.href,
      });
    },
  });
}

function open(session: Session): Promise<Server> {
  const server = createServer((_, response) => response.writeHead(404).end());
  server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
    // Without a listener, an error on the socket would be thrown and could end the process.
    socket.on('error', () => {});
    relay(session, request, socket, head).catch(() => socket.destroy());
  });
  return new Promise((done) => server.listen(0, '127.0.0.1', () => done(server.unref())));
}

async function relay(
  session: Session,
  { url = '', rawHeaders }: IncomingMessage,
  socket: Socket,
  head: Buffer,
) {
  const target = new URL(decodeURIComponent(url.slice(1)));
  const requestHeaders: Record<string, string | string[]> = {};
  for (let i = 0; i < rawHeaders.length; i += 2) requestHeaders[rawHeaders[i]!] = rawHeaders[i + 1]!;
  const details: RequestDetails & { requestHeaders: object } = {
    id: 0,
    url: target.href,
    method: 'GET',
    resourceType: 'webSocket',
    referrer: '',
    timestamp: Date.now(),
    requestHeaders: { ...requestHeaders, Host: target.host },
  };
  const answer = await session.webRequest.ask<typeof details & { cancel: boolean }>(
    'onBeforeSendHeaders',
    details,
  );
  if (answer.cancel) return void socket.destroy();
  const server = await reach(Number(target.port || 80));
  // A hook that returns no headers leaves the page's own in force. A list of values becomes one
  // line for each.
  const lines = Object.entries(answer.requestHeaders ?? details.requestHeaders).flatMap(([name, values]) =>
    [values].flat().map((value) => `${name}: ${value}\r\n`),
  );
  server.write(`GET ${target.pathname}${target.search} HTTP/1.1\r\n${lines.join('')}\r\n`);
  // Bytes that arrived together with the upgrade request go out before the pipe starts, so their
  // order holds.
  server.write(head);
  server.pipe(socket).pipe(server);
  server.once('close', () => socket.destroy());
  socket.once('close', () => server.destroy());
}

/** On whichever family the server listens. */
async function reach(port: number): Promise<Socket> {
  const at = (host: string) =>
    new Promise<Socket>((done, failed) => {
      const socket = connect({ host, port }, () => done(socket)).on('error', failed);
    });
  return at('127.0.0.1').catch(() => at('::1'));
}
