import type { RequestListener } from 'node:http';
import { createServer, request as httpRequest } from 'node:http';
import { Duplex, Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';

/**
 * HTTP inside one process. The server gets its connections handed over instead of listening for
 * them, so no port exists that another program could reach; all rules of HTTP (streaming answers,
 * several cookies, aborted requests) stay those of Node's own client and server.
 */
export function memoryHttp(listener: RequestListener) {
  const server = createServer({ requestTimeout: 0 }, listener);

  async function handle(request: Request): Promise<Response> {
    const url = new URL(request.url);
    const headers: Record<string, string> = Object.fromEntries(request.headers);
    headers.host ??= url.host;
    // Nothing travels: packing an answer would only cost time.
    headers['accept-encoding'] = 'identity';
    const [near, far] = connect();
    server.emit('connection', far);

    return new Promise((answer, fail) => {
      const outgoing = httpRequest({
        createConnection: () => near,
        method: request.method,
        path: url.pathname + url.search,
        headers,
        signal: request.signal,
      });
      outgoing.once('error', fail);
      outgoing.once('response', (incoming) => {
        const fields = new Headers();
        for (let i = 0; i < incoming.rawHeaders.length; i += 2) {
          const name = incoming.rawHeaders[i]!;
          if (!HOP_BY_HOP.has(name.toLowerCase())) fields.append(name, incoming.rawHeaders[i + 1]!);
        }
        const status = incoming.statusCode ?? 500;
        const empty = request.method === 'HEAD' || status === 204 || status === 205 || status === 304;
        if (empty) incoming.resume();
        const body = empty ? null : (Readable.toWeb(incoming) as unknown as BodyInit);
        answer(new Response(body, { status, statusText: incoming.statusMessage, headers: fields }));
      });
      if (request.body) {
        Readable.fromWeb(request.body as ReadableStream)
          .on('error', (error) => outgoing.destroy(error))
          .pipe(outgoing);
      } else {
        outgoing.end();
      }
    });
  }

  return { server, handle };
}

const HOP_BY_HOP = new Set(['connection', 'keep-alive', 'transfer-encoding']);

/** Two ends of one connection: what one writes, the other reads. */
function connect(): [Duplex, Duplex] {
  const near = new End();
  const far = new End();
  near.other = far;
  far.other = near;
  return [near, far];
}

class End extends Duplex {
  other!: End;
  /** Held back until the other side has read. */
  private written?: () => void;

  override _read() {
    const written = this.written;
    this.written = undefined;
    written?.();
  }

  override _write(chunk: Buffer, _encoding: string, done: (error?: Error) => void) {
    if (this.other.destroyed) return done(new Error('The other side has gone.'));
    if (chunk.length === 0) return process.nextTick(done);
    this.other.written = done;
    this.other.push(chunk);
  }

  override _final(done: () => void) {
    if (!this.other.destroyed) this.other.push(null);
    done();
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void) {
    // What was written before stays readable; the other side then sees the end.
    this._read();
    if (!this.other.readableEnded && !this.other.destroyed) this.other.push(null);
    done(error);
  }

  // What Node's HTTP code asks of a socket, without meaning here.
  setTimeout() {
    return this;
  }
  setNoDelay() {
    return this;
  }
  setKeepAlive() {
    return this;
  }
  ref() {
    return this;
  }
  unref() {
    return this;
  }
}
