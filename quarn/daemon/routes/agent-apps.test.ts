import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startDevServer, stopAllDevServers } from '@/quarn/daemon/apps/dev-servers';
import { addBrimletTool } from '@/test/brimlet-tool';
import { startComputer } from '@/test/computer';
import { type FakeAgents, fakeAgents, run, say } from '@/test/fake-agents';

/** An app that is an AI agent, on the computer of its owner: a coding agent adds to it, the owner tries it out. */
const { home, account, daemon } = await startComputer();
const folder = join(home, 'brimlet/work/helper');
let agents: FakeAgents;
let app: string;

/**
 * Strings are written as they are and objects as JSON, so a string can also make a file that isn't
 * valid JSON. A file that exists is overwritten.
 */
const lay = (files: Record<string, string | object>) => {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
};
const read = (name: string) => readFileSync(join(folder, name), 'utf8');
/**
 * `app` is set in `beforeAll`, so this can be called only from within a test.
 */
const at = (path: string) => `/v1/apps/${app}/${path}`;

/** Answers as an agent does: a message opens a session, whose events are a stream of their own. */
const SERVER = `
  const events = [
    { type: 'actions.requested', actions: [{ name: 'lookup-order' }] },
    { type: 'message.appended', delta: 'Your order ' },
    { type: 'reasoning.appended', delta: 'hm' },
    { type: 'action.result', name: 'lookup-order' },
    { type: 'message.appended', message: { text: 'shipped.' } },
  ];
  require('node:http').createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    const at = request.method + ' ' + request.url;
    if (at === 'GET /eve/v1/health') response.end('{}');
    else if (at === 'POST /eve/v1/session') response.setHeader('x-eve-session-id', 's/1').end(body);
    else if (at === 'GET /eve/v1/session/s%2F1/stream')
      response.end(events.map((event) => JSON.stringify(event)).join('\\n') + '\\n{"type": "mess');
    else if (at === 'POST /eve/v1/line')
      response.writeHead(401).end(JSON.stringify({ told: JSON.parse(body).events?.[0]?.message.text, b: 1 }));
    else response.writeHead(404).end('Nothing here');
  }).listen(process.env.PORT);`;

beforeAll(async () => {
  agents = fakeAgents({ only: ['claude'] });
  app = (await account.page('POST /apps', { name: 'Helper', type: 'ai-agent', projectId: account.project }))
    .id;
  lay({
    'package.json': { scripts: { dev: 'node server.js', eval: 'node eval.js' } },
    'server.js': SERVER,
    'node_modules/.bin/eve': `#!/bin/sh\nmkdir -p agent/channels && echo "// $*" > agent/channels/$3.ts\n`,
    '.brimlet-app': { appId: app },
    'agent/instructions.md': '# Helper\n\nAnswers people who ask where their order is.\n',
    'agent/skills/returns/SKILL.md': '---\ndescription: How a return goes\n---\n',
    'evals/orders/late.eval.ts': `defineEval({ description: 'Says when' })`,
    'agent/tools/lookup-order.ts': `export default tool({ description: "Finds an order", approval: once() })`,
  });
  // `writeFileSync` makes a file without the right to execute it, and the script has to be started
  // as a command.
  chmodSync(join(folder, 'node_modules/.bin/eve'), 0o755);
  writeFileSync(join(folder, '..', '.brimlet-project'), JSON.stringify({ projectId: account.project }));
  await account.computer('PUT /quarn/app-folders', {
    projectId: account.project,
    webAppId: app,
    localPath: folder,
  });

  await addBrimletTool(agents, daemon);
});
afterAll(async () => {
  await stopAllDevServers();
  agents.remove();
});

test('an agent gives the app new parts, which its owner then sees', async () => {
  // The inner quotes are escaped for the shell, so the tool receives `"odd"` with its quotes. The
  // shape read below shows that they survive being written into source and read back.
  agents.turn('claude', [
    run('brimlet agent-app channel add telegram'),
    run('brimlet agent-app subagent add researcher "Looks into \\"odd\\" questions."'),
    run('brimlet agent-app schedule add billing-sweep "0 9 * * *" "Sweep overdue invoices."'),
    run('brimlet agent-app memory add "What a customer\'s family likes."'),
    say('Done.'),
  ]);
  const { id } = (await daemon.post('/v1/conversations', { projectId: account.project })).body.data;
  const message = { prompt: 'Go on', projectId: account.project, cwd: folder, autonomy: 'auto' };
  await daemon.page.post(`/v1/conversations/${id}/turn`, message);
  // The memory is added by the last command, so once its file exists the earlier ones have had
  // their turn.
  await vi.waitFor(() => expect(existsSync(join(folder, 'agent/memory.ts'))).toBe(true));

  expect(read('agent/channels/telegram.ts')).toBe('// channels add telegram\n');
  expect(read('agent/schedules/billing-sweep.ts')).toBe(
    `import { defineSchedule } from "eve";

export default defineSchedule({
  cron: "0 9 * * *",
  markdown: "Sweep overdue invoices.",
});
`,
  );
  // Much of this is derived from the files: the purpose is the paragraph below the heading,
  // `once()` becomes `once`, and `evals/orders/late.eval.ts` gets the id `orders/late`. The `eve`
  // channel is listed as built in, though no file was laid for it.
  expect((await daemon.get(at('agent-shape'))).body.data).toMatchObject({
    appId: app,
    folder,
    scaffolded: true,
    purpose: 'Answers people who ask where their order is.',
    tools: [{ name: 'lookup-order', description: 'Finds an order', approval: 'once' }],
    channels: [
      { id: 'telegram', route: '/eve/v1/telegram', builtIn: false },
      { id: 'eve', route: '/eve/v1/session', builtIn: true },
    ],
    skillDetails: [{ name: 'returns', description: 'How a return goes' }],
    evals: [{ id: 'orders/late', description: 'Says when' }],
    subagents: [{ id: 'researcher', description: 'Looks into "odd" questions.' }],
    schedules: [{ id: 'billing-sweep', cron: '0 9 * * *' }],
    memory: [{ id: 'default', description: "What a customer's family likes.", backend: 'file' }],
    notes: [expect.stringMatching(/^The instructions are very short/)],
  });
});

test('the owner talks to it, and sees how it takes a message of a customer', async () => {
  const chat = (message: string) => daemon.post('/v1/agent-chat', { webAppId: app, message });
  // Without a running dev server there is nobody to talk to, so the chat and the simulated channel
  // both answer 409.
  expect((await chat('Hello')).status).toBe(409);
  expect((await daemon.post(at('channel-sim/line'), { text: 'Hello' })).status).toBe(409);

  await startDevServer({ webAppId: app, kind: 'ai-agent', cwd: folder });
  expect((await daemon.get(`/v1/agent-chat/health?webAppId=${app}`)).body.data).toMatchObject({
    target: { where: 'local' },
    health: { ok: true, status: 200 },
  });
  // The reply joins the two message events, `Your order ` and `shipped.`, and leaves out the
  // reasoning. The request and the result of `lookup-order` become one activity that is done. The
  // stream ends in the middle of a JSON line, which must not spoil the rest. The session id `s/1`
  // has to be encoded in the path, or the server answers 404.
  expect((await chat('Where is my order?')).body.data).toEqual({
    ok: true,
    status: 200,
    where: 'local',
    reply: 'Your order shipped.',
    activity: [{ name: 'lookup-order', status: 'done' }],
  });

  // Refusing what isn't signed is a right answer.
  const simulated = await daemon.post(at('channel-sim/LINE'), { text: ' Where is it? ' });
  // The server knows only `/eve/v1/line`, so `LINE` must have been lowercased on the way. The text
  // arrives without its outer spaces.
  expect(simulated.body.data).toMatchObject({ ok: true, status: 401, body: '{"told":"Where is it?","b":1}' });
  expect((await daemon.post(at('channel-sim/zalo'), {})).body.error.message).toContain('will not pretend');

  // The first replay has a `Content-Length` that doesn't fit its body, so passing it on would
  // break the request. Its `expected` has the keys in another order than the answer. The lock file
  // lies outside the replays but names a channel, so it could pass for one if a path led there.
  lay({
    'agent/replays/big refund.json': {
      channelId: 'LINE',
      body: { events: [{ message: { text: 'Refund!' } }] },
      headers: { 'Content-Length': '3', 'x-ok': 'yes' },
      expected: { b: 1, told: 'Refund!' },
    },
    'agent/replays/notes.json': 'no replay',
    'package-lock.json': { channelId: 'line' },
  });
  // `notes.json` can't be parsed and is left out of the list without failing it.
  expect((await daemon.get(at('replays'))).body.data.replays).toEqual([
    expect.objectContaining({ id: 'big refund', channelId: 'line', note: null }),
  ]);
  const replayed = await daemon.post(at('replays/big%20refund'));
  // The server answers with `told` before `b`, the replay expects `b` first: the order of keys is
  // no change.
  expect(replayed.body.data).toMatchObject({ status: 401, diff: { changed: false } });
  // Encoding the slashes keeps the whole path in one segment, so it reaches the route as an id.
  const outside = await daemon.post(at(`replays/${encodeURIComponent('../../package-lock')}`));
  expect(outside.status).toBe(404);
});

test('its evals run one at a time, can be stopped, and end with their exit code', async () => {
  const evals = at('evals/run');
  // The failed expectation makes `waitFor` try again, so this resolves with the first state that
  // is no longer running.
  const ended = () =>
    vi.waitFor(async () => {
      const { data } = (await daemon.get(evals)).body;
      expect(data.running).toBe(false);
      return data;
    });
  expect(await ended()).toEqual({ appId: app, running: false, output: '', exitCode: null, startedAt: 0 });

  // This script never ends by itself, so the second start is sure to meet a run, and only stopping
  // can end it.
  lay({ 'eval.js': 'setInterval(() => {}, 1000)' });
  expect((await daemon.post(evals)).body.data).toMatchObject({ running: true, exitCode: null });
  expect((await daemon.post(evals)).status).toBe(409);
  expect((await daemon.remove(evals)).body.data).toEqual({ stopped: true });
  // A stopped run has no exit code, which tells it from one that failed.
  expect(await ended()).toMatchObject({ exitCode: null });

  // The message goes to the error stream, so the output has to include that as well.
  lay({ 'eval.js': 'console.error("1 of 2 failed"); process.exitCode = 1' });
  await daemon.post(evals);
  expect(await ended()).toMatchObject({ exitCode: 1, output: expect.stringContaining('1 of 2 failed') });
});

test('says when the job of an app runs, and what contradicts it', async () => {
  // The null entry must be skipped: `toMatchObject` also compares the length of arrays, so exactly
  // one entry may come back. `0 7 * * 1` reads as minute 0, hour 7, weekday 1, a Monday.
  lay({ 'vercel.json': { crons: [null, { path: '/api/run', schedule: '0 7 * * 1' }] } });
  // Every day at nine contradicts the Monday at seven in `vercel.json`, which gives the mismatch
  // and its note.
  await account.page(`POST /quarn/projects/${account.project}/env`, {
    webAppId: app,
    key: 'CRON_SCHEDULE',
    value: '0 9 * * *',
  });
  expect((await daemon.get(at('schedule'))).body.data).toMatchObject({
    entries: [
      { path: '/api/run', description: 'Every Monday at 07:00 UTC', valid: true, source: 'vercel.json' },
    ],
    configured: '0 9 * * *',
    mismatch: true,
    lastRun: null,
    notes: [expect.stringMatching(/Vercel follows vercel.json\.$/)],
  });
});
