/*
 * Exercises the planning side of a running cloud: tasks and their steps, runs, goals, apps as
 * targets, and channels. One cloud on a temporary folder and one account serve all the tests,
 * which run in the order of the file, so what one leaves behind is there for the next. `computer`
 * and `page` send a request written as method and path, with an optional body; a refused one
 * rejects, and the tests match its status or its error text. Several expected counts and keys hold
 * only in this order.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningCloud, startCloud } from './index';
import { signUpComputer, type TestAccount } from './test-account';

const dataFolder = mkdtempSync(join(tmpdir(), 'cloud-plan-'));
let cloud: RunningCloud;
let account: TestAccount;

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so this cloud does not collide with one started
  // elsewhere; the tests read the address from `cloud.url`.
  cloud = await startCloud({ port: 0, dataFolder, testing: true, env: {} });
  account = await signUpComputer(cloud.url, 'plan@example.com');
});
afterAll(async () => {
  // Closed before its folder is deleted, so that the cloud is not using files that disappear under
  // it.
  await cloud.close();
  rmSync(dataFolder, { recursive: true });
});

test('a plan is approved, worked on, sent back and counted', async () => {
  const { computer } = account;
  // This has to stay the first task of the account: its key is expected to end in 1, and a task
  // made earlier would shift the number.
  const task = await computer('POST /quarn/project-tasks', { title: 'Build the shop', labels: ['shop'] });
  expect(task).toMatchObject({
    key: 'MFP-1',
    status: 'todo',
    approval_state: 'awaiting',
    priority: 'normal',
  });
  const add = (title: string, dependsOn: string[] = []) =>
    computer('POST /quarn/project-tasks', { title, parentTaskId: task.key, role: 'backend', dependsOn });
  const first = await add('Service');
  const second = await add('Pages', [first.id]);
  expect(first).toMatchObject({ approval_state: null, conversation_id: task.conversation_id });
  // Only the nested step `y` is refused. `x` itself is made and stays as the third step of the
  // plan, which is why the total below is 3 and the detail lists three subtasks.
  await expect(
    add('x').then((step) => computer('POST /quarn/project-tasks', { title: 'y', parentTaskId: step.id })),
  ).rejects.toThrow('A plan is one level deep.');

  // A step has no approval of its own (`approval_state` is null above). Whether it may be
  // dispatched follows from the task it belongs to, so approving `task` is what turns this same
  // check around.
  await expect(computer(`POST /quarn/project-tasks/${first.id}/dispatch-check`)).rejects.toThrow(
    'not_approved',
  );
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });
  expect(await computer(`POST /quarn/project-tasks/${first.id}/dispatch-check`)).toEqual({ approved: true });

  const run = await computer(`POST /quarn/project-subtasks/${first.id}/runs`, { agentType: 'codex' });
  const { step } = await computer(`POST /quarn/project-subtasks/runs/${run.id}/steps`, {
    type: 'command',
    title: 'npm test',
    status: 'in_progress',
    refType: null,
  });
  // The position is read after the step was opened and before it is finished. The read with
  // `afterSeq` then proves that changing an old row brings it back, and not only that new rows
  // appear.
  const activity = `GET /quarn/project-subtasks/tasks/${task.id}/activity`;
  const { lastSeq } = await computer(activity);
  await computer(`PATCH /quarn/project-subtasks/runs/${run.id}/steps/${step.id}`, {
    status: 'completed',
    output: 'long',
    error: null,
  });
  expect((await computer(`${activity}?afterSeq=${lastSeq}`)).rows).toMatchObject([
    { id: step.id, status: 'completed' },
  ]);
  // The trace in the conversation lists the same step but leaves out `output`, although the change
  // above stored one.
  const trace = await computer(`GET /quarn/conversations/${task.conversation_id}/steps`);
  expect(trace.data).toMatchObject([{ id: step.id, run_id: run.id }]);
  expect(trace.data[0]).not.toHaveProperty('output');

  // A step with a running attempt cannot be deleted. The run is therefore ended as passed first,
  // and the moves that follow set up the sending back: `first` ready, `second` failed, `x`
  // untouched, so 1 of 3 is done.
  await expect(computer(`DELETE /quarn/project-tasks/${first.id}`)).rejects.toThrow('attempt_open');
  await computer(`PATCH /quarn/project-subtasks/runs/${run.id}`, { status: 'passed', resultSummary: 'Done' });
  await computer(`POST /quarn/project-tasks/${first.id}/move`, { status: 'ready' });
  await computer(`POST /quarn/project-tasks/${second.id}/move`, { status: 'failed' });
  await computer(`POST /quarn/project-tasks/${task.id}/move`, { status: 'ready' });
  expect(await computer('GET /quarn/project-tasks?label=shop')).toMatchObject([
    { subtaskTotal: 3, subtaskDone: 1 },
  ]);

  const { reopened } = await computer(`POST /quarn/project-tasks/${task.id}/send-back`, {
    note: 'Prices are wrong',
  });
  expect(reopened).toMatchObject([{ id: first.id, status: 'todo' }]);
  const detail = await computer(`GET /quarn/project-tasks/${task.key}`);
  expect(detail).toMatchObject({ status: 'working', subtasks: [{ status: 'todo' }, { status: 'todo' }, {}] });
  expect(await computer(`GET /quarn/project-subtasks/${first.id}/runs`)).toMatchObject([
    { status: 'changes_requested', reason: 'Prices are wrong' },
  ]);

  // The version belongs to the whole detail: nothing changed gives the short answer, while a
  // change to a step alone is enough to get the full task again. After `first` is deleted,
  // `second` moves up to index 0 and waits for nothing, since `first` had no dependency to pass
  // on.
  const since = `GET /quarn/project-tasks/${task.id}?since=${detail.detailVersion}`;
  expect(await computer(since)).toEqual({ unchanged: true });
  await computer(`PATCH /quarn/project-tasks/${second.id}`, { estimate: '1h' });
  expect(await computer(since)).toMatchObject({ id: task.id });
  await computer(`DELETE /quarn/project-tasks/${first.id}`);
  expect((await computer(since)).subtasks[0]).toMatchObject({ id: second.id, depends_on: [] });
});

// A refusal given while the task had no steps does not cover a plan that comes later, so the first
// step sets it back to awaiting. A refusal given to an existing plan stands, and a further step
// does not reopen the question.
test('a task that was put off before it had a plan is decided on once it has one', async () => {
  const { computer } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Price list' });
  const putOff = () => computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'declined' });
  // Returns the approval of the task after the step was added, not that of the step.
  const add = async (title: string) => {
    await computer('POST /quarn/project-tasks', { title, parentTaskId: task.id });
    return (await computer(`GET /quarn/project-tasks/${task.id}`)).approval_state;
  };
  await putOff();
  expect(await add('Write it')).toBe('awaiting');
  await putOff();
  expect(await add('Print it')).toBe('declined');
});

// The chain is news, text, sent. Removing the middle step hands its own dependency to the step
// that waited for it; otherwise `sent` could start before the news is collected.
test('the steps around a removed one keep their order', async () => {
  const { computer } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Newsletter' });
  const add = (title: string, ...dependsOn: string[]) =>
    computer('POST /quarn/project-tasks', { title, parentTaskId: task.id, dependsOn });
  const news = await add('Collect the news');
  const text = await add('Write it', news.id);
  const sent = await add('Send it', text.id);
  await computer(`DELETE /quarn/project-tasks/${text.id}`);
  expect(await computer(`GET /quarn/project-tasks/${sent.id}`)).toMatchObject({ depends_on: [news.id] });
});

test('a restart of the computer closes what it left open', async () => {
  const { computer, page } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Interrupted' });
  const step = await computer('POST /quarn/project-tasks', { title: 'Step', parentTaskId: task.id });
  await computer(`POST /quarn/project-tasks/${step.id}/move`, { status: 'working' });
  await computer(`POST /quarn/project-subtasks/${step.id}/runs`, {});
  const job = await computer('POST /quarn/job-runs', { runKey: 'run-1', status: 'running' });
  // A run key can be used once. The request from `page` brings a fresh key and is refused all the
  // same, so there it is not the key that is the matter.
  await expect(computer('POST /quarn/job-runs', { runKey: 'run-1' })).rejects.toThrow('409');
  await expect(page('POST /quarn/job-runs', { runKey: 'run-2' })).rejects.toThrow('400');

  expect(await computer('POST /quarn/project-subtasks/runs/reconcile')).toEqual({ reconciled: 1 });
  expect(await computer('POST /quarn/job-runs/reconcile')).toEqual({ reconciled: 1 });
  expect(await computer(`GET /quarn/job-runs/${job.id}`)).toMatchObject({ status: 'interrupted' });
  expect(await computer(`GET /quarn/project-tasks/${step.id}`)).toMatchObject({ status: 'todo' });
  expect(await computer(`GET /quarn/project-subtasks/${step.id}/runs`)).toMatchObject([
    { status: 'interrupted' },
  ]);
});

// `talk` names two projects that disagree, and the project of its conversation wins over
// `projectId`. `channel` has no conversation, so there the `projectId` sent with it decides.
test('a run is filed under the project of what it is about, not the one that is open', async () => {
  const { computer, page, organization, project } = account;
  const other = (await page('POST /projects', { name: 'Other', organization_id: organization })).id;
  const conversationId = (await page('POST /conversations', { projectId: other })).id;
  const projectOf = async (runKey: string, more: object) =>
    (await computer('POST /quarn/job-runs', { runKey, ...more })).project_id;
  expect(await projectOf('talk', { conversationId, projectId: project })).toBe(other);
  expect(await projectOf('channel', { projectId: other })).toBe(other);
});

test('a task is about an app only as long as there is one', async () => {
  const { computer, project } = account;
  const add = (name: string) => computer('POST /quarn/apps', { projectId: project, type: 'web', name });
  const [shop, blog] = [await add('Shop'), await add('Blog')];
  const about = ({ id: appId }: { id: string }) => ({ targets: [{ kind: 'app', appId }] });
  const { id } = await computer('POST /quarn/project-tasks', { title: 'Sell', ...about(shop) });
  await computer('POST /quarn/project-tasks', { title: 'Write', parentTaskId: id, ...about(blog) });
  const targets = async () =>
    (await computer(`GET /quarn/project-tasks/${id}`)).targets.map(
      (each: { appName: string }) => each.appName,
    );
  // Shop is the task's own target and Blog is inherited from its step, hence this order. Deleting
  // an app takes it out of the view without any change being sent to the task or the step.
  expect(await targets()).toEqual(['Shop', 'Blog']);
  await computer(`DELETE /quarn/apps/${shop.id}`);
  expect(await targets()).toEqual(['Blog']);
  await computer(`DELETE /quarn/apps/${blog.id}`);
  expect(await targets()).toEqual([]);
});

// A phase needs more than finished tasks: after the only task of Service is ready, its criterion
// still has to be met before the goal moves on to Pages.
test('a goal moves through its phases as their tasks finish', async () => {
  const { computer, project } = account;
  const goal = await computer('POST /quarn/project-goals', {
    title: 'Open the shop',
    phases: [{ name: 'Service', criteria: ['Orders are stored'] }, { name: 'Pages' }],
  });
  const task = await computer('POST /quarn/project-tasks', {
    title: 'Orders',
    goalId: goal.id,
    phase: 'Service',
  });
  await computer(`POST /quarn/project-tasks/${task.id}/move`, { status: 'working' });
  const read = () => computer(`GET /quarn/project-goals/${goal.id}`);
  expect(await read()).toMatchObject({ status: 'working', currentPhase: 'Service', taskTotal: 1 });
  await computer(`POST /quarn/project-tasks/${task.id}/move`, { status: 'ready' });
  const criterion = `POST /quarn/project-goals/${goal.id}/criteria/${goal.progress[0].criteria[0].id}`;
  // Calling a criterion met requires a note that says how it was seen. Marking it as not met keeps
  // the goal in Service although its one task is done.
  await expect(computer(criterion, { met: true })).rejects.toThrow('400');
  await computer(criterion, { met: false, note: 'They vanish' });
  expect(await read()).toMatchObject({ currentPhase: 'Service' });
  await computer(criterion, { met: true, note: 'Seen after a restart' });
  expect(await read()).toMatchObject({ currentPhase: 'Pages', taskDone: 1 });
  await expect(computer('GET /quarn/project-goals')).rejects.toThrow('400');
  // Without a project the list is refused. The length of 1 relies on the goal of the channel test
  // being made later.
  expect(await computer(`GET /quarn/project-goals?projectId=${project}`)).toHaveLength(1);
});

test('a channel pages, catches up and shows the tasks attached to its messages', async () => {
  const { computer, page, project } = account;
  const [general] = await page(`GET /projects/${project}/channels`);
  const at = `/projects/${project}/channels/${general.id}`;
  // Sent one after another, so that the messages are numbered 1 to 3 in this order.
  for (const content of ['one', 'two', 'three']) await page(`POST ${at}/messages`, { content });
  // The newest two come back oldest first, with numbers 2 and 3. `firstSeq` is therefore 2, and
  // the page before it holds only message 1.
  const newest = await page(`GET ${at}/messages?limit=2`);
  expect(newest).toMatchObject({
    data: [{ content: 'two' }, { content: 'three' }],
    hasMoreBefore: true,
    lastSeq: '3',
  });
  expect(await page(`GET ${at}/messages?beforeSeq=${newest.firstSeq}`)).toMatchObject({
    data: [{ content: 'one', author: { email: 'plan@example.com' } }],
    hasMoreBefore: false,
  });
  // An agent's message must name its model too. The refused attempt uses up no number, so the
  // accepted one gets 4 and is the only message after 3.
  const answer = { content: 'four', agentRole: 'pm', agentType: 'codex' };
  await expect(computer(`POST /quarn/project-channels/${general.id}/messages`, answer)).rejects.toThrow(
    '400',
  );
  await computer(`POST /quarn/project-channels/${general.id}/messages`, { ...answer, agentModel: 'x' });
  // This is the message "three". The task is attached to it, so in the context of four messages
  // the third carries the task.
  const channelMessageId = newest.data[1].id;
  const task = await computer('POST /quarn/project-tasks', { title: 'From the chat', channelMessageId });
  const caught = await page(`GET ${at}/updates?afterSeq=3&taskIds=${task.id}`);
  expect(caught).toMatchObject({
    messages: [{ authorKind: 'agent' }],
    tasks: [{ key: task.key }],
    lastSeq: '4',
  });
  expect(await page(`GET ${at}/messages/${channelMessageId}/context`)).toMatchObject({
    data: [{}, {}, { attachments: [{ task: { key: task.key } }] }, {}],
  });
  await expect(page(`POST /projects/${project}/channels`, { name: 'General' })).rejects.toThrow('409');

  // A goal goes on without the channel in which it was made.
  const { id: other } = await page(`POST /projects/${project}/channels`, { name: 'Spring' });
  const sent = { projectId: project, title: 'Open in spring', channel_id: other, phases: [] };
  const goal = await computer('POST /quarn/project-goals', sent);
  await page(`DELETE /projects/${project}/channels/${other}`);
  const kept = await computer(`GET /quarn/project-goals/${goal.id}`);
  // The answer given at creation still names the deleted channel; read again, the goal has moved
  // to the general one.
  expect([goal.channel_id, kept.channel_id]).toEqual([other, general.id]);
});
