/*
 * Matches calls against the manifest route table with the real router, answers them with a faked
 * upstream and response, and compares the first request handed to the upstream with what is
 * expected. A call that no route matches gives undefined, which is how the test tells that the
 * table leaves it to others.
 */
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { partsOf, router } from '@/common/router.pure';
import { manifestRoutes } from './manifests';

const find = router([manifestRoutes]);

/** What reaches the cloud; nothing when the call is left to another family. */
async function relayed(call: string): Promise<unknown> {
  const [method = '', address = ''] = call.split(' ');
  const { pathname, searchParams: query } = new URL(address, 'http://daemon');
  const upstream = { call: vi.fn(async () => ({ ok: true, status: 200, data: {} })) };
  const request = new PassThrough();
  // The same body goes with every call, GET included; just the PUT and POST rows expect it
  // upstream.
  request.end('{"values":{"KEY":"x"}}');
  const response = { writeHead: vi.fn(), end: vi.fn() };
  // Decoded after the split, so `a%2Fkeys` stays one segment, `a/keys`, and has to be encoded
  // again for the upstream path.
  const segments = partsOf(pathname).map(decodeURIComponent);
  const found = find(method, segments);
  if (!found) return undefined;
  const about = { method, segments, query, scope: { source: 'none' } };
  await found.route.answer({ ...found.params, ...about, request, response, upstream } as never);
  expect(response.end).toHaveBeenCalledOnce();
  return upstream.call.mock.calls[0]?.at(0);
}

test('passes on what the cloud knows of an app, and leaves the rest to others', async () => {
  const body = { values: { KEY: 'x' } };
  const own: [call: string, sent: object][] = [
    ['GET /manifests/api?variant=hono&x=1', { path: '/manifests/api', query: { variant: 'hono' } }],
    ['GET /manifests/api/prompt', { path: '/manifests/api/prompt' }],
    ['GET /channels?appType=ai-agent', { path: '/channels', query: { appType: 'ai-agent' } }],
    [
      'GET /apps/a/channels/line/setup?deployUrl=http://x',
      { path: '/apps/a/channels/line/setup', query: { deployUrl: 'http://x' } },
    ],
    ['PUT /apps/a/channels/line/config', { path: '/apps/a/channels/line/config', method: 'PUT', body }],
    ['POST /apps/a%2Fkeys/run', { path: '/apps/a%2Fkeys/run', method: 'POST', body }],
  ];
  for (const [call, sent] of own) expect(await relayed(call)).toMatchObject(sent);

  const others = [
    'GET /apps',
    'DELETE /apps/a',
    'POST /apps/a/deploy',
    'GET /apps/a/config',
    'GET /app-types',
  ];
  // The first three name paths that the table has under GET, so the method has to match too.
  others.push(
    'POST /manifests',
    'POST /channels',
    'DELETE /apps/a/channels/line/setup',
    'GET /channels/line',
  );
  // The call is compared along with its result, so a failure names the call.
  for (const call of others) expect([call, await relayed(call)]).toEqual([call, undefined]);
});
