import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ConsoleFeedEvent } from '@/common/channels/quarn';
import { BROKEN_OFF, type ConsolePayload } from '@/common/daemon/console';
import { ConsoleFeeder } from '@/quarn/daemon/console/console-feed';
import { activeRuns } from '@/quarn/daemon/runs/active-runs';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { OpenProject } from '@/quarn/daemon/server/project-scope';
import { sender } from '@/stand-ins/cloud/test-account';
import { setPageChannels } from '@/system/page-channels';
import { startComputer } from '@/test/computer';
import { type FakeAgents, fakeAgents, hang, say } from '@/test/fake-agents';
import { turnsToCome } from './turn-start';

const { home, cloud, account, daemon } = await startComputer();
let agents: FakeAgents;
const events: ConsoleFeedEvent[] = [];
const open = new OpenProject();
/**
 * The feed gets its data by asking the daemon for a path, so windows and route can be held to the
 * same payload.
 */
const feed = new ConsoleFeeder(
  open,
  (path) => daemon.daemon.requestSelf({ path }),
  () => {},
);

beforeAll(async () => {
  // The turns below name this folder as the place where they work.
  mkdirSync(join(home, 'shop'));
  agents = fakeAgents();
  open.setActiveScope({ projectId: account.project });
  // Stands in for the windows: whatever the feed sends lands in `events`, whichever window it is
  // for.
  setPageChannels({
    handle: () => () => {},
    broadcast: () => {},
    sendTo: (_, __, event) => events.push(event as ConsoleFeedEvent),
  });
});
afterAll(async () => {
  // The feed ends before its channels are taken away, so that it has somewhere to send to for as
  // long as it runs.
  feed.stopConsoleFeed();
  setPageChannels(undefined);
  agents.remove();
});

/**
 * The latest event counts. Before the first one this is undefined in spite of the cast, hence the
 * `?.` in the first wait below.
 */
const shown = () => events.at(-1)?.data as ConsolePayload;
const path = () => `/v1/projects/${account.project}/console`;

test('a turn is in every window as soon as it starts, whatever the cloud does, until it is stopped', async () => {
  const app = await account.computer('POST /quarn/apps', {
    projectId: account.project,
    type: 'web',
    name: 'Shop',
  });
  const task = await account.computer('POST /quarn/project-tasks', {
    title: 'Build the shop',
    targets: [{ kind: 'app', appId: app.id }],
  });
  feed.subscribeConsoleFeed(1);
  await vi.waitFor(() => expect(shown()?.apps).toHaveLength(1));
  // The task still needs an approval, so it counts as waiting and asks for attention, while the
  // app has no agent and gives a reason for being idle.
  expect(shown()).toMatchObject({
    apps: [
      { name: 'Shop', server: null, agent: null, idleReason: expect.stringMatching(/^Nothing in this/) },
    ],
    attention: [{ taskId: task.id, kind: 'task_approval', targets: ['Shop'] }],
    work: { waiting: 1, working: 0 },
    unattached: [],
    note: null,
  });

  // `hang` keeps the turn from ending by itself, so that it can be seen at work and be stopped.
  agents.turn('claude', [say('Working.'), hang()]);
  // Requests for tasks now take three seconds. The check after the start has no wait around it, so
  // it fails if the feed holds back the news of the turn until the cloud has answered.
  cloud.faults.add({ path: '*/project-tasks', delayMs: 3_000, times: 9 });
  const body = { prompt: 'Make it blue', projectId: account.project, cwd: join(home, 'shop') };
  const turn = { ...body, webAppId: app.id, projectTaskId: task.id };
  await daemon.page.post(`/v1/conversations/${task.conversation_id}/turn`, turn);
  expect(shown().apps[0]?.agent).toMatchObject({
    agent: 'claude_code',
    taskId: task.id,
    taskTitle: 'Build the shop',
    headline: 'Make it blue',
  });

  // The answer counts the runs that were stopped: one now, and none the second time, when nothing
  // is left to stop.
  expect((await daemon.post(`${path()}/pause`)).body.data).toEqual({ stopped: 1 });
  await vi.waitFor(() => expect(shown().apps[0]?.agent).toBeNull());
  expect((await daemon.post(`${path()}/pause`)).body.data).toEqual({ stopped: 0 });
  cloud.faults.remove();
});

test('a follow-up on an AI task opens its thread, and is nobody’s of the team; pausing ends those that wait, too', async () => {
  const asked = { project_id: account.project, provider: 'local', skip_agent_call: true };
  // This task isn't run itself. It is the head of the thread that the two later ones belong to.
  const first = await account.page('POST /v1/ai-agent-tasks', { ...asked, task: 'Sort my files' });
  const thread = { is_primary: false, primary_task_id: first.id };
  const next = await account.page('POST /v1/ai-agent-tasks', { ...asked, ...thread, task: 'By year' });
  const run = `/v1/tasks/${next.id}/run`;
  const body = { prompt: 'By year', projectId: account.project, cwd: home, sessionTaskId: first.id };
  await daemon.page.post(run, body);
  const { unattached } = (await daemon.get(path())).body.data as ConsolePayload;
  // The run goes by the follow-up's own id, but `taskId` is that of the first task, which is where
  // the thread opens. An array in `toMatchObject` has to match in length too, so no other run may
  // be listed.
  expect(unattached).toMatchObject([
    { runKey: next.id, taskId: first.id, isOwnWork: true, taskTitle: 'By year' },
  ]);

  // What waits behind it doesn't begin either.
  const later = await account.page('POST /v1/ai-agent-tasks', { ...asked, ...thread, task: 'By size' });
  await daemon.page.post(`/v1/tasks/${later.id}/run`, { ...body, prompt: 'By size' });
  // The count is one although two tasks end: the one that waits has no run to stop yet, but is
  // cancelled all the same, as the loop below checks.
  expect((await daemon.post(`${path()}/pause`)).body.data).toEqual({ stopped: 1 });
  await vi.waitFor(async () => {
    for (const { id } of [next, later])
      expect(await account.page(`GET /v1/ai-agent-tasks/${id}`)).toMatchObject({ status: 'cancelled' });
  });
  // A prompt may have other text before the request, so its end is compared.
  expect(agents.calls('claude').some(({ prompt }) => prompt.endsWith('By size'))).toBe(false);
});

test('pausing also ends what is being got ready at that moment', async () => {
  agents.turn('claude', [hang()]);
  const asked = { project_id: account.project, provider: 'local', skip_agent_call: true };
  const first = await account.page('POST /v1/ai-agent-tasks', { ...asked, task: 'Sort my files' });
  const thread = { is_primary: false, primary_task_id: first.id };
  const next = await account.page('POST /v1/ai-agent-tasks', { ...asked, ...thread, task: 'By name' });
  const talk = await account.computer('POST /quarn/conversations', {
    projectId: account.project,
    title: 'Talk',
  });
  const body = {
    prompt: 'Go',
    projectId: account.project,
    cwd: join(home, 'shop'),
    agentType: 'claude_code',
  };
  await daemon.page.post(`/v1/tasks/${first.id}/run`, body);
  // Reading from the cloud takes 700 ms from here on, which keeps both starts in preparation long
  // enough for the pause to meet them there.
  cloud.faults.add({ method: 'GET', path: '*', delayMs: 700 });
  // These aren't awaited yet: once they had answered, there would be nothing left in preparation.
  const starts = [`tasks/${next.id}/run`, `conversations/${talk.id}/turn`].map((place) =>
    daemon.page.post(`/v1/${place}`, body),
  );
  // A pause sent before both are registered could miss one, and the test would fail by chance.
  await vi.waitFor(() => expect(turnsToCome()).toHaveLength(2));
  await daemon.post(`${path()}/pause`);
  cloud.faults.remove();
  await Promise.all(starts);
  await vi.waitFor(async () => {
    for (const { id } of [first, next])
      expect(await account.page(`GET /v1/ai-agent-tasks/${id}`)).toMatchObject({ status: 'cancelled' });
    // The conversation has no task whose status could be read, so the empty list of runs is what
    // shows that its turn isn't going on.
    expect(activeRuns.size).toBe(0);
  });
});

test('what agents asked in writing waits, wherever that was, until it is answered', async () => {
  const { project, computer } = account;
  // Writes a question the way an agent does in plain text: a fenced block named `brimlet-ask` with
  // JSON in it.
  const ask = (title: string) =>
    `See:\n\`\`\`brimlet-ask\n${JSON.stringify({ kind: 'choice', title, choices: ['A', 'B'] })}\n\`\`\``;
  const waiting = async () => {
    const { asks } = (await daemon.get(path())).body.data as ConsolePayload;
    return asks.map(({ title, href }) => [title, href]);
  };
  // Questions that earlier tests left are counted first. The new ones are expected behind them,
  // which is why the check below cuts off that many.
  const before = await waiting();
  const [channel] = await computer(`GET /projects/${project}/channels`);
  const agent = { agentRole: 'pm', agentType: 'codex', agentModel: 'gpt-5' };
  const inChannel = `POST /projects/${project}/channels/${channel.id}/messages`;
  await computer(inChannel, { ...agent, content: ask('Which name?') });
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Blog' });
  const [talk] = await computer(`GET /quarn/conversations?webAppId=${app.id}`);
  const inApp = `POST /quarn/conversations/${talk.id}/messages`;
  await computer(inApp, { role: 'assistant', sender: 'codex', content: ask('Which colour?') });
  const request = { project_id: project, is_primary: true, skip_agent_call: true };
  const task = await computer('POST /v1/ai-agent-tasks', { ...request, task: 'Sort' });
  const said = {
    type: 'ai-message',
    name: 'Message',
    status: 'completed',
    description: ask('Which folder?'),
  };
  await computer(`POST /v1/ai-agent-tasks/${task.id}/steps`, said);
  // The task is over, yet its question goes on waiting: an end of the work is no answer.
  await computer(`PUT /v1/ai-agent-tasks/${task.id}`, { status: 'completed' });
  // Three kinds of place, three kinds of link: the channel, the app in the studio and the task on
  // the dashboard.
  expect((await waiting()).slice(before.length)).toEqual([
    ['Which name?', `/projects/${project}/channel/${channel.id}`],
    ['Which colour?', `/quarn/studio?project=${project}&webApp=${app.id}`],
    ['Which folder?', `/dashboard?taskId=${task.id}`],
  ]);

  // Nobody wrote since, so nothing is read again. What can't be read is still as it was.
  cloud.requests.clear();
  expect(await waiting()).toHaveLength(before.length + 3);
  expect(cloud.requests.list({ path: '/messages' })).toEqual([]);
  // A new message makes the channel worth reading again, and this time the reading fails.
  await computer(inChannel, { ...agent, content: 'Please.' });
  cloud.faults.add({ path: '*/messages', status: 500 });
  cloud.requests.clear();
  // Three looks at the console cost one failed request between them, and the question from before
  // the failure stays in all three.
  for (let turn = 0; turn < 3; turn++) expect(await waiting()).toHaveLength(before.length + 3);
  expect(cloud.requests.list({ path: '/messages' })).toHaveLength(1);
  cloud.faults.remove();

  // Each place is answered in its own way: a message without an agent's role in the channel, one
  // by the user in the app's conversation, and a follow-up in the task's thread.
  await computer(inChannel, { content: 'A' });
  await computer(inApp, { role: 'user', content: 'B' });
  const more = { ...request, task: 'A', is_primary: false, primary_task_id: task.id };
  const { id } = await computer('POST /v1/ai-agent-tasks', more);
  await computer(`PUT /v1/ai-agent-tasks/${id}`, { status: 'completed' });
  expect(await waiting()).toEqual(before);
});

test('a request that broke off waits for its owner, but not one that they stopped', async () => {
  const { project, computer } = account;
  const [channel] = await computer(`GET /projects/${project}/channels`);
  const inChannel = `POST /projects/${project}/channels/${channel.id}/messages`;
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shelf' });
  const [talk] = await computer(`GET /quarn/conversations?webAppId=${app.id}`);
  const inApp = `POST /quarn/conversations/${talk.id}/messages`;
  // In an app's conversation a system message tells how a request ended. Below, `The agent broke
  // off.` leaves something waiting and `Stopped.` doesn't.
  const end = { role: 'system', sender: 'brimlet', messageType: 'status' };
  // Other kinds of questions may wait in the project as well, so they are filtered out here.
  const brokenOff = async () => {
    const { asks } = (await daemon.get(path())).body.data as ConsolePayload;
    return asks.flatMap(({ id, type, title }) => (type === BROKEN_OFF ? { id, title } : []));
  };
  const titles = async () => (await brokenOff()).map(({ title }) => title);
  await computer(inChannel, { content: 'Say hello' });
  // A channel tells of the same end with an error card from the agent instead of a status message.
  const card = `\`\`\`brimlet-card\n${JSON.stringify({ kind: 'error', title: 'Broke off', message: 'No answer.' })}\n\`\`\``;
  await computer(inChannel, { content: card, agentRole: 'pm', agentType: 'codex', agentModel: 'gpt-5' });
  await computer(inApp, { role: 'user', content: 'Paint the shelf' });
  await computer(inApp, { ...end, content: 'The agent broke off.' });
  // Each entry bears the words of the request that got no answer, not those of the message that
  // reported it.
  await vi.waitFor(async () => expect(await titles()).toEqual(['Say hello', 'Paint the shelf']));
  const [hello] = await brokenOff();
  const leave = async (id = '') => (await daemon.page.post(`/v1/asks/${id}/cancel`)).body.data.cancelled;
  // Letting go of a known entry gives true, an unknown id gives false, and the other entry stays.
  expect([await leave(hello?.id), await leave('another')]).toEqual([true, false]);
  expect(await titles()).toEqual(['Paint the shelf']);
  await computer(inChannel, { content: 'Never mind' });
  await computer(inApp, { role: 'user', content: 'Paint it green' });
  await computer(inApp, { ...end, content: 'Stopped.' });
  await vi.waitFor(async () => expect(await titles()).toEqual([]));
  // With its app goes what waited there.
  await computer(inApp, { role: 'user', content: 'Hang it up' });
  await computer(inApp, { ...end, content: 'The agent broke off.' });
  await vi.waitFor(async () => expect(await titles()).toEqual(['Hang it up']));
  const published = { id: 'shelf', kind: 'publish', status: 'succeeded', projectId: project } as const;
  // A finished publication of the app is put in by hand, so that the deletion below has an
  // activity to take along too.
  recordCommandActivity({ ...published, appId: app.id });
  const done = async () =>
    (await daemon.get(path())).body.data.activities.map(({ id }: { id: string }) => id);
  expect(await done()).toContain('shelf');
  await computer(`DELETE /quarn/apps/${app.id}`);
  // There is no wait here: what waited in the app has to be gone by the time the deletion has
  // answered.
  expect(await titles()).toEqual([]);
  expect(await done()).not.toContain('shelf');
});

test('work on another computer ends with a pause or with its app, also where its talk is from long ago', async () => {
  const { project, computer, page, user } = account;
  const device = { userId: user, projectId: project, deviceId: 'laptop', deviceName: 'Laptop' };
  // The laptop signs in with a token of its own, and the test plays its part by reading and
  // changing its job runs.
  const laptop = sender(cloud.url, (await page('POST /bridge/login', device)).token);
  const [channel] = await computer(`GET /projects/${project}/channels`);
  const app = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Attic' });
  const [talk] = await computer(`GET /quarn/conversations?webAppId=${app.id}`);
  const about = { conversationId: talk.id, webAppId: app.id };
  // The run key ties a run to its talk: the bare id for an app's conversation, and `channel:`
  // before the id for a channel.
  const inApp = await laptop('POST /job-runs', { runKey: talk.id, ...about, status: 'running' });
  const inChannel = await laptop('POST /job-runs', { runKey: `channel:${channel.id}`, status: 'running' });
  // Two hundred finished runs push the two live ones far back, so a look at just the newest runs
  // wouldn't find them.
  for (let i = 0; i < 200; i++)
    await laptop('POST /job-runs', { runKey: `since then ${i}`, status: 'completed' });
  await computer(`POST /quarn/conversations/${talk.id}/messages`, { role: 'user', content: 'Tidy up' });
  await computer(`POST /projects/${project}/channels/${channel.id}/messages`, { content: 'Go on' });

  // A wish to stop reaches the other computer as an `error` on its job run, so that is what the
  // laptop looks for.
  const untilStopped = (...runs: { id: string }[]) =>
    vi.waitFor(async () => {
      for (const { id } of runs) expect((await laptop(`GET /job-runs/${id}`)).error).toBeTruthy();
    });
  // Not awaited here, because the test has to act as the laptop in the meantime and report that
  // both runs have ended.
  const pausing = daemon.post(`${path()}/pause`);
  await untilStopped(inApp, inChannel);
  for (const { id } of [inApp, inChannel]) await laptop(`PATCH /job-runs/${id}`, { status: 'completed' });
  expect((await pausing).body.data).toEqual({ stopped: 2 });

  // The same run is set going again with its error cleared; otherwise the old error would pass for
  // the new wish to stop.
  await laptop(`PATCH /job-runs/${inApp.id}`, { status: 'running', error: null });
  await daemon.page.remove(`/v1/apps/${app.id}`);
  await untilStopped(inApp);
  await laptop(`PATCH /job-runs/${inApp.id}`, { status: 'completed' });
});

test('a project that cannot be read is no empty one, and other requests are not taken', async () => {
  // For every request: the feed asks for apps as well, whenever it likes.
  cloud.faults.add({ path: '*/apps', status: 500 });
  // An empty console would look like a project without work, so the failure has to reach the
  // caller.
  expect((await daemon.get(path())).status).toBe(500);
  cloud.faults.remove();
  // Right path with the wrong method, twice, and then a path that goes on too far.
  for (const answer of [daemon.get(`${path()}/pause`), daemon.post(path()), daemon.get(`${path()}/x`)])
    expect((await answer).status).toBe(404);
});
