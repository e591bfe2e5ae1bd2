/*
 * Asks one table of overlapping lines for requests that several of them could answer, and checks
 * which line wins and what it took from the path. A second test has only the building of a table
 * fail.
 */
import { expect, test } from 'vitest';
import { partsOf, router } from './router.pure';

test('the most exact line answers, wherever it stands', () => {
  const lines = [
    '* /skills/*',
    'GET /:family/:id',
    'GET /apps/:appId',
    'GET /apps/recent',
    'GET /apps/:appId/files/*',
    'GET /apps/:appId/files/icon',
    'POST /apps/:appId/*',
    'GET /skills',
    'GET /skills/packs',
  ];
  const find = router([Object.fromEntries(lines.map((line) => [line, line]))]);
  // `PUT /skills/packs` reaches the place of `packs`, finds only GET there and falls back to the
  // `*` passed on the way. `GET /apps/a1/files` gets nothing, because `*` needs at least one part
  // to take.
  const cases: [request: string, line?: string, params?: object][] = [
    ['GET /apps/a1', 'GET /apps/:appId', { appId: 'a1' }],
    ['GET /apps/recent', 'GET /apps/recent', {}],
    ['GET /tasks/t1', 'GET /:family/:id', { family: 'tasks', id: 't1' }],
    ['GET /apps/a1/files/icon', 'GET /apps/:appId/files/icon', { appId: 'a1' }],
    ['GET /apps/a1/files/b/c', 'GET /apps/:appId/files/*', { appId: 'a1', rest: 'b/c' }],
    ['POST /apps/a1/files/icon', 'POST /apps/:appId/*', { appId: 'a1', rest: 'files/icon' }],
    ['GET /skills', 'GET /skills', {}],
    ['GET /skills/packs', 'GET /skills/packs', {}],
    ['PUT /skills/packs', '* /skills/*', { rest: 'packs' }],
    ['GET /skills/packs/b', '* /skills/*', { rest: 'packs/b' }],
    // A name of the table is no id.
    ['GET /apps/recent/files/icon'],
    ['PUT /apps/a1'],
    ['GET /apps/a1/files'],
    ['PUT /skills'],
    ['GET /apps'],
    ['GET /'],
  ];
  for (const [request, route, params] of cases) {
    const [method = '', path = ''] = request.split(' ');
    expect(find(method, partsOf(path)), request).toEqual(route && { line: route, route, params });
  }
});

// Both ids share the one `:` place, so the second GET finds it taken.
test('two lines for the same requests are refused', () => {
  expect(() => router([{ 'GET /apps/:id': 1 }, { 'GET /apps/:appId': 2 }])).toThrow('GET /apps/:appId');
});
