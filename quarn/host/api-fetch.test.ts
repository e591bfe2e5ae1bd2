/*
 * These tables pin down how a page's call becomes a daemon request and how the reply becomes a
 * result. They go through the path and query that are sent, the calls that count as pressing
 * production, and the shape a page gets back. The functions are pure, so no daemon runs here.
 */
import { expect, test } from 'vitest';
import { pressedProductionDeploy, readReply, requestTarget } from './api-fetch.pure';

// Setting a parameter writes the whole query anew, which is why `a%20b` comes out as `a+b`. An
// undefined value is skipped, while `false` is sent as text.
test.each([
  ['projects', undefined, '/v1/projects'],
  ['/projects', undefined, '/v1/projects'],
  ['v1/projects', undefined, '/v1/projects'],
  ['/v1', undefined, '/v1'],
  ['/v1x', undefined, '/v1/v1x'],
  [
    '/search?q=a%20b&limit=1',
    { limit: 5, none: undefined, all: false },
    '/v1/search?q=a+b&limit=5&all=false',
  ],
])('%s with %j reaches %s', (path, query, target) => {
  expect(requestTarget(path, query)).toBe(target);
});

// Only the boolean `true` counts, and a call without a method is taken as a POST.
test.each([
  [{ path: 'projects/p1/deploy', body: { prod: true } }, 'p1'],
  [{ path: '/v1/projects/p1/deploy', method: 'post', body: { prod: true } }, 'p1'],
  [{ path: 'projects/p1/deploy', body: { prod: 'true' } }, undefined],
  [{ path: 'projects/p1/deploy', method: 'GET', body: { prod: true } }, undefined],
  [{ path: 'projects/p1/deploy?x=1', body: { prod: true } }, undefined],
  [{ path: 'projects/p1/apps/deploy', body: { prod: true } }, undefined],
])('%j is a press for %s', (request, project) => {
  expect(pressedProductionDeploy(request)).toBe(project);
});

test.each([
  [200, '{"data":[1]}', { ok: true, status: 200, data: [1] }],
  [200, '{"ok":true}', { ok: true, status: 200, data: { ok: true } }],
  [201, 'text', { ok: true, status: 201, data: 'text' }],
  [200, '', { ok: true, status: 200, data: undefined }],
  [
    423,
    '{"ok":false,"error":{"code":"awaiting_approval","message":"W"}}',
    { error: { code: 'awaiting_approval', message: 'W' } },
  ],
  [429, '{"message":"Slow down."}', { error: { code: 'internal', message: 'Slow down.' } }],
  [
    500,
    'Oops',
    { error: { message: "Something went wrong and Brimlet couldn't say what.", details: 'Oops' } },
  ],
])('a reply of %s %s', (status, text, result) => {
  // `toMatchObject` compares just the fields a row names, so error rows may leave out `status`.
  expect(readReply({ ok: status < 300, status, text })).toMatchObject(result);
});
