import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { idOf } from '@/quarn/daemon/cloud/lasting';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { createAsk, getAsk } from '@/quarn/daemon/runs/agent-asks';
import { createJobRun } from '@/quarn/daemon/runs/job-runs';
import { startComputer } from '@/test/computer';
import type { DaemonClient } from '@/test/daemon-client';

/** Records of one project, and callers who work on others: a shell in another organization, a run on a neighbour. */
const { home, account, daemon } = await startComputer();
let callers: Record<'shell' | 'run' | 'owner', DaemonClient>;
const ids: Record<string, string> = {};

const sink = { createStep: async () => null, patchStep: async () => {}, createArtifact: vi.fn() };
const liveRun = (projectId: string) =>
  ({ projectId, cwd: home, startedAt: 0, autonomy: 'ask', sink }) as unknown as ActiveRun;

beforeAll(async () => {
  const organization_id = (await account.page('POST /organizations', { name: 'Second' })).id;
  const far = (await account.page('POST /projects', { name: 'Elsewhere', organization_id })).id;
  const near = (
    await account.page('POST /projects', { name: 'Next door', organization_id: account.organization })
  ).id;
  mkdirSync(join(home, 'far'));
  writeFileSync(join(home, 'far/.brimlet-project'), JSON.stringify({ projectId: far }));
  mkdirSync(join(home, 'own'));
  writeFileSync(join(home, 'own/.brimlet-project'), JSON.stringify({ projectId: account.project }));
  activeRuns.set('theirs', liveRun(near));
  activeRuns.set('ours', liveRun(account.project));
  callers = {
    shell: daemon.as({ cwd: join(home, 'far') }),
    run: daemon.as({ runId: 'theirs' }),
    owner: daemon.as({ cwd: join(home, 'own') }),
  };

  ids.conversation = (await account.page('POST /conversations', { projectId: account.project })).id;
  const task = { project_id: account.project, task: 'x', provider: 'local', skip_agent_call: true };
  ids.task = (await account.page('POST /v1/ai-agent-tasks', task)).id;
  const { outbox } = daemon.daemon.parts;
  const job = createJobRun(outbox, { runKey: 'old', conversationId: ids.conversation });
  ids.job = String(await idOf(job));
  const question = { type: 'input', title: 'Which?', message: 'Which?', timeoutSeconds: 60 } as const;
  const { conversation: conversationId } = ids;
  ids.ask = createAsk({ ...question, runKey: 'ours', projectId: account.project, conversationId }).ask.id;
});

const path = (template: string) =>
  `/v1/${template.replace(/:(\w+)/g, (_, name) => encodeURIComponent(ids[name] ?? name))}`;

describe.each(['shell', 'run'] as const)('a %s of another project', (who) => {
  test.each([
    'GET conversations/:conversation',
    'GET conversations/:conversation/steps',
    'POST conversations/:conversation/messages',
    'POST conversations/:conversation/activate',
    'POST conversations/:conversation/agent-commands/run',
    'GET conversations/:conversation/turn',
    'POST conversations/:conversation/turn',
    'POST conversations/:conversation/turn/stop',
    'GET tasks/:task/run',
    'POST tasks/:task/run',
    'POST tasks/:task/run/stop',
    'GET runs/ours',
    'POST runs/ours/artifacts',
    'POST runs/ours/steps',
    'POST runs/ours/ask',
    'POST asks/:ask/respond',
    'POST asks/:ask/cancel',
    'GET jobs/:job',
    'POST jobs/:job/retry',
  ])('is refused at %s', async (route) => {
    const [method, where = ''] = route.split(' ');
    const body = { prompt: 'x', path: 'a.md', title: 'x', refType: 'x', message: 'x', role: 'user' };
    const call = callers[who];
    const answer = await (method === 'GET' ? call.get(path(where)) : call.post(path(where), body));
    expect([answer.status, answer.body.error?.code]).toEqual([403, 'out_of_scope']);
  });

  test('finds nothing of it in lists', async () => {
    const lists = ['jobs', `asks?conversationId=${ids.conversation}`, 'activity', 'conversations'];
    const answers = await Promise.all(lists.map((list) => callers[who].get(`/v1/${list}`)));
    const [jobs, asks, activity, conversations] = answers.map(({ body }) => body.data);
    expect([jobs.jobs, asks.asks, activity.asks, conversations]).toEqual([[], [], [], []]);
    expect(activity.runs.map(({ key }: { key: string }) => key)).toEqual(who === 'run' ? ['theirs'] : []);
  });
});

test.each([
  'conversations/:conversation/messages',
  'conversations/:conversation/turn',
  'conversations/:conversation/agent-commands/run',
  'tasks/:task/run',
  'asks/:ask/respond',
])('an agent of the project can’t speak for its owner at %s', async (where) => {
  for (const caller of [daemon.as({ runId: 'ours' }), callers.owner]) {
    const { status, body } = await caller.post(path(where), {
      prompt: 'x',
      role: 'user',
      content: 'Go live',
    });
    expect([status, body.error?.code]).toEqual([403, 'owner_only']);
  }
});

test('nothing happened to the records, and whoever works on the project reaches them', async () => {
  expect(getAsk(ids.ask ?? '')).toBeDefined();
  expect(sink.createArtifact).not.toHaveBeenCalled();
  const { owner } = callers;
  expect((await owner.get(path('conversations/:conversation/messages'))).body.data).toEqual([]);
  expect((await owner.get(path('jobs/:job'))).body.data).toMatchObject({ runKey: 'old', status: 'running' });
  expect((await owner.get('/v1/activity')).body.data).toMatchObject({
    runs: [{ key: 'ours' }],
    asks: [{ id: ids.ask }],
  });
  expect((await daemon.page.post(path('asks/:ask/cancel'))).body.data).toEqual({ cancelled: true });
});
