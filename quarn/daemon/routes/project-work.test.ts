import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { TaskChangedEvent } from '@/common/channels/quarn';
import { consoleNow } from '@/quarn/daemon/console/console-payload';
import { inTurn } from '@/quarn/daemon/planning/plan-state';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { localWork } from '@/quarn/daemon/server/local-work';
import { setPageChannels } from '@/system/page-channels';
import { addBrimletTool } from '@/test/brimlet-tool';
import { startComputer } from '@/test/computer';
import { type FakeAgents, fakeAgents, hang, run, say, write } from '@/test/fake-agents';

/** A computer on which a project is planned and worked on, from the first message to the accepted task. */
const { home, cloud, account, daemon } = await startComputer();
let agents: FakeAgents;
const changes: TaskChangedEvent[] = [];

beforeAll(async () => {
  agents = fakeAgents();
  setPageChannels({
    handle: () => () => {},
    broadcast: (_, event) => changes.push(event as TaskChangedEvent),
    sendTo: () => {},
  });
  await addBrimletTool(agents, daemon);
});
afterAll(async () => {
  setPageChannels(undefined);
  agents.remove();
});

const turns = () => agents.calls('claude').filter(({ input }) => input !== '');
const task = (id: string) => daemon.get(`/v1/project-tasks/${id}`).then(({ body }) => body.data);

test('the owner asks in a channel; the manager plans, the owner agrees, the team does it', async () => {
  const [channel] = (await daemon.get('/v1/project-channels')).body.data;
  const at = `/v1/project-channels/${channel.id}/turn`;
  const send = async (content: string, mentions?: object[]) => {
    const kept = await daemon.page.post(`/v1/project-channels/${channel.id}/masked`, { content });
    const message = await account.page(
      `POST /projects/${account.project}/channels/${channel.id}/messages`,
      kept.body.data,
    );
    const started = Date.now();
    const answer = await daemon.page.post(at, { messageId: message.id, content, mentions });
    expect(answer.body.data).toEqual({ started: true, supported: true });
    expect((await daemon.get(at)).body.data).toMatchObject({ active: true, activeSubtaskIds: [] });
    await vi.waitFor(async () => expect((await daemon.get(at)).body.data.active).toBe(false));
    return { message, ms: Date.now() - started };
  };

  agents.turn(
    'claude',
    [
      run('brimlet task create "Online shop" --detail "A page that sells"'),
      run(
        'brimlet task subtask add "Build the page" --task MFP-1 --role web --detail "One page" --estimate 30m',
      ),
      run('brimlet task subtask add "Try the page" --task MFP-1 --role qa --detail "Buy something"'),
      say('I planned the shop.'),
    ],
    { when: 'Sell my cakes' },
  );
  const key = 'sk_live_4eC39HqLyjWDarjtT1zdp7dc';
  const asked = await send(`Sell my cakes online with ${key}`, [
    { type: 'app', label: 'Cake shop', value: 'app_1' },
  ]);
  const [first] = turns();
  expect(first?.prompt).toContain('- Cake shop — app id `app_1`');
  expect(first?.prompt).toContain(`online with ${key}`);
  expect(first?.cwd).toBe(join(home, 'brimlet', first!.cwd.split('brimlet/')[1] ?? ''));
  expect(first?.env).toMatchObject({ BRIMLET_ROLE: 'pm', BRIMLET_OWNER_DELEGATED_APPROVAL: '1' });
  const messages = (await account.page(`GET /projects/${account.project}/channels/${channel.id}/messages`))
    .data;
  expect(messages).toMatchObject([
    {
      content: 'Sell my cakes online with [redacted]',
      attachments: [{ task: { key: 'MFP-1', subtaskTotal: 2 } }],
    },
    { content: 'I planned the shop.', agentRole: 'pm', agentType: 'claude_code' },
  ]);
  const steps = (await account.page(`GET /projects/${account.project}/channels/${channel.id}/steps`)).data;
  expect(steps.map((step: { status: string }) => step.status)).toEqual(steps.map(() => 'completed'));
  expect(steps[0].title).toBe('File a new task');

  agents.turn(
    'claude',
    [
      run('brimlet task approval approve --task MFP-1'),
      run('brimlet task start MFP-1'),
      say('It has begun.'),
    ],
    { when: 'Yes, go on' },
  );
  agents.turn(
    'claude',
    [
      write('index.html', '<h1>Cakes</h1>'),
      run('mkdir src; cd src; brimlet note "Prices are in euros" --task MFP-1'),
      run('brimlet task done "The page sells cakes"'),
      say('Done.'),
    ],
    { when: 'Build the page' },
  );
  agents.turn('claude', [say('I bought a cake. It works.')], { when: 'Try the page' });
  await send('Yes, go on');
  await vi.waitFor(async () => expect((await task('MFP-1')).status).toBe('ready'));

  const detail = await task('MFP-1');
  expect(detail.subtasks).toMatchObject([
    { status: 'ready', result_summary: 'The page sells cakes', agent_type: 'claude_code' },
    { status: 'ready', result_summary: 'I bought a cake. It works.' },
  ]);
  expect(detail.planned_runner).toMatchObject({ agentType: 'claude_code' });
  const [, second, , tester] = turns();
  // The manager goes on in its session; the tester knows what was built and may change nothing.
  expect(second?.args).toContain('--resume');
  expect(tester?.prompt).toContain('Build the page (web on claude_code) — The page sells cakes');
  expect(tester?.prompt).toContain('Prices are in euros  (web)');
  expect(tester?.env.BRIMLET_ROLE).toBe('qa');
  const notes = await account.page(`GET /conversations/${detail.conversation_id}/messages`);
  expect(notes.at(-1)).toMatchObject({
    content: 'Every step is done. Have a look and accept it, or tell me what to change.',
    message_type: 'status',
  });
  const runs = (await daemon.get(`/v1/project-tasks/${detail.id}/runs`)).body.data;
  expect(runs.map((one: { status: string }) => one.status)).toEqual(['passed', 'passed']);
  expect(changes).toContainEqual({
    taskId: detail.subtasks[0].id,
    parentTaskId: detail.id,
    projectId: account.project,
  });

  // Asked again from the channel, where the key is masked.
  const { id: messageId, content } = asked.message;
  await daemon.page.post(at, { messageId, content });
  await vi.waitFor(() => expect(turns()[4]?.prompt).toContain(`online with ${key}`));
  await vi.waitFor(async () => expect((await daemon.get(at)).body.data.active).toBe(false));
});

test('what the team said while the cloud was away stands before what the owner writes next', async () => {
  const [channel] = (await daemon.get('/v1/project-channels')).body.data;
  const messages = `/projects/${account.project}/channels/${channel.id}/messages`;
  const write = async (content: string) => {
    const kept = await daemon.page.post(`/v1/project-channels/${channel.id}/masked`, { content });
    return account.page(`POST ${messages}`, kept.body.data);
  };
  const at = `/v1/project-channels/${channel.id}/turn`;
  agents.turn('claude', [say('Forty names.')], { when: 'Count the names' });
  const { id: messageId } = await write('Count the names');
  cloud.faults.add({ method: 'POST', path: '/quarn/project-channels/*/messages', drop: true, times: 2 });
  await daemon.page.post(at, { messageId, content: 'Count the names' });
  await vi.waitFor(async () => expect((await daemon.get(at)).body.data.active).toBe(false));
  await write('And the places');
  const { data: said } = await account.page(`GET ${messages}`);
  const words = said.map(({ content }: { content: string }) => content);
  expect(words.slice(-3)).toEqual(['Count the names', 'Forty names.', 'And the places']);
});

test('every role’s limits are shown to the owner', async () => {
  const { roles, alwaysAsk, unknownRole } = (await daemon.get('/v1/authority')).body.data;
  expect(roles.map(({ id }: { id: string }) => id)).toHaveLength(14);
  expect(roles[0]).toMatchObject({ id: 'analyst', fs: 'read-only' });
  expect([alwaysAsk.includes('deploy.prod'), unknownRole.fs]).toEqual([true, 'read-only']);
});

test('a stopped step stays stopped until the owner wants it again; accepting a task ends its work', async () => {
  const parent = (await daemon.post('/v1/project-tasks', { title: 'Blog' })).body.data;
  const projectId = account.project;
  const app = (await daemon.post('/v1/apps', { projectId, name: 'Cake blog', type: 'web' })).body.data;
  const add = async (title: string, targets: object[] = []) =>
    (await daemon.post('/v1/project-tasks', { title, targets, parentTaskId: parent.id, role: 'web' })).body
      .data;
  const first = await add('Write about cakes', [{ kind: 'app', appId: app.id }]);
  const second = await add('Write about bread');
  const cwd = (await daemon.get(`/v1/app-folders/project?projectId=${projectId}`)).body.data.path;
  const at = `/v1/project-tasks/${parent.id}`;
  // What the page of another project would name: no work of this one happens there.
  const elsewhere = join(home, 'brimlet/other');
  mkdirSync(elsewhere);
  writeFileSync(join(elsewhere, '.brimlet-project'), JSON.stringify({ projectId: 'other' }));
  const dispatch = async () =>
    (await daemon.post(`${at}/dispatch`, { conversationId: parent.conversation_id, cwd: elsewhere })).body
      .data;
  expect((await dispatch()).held[0].reason).toBe('waiting for your approval');
  await daemon.post(`${at}/approval`, { decision: 'approved' });

  agents.turn('claude', [say('Thinking.'), hang()], { when: 'Write about cakes' });
  agents.turn('claude', [say('Thinking.'), hang()], { when: 'Write about bread' });
  const both = await Promise.all([dispatch(), dispatch()]);
  expect(both.flatMap(({ started }) => started)).toEqual([first.id, second.id]);
  // Whoever does a step decides neither about the plan nor about the work.
  const step = daemon.as({ runId: first.id });
  const settled = [
    await step.post(`${at}/move`, { status: 'accepted' }),
    await step.post(`${at}/approval`, { decision: 'approved' }),
  ];
  expect(settled.map(({ body }) => body.error?.code)).toEqual(['owner_only', 'owner_only']);
  const turn = async () => (await daemon.get(`/v1/conversations/${parent.conversation_id}/turn`)).body.data;
  const working = async () => (await turn()).activeSubtaskIds;
  await vi.waitFor(async () => expect(await working()).toHaveLength(2));
  // An app that had no folder on this computer has one by now.
  const [own] = (await daemon.get(`/v1/app-folders?project=${projectId}&webAppId=${app.id}`)).body.data;
  const folders = () =>
    turns()
      .slice(-2)
      .map((turn) => turn.cwd)
      .sort();
  expect(await turn()).toMatchObject({ active: true, isAnswering: false });
  await vi.waitFor(() => expect(folders()).toEqual([cwd, own.local_path]));

  expect((await daemon.post(`/v1/project-tasks/${first.key}/stop`)).body.data).toEqual({ stopped: true });
  await vi.waitFor(async () => expect(await working()).toEqual([second.id]));
  expect((await daemon.get(`${at}/stopped-steps`)).body.data).toEqual({ ids: [first.id] });
  expect((await dispatch()).held).toMatchObject([{ id: first.id, kind: 'stopped' }]);

  expect((await daemon.post(`/v1/project-tasks/${first.id}/retry`)).body.data).toEqual({
    queued: true,
    started: null,
  });
  expect((await dispatch()).started).toEqual([first.id]);
  await vi.waitFor(async () => expect(await working()).toHaveLength(2));
  // A window that still shows it as stopped asks for it once more.
  await daemon.post(`/v1/project-tasks/${first.id}/retry`);
  expect((await task(first.id)).status).toBe('working');

  // A stop of the whole conversation holds its steps, too.
  await daemon.post(`/v1/conversations/${parent.conversation_id}/turn/stop`);
  await vi.waitFor(async () => expect(await working()).toEqual([]));
  await vi.waitFor(async () => expect((await task(parent.id)).status).toBe('todo'));
  expect((await dispatch()).started).toEqual([]);

  // The owner's word to the manager starts it, too, once that names the step itself.
  const starts = [parent, first].map(({ key }) => run(`brimlet task start ${key}`));
  agents.turn('claude', starts, { when: 'Please start it again' });
  const prompt = 'Please start it again';
  const said = { prompt, projectId, projectTaskId: parent.id, cwd };
  await daemon.page.post(`/v1/conversations/${parent.conversation_id}/turn`, said);
  await vi.waitFor(async () => expect(await working()).toEqual([first.id]));
  expect((await daemon.post(`${at}/move`, { status: 'accepted' })).body.data.status).toBe('accepted');
  await vi.waitFor(async () => expect(await working()).toEqual([]));
  const { subtasks } = await task(parent.id);
  expect(subtasks.map(({ status }: { status: string }) => status)).toEqual(['todo', 'todo']);
});

test('a task stands where its plan stands, whoever changes that, and a look at it starts nothing', async () => {
  const parent = (await daemon.post('/v1/project-tasks', { title: 'Shop' })).body.data;
  const add = async (title: string, more: object = {}) =>
    (await daemon.post('/v1/project-tasks', { title, parentTaskId: parent.id, role: 'web', ...more })).body
      .data;
  const before = turns().length;
  const untilIs = (status: string) =>
    vi.waitFor(async () => expect((await task(parent.id)).status).toBe(status));
  const move = (id: string, status: string) => daemon.page.post(`/v1/project-tasks/${id}/move`, { status });
  // A plan that comes after its owner has accepted an answer is theirs to decide on.
  await move(parent.id, 'accepted');
  const [first, second] = [await add('Draw the shelf'), await add('Sell the shelf')];
  await untilIs('todo');
  await daemon.post(`/v1/project-tasks/${parent.id}/approval`, { decision: 'approved' });

  await move(first.id, 'ready');
  await move(second.id, 'failed');
  await untilIs('failed');
  await daemon.remove(`/v1/project-tasks/${second.id}`);
  await untilIs('ready');
  // Whoever wants more after they accepted it gets that, too.
  await move(parent.id, 'accepted');
  const third = await add('Paint the shelf');
  await untilIs('todo');
  await move(third.id, 'archived');
  await untilIs('ready');
  // Brought back on the board, though nothing of it is left to start.
  await move(parent.id, 'accepted');
  await move(parent.id, 'todo');
  await untilIs('ready');
  // What is left need not be done: its owner looks at the work as it is.
  const left = await add('Wax the shelf');
  await untilIs('todo');
  await move(parent.id, 'ready');
  await daemon.patch(`/v1/project-tasks/${left.id}`, { agentModelOverride: 'sonnet' });
  await inTurn(parent.id, async () => {});
  expect((await task(parent.id)).status).toBe('ready');
  // Put away, and still somebody asks for more.
  await move(parent.id, 'archived');
  const late = await add('Oil the shelf');
  await untilIs('todo');
  await daemon.remove(`/v1/project-tasks/${late.id}`);
  await move(left.id, 'failed');
  await untilIs('failed');
  // Taken as it is, and then tried once more.
  await move(parent.id, 'accepted');
  await daemon.page.post(`/v1/project-tasks/${left.id}/retry`);
  await untilIs('todo');
  await move(left.id, 'failed');
  await untilIs('failed');
  // What failed is put off, and gets another agent for then.
  await move(parent.id, 'backlog');
  await daemon.patch(`/v1/project-tasks/${left.id}`, { agentModelOverride: 'opus' });
  await inTurn(parent.id, async () => {});
  expect((await task(parent.id)).status).toBe('backlog');
  await move(left.id, 'archived');
  expect(turns()).toHaveLength(before);

  // What the owner wants to go on goes on from the step that they had stopped.
  const place = { conversationId: parent.conversation_id, cwd: join(home, 'brimlet') };
  const [last] = [await add('Polish the shelf'), await untilIs('todo')];
  const stoppedHere = async () =>
    (await daemon.get(`/v1/project-tasks/${parent.id}/stopped-steps`)).body.data.ids;
  // While the cloud can't take a stop, it still counts. Once it has, another computer may take the step up.
  await move(last.id, 'working');
  const { id: fault } = cloud.faults.add({ path: '*/stop', status: 503 });
  await daemon.post(`/v1/project-tasks/${last.id}/stop`);
  expect(await stoppedHere()).toEqual([last.id]);
  cloud.faults.remove(fault);
  await vi.waitFor(async () => expect((await task(last.id)).status).toBe('todo'));
  await vi.waitFor(async () => {
    await account.computer(`POST /project-tasks/${last.id}/move`, { status: 'working' });
    expect(await stoppedHere()).toEqual([]);
  });
  await account.computer(`POST /project-tasks/${last.id}/stop`);
  const begun = join(home, 'polishing');
  agents.turn('claude', [run(`trap '' TERM; touch ${begun}; sleep 3`)], { when: 'Polish the shelf' });
  const dispatch = async (body: object) =>
    (await daemon.page.post(`/v1/project-tasks/${parent.id}/dispatch`, { ...place, ...body })).body.data;
  expect((await dispatch({})).held).toMatchObject([{ kind: 'stopped' }]);
  const next = await add('Sign the shelf');
  agents.turn('claude', [hang()], { when: 'Sign the shelf' });
  expect((await dispatch({ byOwner: true })).started).toEqual([last.id, next.id]);

  // Also right after the stop, while an agent still ends.
  await vi.waitFor(() => expect(existsSync(begun)).toBe(true));
  const stopAll = () =>
    Promise.all([last, next].map(({ id }) => daemon.post(`/v1/project-tasks/${id}/stop`)));
  await stopAll();
  await dispatch({ byOwner: true });
  expect(await stoppedHere()).toEqual([]);
  await stopAll();
});

test('a new task whose answer got lost is there, and not to be made again', async () => {
  const title = 'Sell cakes';
  cloud.faults.add({ method: 'POST', path: '*/project-tasks', drop: true, carriesOut: true, times: 1 });
  const made = await daemon.page.post('/v1/project-tasks', { title });
  const { data: tasks } = (await daemon.get('/v1/project-tasks')).body;
  const own = tasks.filter((one: { title: string }) => one.title === title);
  expect([made.status, own.map(({ id }: { id: string }) => id)]).toEqual([201, [made.body.data.id]]);
});

test('what was done without a plan waits to be accepted; steps that it gets later wait for the owner’s word', async () => {
  const add = async (fields: object) => (await daemon.post('/v1/project-tasks', fields)).body.data;
  for (const status of ['ready', 'accepted']) {
    const { id } = await add({ title: 'Fix the typo' });
    await daemon.page.post(`/v1/project-tasks/${id}/move`, { status });
    expect((await task(id)).work.questions).toEqual([]);
    await add({ title: 'Look for others', parentTaskId: id, role: 'web' });
    await vi.waitFor(async () =>
      expect(await task(id)).toMatchObject({ status: 'todo', approval_state: 'awaiting' }),
    );
  }
});

test('a small plan starts as soon as it is filed where its owner wants that, whoever looks on', async () => {
  const projectId = account.project;
  const cwd = (await daemon.get(`/v1/app-folders/project?projectId=${projectId}`)).body.data.path;
  const plan = async (title: string, steps: number) => {
    const filed = (await daemon.post('/v1/project-tasks', { title })).body.data;
    const step = (n: number) =>
      run(`brimlet task subtask add "${title} ${n}" --task ${filed.key} --role web`);
    agents.turn('claude', [...Array(steps).keys()].map(step), { when: `Plan ${title}` });
    const options = { projectId, cwd, projectTaskId: filed.id, autonomy: 'plan', planStarts: 'smart' };
    const at = `/v1/conversations/${filed.conversation_id}/turn`;
    await daemon.get(`/v1/projects/${projectId}/console`);
    await daemon.page.post(at, { prompt: `Plan ${title}`, ...options });
    // What its owner sees as soon as the manager is done.
    const seen = await new Promise((done) => {
      localWork.on('changed', function look() {
        if (isRunActive(filed.conversation_id)) return;
        localWork.off('changed', look);
        done(consoleNow(projectId)?.attention.filter(({ taskId }) => taskId === filed.id));
      });
    });
    expect(seen).toEqual([]);
    await vi.waitFor(async () => expect((await daemon.get(at)).body.data.active).toBe(false));
    return filed.id;
  };
  const [small, large] = [await plan('tea', 1), await plan('dinner', 3)];
  await vi.waitFor(async () => expect((await task(small)).status).toBe('ready'));
  expect(await task(large)).toMatchObject({ approval_state: 'awaiting', subtaskTotal: 3, subtaskDone: 0 });

  // One that waited before still does, whatever its manager says about it or changes in it.
  const waiting = (await daemon.post('/v1/project-tasks', { title: 'Bake' })).body.data;
  const step = (await daemon.post('/v1/project-tasks', { title: 'Cake', parentTaskId: waiting.id })).body
    .data;
  agents.turn('claude', [run(`brimlet task subtask update ${step.id} --title Pie`)], { when: 'Why a cake?' });
  const talk = `/v1/conversations/${waiting.conversation_id}/turn`;
  const question = { projectId, cwd, projectTaskId: waiting.id, autonomy: 'plan', planStarts: 'auto' };
  await daemon.page.post(talk, { prompt: 'Why a cake?', ...question });
  await vi.waitFor(async () => expect((await task(waiting.id)).subtasks[0].title).toBe('Pie'));
  await vi.waitFor(async () => expect((await daemon.get(talk)).body.data.active).toBe(false));
  expect((await task(waiting.id)).approval_state).toBe('awaiting');

  // Also one that came out of a channel.
  const [channel] = (await daemon.get('/v1/project-channels')).body.data;
  const filed = (await daemon.post('/v1/project-tasks', { title: 'Lay the table' })).body.data;
  agents.turn('claude', [run(`brimlet task subtask add "Plates" --task ${filed.key} --role web`)], {
    when: 'Lay it',
  });
  const said = `POST /projects/${projectId}/channels/${channel.id}/messages`;
  const { id: messageId } = await account.page(said, { content: 'Lay it' });
  await daemon.page.post(`/v1/project-channels/${channel.id}/turn`, { messageId, planStarts: 'smart' });
  await vi.waitFor(async () => expect((await task(filed.id)).status).toBe('ready'));
});
