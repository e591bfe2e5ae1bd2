/*
 * Runs a cloud in testing mode against a small HTTP server that plays the model, and checks agent
 * tasks, cards, hosted runs, credit, chat triggers and workflows through their HTTP addresses. A
 * test queues what the model will say in `answers`, starts work, polls until the expected state
 * shows, and then reads in `asked` what the model was sent. Cloud, model and the main account are
 * started once and shared, so rows and spent credit carry over from test to test; only the two
 * queues are emptied in between. Tests that drain credit sign up an account of their own.
 */
import { createHmac } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RunningCloud, startCloud } from './index';
import type { CloudAnswer } from './sender';
import { signUpComputer, type TestAccount } from './test-account';

/** Cloud agents with a model that says what each test wants. */

const dataFolder = mkdtempSync(join(tmpdir(), 'cloud-agents-'));
let cloud: RunningCloud;
let account: TestAccount;
let model: Server;
/**
 * Taken from the front, one for each request to the model, so the order in the list is the order
 * of the agent's turns.
 */
let answers: object[] = [];
/**
 * The parsed body of each model request, in order of arrival: `asked[2]` is the third request
 * since the test began.
 */
const asked: { messages: { role: string; content: string }[]; tools?: { function: { name: string } }[] }[] =
  [];

beforeAll(async () => {
  model = createServer(async (request, response) => {
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece);
    asked.push(JSON.parse(Buffer.concat(pieces).toString()));
    // With the queue empty the model ends the work with "Done.", so a test only has to queue the
    // answers it cares about. Several tests rely on this for their last turn.
    const message = answers.shift() ?? { content: 'Done.' };
    response.end(
      JSON.stringify({
        choices: [{ message }],
        usage: { cost: 0.02, prompt_tokens: 10, completion_tokens: 5 },
      }),
    );
  }).listen(0);
  // Listening on port 0 lets the system pick a free port, which therefore has to be read back
  // before the cloud is given its model address.
  const { port } = model.address() as AddressInfo;
  const env = { OPENROUTER_API_KEY: 'key', OPENROUTER_BASE_URL: `http://127.0.0.1:${port}` };
  cloud = await startCloud({ port: 0, dataFolder, testing: true, env });
  account = await signUpComputer(cloud.url, 'agents@example.com');
});
// An answer left over from one test would otherwise be served to the next one, and the indexes
// into `asked` would be off.
beforeEach(() => {
  answers = [];
  // `asked` is a constant that the model server's handler pushes to, so it is emptied in place.
  asked.length = 0;
});
// The cloud goes first, while its model and its data folder are still there.
afterAll(async () => {
  await cloud.close();
  model.close();
  rmSync(dataFolder, { recursive: true });
});

/**
 * A model message that calls one tool. The arguments are a JSON string inside the message, as the
 * chat completions format wants them, and the tool's name doubles as the id of the call.
 */
const call = (name: string, sent: object) => ({
  content: null,
  tool_calls: [{ id: name, type: 'function', function: { name, arguments: JSON.stringify(sent) } }],
});

test('a cloud agent works on the connected computer, asks, and is paid for', async () => {
  const { page, organization, login, bridgeToken } = account;
  const socket = new WebSocket(`${login.wsUrl}/ws/bridge`, {
    headers: { authorization: `Bearer ${bridgeToken}` },
  });
  const done: string[] = [];
  // Plays the computer at the other end of the bridge: a `list` is answered with two tools,
  // everything else with "hello". The id is sent back so that the reply can be matched to its
  // request.
  socket.on('message', (text) => {
    const { id, action, params } = JSON.parse(String(text));
    const tools = ['readFile', 'runCommand'].map((name) => ({
      name,
      description: name,
      category: 'filesystem',
      parameters: [],
    }));
    // Listing tools is no work, so only real actions are noted; the test later expects exactly
    // one.
    if (action !== 'list') done.push(`${action} ${params.path}`);
    socket.send(
      JSON.stringify({ id, type: 'response', status: 'success', data: action === 'list' ? tools : 'hello' }),
    );
  });
  // The computer has to be connected before the task starts, or there would be no tools of its own
  // to offer.
  await new Promise((open) => socket.once('open', open));
  // Switched off before the task exists: `runCommand` is still listed by the computer, but must be
  // absent from the tools that the model is offered.
  await page(`PUT /bridge/devices/${login.device.id}/tools/filesystem/runCommand`, { enabled: false });

  answers = [
    call('readFile', { path: '/a.txt' }),
    call('ask_user', { question: 'Which one?' }),
    { content: 'It says hello.' },
  ];
  const task = await page('POST /v1/ai-agent-tasks', { task: 'Read the file' });
  // `waitFor` repeats its callback until nothing in it throws, then passes on what it returned.
  // The agent works in the background, so the question appears some time after the task was
  // created.
  const [question] = await vi.waitFor(async () => {
    const open = await page(`GET /v1/ai-requests/task/${task.id}?status=pending`);
    expect(open).toHaveLength(1);
    return open;
  });
  expect(await page(`GET /v1/ai-agent-tasks/${task.id}`)).toMatchObject({ status: 'waiting_human' });
  await page(`PUT /v1/ai-requests/${question.id}/respond`, { response: { value: 'the first' } });
  // The first answer stands; a second one is refused even though the task may still be running.
  await expect(page(`PUT /v1/ai-requests/${question.id}/respond`, { response: {} })).rejects.toThrow(
    'already_answered',
  );
  await vi.waitFor(async () => {
    expect(await page(`GET /v1/ai-agent-tasks/${task.id}`)).toMatchObject({ status: 'completed' });
  });
  // `ask_user` is handled in the cloud, so only the file was read on the computer.
  expect(done).toEqual(['readFile /a.txt']);
  expect(asked[0]!.tools?.map((tool) => tool.function.name)).toEqual(['ask_user', 'show_card', 'readFile']);
  // The third request is the one after the question, and its last message carries what the user
  // answered.
  expect(asked[2]!.messages.at(-1)!.content).toContain('the first');
  const steps = await page(`GET /v1/ai-agent-tasks/${task.id}/steps`);
  // An array in `toMatchObject` must also have the same length, so this proves that the question
  // left no step of its own.
  expect(steps).toMatchObject([{ type: 'tool_call', status: 'completed' }, { type: 'ai-message' }]);
  // Three model answers at 0.02 dollars make 0.06 dollars, which is 6 credits at 100 to the
  // dollar, taken from the 1000 a new account has. This holds only while no earlier test has spent
  // from the shared account.
  expect(await page(`GET /credit/${organization}`)).toEqual({ available_credit: 994 });
  socket.close();
});

test('a cloud agent that is asked for more knows what was said, and what came along', async () => {
  const { page } = account;
  // `content` comes after the spread to replace the null from `call`: here the model says
  // something and asks in the same message.
  const ask = { ...call('ask_user', { question: 'In which house?' }), content: 'I look.' };
  // The first two answers belong to the first task, the third to the task that follows it.
  answers = [ask, { content: 'Two are open.' }, { content: 'One.' }];
  const ended = (id: string) =>
    vi.waitFor(async () =>
      expect(await page(`GET /v1/ai-agent-tasks/${id}`)).toMatchObject({ status: 'completed' }),
    );
  const files = [{ url: 'https://cloud/rents.csv', description: 'All rents' }];
  const first = await page('POST /v1/ai-agent-tasks', { task: 'Which rents of May are open?', files });
  const [question] = await vi.waitFor(async () => {
    const open = await page(`GET /v1/ai-requests/task/${first.id}`);
    expect(open).toHaveLength(1);
    return open;
  });
  await page(`PUT /v1/ai-requests/${question.id}/respond`, { response: { value: 'Mill Lane 4' } });
  await ended(first.id);
  // Naming the first task makes the new one its follower, which is what brings the earlier
  // conversation along.
  const more = { task: 'And of June?', primary_task_id: first.id };
  await ended((await page('POST /v1/ai-agent-tasks', more)).id);
  // `slice(1)` leaves out the message in front of the conversation. What remains shows how an
  // ended task is retold: the attachments are listed below the user's text, and everything the
  // agent said, asked and was answered is joined into one assistant message.
  expect(asked.at(-1)?.messages.slice(1)).toEqual([
    {
      role: 'user',
      content: 'Which rents of May are open?\n\nAttached:\n- https://cloud/rents.csv — All rents',
    },
    {
      role: 'assistant',
      content: 'I look.\n\nIn which house?\nThe user answered: {"value":"Mill Lane 4"}\n\nTwo are open.',
    },
    { role: 'user', content: 'And of June?' },
  ]);
});

/** Hands the agent that waits at a card what was answered. */
async function resume(step: CloudAnswer, action: object): Promise<void> {
  // Both values were put into the step's metadata when the card was given its waitpoint: the
  // address that the agent waits at, and a separate token that is sent as the bearer.
  const { waitpoint_token_url: url, waitpoint_public_access_token: token } = step.metadata;
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
  expect((await fetch(url, { method: 'POST', headers, body: JSON.stringify(action) })).status).toBe(200);
}

test('a card is answered once, and its agent goes on with the answer; a secret is kept nowhere', async () => {
  const { page } = account;
  // One card serves all three kinds: the secret input uses `key_name`, the form uses `fields` and
  // `allow_resubmit`.
  const card = {
    title: 'A key for the map',
    key_name: 'MAPS_KEY',
    fields: [{ name: 'size', label: 'Size', type: 'text' }],
    allow_resubmit: true,
  };
  const show = (type: string) => call('show_card', { type, data: card });
  // Three cards are shown but only two are answered below, so the display card must not hold up
  // the agent. With the question and the closing "Done." that makes five model requests.
  answers = [show('display'), show('secret_input'), show('form'), call('ask_user', { question: 'Sure?' })];
  const task = await page('POST /v1/ai-agent-tasks', { task: 'Draw a map' });
  const at = `/v1/ai-agent-tasks/${task.id}`;
  // Finds the step that the agent is waiting at. An answered card is completed and so no longer
  // matches, which is why a later call finds the next card.
  const waiting = () =>
    vi.waitFor(async () => {
      const steps = await page(`GET ${at}/steps`);
      const open = steps.find(({ status }: { status: string }) => status === 'in_progress');
      expect(open).toBeTruthy();
      return open;
    });
  const key = await waiting();
  expect(await page(`GET ${at}`)).toMatchObject({ status: 'waiting_human' });
  const given = { action_type: 'submit', action_data: { secret_value: 'hunter-22', saved: true } };
  const reply = `POST ${at}/steps/${key.id}/genui-action`;
  // Answering takes two calls: this one records the action and completes the step, and `resume`
  // then lets the waiting agent go on.
  expect(await page(reply, given)).toMatchObject({ status: 'completed' });
  await expect(page(reply, { action_type: 'cancel' })).rejects.toThrow('already_answered');
  // Handing over the same answer twice must be harmless: `resume` expects status 200 both times.
  await resume(key, given);
  await resume(key, given);

  const form = await waiting();
  const answer = (size: string) => ({ action_type: 'submit', action_data: { form_data: { size } } });
  const submit = async (size: string) => {
    await page(`POST ${at}/steps/${form.id}/genui-action`, answer(size));
    await resume(form, answer(size));
  };
  // The form is sent a first time, which takes the agent on to its question. Waiting for that
  // question makes sure that "large" arrives while the agent has already moved past the card.
  await submit('small');
  const question = await vi.waitFor(async () => {
    const [open] = await page(`GET /v1/ai-requests/task/${task.id}?status=pending`);
    expect(open).toBeTruthy();
    return open;
  });
  // Allowed because the card has `allow_resubmit` and the task is still running; the same call is
  // refused once the task has ended.
  await submit('large');
  await page(`PUT /v1/ai-requests/${question.id}/respond`, { response: { value: 'yes' } });
  await vi.waitFor(async () => {
    expect(await page(`GET ${at}`)).toMatchObject({ status: 'completed' });
  });
  // The fifth and last request holds the whole conversation, so it shows all that the model ever
  // learned about the cards.
  const said = asked[4]!.messages.map(({ content }) => content);
  // The model gets a reference made from `key_name` in place of the value, while the other fields
  // of the answer pass through as they were.
  expect(said).toContain('{"action_type":"submit","secret_value":"{{secret:MAPS_KEY}}","saved":true}');
  // One message for "small" and one for "large": the second answer is added and doesn't replace
  // the first.
  expect(said.filter((text) => /small|large/.test(text))).toHaveLength(2);
  // The action itself is refused, so `submit` throws before it reaches `resume`.
  await expect(submit('none')).rejects.toThrow('already_answered');
  // Turned into one string, so that the value is found however deep it may lie in the steps, in
  // the model requests or in the cloud's request list.
  const kept = [await page(`GET ${at}/steps`), asked, cloud.requests.list()];
  expect(JSON.stringify(kept).includes('hunter-22')).toBe(false);
});

test('a hosted agent answers in the conversation and its run can be followed from any point', async () => {
  const { computer, page, project, accessToken } = account;
  const agent = await computer('POST /quarn/agent-cloud', { project_id: project, name: 'Help Desk' });
  const skill = { project_id: project, name: 'Hours', content: 'We open at nine.' };
  await computer(`POST /quarn/agent-cloud/${agent.id}/skills`, skill);
  const conversation = await computer('POST /quarn/conversations', {});
  answers = [{ content: 'Open at nine.' }];
  const run = await computer(`POST /quarn/agent-cloud/${agent.id}/runs`, {
    project_id: project,
    input: { message: 'When do you open?', conversation_id: conversation.id, mentions: [] },
  });
  // `text()` returns only when the response has ended, so following a run this way also waits
  // until it is over.
  const follow = async (after: number) => {
    const headers = { authorization: `Bearer ${accessToken}` };
    return (await fetch(`${cloud.url}/v1/runs/${run.id}/events?after_seq=${after}`, { headers })).text();
  };
  const events = await follow(0);
  expect(events.match(/^event: .+$/gm)).toEqual([
    'event: run.started',
    'event: message.delta',
    'event: run.completed',
  ]);
  // The prompt opens with the agent's name and ends with the text of its skill. The `s` flag lets
  // `.*` run across the line breaks between them.
  expect(asked[0]?.messages[0]?.content).toMatch(/^You are Help Desk.*We open at nine\.$/s);
  // Events are numbered from 1 and `after_seq` is exclusive: after 2 comes only event 3, so
  // someone who lost the connection misses nothing and gets nothing twice.
  expect(await follow(2)).toBe('id: 3\nevent: run.completed\ndata: {"output":"Open at nine."}\n\n');
  // Only the agent's answer is listed, the user's message from the run's input is not. The sender
  // is the agent's name in lower case with a hyphen.
  expect(await page(`GET /quarn/conversations/${conversation.id}/messages`)).toMatchObject([
    { role: 'assistant', sender: 'help-desk', content: 'Open at nine.' },
  ]);
  await computer(`POST /quarn/agent-cloud/${agent.id}/secrets`, {
    project_id: project,
    name: 'KEY',
    value: 'hidden',
  });
  expect(
    JSON.stringify(await computer(`GET /quarn/agent-cloud/${agent.id}/secrets?project_id=${project}`)),
  ).not.toContain('hidden');
});

test('a task with a card that nobody waits for goes on once that is answered', async () => {
  const { page } = account;
  // No agent works on this task, so nobody is waiting when its cards are answered.
  const task = await page('POST /v1/ai-agent-tasks', { task: 'Send the parcel', skip_agent_call: true });
  const at = `/v1/ai-agent-tasks/${task.id}`;
  const add = (name: string) =>
    page(`POST ${at}/steps`, { name, type: 'genui', metadata: { genui_type: 'choice', genui_data: {} } });
  const cards = [await add('Where to?'), await add('When?')];
  // Set by hand, because there is no agent that would do it on reaching a card.
  await page(`PUT ${at}`, { status: 'waiting_human' });
  const action = { action_type: 'select', action_data: { selected_ids: ['office'] } };
  // `pop` takes the cards from the end. After "When?" the card "Where to?" is still open and the
  // task keeps waiting; only the last answer sets it to `in_progress`.
  for (const status of ['waiting_human', 'in_progress']) {
    const card = cards.pop();
    await page(`POST ${at}/steps/${card.id}/genui-action`, action);
    await resume(card, action);
    expect(await page(`GET ${at}`)).toMatchObject({ status });
  }
});

test('a hosted agent asks with a card, which its conversation refers to', async () => {
  const { computer, page, project: project_id } = account;
  const agent = await computer('POST /quarn/agent-cloud', { project_id, name: 'Parcels' });
  const { id } = await computer('POST /quarn/conversations', {});
  answers = [call('show_card', { type: 'choice', data: {} }), { content: 'It goes to the office.' }];
  const input = { message: 'Send it', conversation_id: id };
  await computer(`POST /quarn/agent-cloud/${agent.id}/runs`, { project_id, input });
  // The conversation doesn't hold the card itself but a step that points to the agent's task;
  // `ref_id` leads from there to the card.
  const [reference] = await vi.waitFor(async () => {
    const { data } = await page(`GET /quarn/conversations/${id}/steps`);
    expect(data).toMatchObject([{ ref_type: 'ai_agent_task', status: 'in_progress' }]);
    return data;
  });
  const at = `/v1/ai-agent-tasks/${reference.ref_id}/steps`;
  const [card] = await page(`GET ${at}`);
  const action = { action_type: 'select', action_data: { selected_ids: ['office'] } };
  await page(`POST ${at}/${card.id}/genui-action`, action);
  await resume(card, action);
  await vi.waitFor(async () => {
    const [message] = await page(`GET /quarn/conversations/${id}/messages`);
    expect(message).toMatchObject({ content: 'It goes to the office.' });
  });
  expect(asked[1]!.messages.at(-1)!.content).toContain('office');
  // When a task ends, `changeAiTask` copies its final status to each open step that refers to it,
  // so the conversation needs no update of its own.
  expect(await page(`GET /quarn/conversations/${id}/steps`)).toMatchObject({
    data: [{ status: 'completed' }],
  });
});

test('the last credit pays for a whole answer, and without any only a free model is asked', async () => {
  const { computer, page } = await signUpComputer(cloud.url, 'spent@example.com');
  // 9.99 dollars are 999 credits, which leaves 1 of the 1000. The next answer costs 2, more than
  // is left.
  const spent = { model: 'openrouter/deepseek/deepseek-v4-pro', costUsd: 9.99, turnId: 'before' };
  await computer('POST /quarn/agent-gateway/settle', spent);
  const isOver = async (expected: object, model?: string) => {
    const { id } = await page('POST /v1/ai-agent-tasks', { task: 'Write the letter', model });
    await vi.waitFor(async () => {
      expect(await page(`GET /v1/ai-agent-tasks/${id}`)).toMatchObject(expected);
    });
  };
  // One credit is enough to start, and the answer is delivered whole although it costs more.
  await isOver({ status: 'completed' });
  await isOver({ status: 'failed', error_message: expect.stringContaining('no credit left') });
  // The refused task never reached the model: the one request is from the task before it.
  expect(asked).toHaveLength(1);
  await isOver({ status: 'completed' }, 'openrouter/z-ai/glm-5.2:free');
});

test('a managed turn is lent a key, stopped without credit, and charged once', async () => {
  const other = await signUpComputer(cloud.url, 'managed@example.com');
  const { computer } = other;
  const model = 'openrouter/deepseek/deepseek-v4-pro';
  const credential = () => computer('POST /quarn/agent-gateway/credential', { model });
  expect(await credential()).toMatchObject({
    ok: true,
    apiKey: 'key',
    provider: 'openrouter',
    tier: 'smart',
  });
  // A checkpoint only compares: 9 dollars are 900 credits and fit into 1000, 11 dollars are 1100
  // and don't. Nothing is charged, as the settlements below still find the full 1000.
  expect(await computer('POST /quarn/agent-gateway/checkpoint', { model, costUsd: 9 })).toEqual({
    continue: true,
  });
  expect(await computer('POST /quarn/agent-gateway/checkpoint', { model, costUsd: 11 })).toMatchObject({
    continue: false,
  });
  const settle = (turnId: string, costUsd: number) =>
    computer('POST /quarn/agent-gateway/settle', { model, costUsd, turnId, inputTokens: 100 });
  expect(await settle('turn-1', 4)).toEqual({ charged: true, creditsSpent: 400 });
  // The turn id makes settling repeatable: the same reply comes back, but nothing is taken again.
  // Otherwise only 200 credits would be left for the next turn, not 600.
  expect(await settle('turn-1', 4)).toEqual({ charged: true, creditsSpent: 400 });
  // 8 dollars would be 800 credits, but just 600 are left, so the charge stops at zero.
  expect(await settle('turn-2', 8)).toEqual({ charged: true, creditsSpent: 600 });
  expect(await credential()).toMatchObject({ ok: false, code: 'insufficient_credits' });
  const day = 86_400_000;
  const span = `from=${new Date(Date.now() - day).toISOString()}&to=${new Date(Date.now() + day).toISOString()}`;
  const summary = await computer(`GET /credit/${other.organization}/ai-usage/summary?${span}`);
  // Two requests and 200 input tokens from three calls: the repeated turn isn't counted either.
  expect(summary).toMatchObject({
    totals: { creditsSpent: 1000, requests: 2, inputTokens: 200 },
    groups: [{ key: model }],
  });
});

test('only a message that its chat app signed becomes a task, and only one that fits', async () => {
  const { page, project } = account;
  const automation = await page('POST /v1/ai-automations', {
    project_id: project,
    name: 'Support',
    category: 'computer',
  });
  await page(`PATCH /v1/ai-automations/${automation.id}`, {
    instructions_text: 'Answer questions about orders.',
  });
  const trigger = await page('POST /v1/ai-automations/triggers', {
    ai_automation_id: automation.id,
    name: 'LINE Webhook',
    chat_webhook_config: { app_type: 'line', webhook_secret: 'line-secret-1', app_config: { port: 443 } },
  });
  expect(trigger.chat_webhook_config.webhook_secret).not.toContain('secret');
  // Saves the configuration just as it was read, with the secret masked. The mask must not replace
  // the stored secret, which the messages signed with the real one prove further down.
  await page(`PATCH /v1/ai-automations/triggers/${trigger.id}`, {
    chat_webhook_config: trigger.chat_webhook_config,
  });
  // The signature covers the exact bytes of the body, so the body is turned into a string once and
  // that same string is both signed and sent.
  const send = (text: string, secret: string) => {
    const body = JSON.stringify({ events: [{ message: { text } }] });
    const signature = createHmac('sha256', secret).update(body).digest('base64');
    return fetch(trigger.webhook_url, { method: 'POST', headers: { 'x-line-signature': signature }, body });
  };
  expect((await send('Where is my order?', 'guess')).status).toBe(401);
  answers = [{ content: '{"fits": false, "reasoning": "Spam", "confidence": 0.9}' }];
  // The chat app gets its 200 whether or not the message fits; the model's verdict comes later and
  // shows only in the event.
  expect((await send('Buy now', 'line-secret-1')).status).toBe(200);
  const events = `GET /v1/ai-automations/triggers/${trigger.id}/events`;
  await vi.waitFor(async () => expect(await page(events)).toMatchObject([{ status: 'skipped' }]));
  // Only the verdict is queued. The task that follows from it is answered with the default
  // "Done.".
  answers = [{ content: '{"fits": true, "reasoning": "An order", "confidence": 1}' }];
  await send('Where is my order?', 'line-secret-1');
  await vi.waitFor(async () => {
    const tasks = await page(`GET /v1/ai-automations/triggers/${trigger.id}/tasks`);
    const [event] = await page(events);
    // A single task after two signed messages: the skipped one made none. The event read first is
    // the newest, as the task's id for it must match.
    expect(tasks).toMatchObject([{ metadata: { trigger_event_id: event.id }, status: 'completed' }]);
  });
  await page(`DELETE /v1/ai-automations/triggers/${trigger.id}`);
  expect(await page(`GET /v1/ai-automations/${automation.id}/triggers`)).toEqual([]);
  expect((await send('Hello?', 'line-secret-1')).status).toBe(404);
});

test('a workflow runs along its connections, and data from outside stays data', async () => {
  const { page, project } = account;
  const { id } = await page('POST /workflow', { project_id: project, name: 'Orders' });
  const node = (temp_id: string, name: string, node_type: string) => ({
    type: 'CREATE_NODE',
    temp_id,
    name,
    node_type,
    position_x: 0,
    position_y: 0,
  });
  const link = (from: string, to: string, source_output = 'main') => ({
    type: 'CREATE_CONNECTION',
    temp_id: `${from}-${to}`,
    source_node_id: from,
    target_node_id: to,
    source_output,
    target_input: 'main',
  });
  const operations = [
    node('check', 'Check', 'condition'),
    node('sum', 'Sum it', 'code_javascript'),
    node('small', 'Small', 'mapping'),
    node('answer', 'Answer', 'respond'),
    link('check', 'sum', 'true'),
    link('check', 'small', 'false'),
    link('sum', 'answer'),
  ];
  // Connections name their nodes by `temp_id`, and the reply maps those to the real ids.
  const canvas = (sent: object[]) =>
    page(`PATCH /workflow/${id}/canvas`, { client_version: 'x', operations: sent });
  const drawn = await canvas(operations);
  // Sending the same drawing again must give the same nodes, not a second set, so a client may
  // repeat a save that it is unsure of.
  expect((await canvas(operations)).created_nodes).toEqual(drawn.created_nodes);
  const set = (name: string, parameters: object) =>
    page(`PATCH /workflow/nodes/${drawn.created_nodes[name]}`, { parameters });
  await set('check', { conditions: [{ field: 'body.amount', operator: 'greaterThan', value: '10' }] });
  await set('sum', { code: 'return { total: input.body.amount * 2, text: input.body.text };' });
  await set('small', { mappings: [{ source: '{{$input.body.amount}}', target: 'amount' }] });
  await set('answer', { statusCode: 201, body: "{{$node['Sum it'].output}}" });

  // Pasted into the source of the code step, this would close the string and end the process. It
  // has to come out unchanged, as plain data.
  const text = '"); process.exit(1); ("';
  // 21 is greater than 10, so the way is Check, Sum it, Answer, and the total is 42.
  const large = await page(`POST /workflow/${id}/execute?wait=true`, { amount: 21, text });
  expect(large).toMatchObject({ status: 'success', output: { body: { total: 42, text } } });
  // The input has a field called `body` itself, yet `$input.body.amount` must still find the
  // amount of 3 beside it. Not being above 10, it leaves by "false".
  const small = await page(`POST /workflow/${id}/execute?wait=true`, { amount: 3, body: 'An e-mail’s' });
  expect(small).toMatchObject({ status: 'success', output: { amount: 3 } });
  // The steps on the way not taken aren't listed at all.
  expect(await page(`GET /workflow/executions/${small.id}?includeNodes=true`)).toMatchObject([
    { node_name: 'Check', execution_order: 1 },
    { node_name: 'Small', execution_order: 2 },
  ]);

  const webhook = { path: '/webhook/orders', method: 'POST', authentication: false };
  const trigger = { type: 'webhook', configuration: JSON.stringify({ webhook }) };
  // One that was never active has the address, too.
  const draft = await page('POST /workflow', { project_id: project, name: 'First try' });
  for (const workflow of [draft.id, id]) await page(`POST /workflow/${workflow}/triggers`, trigger);
  // The content type is set only on request: for forms `fetch` writes its own, with the boundary
  // that the receiver needs to take the parts apart.
  const knock = (body: BodyInit = '{"amount": 50}', type?: string) =>
    fetch(`${cloud.url}/hooks/webhook/orders`, {
      method: 'POST',
      body,
      headers: type ? { 'content-type': type } : {},
    });
  // Both workflows have the address but neither is active, so nobody answers there.
  expect((await knock()).status).toBe(404);
  await page(`POST /workflow/${id}/activate`, {});
  const answer = await knock();
  // 50 doubled is 100. No text was sent, so that field is undefined and drops out of the JSON.
  expect([answer.status, await answer.json()]).toEqual([201, { total: 100 }]);
  expect((await knock('{"amount": 50', 'application/json')).status).toBe(400);
  await page('POST /hooks/webhook/orders', { amount: 50 });
  expect(JSON.stringify(await page(`GET /workflow/${id}/executions`))).not.toContain(account.accessToken);
  // As forms on websites send it, and as curl sends JSON.
  const form = new FormData();
  form.set('photo', new File(['x'], 'leak.png'));
  // A name that occurs twice arrives as a list, as the expected result shows.
  for (const room of ['Kitchen', 'Bath']) form.append('text', room);
  form.set('amount', '70');
  // Form values are strings, and the multiplication in the code step turns "60" into 120. The last
  // body is JSON under a form's content type and must still be read as JSON.
  for (const [sent, result] of [
    [await knock(new URLSearchParams({ amount: '60' })), { total: 120 }],
    [await knock(form), { total: 140, text: ['Kitchen', 'Bath'] }],
    [await knock('{"amount": 80}', 'application/x-www-form-urlencoded'), { total: 160 }],
  ] as const)
    expect(await sent.json()).toEqual(result);
  // What a visitor typed is no part of the page that answers.
  await set('answer', { contentType: 'text/html', body: '<b>Free, {{$input.body.text}}: £0</b>' });
  // The template's own tags stay while those from the visitor are escaped. The charset is added to
  // the configured type so that "ë" and "£" are read correctly.
  const thanks = await knock('{"amount": 50, "text": "<i>Zoë</i>"}');
  expect(thanks.headers.get('content-type')).toBe('text/html; charset=utf-8');
  expect(await thanks.text()).toBe('<b>Free, &lt;i&gt;Zoë&lt;/i&gt;: £0</b>');
  await set('sum', { code: 'throw new Error("No stock")' });
  expect(await page(`POST /workflow/${id}/execute?wait=true`, { amount: 21 })).toMatchObject({
    status: 'error',
    error: expect.stringContaining('No stock'),
  });
  expect((await knock()).status).toBe(500);
  // Uses the `temp_id`s from the earlier drawing, so they stay valid across calls. The new
  // connection closes a circle, and the error spells it out by the names of the nodes.
  await canvas([link('answer', 'sum')]);
  expect(await page(`POST /workflow/${id}/execute?wait=true`, {})).toMatchObject({
    error: expect.stringContaining('“Answer” → “Sum it” → “Answer”'),
  });
});

/** An empty workflow, and how it is drawn and run. */
async function newWorkflow() {
  const { page, project } = account;
  const { id } = await page('POST /workflow', { project_id: project, name: 'New' });
  return {
    add: (name: string, node_type: string, parameters: object): Promise<{ id: string }> =>
      page(`POST /workflow/${id}/nodes`, { name, node_type, parameters, position_x: 0, position_y: 0 }),
    link: (from: { id: string }, to: { id: string }, source_output: string) => {
      const ends = { source_node_id: from.id, target_node_id: to.id };
      return page(`POST /workflow/${id}/connections`, { ...ends, source_output });
    },
    run: (input: object) => page(`POST /workflow/${id}/execute?wait=true`, input),
  };
}

test('a switch whose fallback has no name leaves by the way that the canvas shows', async () => {
  const { add, link, run } = await newWorkflow();
  // 3 isn't greater than 10, so no rule applies and the switch falls back to an output whose name
  // is empty; the connection is drawn from "default".
  const rules = [{ field: 'amount', operator: 'greaterThan', value: '10', output: 'big' }];
  const which = await add('Which', 'switch', { rules, fallbackOutput: '' });
  // A source without braces is taken as literal text, so the output shows that this step was
  // reached.
  const rest = await add('Rest', 'mapping', { mappings: [{ source: 'rest', target: 'way' }] });
  await link(which, rest, 'default');
  expect(await run({ amount: 3 })).toMatchObject({ output: { way: 'rest' } });
});

test('a condition after a step that only stored something asks what started the workflow', async () => {
  const { page, project } = account;
  const { add, link, run } = await newWorkflow();
  const table = 'CREATE TABLE IF NOT EXISTS guests (email text)';
  await page(`POST /quarn/projects/${project}/db/query`, { query: table });
  // An INSERT without RETURNING yields no rows, so the next step has no record in which to look
  // for `email`.
  const store = await add('Store', 'postgres', { query: "INSERT INTO guests VALUES ('{{$input.email}}')" });
  const check = await add('Check', 'condition', { conditions: [{ field: 'email', operator: 'isNotEmpty' }] });
  const count = await add('Count', 'code_javascript', { code: 'return { found: input.length };' });
  await link(store, check, 'main');
  await link(check, count, 'true');
  // Success by the "true" way shows that the condition fell back on the input of the run, while
  // `found: 0` shows that the code step still got the empty list.
  expect(await run({ email: 'ada@example.org' })).toMatchObject({ status: 'success', output: { found: 0 } });
});

test('a value that didn’t arrive deletes no row, and a null that was written does', async () => {
  const { page, project } = account;
  const query = (query: string) => page(`POST /quarn/projects/${project}/db/query`, { query });
  await query("CREATE TABLE pupils AS SELECT 'Tom' AS name, NULL AS email");
  const { add, run } = await newWorkflow();
  const deleted = async (where: string, sent: object = { email: null }) => {
    await add(where, 'postgres', { operation: 'DELETE', table: 'pupils', where });
    return (await run(sent)).output;
  };
  // The address is null in the input, not in the condition as written. It must match nothing,
  // although Tom's is null too.
  expect(await deleted('{"email": "{{$input.body.email}}"}')).toEqual([]);
  expect(await deleted('{{$input.body}}', {})).toBeNull();
  // Goes last, as it removes the only row. Here the null stands in the condition itself and
  // matches Tom.
  expect(await deleted('{"email": null}')).toEqual([{ name: 'Tom', email: null }]);
});

test('a workflow stores what a visitor typed into a form as it was meant', async () => {
  const { page, project } = account;
  const query =
    'CREATE TABLE visits (gäste text, at timestamp, price numeric, cars int, until time, more text)';
  await page(`POST /quarn/projects/${project}/db/query`, { query });
  const { add, run } = await newWorkflow();
  const fields = ['gäste', 'at', 'price', 'cars', 'until', 'more'].map((name) => [
    name,
    `{{$input.body.${name}}}`,
  ]);
  const byFields = { operation: 'INSERT', table: 'visits', data: Object.fromEntries(fields) };
  const { id } = await add('Store', 'postgres', byFields);
  // `gäste` looks like a date but its column is text, so it must stay as typed. The column's type
  // decides, not the look of the value.
  const sent = { gäste: '12.01.2027', cars: '', until: '', more: [{ a: 1 }] };
  const typed = { ...sent, at: '12.01.2027 09:30', price: '1.249,90' };
  const kept = { gäste: '12.01.2027', cars: null, until: null, more: '[{"a":1}]' };
  // Read day first and with a decimal comma: "12.01.2027 09:30" becomes 2027-01-12T09:30:00, and
  // "1.249,90" becomes 1249.90. Empty strings become null in the number and time columns.
  const stored = { ...kept, at: '2027-01-12T09:30:00', price: '1249.90' };
  expect((await run(typed)).output).toEqual([stored]);
  // The list inside the template string is joined with commas, which gives one quoted placeholder
  // per column in the order of the table.
  const bySql = `INSERT INTO visits VALUES (${fields.map(([, value]) => `'${value}'`)}) RETURNING *`;
  await page(`PATCH /workflow/nodes/${id}`, { parameters: { query: bySql } });
  await run(typed);
  await run({ ...typed, gäste: 'Bo', cars: '2' });
  const read = { operation: 'SELECT', table: 'visits', orderBy: 'gäste desc, cars' };
  await page(`PATCH /workflow/nodes/${id}`, { parameters: read });
  // One row came from the fields and two from the SQL, and both ways must store the same. In
  // descending order "Bo" precedes "12.01.2027".
  expect((await run({})).output).toEqual([{ ...stored, gäste: 'Bo', cars: 2 }, stored, stored]);
  await page(`PATCH /workflow/nodes/${id}`, { parameters: { ...byFields, data: '{{$input.body}}' } });
  expect(await run({})).toMatchObject({ error: expect.stringContaining('There is nothing to store.') });
});

test('the model of a workflow reads a record as JSON', async () => {
  const { add, run } = await newWorkflow();
  await add('It', 'ai_agent', { instructions: '{{$input.body}}' });
  expect(await run({ amount: 3 })).toMatchObject({ output: 'Done.' });
  // A placeholder that stands for a whole record must reach the model as JSON, not as JavaScript's
  // "[object Object]".
  expect(asked[0]?.messages[0]?.content).toBe('{"amount":3}');
});
