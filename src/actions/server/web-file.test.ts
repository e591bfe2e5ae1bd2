/*
 * Checks where reading a web file stops and which addresses count as the account's own cloud. The
 * size test reads from a real local server whose answer has no end, so it finishes only if the
 * reader breaks off. The silence test replaces both fetch and the clock.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, it, vi } from 'vitest';
import { isOwnCloud, readWebFile } from './web-file';

const server = createServer((_, response) => {
  // A write after the reader has left can raise an error, which would end the process if nobody
  // listened.
  response.on('error', () => {});
  // Never ends by itself.
  const more = () => response.write('x'.repeat(1000), () => response.destroyed || setImmediate(more));
  more();
});
// Port 0 lets the system pick a free one, known once listening has begun.
await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
afterAll(() => server.closeAllConnections());
afterAll(() => server.close());

it('reads no more of a file than was asked for', async () => {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const read = await readWebFile(url, 2_500);
  expect(read).toMatchObject({ whole: false, bytes: { length: 2_500 } });
  await expect(readWebFile('file:///etc/passwd', 9)).rejects.toThrow('Only web addresses');
});

it('waits for a file as long as something of it comes', async () => {
  vi.useFakeTimers();
  let signal: AbortSignal | undefined;
  async function* slowly() {
    // The first two pauses make 40 seconds, yet pass, because each part starts the 30 seconds
    // anew; the third is too long by itself.
    for (const pause of [20_000, 20_000, 31_000]) {
      vi.advanceTimersByTime(pause);
      // The mocked fetch doesn't watch the signal, so the body throws the reason itself.
      signal?.throwIfAborted();
      yield new Uint8Array(1);
    }
  }
  const heard = vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    signal = init?.signal ?? undefined;
    return { ok: true, body: slowly() } as unknown as Response;
  });
  // The second byte exceeds the limit of 1, so reading ends before the long pause; with a limit of
  // 9 it runs into it.
  expect(await readWebFile('https://a.test/', 1)).toMatchObject({ whole: false });
  await expect(readWebFile('https://a.test/', 9)).rejects.toThrow('doesn’t answer');
  heard.mockRestore();
  vi.useRealTimers();
});

it('knows the account’s own cloud', () => {
  const backend = 'https://api.cloud.example';
  const addresses = {
    'https://api.cloud.example/a.pdf': true,
    'https://files.cloud.example/a.pdf': true,
    'http://files.cloud.example/a.pdf': false,
    'https://cloud.example.evil.test/a.pdf': false,
    'https://evilcloud.example/a.pdf': false,
    nowhere: false,
  };
  expect(Object.keys(addresses).map((url) => isOwnCloud(url, backend))).toEqual(Object.values(addresses));
  // A numeric address has no domain to share, and in the next line dropping the first label would
  // leave only "example", which is too wide.
  expect(isOwnCloud('https://10.0.0.1/', 'http://127.0.0.1:8000')).toBe(false);
  expect(isOwnCloud('https://other.example/', 'https://cloud.example')).toBe(false);
});
