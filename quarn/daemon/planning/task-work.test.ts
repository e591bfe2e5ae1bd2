import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { TaskDetail } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { runsElsewhere } from '@/quarn/daemon/runs/runs-elsewhere';
import { sender } from '@/stand-ins/cloud/test-account';
import { addBrimletTool } from '@/test/brimlet-tool';
import { startComputer } from '@/test/computer';
import { type FakeAgents, fakeAgents, pause, run, say } from '@/test/fake-agents';

const { cloud, home, account, daemon } = await startComputer();
let agents: FakeAgents;

beforeAll(async () => {
  agents = fakeAgents();
  await addBrimletTool(agents, daemon);
});
afterAll(() => agents.remove());

const fileTask = async (title: string) => (await daemon.post('/v1/project-tasks', { title })).body.data;
const read = async (id: string) =>
  readAs(TaskDetail, (await daemon.get(`/v1/project-tasks/${id}`)).body.data)!;
/**
 * Takes `work` from the list, so that a test can hold it against the read of the single task.
 */
const listed = async (id: string) =>
  (await daemon.get('/v1/project-tasks')).body.data.find((row: { id: string }) => row.id === id).work;
const ask = (task: { id: string; conversation_id: string }, prompt: string) =>
  daemon.page.post(`/v1/conversations/${task.conversation_id}/turn`, {
    prompt,
    projectId: account.project,
    projectTaskId: task.id,
    cwd: home,
  });

test('a task tells who plans it, what its manager asks then, and that nobody does after a failure', async () => {
  const task = await fileTask('Shop');
  expect((await read(task.id)).work).toEqual({ workers: [], questions: [], brokenOff: false });

  // The pause keeps the first turn running until `goOn`, so the planner can be seen at work. The
  // second prompt ends with exit code 1, which stands for a failed turn.
  agents.turn('claude', [say('Let me see.'), pause(), say('What do you sell?')], { when: 'Plan the shop' });
  agents.script('claude', ['No.'], { when: 'Plan it again', exitCode: 1 });
  await ask(task, 'Plan the shop');
  const planner = { stepId: null, role: null, agentType: 'claude_code', here: true };
  expect((await read(task.id)).work.workers).toEqual([planner]);
  // Taken while the planner is still at work: the read with `since` below then shows that the end
  // of a turn changes `work` without a new version of the row.
  const { detailVersion } = await read(task.id);
  agents.goOn();
  await vi.waitFor(async () => expect((await read(task.id)).work.workers).toEqual([]));
  // The null stands for a question of the talk itself. A task without steps gets it when its last
  // turn ended as answered, even if the reply held no formal question.
  const asks = { workers: [], questions: [null], brokenOff: false };
  expect((await read(task.id)).work).toEqual(asks);
  expect(await listed(task.id)).toEqual(asks);
  // Its row is as it was, and says nothing of it.
  const { body } = await daemon.get(`/v1/project-tasks/${task.id}?since=${detailVersion}`);
  expect(body.data).toEqual({ unchanged: true, work: asks });

  await ask(task, 'Plan it again');
  // The last job is neither running nor completed, so the talk counts as broken. The null question
  // is added only after an answered turn, so the list of questions is empty.
  await vi.waitFor(async () => expect((await read(task.id)).work.brokenOff).toBe(true));
  expect(await listed(task.id)).toEqual({ workers: [], questions: [], brokenOff: true });
});

test('what a step asks is open until it is answered, and whoever files a plan from a channel is at work on it', async () => {
  const task = await fileTask('Blog');
  const step = (await daemon.post('/v1/project-tasks', { title: 'Write', parentTaskId: task.id })).body.data;
  const speak = (body: object) =>
    account.computer(`POST /conversations/${task.conversation_id}/messages`, body);
  const content = '```brimlet-ask\n{"kind":"question","title":"Which bank?"}\n```';
  await speak({ role: 'assistant', sender: 'codex', agentRole: 'web', subtaskId: step.id, content });
  const { work, subtasks } = await read(task.id);
  // The task lists the questions of all its steps, a step only those under its own id. With one
  // step asking, both give the same list.
  expect([work.questions, subtasks[0]?.work.questions]).toEqual([[step.id], [step.id]]);
  await speak({ role: 'user', sender: 'user', content: 'Hello', mentions: [] });
  expect((await read(task.id)).work.questions).toEqual([step.id]);
  // The mention carries the role that asked, `web`. The message before it mentioned nobody and
  // left the question open.
  const web = { type: 'agent', label: 'Frontend', value: 'web' };
  await speak({ role: 'user', sender: 'user', content: 'The old one.', mentions: [web] });
  expect((await read(task.id)).work.questions).toEqual([]);

  const [channel] = (await daemon.get('/v1/project-channels')).body.data;
  const path = `POST /projects/${account.project}/channels/${channel.id}/messages`;
  const message = await account.page(path, { content: 'Add a page' });
  const more = `brimlet task subtask add "Add a page" --task ${task.key} --role web --detail "One page"`;
  // This turn belongs to the channel, not to the task's talk. It is paused after filing the step,
  // so that the run is still there when the workers are read.
  agents.turn('claude', [run(more), pause(), say('Added.')], { when: 'Add a page' });
  await daemon.page.post(`/v1/project-channels/${channel.id}/turn`, { messageId: message.id });
  await vi.waitFor(async () => expect((await read(task.id)).subtasks).toHaveLength(2));
  expect((await read(task.id)).work.workers).toMatchObject([{ stepId: null, here: true }]);

  // Stopped on the way, it leaves half a plan.
  await daemon.page.post(`/v1/project-channels/${channel.id}/turn/stop`);
  // With steps on file, the outcome of the last turn no longer decides. `brokenOff` now comes from
  // `isHalfPlanned`, and only once no worker without a step is left.
  await vi.waitFor(async () =>
    expect((await read(task.id)).work).toMatchObject({ workers: [], brokenOff: true }),
  );
});

test('work on another computer counts, for the task and for its step', async () => {
  const task = await fileTask('Menu');
  const step = (await daemon.post('/v1/project-tasks', { title: 'Write', parentTaskId: task.id })).body.data;
  const device = { userId: account.user, projectId: account.project, deviceId: 'laptop', platform: 'linux' };
  // Logging in as a second device gives a token of its own, so the job posted with it belongs to
  // another computer.
  const { token } = await account.page('POST /bridge/login', { ...device, deviceName: 'Laptop' });
  const optsSnapshot = { subtaskId: step.id, parentTaskId: task.id, role: 'web' };
  const job = { runKey: step.id, agentType: 'codex', status: 'running', optsSnapshot };
  await sender(cloud.url, token)('POST /job-runs', job);
  // Earlier reads may have left a cached answer that doesn't have this job yet.
  runsElsewhere.forget();
  const { work, subtasks } = await read(task.id);
  const worker = { stepId: step.id, role: 'web', agentType: 'codex', here: false };
  expect([work.workers, subtasks[0]?.work.workers]).toEqual([[worker], [worker]]);
});

test('a step that has just ended on this computer isn’t taken for work on another one', async () => {
  const task = await fileTask('Party');
  const add = async (title: string) =>
    (await daemon.post('/v1/project-tasks', { title, parentTaskId: task.id })).body.data;
  const [cake, band] = [await add('Buy a cake'), await add('Hire a band')];
  const attempt = await account.computer(`POST /project-subtasks/${band.id}/runs`, { agentType: 'codex' });
  // No agent is started: the entry alone makes this computer count as being at the step, while the
  // cloud holds a running attempt at it.
  activeRuns.set(band.id, { subtaskId: band.id, parentTaskId: task.id, agent: 'codex' } as ActiveRun);
  // Who else is at the plan is asked once one of its steps was stopped.
  await daemon.page.post(`/v1/project-tasks/${cake.id}/stop`);
  expect((await read(task.id)).work.workers).toMatchObject([{ stepId: band.id, here: true }]);

  await account.computer(`PATCH /project-subtasks/runs/${attempt.id}`, { status: 'failed' });
  // The steps read from the cloud a moment ago may still be cached. The attempt at `band` was
  // running then, so it must have been left out at that time, or it would now pass for work
  // elsewhere.
  activeRuns.delete(band.id);
  expect((await read(task.id)).work.workers).toEqual([]);
});
