/*
 * Plays agent turns, a plan and voice talks on one started computer while calls to the cloud are
 * made to fail, then checks that the cloud holds everything once and in order. A test starts its
 * work, adds faults, waits until the outbox folder is empty and only then reads the rows back. The
 * computer, the project, the fake agents and the outbox are shared, so a fault left behind or an
 * outbox still full would reach into the next test.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startComputer } from '@/test/computer';
import { type FakeAgents, fakeAgents, run, say, write } from '@/test/fake-agents';
import { endAbandonedTalks } from './voice-talks';

const { home, cloud, account, daemon } = await startComputer();
const { project: projectId } = account;
let agents: FakeAgents;
/** Empty once the cloud has everything. */
const waiting = join(home, '.brimlet/outbox');

const folder = join(home, 'brimlet/work/shop');

beforeAll(async () => {
  // The folder and its project mark have to be there before a turn names the folder as its cwd.
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId }));
  agents = fakeAgents();
  await daemon.daemon.parts.outbox.open(waiting, { isAlone: true });
});
afterAll(() => agents.remove());

const OUTAGE_MS = 1_000;
/**
 * With carriesOut the cloud does what was asked and only the answer is lost. Those two cases are
 * the hard ones for 'once': sending again blindly would write the same row twice.
 */
const outages = [
  { status: 503 },
  { status: 429 },
  { status: 502 },
  { drop: true },
  { drop: true, carriesOut: true },
  { status: 502, carriesOut: true },
];
const numbers = Array.from({ length: 10 }, (_, i) => i + 1);
type Row = Record<string, string>;

test('what an agent says and does stands in its talk once, whole and in order, whatever the cloud does', async () => {
  // 6 outages × 1000 ms ÷ 10 words ÷ 1000 gives '0.6' seconds. Ten such sleeps last 6 seconds, as
  // long as all the outages together, so the agent keeps producing rows throughout them.
  const pace = String((outages.length * OUTAGE_MS) / numbers.length / 1000);
  // One script for all three turns below: thirty steps, which are a message, a file and a pause
  // for each number. That is why the talk, the channel and the task are later held against the
  // same words.
  agents.turn(
    'claude',
    numbers.flatMap((n) => [say(`Word ${n}`), write(`${n}.md`, `# ${n}`), run(`sleep ${pace}`)]),
  );
  const talk = (await daemon.post('/v1/conversations', { projectId })).body.data;
  const task = await account.page('POST /v1/ai-agent-tasks', {
    project_id: projectId,
    task: 'Write',
    provider: 'local',
    skip_agent_call: true,
  });
  const [channel] = await account.page(`GET /projects/${projectId}/channels`);
  const channelPath = `/projects/${projectId}/channels/${channel.id}`;
  const asked = await account.page(`POST ${channelPath}/messages`, { content: 'Write' });
  const body = { prompt: 'Write', projectId, cwd: folder, verify: false, autonomy: 'auto' };
  const turns = [
    `/v1/conversations/${talk.id}/turn`,
    `/v1/tasks/${task.id}/run`,
    `/v1/project-channels/${channel.id}/turn`,
  ];
  // The owner's own message meets a busy cloud, too.
  cloud.faults.add({ method: 'POST', path: '*/messages', status: 503, times: 1 });
  // The three turns run side by side and name the same asked message. 'Write' must still stand
  // only once in the talk and once in the channel.
  const answers = await Promise.all(
    turns.map((path) => daemon.page.post(path, { ...body, messageId: asked.id })),
  );
  expect(answers.map((answer) => answer.body.data.started)).toEqual([true, true, true]);

  // One kind of failure at a time, on every path. Each is taken away just before the next is
  // added, so the cloud is hardly ever well for long until the loop ends.
  for (const outage of outages) {
    const { id } = cloud.faults.add({ path: '*', ...outage });
    await sleep(OUTAGE_MS);
    cloud.faults.remove(id);
  }
  // First the turns must end, then the outbox must drain. The other way round, the folder could be
  // empty between two steps of an agent that is still at work.
  for (const path of turns)
    await vi.waitFor(async () => expect((await daemon.get(path)).body.data.active).toBe(false));
  await vi.waitFor(() => expect(readdirSync(waiting)).toEqual([]));

  const words = numbers.map((n) => `Word ${n}`);
  const files = numbers.map((n) => `${n}.md`);
  const messages: Row[] = await account.page(`GET /conversations/${talk.id}/messages`);
  // Comparing the whole list catches a lost, a doubled and a swapped message alike.
  expect(messages.map(({ content }) => content)).toEqual(['Write', ...words]);
  const told: Row[] = (await account.page(`GET ${channelPath}/messages`)).data;
  expect(told.map(({ content }) => content)).toEqual(['Write', ...words]);
  expect(await account.page(`GET /v1/ai-agent-tasks/${task.id}`)).toMatchObject({ status: 'completed' });
  // A task has no messages of its own here: what the agent said is read from its steps of type
  // 'ai-message'.
  const taskSteps: Row[] = await account.page(`GET /v1/ai-agent-tasks/${task.id}/steps`);
  expect(taskSteps.filter(({ type }) => type === 'ai-message').map(({ description }) => description)).toEqual(
    words,
  );

  const { data: steps } = await account.page(`GET /conversations/${talk.id}/steps`);
  const { data: channelSteps } = await account.page(`GET ${channelPath}/steps`);
  for (const rows of [steps, channelSteps, taskSteps] as Row[][]) {
    // A step whose completion got lost in an outage would still be open here.
    const open = rows.filter(({ status }) => status !== 'completed');
    // Nothing of it can be checked.
    expect(open.filter(({ name }) => name !== 'Verify the work')).toEqual([]);
    // One edit for each of the ten files: 9 would mean a lost row, 11 one written twice.
    expect(rows.filter(({ type }) => type === 'file_edit')).toHaveLength(10);
  }
  const artifacts: Row[] = await account.page(`GET /conversations/${talk.id}/artifacts`);
  expect(artifacts.filter(({ ref_type }) => ref_type === 'file_edit').map(({ title }) => title)).toEqual(
    files,
  );
});

test('a plan is worked through once, step by step, whatever the cloud does', async () => {
  const { computer } = account;
  const plan = await computer('POST /quarn/project-tasks', { title: 'Online shop' });
  for (const title of ['Bake', 'Sell']) {
    const step = { title, role: 'web', parentTaskId: plan.id, scopePaths: ['src'] };
    await computer('POST /quarn/project-tasks', step);
    // Each script is tied to the title of its step, so the two results can be told apart below.
    agents.turn('claude', [run('sleep 1'), write(`${title}.md`, '# Done'), say(`${title}: done.`)], {
      when: title,
    });
  }
  await computer(`POST /quarn/project-tasks/${plan.id}/approval`, { decision: 'approved' });
  const body = { conversationId: plan.conversation_id, cwd: folder };
  const { data } = (await daemon.post(`/v1/project-tasks/${plan.id}/dispatch`, body)).body;
  // Of the two steps only one starts at once. The other has to be started later by the daemon
  // itself, while the cloud is failing or after it.
  expect(data.started).toHaveLength(1);
  for (const outage of outages) {
    const { id } = cloud.faults.add({ path: '*', ...outage });
    await sleep(OUTAGE_MS);
    cloud.faults.remove(id);
  }
  const read = () => computer(`GET /quarn/project-tasks/${plan.id}`);
  // The plan is waited for before the outbox, which may well be empty between the first step and
  // the second.
  await vi.waitFor(async () => expect((await read()).status).toBe('ready'));
  await vi.waitFor(() => expect(readdirSync(waiting)).toEqual([]));
  expect((await read()).subtasks).toMatchObject([
    { status: 'ready', result_summary: 'Bake: done.' },
    { status: 'ready', result_summary: 'Sell: done.' },
  ]);
  // Exactly two runs: a step started again because an answer was lost would show up as a third.
  const runs: Row[] = await computer(`GET /quarn/project-subtasks/tasks/${plan.id}/runs`);
  expect(runs.map(({ status }) => status)).toEqual(['passed', 'passed']);
  const { data: steps } = await account.page(`GET /conversations/${plan.conversation_id}/steps`);
  expect(steps.filter(({ status }: Row) => status !== 'completed')).toEqual([]);
  expect(steps.filter(({ type }: Row) => type === 'file_edit')).toHaveLength(2);
  const said: Row[] = await account.page(`GET /conversations/${plan.conversation_id}/messages`);
  // Both scripts end with such a sentence, so two matches mean one report for each step.
  expect(said.filter(({ content }) => /: done\.$/.test(content ?? ''))).toHaveLength(2);
});

test('what was spoken is written down once, also when the cloud loses its answers', async () => {
  const send = async (method: string, path: string, body: object) => {
    const request = { path: `/v1/voice-talks${path}`, method, body };
    return JSON.parse((await daemon.daemon.requestSelf(request)).text).data;
  };
  // The first three matching calls are carried out, but their answers never arrive. The fault
  // wears off by count and needs no removal.
  cloud.faults.add({ path: '*/voice-conversations*', drop: true, carriesOut: true, times: 3 });
  const talk = await send('POST', '', { project_id: projectId, voice_agent_id: 'a1', metadata: {} });
  // The caller gets an id to go on with although the cloud has not confirmed the talk. The
  // messages and the end below are sent under that id.
  expect(talk).toEqual({ id: expect.any(String), isWaiting: true });
  for (const content of ['Hello.', 'Yes.']) {
    await send('POST', `/${talk.id}/messages`, { role: 'user', content });
  }
  await send('PATCH', `/${talk.id}`, { status: 'ended' });
  await vi.waitFor(() => expect(readdirSync(waiting)).toEqual([]));
  // A second conversation in this list would mean that creating the talk was repeated as a new
  // one.
  const [kept, ...others] = await account.page(`GET /v1/voice-conversations?project_id=${projectId}`);
  expect(others).toEqual([]);
  expect(kept.status).toBe('ended');
  expect(kept.messages.map(({ content }: Row) => content)).toEqual(['Hello.', 'Yes.']);
});

test.each(['still away', 'back'])(
  'a talk that began while the cloud was away ends after a crash with the cloud %s',
  async (cloudIs) => {
    const { id: away } = cloud.faults.add({ path: '*/voice-conversations*', drop: true });
    const talk = { project_id: projectId, voice_agent_id: 'a1', metadata: {} };
    await daemon.daemon.requestSelf({ path: '/v1/voice-talks', method: 'POST', body: talk });
    // Called once or twice: in the 'back' case the beginning of the talk must reach the cloud
    // before the talk is ended, in the other case both wait together.
    const isTaken = () => vi.waitFor(() => expect(readdirSync(waiting)).toEqual([]));
    if (cloudIs === 'back') {
      cloud.faults.remove(away);
      await isTaken();
    }
    // The talk never gets its PATCH to 'ended', as after a crash, so this call alone has to end
    // it.
    await endAbandonedTalks(daemon.daemon.parts);
    cloud.faults.remove(away);
    await isTaken();
    const [kept] = await account.page(`GET /v1/voice-conversations?project_id=${projectId}`);
    expect(kept.status).toBe('ended');
  },
);
