/*
 * Plays whole turns through the daemon, for conversations and for tasks of the account, with
 * scripted agents that run real commands. A test first scripts what an agent does, where `when`
 * ties a script to a prompt, then starts the turn as a page would and waits until it is idle. It
 * then compares what the cloud kept, what the list of jobs says and what the agents were called
 * with. Computer, folder and agents are shared by all tests, so many note how many turns there
 * were before and look at the later ones only.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { addBrimletTool } from '@/test/brimlet-tool';
import { startComputer } from '@/test/computer';
import { type FakeAgents, type FakeStep, fakeAgents, hang, pause, run, say } from '@/test/fake-agents';

/** A computer with a project's folder, Claude Code and the `brimlet` tool, signed in to a cloud. */
const { home, cloud, account, daemon } = await startComputer();
const folder = join(home, 'brimlet/work/shop');
let agents: FakeAgents;

// Real processes on a computer that may be busy.

beforeAll(async () => {
  agents = fakeAgents();
  mkdirSync(folder, { recursive: true });
  // This file marks the folder as belonging to the project.
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId: account.project }));
  // The scripts call `brimlet` from their shell, so it has to be there before the first turn.
  await addBrimletTool(agents, daemon);
});
afterAll(() => agents.remove());

test('an agent answers a message, is seen at work, and goes on with the answer of the owner', async () => {
  // `brimlet ask` holds up the script until the owner has answered, and `tee` keeps what it
  // printed, so the end of the test can see what the agent was told.
  agents.turn('claude', [
    say('On it.'),
    run('echo "# Plan" > plan.md; brimlet artifact add plan.md --kind report --title "The plan"'),
    run('brimlet ask "Which colour?" --type choice --option blue --option red | tee colour.txt'),
    say('Done.'),
  ]);
  const { id } = (await daemon.post('/v1/conversations', { projectId: account.project })).body.data;
  const place = { projectId: account.project, cwd: folder };
  // `waitingId` tells messages apart: the same id means the same message sent twice, another id a
  // different one, even with the same words.
  const message = { prompt: 'Make a page', ...place, autonomy: 'auto', verify: false, waitingId: 'one' };
  // Two windows may send the same message at the same moment; another one has to wait.
  const starts = await Promise.all(
    [message, message, { ...message, waitingId: 'two' }].map((sent) =>
      daemon.page.post(`/v1/conversations/${id}/turn`, sent),
    ),
  );
  // Both senders of message `one` hear that it started, though the list of messages further down
  // has it once. Message `two` is turned away because the agent is at work.
  expect(starts.map(({ body }) => body.data)).toEqual([
    { started: true, supported: true },
    { started: true, supported: true },
    { started: false, reason: 'agent_busy' },
  ]);

  // Seen from anywhere, while it waits.
  const steps = async () => (await account.page(`GET /conversations/${id}/steps`)).data;
  await vi.waitFor(async () =>
    expect((await steps()).at(-1)).toMatchObject({ title: 'Which colour?', status: 'in_progress' }),
  );
  // A turn that waits for its owner still counts as active.
  expect((await daemon.get(`/v1/conversations/${id}/turn`)).body.data).toEqual({
    active: true,
    isAnswering: true,
    isElsewhere: false,
    activeSubtaskIds: [],
  });
  const { asks } = (await daemon.get(`/v1/asks?conversationId=${id}`)).body.data;
  expect(asks).toMatchObject([{ type: 'choice', options: ['blue', 'red'], status: 'pending' }]);
  // Half a JSON text is refused and doesn't use up the question: the proper answer right after it
  // is taken.
  expect((await daemon.page.post(`/v1/asks/${asks[0].id}/respond`, '{"response": "bl')).status).toBe(400);
  expect((await daemon.page.post(`/v1/asks/${asks[0].id}/respond`, { response: 'blue' })).body.data).toEqual({
    answered: true,
  });
  await vi.waitFor(async () =>
    expect((await daemon.get(`/v1/conversations/${id}/turn`)).body.data.active).toBe(false),
  );

  // From a page that was left before it heard that the message is on its way.
  const again = await daemon.page.post(`/v1/conversations/${id}/turn`, message);
  // The id is known, so the page gets the same answer as at first, but no new turn begins: the
  // messages below still end with the first `Done.`
  expect(again.body.data).toEqual({ started: true, supported: true });

  const messages = await account.page(`GET /conversations/${id}/messages`);
  expect(messages.map((one: Record<string, string>) => [one.role, one.content])).toEqual([
    ['user', 'Make a page'],
    ['assistant', 'On it.'],
    ['assistant', 'Done.'],
  ]);
  const kept = await steps();
  // The answered question has to be closed too, so no step may be left in progress.
  expect(kept.filter((step: { status: string }) => step.status !== 'completed')).toEqual([]);
  // The question stands there once, with its answer.
  expect(kept.filter(({ title }: { title: string }) => /question|colour/.test(title))).toHaveLength(1);
  // Shows that the answer came all the way back to the agent's shell. The trim takes off the line
  // break at the end.
  expect(readFileSync(join(folder, 'colour.txt'), 'utf8').trim()).toBe('blue');
  const artifacts = await account.page(`GET /conversations/${id}/artifacts`);
  // The agent declared the report itself; the change summary is added without its asking.
  expect(artifacts.map((one: Record<string, string>) => [one.kind, one.ref_type])).toEqual([
    ['report', 'agent_declared'],
    ['document', 'change_summary'],
  ]);
});

/**
 * Call this after the start has answered. Before that the turn may not be active yet, and the wait
 * would be over at once.
 */
const untilIdle = (path: string) =>
  vi.waitFor(async () => expect((await daemon.get(path)).body.data.active).toBe(false));
/** The turns of Claude Code so far, each with its session. */
const turns = () =>
  agents
    .calls('claude')
    .filter(({ input }) => input !== '')
    .map(({ args, prompt }) => {
      // The session is the argument after the flag: `--resume s1` gives `--resume` and `s1`. With
      // neither flag the index is -1, so `how` is undefined and `session` is merely the first
      // argument. Calls without input are left out above, as they carry no turn.
      const flag = args.findIndex((arg) => arg === '--resume' || arg === '--session-id');
      return { how: args[flag], session: args[flag + 1], prompt };
    });

test('a conversation goes on in its session until the owner wants a new one; a stopped turn can be run again', async () => {
  const { id } = (await daemon.post('/v1/conversations', {})).body.data;
  const path = `/v1/conversations/${id}`;
  const ask = (prompt: string) => daemon.page.post(`${path}/turn`, { prompt, cwd: folder });
  // Turns of earlier tests are in the same list, so this marks where those of this test begin.
  const before = turns().length;
  agents.turn('claude', [say('Hello.')], { when: 'Say hello' });
  // Two scripts share the prompt and are used in turn: the first hangs until it is stopped, the
  // second serves the retry.
  agents.turn('claude', [say('Working.'), hang()], { when: 'Take long' });
  agents.turn('claude', [say('There.')], { when: 'Take long' });

  await ask('Say hello');
  await untilIdle(`${path}/turn`);
  await ask('Take long');
  // The stop has to come after the agent has spoken, since `Working.` is expected among the texts
  // at the end.
  await vi.waitFor(async () => {
    expect((await account.page(`GET /conversations/${id}/messages`)).at(-1).content).toBe('Working.');
  });
  expect((await daemon.post(`${path}/turn/stop`)).body.data).toEqual({ stopped: true });
  await untilIdle(`${path}/turn`);
  const { jobs } = (await daemon.get('/v1/jobs')).body.data;
  expect(jobs[0]).toMatchObject({ runKey: id, status: 'interrupted' });

  const again = await daemon.post(`/v1/jobs/${jobs[0].id}/retry`);
  // The retry goes on with the same job and run key instead of making a new job.
  expect([again.status, again.body.data]).toEqual([202, { retried: true, jobId: jobs[0].id, runKey: id }]);
  // While that retry is running, a second one is refused, so one job can't run twice at a time.
  expect((await daemon.post(`/v1/jobs/${jobs[0].id}/retry`)).body.error.message).toContain('already running');
  await untilIdle(`${path}/turn`);
  const { body } = await daemon.get(`/v1/jobs/${jobs[0].id}`);
  // The success also clears the error that the stop had left.
  expect(body.data).toMatchObject({ status: 'completed', error: null });

  const commands = `${path}/agent-commands/run`;
  // Takes effect with the next message, which then gets `--session-id` in place of `--resume`.
  expect((await daemon.page.post(commands, { command: 'new_session' })).body.data.ok).toBe(true);
  // A command that needs a live terminal is declined with a reason, not handed to the agent as a
  // prompt.
  expect((await daemon.page.post(commands, { command: 'compact' })).body.data).toMatchObject({
    ok: false,
    interactiveOnly: true,
  });
  await ask('Say hello');
  await untilIdle(`${path}/turn`);

  const [first, ...later] = turns().slice(before);
  // Four turns were made. The long one and its retry resume the session of the first; the last,
  // after `new_session`, has another.
  expect(later.map(({ how, session }) => [how, session === first?.session])).toEqual([
    ['--resume', true],
    ['--resume', true],
    ['--session-id', false],
  ]);
  const texts = (await account.page(`GET /conversations/${id}/messages`)).map(
    (one: { role: string; content: string }) => one.role === 'assistant' && one.content,
  );
  // What the user wrote became false in the step before and drops out here, which leaves the
  // agent's words in their order.
  expect(texts.filter(Boolean)).toEqual(['Hello.', 'Working.', 'There.', 'Hello.']);
});

test('an agent that comes in later, or comes back, is told what was said without it', async () => {
  const { id } = (await daemon.post('/v1/conversations', {})).body.data;
  const path = `/v1/conversations/${id}/turn`;
  // Makes one turn with the given tool and gives back the prompt that the tool really got. With
  // extra steps, it also attaches a picture and answers the question that those steps are to ask.
  const ask = async (tool: 'claude' | 'codex', prompt: string, ...steps: FakeStep[]) => {
    agents.turn(tool, [...steps, say(`${prompt}? Done.`)], { when: prompt });
    await daemon.page.post(path, {
      prompt,
      cwd: folder,
      agentType: tool === 'claude' ? 'claude_code' : tool,
      mentions: steps.length > 0 ? [{ type: 'image', label: 'wall', value: '/pictures/wall.png' }] : [],
    });
    if (steps.length > 0) {
      const asks = async () => (await daemon.get(`/v1/asks?conversationId=${id}`)).body.data.asks;
      // `waitUntil` ends with the first truthy value, so an empty list is turned into false to
      // keep it waiting.
      const [question] = await vi.waitUntil(async () => (await asks()).length > 0 && asks());
      await daemon.page.post(`/v1/asks/${question.id}/respond`, { response: 'By the door' });
    }
    await untilIdle(path);
    return agents.calls(tool).findLast(({ input }) => input)?.prompt;
  };
  const first = await ask('claude', 'Hang it up', run('brimlet ask "Where?" --type input'));
  // This agent is the first to speak here, so there is nothing to catch up on.
  expect(first).not.toContain('What was said');
  // The newcomer gets all of it: the message with its picture, the question with its answer, the
  // reply, and the new request last.
  expect(await ask('codex', 'Lower')).toMatch(
    /before:\n\nUser: Hang it up\n- \/pictures\/wall.png \(image\)\n\nUser: \(asked: "Where\?"\) By the door\n\npm: Hang it up\? Done\.\n\nLower$/,
  );
  // Claude Code knows its own turn, so it is told just what came after it, not the whole
  // conversation.
  expect(await ask('claude', 'Higher')).toMatch(/last turn:\n\nUser: Lower\n\npm: Lower\? Done\.\n\nHigher$/);
  // Nobody else spoke in between, so nothing is added.
  expect(await ask('claude', 'Perfect')).not.toContain('What was said');
});

test('a turn that is stopped while it is got ready never begins', async () => {
  const { id } = (await daemon.post('/v1/conversations', {})).body.data;
  const before = turns().length;
  // Holds up the preparation of one turn for 300 ms, which gives the stop its chance to come
  // first.
  cloud.faults.add({ path: '*/agent-config', delayMs: 300, times: 1 });
  // Left pending on purpose, for the stop has to arrive before this has answered.
  const starting = daemon.page.post(`/v1/conversations/${id}/turn`, { prompt: 'Say hello', cwd: folder });
  // A stop that comes before the turn is known finds nothing, so it is sent again until one does.
  await vi.waitFor(async () =>
    expect((await daemon.post(`/v1/conversations/${id}/turn/stop`)).body.data.stopped).toBe(true),
  );
  // The sender still hears that the turn started; that the agent wasn't called shows in the number
  // of turns.
  expect((await starting).body.data.started).toBe(true);
  await untilIdle(`/v1/conversations/${id}/turn`);
  expect(turns()).toHaveLength(before);
});

test('a task of the account is done here, and what follows goes on in the same session', async () => {
  // `skip_agent_call` and the local provider leave the work to this computer: the task is created
  // here and run by a second request.
  const task = (text: string, more = {}) =>
    account.page('POST /v1/ai-agent-tasks', {
      project_id: account.project,
      task: text,
      provider: 'local',
      skip_agent_call: true,
      ...more,
    });
  agents.turn('claude', [run('echo hi'), say('Sorted.')], { when: 'Sort my files' });
  // This turn hands part of its work to Codex, so the test can see what a helper is told about the
  // folders.
  agents.turn('claude', [run('brimlet agent spawn codex "Look at them" --read-only'), say('Those too.')], {
    when: 'And my pictures',
  });
  const before = turns().length;
  const pointedAt = join(home, 'invoices');
  mkdirSync(pointedAt);
  // Only the first task is given this tag. The later checks show that it holds for the follow-up
  // too.
  const tags = [{ type: 'folder', label: 'invoices', value: pointedAt }];
  const first = await task('Sort my files', { metadata: { context_tags: tags } });
  const body = { projectId: account.project, cwd: folder, autonomy: 'auto' };
  // A prompt of nothing but spaces is turned down without harm to the task, which runs properly
  // further down.
  expect((await daemon.page.post(`/v1/tasks/${first.id}/run`, { ...body, prompt: ' ' })).body.data).toEqual({
    started: false,
    reason: 'empty_prompt',
  });
  expect(
    (await daemon.page.post(`/v1/tasks/${first.id}/run`, { ...body, prompt: 'x', agentType: 'gemini' })).body
      .data,
  ).toEqual({ started: false, supported: false });
  expect(
    (await daemon.page.post(`/v1/tasks/${first.id}/run`, { ...body, prompt: 'Sort my files' })).body.data,
  ).toEqual({
    started: true,
    supported: true,
  });
  await untilIdle(`/v1/tasks/${first.id}/run`);
  // The session is kept with the task, which is where a follow-up can find it.
  expect(await account.page(`GET /v1/ai-agent-tasks/${first.id}`)).toMatchObject({
    status: 'completed',
    metadata: { local_agent_session: { agent: 'claude_code' } },
  });
  const kept = await account.page(`GET /v1/ai-agent-tasks/${first.id}/steps`);
  expect(kept.slice(0, 2)).toMatchObject([
    { type: 'command', status: 'completed' },
    { type: 'ai-message', description: 'Sorted.' },
  ]);

  // Two things make this a follow-up: the task names its head in `primary_task_id`, and the run
  // names it in `sessionTaskId`.
  const next = await task('And my pictures', { is_primary: false, primary_task_id: first.id });
  await daemon.page.post(`/v1/tasks/${next.id}/run`, {
    ...body,
    prompt: 'And my pictures',
    sessionTaskId: first.id,
  });
  await untilIdle(`/v1/tasks/${next.id}/run`);
  const [one, two] = turns().slice(before);
  expect([two?.how, two?.session]).toEqual(['--resume', one?.session]);
  // A resumed session already holds what was said, so telling it again would only repeat it.
  expect(two?.prompt).not.toContain('Earlier in this task');
  // What its owner pointed at is where the agent works in the whole thread.
  const { optsSnapshot } = (await daemon.get('/v1/jobs')).body.data.jobs.find(
    ({ runKey }: { runKey: string }) => runKey === next.id,
  );
  // The options of a job are kept as JSON text. The folder is among them although the request for
  // this run didn't name it.
  expect(JSON.parse(optsSnapshot).otherFolders).toEqual([{ folder: pointedAt }]);
  // So it is for whoever that agent asks for help.
  expect(agents.calls('codex').at(-1)?.prompt).toContain(`- ${pointedAt}`);

  // One that failed, also in a new session, can be tried again in its thread.
  for (const _ of ['resumed', 'new']) agents.script('claude', [], { when: 'And my music', exitCode: 1 });
  // The two failing scripts above come first and are both used up by one run, once in the resumed
  // session and once in a new one. This one is left for the retry.
  agents.turn('claude', [say('The music too.')], { when: 'And my music' });
  const last = await task('And my music', { is_primary: false, primary_task_id: first.id });
  const stateOf = async () => (await account.page(`GET /v1/ai-agent-tasks/${last.id}`)).status;
  // Still names the head of the thread, so the first attempt resumes the session that failed to go
  // on.
  const asked = { ...body, prompt: 'And my music', sessionTaskId: first.id };
  await daemon.page.post(`/v1/tasks/${last.id}/run`, asked);
  await untilIdle(`/v1/tasks/${last.id}/run`);
  expect(await stateOf()).toBe('failed');
  const { jobs } = (await daemon.get('/v1/jobs')).body.data;
  // The list holds the jobs of all tests, so the one meant is found by its run key, which is the
  // task's id.
  const job = jobs.find(({ runKey }: { runKey: string }) => runKey === last.id);
  expect((await daemon.post(`/v1/jobs/${job.id}/retry`)).status).toBe(202);
  await untilIdle(`/v1/tasks/${last.id}/run`);
  expect(await stateOf()).toBe('completed');
  const { metadata } = await account.page(`GET /v1/ai-agent-tasks/${first.id}`);
  // The head of the thread now points to the session of the last turn, so whatever follows goes on
  // from there.
  expect(metadata.local_agent_session.id).toBe(turns().at(-1)?.session);
});

test('a task whose folder is gone says so itself, and can be tried again once the folder is back', async () => {
  const fields = { project_id: account.project, task: 'Tidy up', provider: 'local', skip_agent_call: true };
  const { id } = await account.page('POST /v1/ai-agent-tasks', fields);
  const read = () => account.page(`GET /v1/ai-agent-tasks/${id}`);
  const moved = join(home, 'moved');
  const body = { projectId: account.project, prompt: 'Tidy up', autonomy: 'auto' };
  const beside = { ...body, cwd: folder, folders: [moved] };
  // The working folder is there, but one of the further folders isn't, and that alone is enough
  // for the refusal. The task is marked as failed too, so the reason can be read where the owner
  // looks.
  expect((await daemon.page.post(`/v1/tasks/${id}/run`, beside)).status).toBe(409);
  await vi.waitFor(async () =>
    expect(await read()).toMatchObject({ status: 'failed', error_message: expect.stringContaining(moved) }),
  );

  agents.turn('claude', [say('Tidied.')], { when: 'Tidy up' });
  // This time the missing folder is the one to work in, and the task again has to name it.
  await daemon.page.post(`/v1/tasks/${id}/run`, { ...body, cwd: moved });
  await untilIdle(`/v1/tasks/${id}/run`);
  expect(await read()).toMatchObject({ status: 'failed', error_message: expect.stringContaining(moved) });
  mkdirSync(moved);
  const { jobs } = (await daemon.get('/v1/jobs')).body.data;
  const job = jobs.find(({ runKey }: { runKey: string }) => runKey === id);
  // The job kept its folder, so the retry needs no new details once the folder exists.
  expect((await daemon.post(`/v1/jobs/${job.id}/retry`)).status).toBe(202);
  await untilIdle(`/v1/tasks/${id}/run`);
  expect((await read()).status).toBe('completed');
});

test('what broke off halfway goes on in its session when it is tried again, and the thread after it', async () => {
  const said = { type: 'assistant', message: { content: [{ type: 'text', text: 'Five of ten sent.' }] } };
  // The session is announced before the text, and then the process ends with code 1. That leaves
  // both a session to resume and work that was half done.
  const half = [{ type: 'system', subtype: 'init', session_id: '{{session}}' }, said];
  for (const when of ['Send the invoices', 'Send the letters']) {
    // The order counts: the first call with this prompt breaks off, the second succeeds.
    agents.script('claude', half, { when, exitCode: 1 });
    agents.turn('claude', [say('All sent.')], { when });
  }
  const { id } = (await daemon.post('/v1/conversations', {})).body.data;
  const task = { project_id: account.project, provider: 'local', skip_agent_call: true };
  const first = await account.page('POST /v1/ai-agent-tasks', { ...task, task: 'Send the letters' });
  // Conversation and task go through the same steps; they differ in the path and in the run key by
  // which their job is found.
  const tries = [
    { key: id, path: `/v1/conversations/${id}/turn`, prompt: 'Send the invoices' },
    { key: first.id, path: `/v1/tasks/${first.id}/run`, prompt: 'Send the letters' },
  ];
  for (const { key, path, prompt } of tries) {
    const before = turns().length;
    await daemon.page.post(path, { prompt, cwd: folder });
    await untilIdle(path);
    const { jobs } = (await daemon.get('/v1/jobs')).body.data;
    const job = jobs.find(({ runKey }: { runKey: string }) => runKey === key);
    expect(job.status).toBe('failed');
    expect((await daemon.post(`/v1/jobs/${job.id}/retry`)).status).toBe(202);
    await untilIdle(path);
    const [broken, again, ...more] = turns().slice(before);
    // Exactly two turns may have been made, the broken one and its retry in the same session. An
    // empty `more` shows that the retry didn't run twice.
    expect([again?.how, again?.session, more]).toEqual(['--resume', broken?.session, []]);
    // `[^]*` also spans line breaks: the request has to be there, and after it the note that the
    // work broke off.
    expect(again?.prompt).toMatch(new RegExp(`${prompt}[^]*BROKE OFF`));

    // Another agent, chosen since, takes it over.
    expect((await daemon.page.post(`/v1/jobs/${job.id}/retry`, { agentType: 'codex' })).status).toBe(202);
    await untilIdle(path);
    expect(agents.calls('codex').findLast(({ input }) => input)?.prompt).toContain(prompt);
    // The count for Claude Code stays at two, since the third attempt went to Codex.
    expect(turns().slice(before)).toHaveLength(2);
  }
  // The task remembers the agent that took over. This may be written a little after the turn has
  // ended, hence the wait.
  await vi.waitFor(async () => {
    const { metadata } = await account.page(`GET /v1/ai-agent-tasks/${first.id}`);
    expect(metadata.local_agent_type).toBe('codex');
  });
});

test('what is asked in one thread is done one after another, and what is stopped before that never begins', async () => {
  const log = join(folder, 'log');
  // `pause` holds the first turn until `goOn`, so the others have to queue behind it. `Tidy` fits
  // all four prompts. The half second between the two lines would mix them up in the log if two
  // turns ran at once.
  agents.turn('claude', [pause(), run(`echo begins >> ${log}; sleep 0.5; echo ends >> ${log}`)], {
    when: 'Tidy',
  });
  // Comes back when the run is accepted, not when it is done. Without `first`, the task begins a
  // thread of its own.
  const ask = async (text: string, first?: string) => {
    const thread = first && { is_primary: false, primary_task_id: first };
    const task = { project_id: account.project, task: text, provider: 'local', skip_agent_call: true };
    const { id } = await account.page('POST /v1/ai-agent-tasks', { ...task, ...thread });
    const body = {
      prompt: text,
      projectId: account.project,
      cwd: folder,
      autonomy: 'auto',
      sessionTaskId: first,
    };
    const { data } = (await daemon.page.post(`/v1/tasks/${id}/run`, body)).body;
    expect(data).toEqual({ started: true, supported: true });
    return id as string;
  };
  const first = await ask('Tidy up');
  // All three follow-ups are sent at once, so they have to queue in spite of arriving together.
  const [second = '', third = '', stopped = ''] = await Promise.all(
    ['Tidy this', 'Tidy that', 'Tidy all'].map((text) => ask(text, first)),
  );
  const stateOf = async (id: string) => (await account.page(`GET /v1/ai-agent-tasks/${id}`)).status;
  // It was told that it started, but its task stays pending until its turn comes.
  expect(await stateOf(second)).toBe('pending');
  const untilIs = (state: string, id: string) =>
    vi.waitFor(async () => expect(await stateOf(id)).toBe(state));
  // Used twice, before and after the retry, and both times while the first turn is still held.
  const stop = async () => {
    expect((await daemon.post(`/v1/tasks/${stopped}/run/stop`)).body.data).toEqual({ stopped: true });
    await untilIs('cancelled', stopped);
  };
  await stop();
  // Asked for again, it waits as it did before.
  const { jobs } = (await daemon.get('/v1/jobs')).body.data;
  const job = jobs.find(({ runKey }: { runKey: string }) => runKey === stopped);
  expect((await daemon.post(`/v1/jobs/${job.id}/retry`)).status).toBe(202);
  // The retry puts the task back in the queue and doesn't let it pass the one at work.
  await untilIs('pending', stopped);
  await stop();
  // Both stops are done by now. Let go earlier, the thread could reach the stopped task before it
  // was cancelled.
  agents.goOn();
  for (const id of [first, second, third]) await untilIs('completed', id);
  // Three clean pairs show that no two turns overlapped and that the stopped task didn't run, as
  // it would have added a fourth.
  expect(readFileSync(log, 'utf8')).toBe('begins\nends\n'.repeat(3));
  expect(
    turns()
      .slice(-2)
      .map(({ how }) => how),
  ).toEqual(['--resume', '--resume']);
});

test('an agent sends a teammate and another tool, and its conversation shows both', async () => {
  // The same number stands in the arguments and the environment here, and in the environment of
  // the teammate below, so one search finds a leak from any of these places.
  const mail = { id: 'm', name: 'Mail', transport: 'stdio', args: ['--pin', '4711'], env: { PIN: '4711' } };
  const reviewer = {
    id: 'r1',
    role: 'reviewer',
    agent: 'codex',
    enabled: true,
    instructions: 'You review.',
    mcp: [{ ...mail, enabled: false }],
    advanced: { env: { MAIL_PIN: '4711' } },
  };
  await daemon.page.put(`/v1/agent-config?projectId=${account.project}`, {
    mainAgent: 'claude_code',
    backupAgent: null,
    roles: [reviewer],
  });
  expect((await daemon.get(`/v1/agents?projectId=${account.project}`)).body.data).toMatchObject({
    effectiveMainAgent: 'claude_code',
    statuses: { codex: { installed: true } },
    roles: [{ role: 'reviewer' }],
  });
  for (const path of ['/v1/agents', '/v1/agent-config']) {
    const team = async (caller: typeof daemon.page) =>
      (await caller.get(`${path}?projectId=${account.project}`)).body.data.roles[0];
    // The page, where the owner edits the team, gets the settings whole. The same request without
    // the page's standing gets the team without its secrets.
    expect(await team(daemon.page)).toMatchObject(reviewer);
    expect(JSON.stringify(await team(daemon))).not.toContain('4711');
  }
  // Five deeds, two of which are to fail: the teammate with a model that its tool doesn't take,
  // and the mail. A failed command doesn't end the turn.
  agents.turn('claude', [
    run('brimlet agent run reviewer "Read the plan"'),
    run('brimlet agent run reviewer "Read it" --model claude-fable-5'),
    run('brimlet agent spawn opencode "Is it there?" --read-only'),
    run('brimlet connection connect slack'),
    run('cd . && brimlet connection run GMAIL_SEND_EMAIL --body \'{"recipient_email":"bo@example.com"}\''),
  ]);
  agents.turn('codex', [say('Looks good.')]);
  const { id } = (await daemon.post('/v1/conversations', { projectId: account.project })).body.data;
  await daemon.page.post(`/v1/conversations/${id}/turn`, {
    prompt: 'Check it',
    projectId: account.project,
    cwd: folder,
  });
  await untilIdle(`/v1/conversations/${id}/turn`);
  const steps = (await account.page(`GET /conversations/${id}/steps`)).data;
  // Each deed once, whichever of the two tells it.
  expect(steps.map(({ title, status }: { title: string; status: string }) => [title, status])).toEqual([
    ['reviewer: Read the plan', 'completed'],
    ['Hand work to a teammate', 'failed'],
    ['opencode: Is it there?', 'completed'],
    ['Connect Slack', 'completed'],
    ['Gmail send email', 'failed'],
    ['Change summary', 'completed'],
  ]);
  // This finds the first failure in the list, which is the teammate with the wrong model, not the
  // mail.
  const refused = steps.find((step: { status: string }) => step.status === 'failed');
  const { output } = await account.page(`GET /conversations/${id}/steps/${refused.id}`);
  expect(output.output).toContain('Pick another model');
});

test('a key that an agent comes across is in nothing that it writes down', async () => {
  const app = join(folder, 'cakes');
  mkdirSync(app);
  writeFileSync(join(app, '.brimlet-app'), JSON.stringify({ appId: 'a1', appName: 'Cakes' }));
  const keys = {
    CAKE: 'rosebud+plum=41xx!kettle',
    ANY: 'sk-proj-Zq81mNbVcXaSdFgHjKl0PoIuYtReWqZx',
    // Of a tool server that the owner gave to somebody in the team.
    SERVER: 'quince-77:marzipan',
  };
  // Two of the values are in the app's own file. The third is known just from the team's settings,
  // so both sources have to be looked at for anything to be struck out.
  writeFileSync(join(app, '.env.local'), `CAKE='${keys.CAKE}'\nANY=${keys.ANY}\n`);
  const server = {
    id: 's',
    name: 'recipes',
    transport: 'stdio',
    command: 'x',
    env: { RECIPES: keys.SERVER },
  };
  const reader = { id: 'r', role: 'reviewer', agent: 'codex', enabled: true, mcp: [server] };
  await account.page(`PUT /agent-config?projectId=${account.project}`, { roles: [reader] });
  // The shell fills in `$CAKE` and `$ANY` inside the double quotes; the third value is already
  // written out.
  const words = `"It is $CAKE, or $ANY, or ${keys.SERVER}"`;
  // `set -a` exports what the file sets. Joined with `&&`, the commands stop at the first that
  // fails, which would show below as too few redacted texts.
  agents.turn('claude', [
    run(
      [
        'set -a; . cakes/.env.local',
        `brimlet memory add ${words}`,
        `brimlet decision create ${words} --context ${words} --decision ${words}`,
        `brimlet doc create ${words} --markdown ${words}`,
        `brimlet goal create ${words} --outcome ${words} --phase ${words} --criterion ${words}`,
        `brimlet board create ${words} --description ${words}`,
        `brimlet task create ${words} --detail ${words}`,
      ].join(' && '),
    ),
    say(`It is ${keys.CAKE}, or ${keys.ANY}, or ${keys.SERVER}`),
  ]);
  const { id } = (await daemon.post('/v1/conversations', { projectId: account.project })).body.data;
  const message = { prompt: 'Read it', projectId: account.project, cwd: folder, verify: false };
  // The settings sent above contain a key themselves, so only requests after this point are
  // searched.
  const after = cloud.requests.list().at(-1)?.n;
  await daemon.page.post(`/v1/conversations/${id}/turn`, message);
  await untilIdle(`/v1/conversations/${id}/turn`);
  const sent = JSON.stringify(cloud.requests.list({ after }));
  // More than twelve pieces means at least twelve redacted texts. The commands hold fourteen and
  // the message one more. Without this check, the next one would also pass if nothing had been
  // sent.
  expect(sent.split('It is [redacted], or [redacted], or [redacted]').length).toBeGreaterThan(12);
  for (const key of Object.values(keys)) expect(sent).not.toContain(key);
});

test('a message about several apps lets its agent write into their folders, and no others', async () => {
  const { project: projectId } = account;
  // Registers an app and has its folder prepared, and gives back both, since a turn needs the id
  // as well as the place.
  const makeApp = async (name: string) => {
    const { id } = (await daemon.post('/v1/apps', { projectId, name, type: 'web' })).body.data;
    const app = { projectId, webAppId: id, appName: name };
    const { localPath } = (await daemon.post('/v1/app-folders/prepare', app)).body.data;
    return { id, folder: localPath as string };
  };
  const [shop, office, diary] = [await makeApp('Shop'), await makeApp('Office'), await makeApp('Diary')];
  const films = join(home, 'films');
  // This makes the folder a workspace of the project. That is why `films` may be written to below,
  // while `diary`, mentioned in the same way, may not.
  await daemon.put(`/v1/projects/${projectId}/creative/workspace`, { kind: 'video-editings', path: films });

  const conversation = { projectId, webAppId: shop.id };
  const { id } = (await daemon.post('/v1/conversations', conversation)).body.data;
  const path = `/v1/conversations/${id}/turn`;
  // Sends a message to the one conversation, but about the given app and in its folder, and gives
  // back the last call of Codex.
  const ask = async (prompt: string, about: typeof shop, mentions: object[] = []) => {
    const place = { projectId, webAppId: about.id, cwd: about.folder, verify: false };
    await daemon.page.post(path, { prompt, mentions, agentType: 'codex', autonomy: 'ask', ...place });
    await untilIdle(path);
    return agents.calls('codex').at(-1)!;
  };
  agents.turn('codex', [say('Blue it is.')], { when: 'Paint it blue' });
  agents.turn('codex', [run(`echo hi > '${office.folder}/hi.txt'`), say('Both.')], { when: 'Paint both' });
  // The agent's own folder needs no extra permission, so a message about one app adds none.
  expect((await ask('Paint it blue', shop)).args.join(' ')).not.toContain('writable_roots');

  const both = await ask('Paint both', shop, [
    { type: 'quarn_app', label: 'Office', value: `${office.id}||path:${office.folder}` },
    // An app of somebody else, and folders that are only to be read.
    { type: 'quarn_app', label: 'Bank', value: `app_bank||path:${home}` },
    { type: 'folder', label: 'diary', value: diary.folder },
    { type: 'folder', label: 'films', value: films },
  ]);
  // The argument has the form `...writable_roots=["/a","/b"]`, and the part after the sign is read
  // as JSON. This works as long as no path has a `=` in it.
  const roots = both.args.find((arg) => arg.includes('writable_roots'))?.split('=')[1];
  // The shop is the working folder and so isn't listed. The unknown app gets nothing although its
  // mention brings a path, so a path in a mention gives no rights by itself.
  expect([both.cwd, JSON.parse(roots ?? '')]).toEqual([shop.folder, [office.folder, films]]);
  expect(both.prompt).toContain(`code at \`${office.folder}\``);
  expect(both.prompt).toContain(`modify files here directly]\n- ${films}`);
  // The change can be undone from the office's folder too, though the turn ran in the shop's.
  const changes = await daemon.get(`/v1/undo?cwd=${encodeURIComponent(office.folder)}`);
  expect(JSON.stringify(changes.body.data)).toContain('Paint both');

  // In another app's folder the conversation's session can't go on, and stays as it is.
  const there = await ask('The same here', office);
  // The session belongs to the shop's folder, so the agent starts afresh here and is told in its
  // prompt what was said before.
  expect([there.cwd, there.args.includes('resume')]).toEqual([office.folder, false]);
  expect(there.prompt).toContain('User: Paint it blue');
  const back = await ask('And back', shop);
  // The visit to the office didn't replace the shop's session, which is resumed here.
  expect(back.args.includes('resume')).toBe(true);

  // Whoever goes back while it works takes back its work, and none of their own.
  const menu = join(shop.folder, 'menu.txt');
  // The agent writes its file and then hangs, so the undo below meets it still at work.
  agents.turn('codex', [run(`echo Bread > '${menu}'`), hang()], { when: 'Add a menu' });
  const place = { projectId, webAppId: shop.id, cwd: shop.folder };
  await daemon.page.post(path, { prompt: 'Add a menu', agentType: 'codex', ...place });
  // Going back before the file is written would find nothing to take back.
  await vi.waitFor(() => expect(existsSync(menu)).toBe(true));
  const undone = (await daemon.post('/v1/undo', { cwd: shop.folder })).body.data;
  // `isWorkedOn` tells that a turn is still running in the folder. Without changes by the owner,
  // `byHand` isn't in the answer at all.
  expect(undone).toMatchObject({ ok: true, filesChanged: 1, isWorkedOn: true });
  expect(undone).not.toHaveProperty('byHand');
  // The script doesn't end by itself, so the turn is stopped here and doesn't outlive the test.
  await daemon.page.post(`${path}/stop`, {});
  await untilIdle(path);
});
