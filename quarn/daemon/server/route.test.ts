/*
 * Runs a small route table through a running test daemon, to check that a name in the path reaches
 * its answer decoded, and that an owner-only line and a thrown `Refusal` each become an error
 * answer of their own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { startTestDaemon } from '@/test/daemon-client';
import { Refusal, sendData } from './respond';
import { routes } from './route';
import type { Answer } from './types';

let stop = () => {};
afterEach(() => stop());

test('a route answers those it is for, and says in its own words what it refuses', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const show: Answer<'noteId'> = ({ response, noteId }) => sendData(response, noteId);
  const throwAway: Answer = () => {
    throw new Refusal('It is pinned.', 409);
  };
  const notes = routes({
    'GET /notes/:noteId': show,
    'DELETE /notes/:noteId': { ownerOnly: 'throw notes away', answer: throwAway },
  });

  const daemon = await startTestDaemon({ hooks: { routes: [notes] } });
  stop = daemon.stop;
  expect((await daemon.get('/v1/notes/a%2Fb')).body.data).toBe('a/b');
  const refused = ({ body }: Awaited<ReturnType<typeof daemon.get>>) => [body.error.code, body.error.status];
  // The answer never runs here: 403 comes from `ownerOnly`, whereas `throwAway` would have given
  // 409.
  expect(refused(await daemon.remove('/v1/notes/a'))).toEqual(['owner_only', 403]);
  expect((await daemon.page.remove('/v1/notes/a')).body.error).toMatchObject({
    code: 'bad_request',
    status: 409,
    message: 'It is pinned.',
  });
});
