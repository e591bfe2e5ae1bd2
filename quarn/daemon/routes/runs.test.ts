/*
 * Checks over HTTP what a run's agent may report and ask, and who may settle a question. Runs are
 * put straight into the shared `activeRuns` map, with a mocked sink in place of real storage, so
 * the tests see what would have been recorded. The map and the mocks are reset before each test,
 * since one leftover run would change what `current` resolves to.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

let daemon: TestDaemon;
const sink = { createStep: vi.fn(), patchStep: vi.fn(), createArtifact: vi.fn() };
const start = (key: string, run: Partial<ActiveRun> = {}) =>
  activeRuns.set(key, {
    projectId: 'p1',
    cwd: '/work',
    autonomy: 'auto',
    sink,
    ...run,
  } as unknown as ActiveRun);

beforeAll(async () => {
  daemon = await startTestDaemon();
});
afterAll(() => daemon.stop());
// The order matters: the reset also drops the mocks' results, so these have to be set again after
// it.
beforeEach(() => {
  activeRuns.clear();
  vi.resetAllMocks();
  sink.createStep.mockResolvedValue('s1');
  sink.patchStep.mockResolvedValue(undefined);
});

test('an agent reports onto its own run, while that lasts', async () => {
  start('r1');
  const step = { title: 'Filed a card', refType: 'agent_created_work_item' };
  expect((await daemon.post('/v1/runs/current/steps', step)).body.data).toEqual({
    recorded: true,
    stepId: 's1',
    runId: 'r1',
  });
  // A step that can't be stored must not fail the agent's request: the answer still comes, with a
  // null id.
  sink.createStep.mockRejectedValue(new Error('down'));
  expect((await daemon.post('/v1/runs/r1/steps', step)).body.data.stepId).toBeNull();
  await daemon.post('/v1/runs/r1/artifacts', { path: 'out/a.pdf' });
  expect(sink.createArtifact).toHaveBeenCalledWith(expect.objectContaining({ localPath: '/work/out/a.pdf' }));
  expect((await daemon.post('/v1/runs/r1/steps', '{"title"')).status).toBe(400);

  // With two runs active, `-` no longer points to a single one. `r0` isn't active, so even its
  // unknown path gets the 409; `r1` is, so its unknown path gets the 404.
  start('r2');
  const refusals = await Promise.all([
    daemon.post('/v1/runs/-/steps', step),
    daemon.post('/v1/runs/r0/ask', step),
    daemon.get('/v1/runs/r0/whatever'),
    daemon.get('/v1/runs/r1/constructor'),
  ]);
  expect(refusals.map(({ status, body }) => [status, body.error.code])).toEqual([
    [409, 'no_active_run'],
    [409, 'no_active_run'],
    [409, 'no_active_run'],
    [404, 'bad_request'],
  ]);
});

test.each<[string, Partial<ActiveRun>]>([
  ['work that came from the board', { origin: 'board-dispatch' }],
  ['a step of a plan', { subtaskId: 'step' }],
])('"auto" is the owner’s approval, except for %s', async (_, work) => {
  start('chat');
  start('other', { ...work, projectChannelId: 'c1' });
  const approval = { type: 'approval', title: 'Delete?', message: 'The old files' };
  expect((await daemon.post('/v1/runs/chat/ask', approval)).body.data).toEqual({
    status: 'answered',
    response: { approved: true, source: 'auto' },
  });
  expect(sink.createStep.mock.calls).toMatchObject([[{ refType: 'auto_approval', status: 'completed' }]]);

  // Not awaited yet: this request stays open until the owner answers further down.
  const waiting = daemon.post('/v1/runs/other/ask', approval);
  const ask = await vi.waitFor(async () => {
    const { asks } = (await daemon.get('/v1/asks?channelId=c1')).body.data;
    expect(asks).toHaveLength(1);
    return asks[0];
  });
  // Whoever reaches the socket can be an agent, also one that works on the same project.
  for (const other of [daemon, daemon.as({ runId: 'chat' })]) {
    for (const settle of ['respond', 'cancel']) {
      const answer = await other.post(`/v1/asks/${ask.id}/${settle}`, { approved: true });
      expect([answer.status, answer.body.error.code]).toEqual([403, 'owner_only']);
    }
  }
  await daemon.page.post(`/v1/asks/${ask.id}/respond`, { approved: false });
  expect((await waiting).body.data).toEqual({ status: 'answered', response: { approved: false } });
  // The question is settled by now, so a second answer changes nothing and is told so.
  expect((await daemon.page.post(`/v1/asks/${ask.id}/respond`, {})).body.data).toEqual({ answered: false });
  expect((await daemon.get('/v1/asks')).status).toBe(400);
});
