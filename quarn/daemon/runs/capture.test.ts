/*
 * Checks what is written to the cloud about a run, by way of conversations, steps of a plan,
 * tasks, the bridge and terminals. All of these write through an outbox to a pretended cloud that
 * notes the requests it accepts, and the tests compare their paths, bodies and order. Secrets,
 * active conversations and traces are kept by the modules themselves, so they are reset before
 * each test. After each test, the writes are checked once more for whether watching pages would
 * hear of them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { changedBy } from '@/common/daemon/routes/news';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { localWork } from '@/quarn/daemon/server/local-work';
import { clearKnownSecrets, registerSecret } from '@/quarn/daemon/server/redact.pure';
import { partsWith } from '@/test/daemon-parts';
import * as activeConversation from './active-conversation';
import { activeTraces } from './active-runs';
import { makeAiAgentTaskSink } from './ai-task-sink';
import { usableArtifactPath } from './artifact-location';
import * as conversationCapture from './conversation-capture';
import { makeConversationSink } from './conversation-sink';
import { startTrace } from './subtask-trace';
import {
  bindTerminal,
  clean,
  onTerminalData,
  onTerminalExit,
  recordBridgeActivity,
  unbindTerminal,
} from './terminal-capture';

/** A cloud that takes everything down, and refuses the paths in `refused`. */
// biome-ignore lint/suspicious/noExplicitAny: what is sent has every shape.
type Sent = UpstreamRequest & { body?: any };
let sent: Sent[];
let outbox: Outbox;
let refused: (request: UpstreamRequest) => boolean;
async function call(request: UpstreamRequest) {
  // Refused requests aren't noted, so `sent` holds just what the cloud took down.
  if (refused(request)) return { ok: false, status: 400, errorCode: 'upstream_error', errorMessage: 'no' };
  sent.push(request);
  // Ids count the accepted requests since `sent` was last emptied: the first gives row1, the
  // second row2. Emptying it within a test starts them again at row1.
  return { ok: true, status: 201, data: { id: `row${sent.length}` } };
}
const cloud = { call } as never;
const bodies = (end: string) => sent.filter(({ path }) => path.endsWith(end)).map(({ body }) => body);

beforeEach(() => {
  sent = [];
  refused = () => false;
  ({ outbox } = partsWith(cloud));
  clearKnownSecrets();
  registerSecret('hunter2-secret');
  activeConversation.forgetConversations();
  activeTraces.clear();
});

afterEach(() => {
  const written = sent.filter(({ method }) => method && method !== 'GET');
  // A write passes when it names its own changes, or when changes follow from its method and path.
  // An empty list from both means that pages would go on showing what was there before.
  const untold = written.filter(
    ({ changes, method, path }) => (changes ?? changedBy(method!, path)).length === 0,
  );
  expect(untold, 'whoever watches a run sees what it writes').toEqual([]);
});

describe('a conversation', () => {
  it('keeps who said what, without secrets', async () => {
    const speaker = { role: 'designer', agent: 'claude_code', model: 'opus', effort: 'high' };
    const sink = makeConversationSink(outbox, 'c/1', speaker);
    await sink.createMessage({ role: 'assistant', sender: 'claude_code', content: 'It is hunter2-secret.' });
    // The sink holds on to this object and reads it again for each message, so the second one is
    // told as codex's without a new sink.
    speaker.agent = 'codex';
    // The fenced block is what turns this message from a 'text' into a 'request'.
    const question = 'Well?\n```brimlet-ask\n{"kind":"choice","title":"Which?"}\n```';
    await sink.createMessage({
      role: 'assistant',
      sender: 'codex',
      content: question,
      context: { model: 'm' },
    });
    refused = () => true;
    await sink.createMessage({ role: 'system', sender: 'brimlet', content: 'lost' });
    // The refused message doesn't count: the last id is still that of the second.
    expect(sink.lastMessageId?.()).toBe('row2');
    expect(sent[0]?.path).toBe('/conversations/c%2F1/messages');
    // The context of a message goes before the speaker's: 'm' replaces 'opus', while the effort
    // 'high' is filled in.
    expect(bodies('/messages')).toMatchObject([
      { content: 'It is [redacted].', agentRole: 'designer', agentType: 'claude_code', messageType: 'text' },
      { agentType: 'codex', messageType: 'request', context: { effort: 'high', model: 'm' } },
    ]);
  });

  it('waits for a network that is gone, and keeps the order', async () => {
    let isOffline = true;
    // Unlike the plain refusal in `call`, this code says that there is no connection, and what was
    // to be sent is kept until there is one.
    const offline = { ok: false, status: 502, errorCode: 'not_connected', errorMessage: 'gone' };
    ({ outbox } = partsWith({
      call: async (request: Sent) => (isOffline ? offline : call(request)),
    } as never));
    const said = ['One', 'Two'].map((content) =>
      conversationCapture.createMessage(outbox, 'c1', { role: 'assistant', sender: 'codex', content }),
    );
    // The end of the task resolves too while nothing can be sent, so a run can finish offline.
    await makeAiAgentTaskSink(outbox, { taskId: 't1' }).onRunEnd?.('completed');
    // Nobody waits for it.
    expect(await Promise.all(said)).toEqual([expect.any(String), expect.any(String)]);
    expect(sent).toEqual([]);
    isOffline = false;
    // Nothing here asks for another try; the outbox makes it by itself, and this waits until it
    // has.
    await vi.waitFor(() => {
      const posted = sent.filter(({ method }) => method === 'POST');
      expect(posted.map(({ body }) => body.content)).toEqual(['One', 'Two']);
      expect(bodies('/t1')).toMatchObject([{ status: 'completed' }]);
    });
  });

  it('names files where they will be found again, and lets pages read exactly those', async () => {
    const grant = vi.fn();
    localWork.on('made', grant);
    const sink = makeConversationSink(outbox, 'c1', {});
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const file = { kind: 'image', location: 'local', title: 'Shot' } as const;
    // The path contains a registered secret and is still written whole, since a redacted path
    // would lead to no file.
    await sink.createArtifact({ ...file, localPath: '/home/jane/hunter2-secret/a.png' });
    await sink.createArtifact({ ...file, localPath: '/tmp/a.png' });
    // The artifact in /tmp is recorded as well, but without its path.
    expect(bodies('/artifacts').map(({ localPath }) => localPath)).toEqual([
      '/home/jane/hunter2-secret/a.png',
      undefined,
    ]);
    expect(grant.mock.calls.flat()).not.toContain('/tmp/a.png');
    expect(grant).toHaveBeenCalledWith('/home/jane/hunter2-secret/a.png');
    expect(warn.mock.calls.join()).toContain(
      '"Shot" was written to a temporary path and cannot be kept: /tmp/a.png',
    );
    // The emitter is shared by the whole module, so a listener left on it would go on hearing
    // later tests.
    localWork.off('made', grant);
  });

  it.each([
    ['/private/var/folders/x/T/a.png', false],
    ['C:\\Users\\jane\\AppData\\Local\\Temp\\a.png', false],
    ['/tmp/../home/jane/a.png', true],
    ['/tmpfoo/a.png', true],
    [42, false],
  ])('records the path %s: %s', (path, lasts) => {
    // Judged is where a path lands, so '/tmp/../home/jane/a.png' lasts, and '/tmpfoo' merely
    // begins like '/tmp'. What comes back is the path as it was given, not the resolved one.
    expect(usableArtifactPath(path)).toBe(lasts ? path : null);
  });

  it('keeps the session of every agent, also of two that end together', async () => {
    const stored: Record<string, unknown> = { agentSessions: { opencode: { sessionId: 'o' } } };
    const storing = partsWith({
      async call({ method, body }: UpstreamRequest) {
        // The answer is copied before the delay, and a write replaces `agentSessions` as a whole.
        // Two updates that overlapped would both start from the old sessions, and the later write
        // would drop what the earlier one added; so each must read after the other has written.
        const before = structuredClone(stored);
        await new Promise((done) => setTimeout(done, 5));
        if (method === 'PATCH') Object.assign(stored, (body as { metadata: object }).metadata);
        return { ok: true, status: 200, data: { metadata: before } };
      },
    } as never);
    await Promise.all([
      conversationCapture.setConversationSession(storing.outbox, 'c1', 'codex', 'hunter2-secret'),
      conversationCapture.setConversationSession(storing.outbox, 'c1', 'role:qa:codex', 'q'),
    ]);
    // The session's id equals the registered secret and is stored unchanged: redacted, it would
    // name no session.
    expect(stored.agentSessions).toMatchObject({
      opencode: { sessionId: 'o' },
      codex: { sessionId: 'hunter2-secret' },
      'role:qa:codex': { sessionId: 'q' },
    });
    // When the sessions so far can't be read, nothing may be written, as that would wipe those of
    // the other agents.
    refused = ({ method }) => method === 'GET';
    await conversationCapture.setConversationSession(outbox, 'c1', 'codex', 's');
    expect(sent).toEqual([]);
  });
});

describe('a step of a plan', () => {
  const step = { type: 'command', title: 'Build', status: 'in_progress' } as const;
  const run = '/project-subtasks/runs/row1';
  beforeEach(async () => {
    const trace = await startTrace(outbox, { subtaskId: 's1' });
    if (trace) activeTraces.set('s1', trace);
    // Starting the trace was the first request, hence row1 in `run`. It is forgotten here, so that
    // the tests see their own requests alone.
    sent = [];
  });
  const paths = () => sent.map(({ method, path }) => `${method} ${path}`);

  it('keeps its work in its own record, and what that refuses in the conversation', async () => {
    const sink = makeConversationSink(outbox, 'c1', { subtaskId: 's1' });
    const first = await sink.createStep(step);
    const second = await sink.createStep(step);
    // A deployment has begun well, and its build fails.
    const third = await sink.createStep({ ...step, status: 'completed' });
    await sink.patchStep(String(third), { status: 'failed' });
    // From here on the record takes no new steps and no change to the first one, while the second
    // and third can still be changed.
    refused = ({ path }) => path === `${run}/steps` || path === `${run}/steps/${first}`;
    await sink.createStep({ ...step, status: 'completed' });
    await sink.patchStep(String(first), { status: 'completed', output: { token: 'x' } });
    // The second step is still open when the run ends, so it is closed as cancelled. The others
    // have ended by then and get no further request.
    await sink.onRunEnd?.('completed');
    expect(paths()).toEqual([
      `POST ${run}/steps`,
      `POST ${run}/steps`,
      `POST ${run}/steps`,
      `PATCH ${run}/steps/${third}`,
      'POST /conversations/c1/steps',
      `PATCH /conversations/c1/steps/${first}`,
      `PATCH ${run}/steps/${second}`,
    ]);
    // 'x' is not a registered secret: its key, `token`, is enough to have it redacted.
    expect(sent.slice(-2).map(({ body }) => body)).toEqual([
      { status: 'completed', output: { token: '[redacted]' } },
      { status: 'cancelled' },
    ]);
  });

  it('arrives in the order in which it happened, however busy the conversation is', async () => {
    let answer = () => {};
    // Holds the other step's message in the cloud until `answer` is called, so that the
    // conversation is busy while this step reports.
    const busy = new Promise<void>((done) => {
      answer = done;
    });
    ({ outbox } = partsWith({
      async call(request: Sent) {
        if (request.body?.content === 'Of another step') await busy;
        return call(request);
      },
    } as never));
    // The trace from beforeEach writes through the outbox made there, so the new outbox needs a
    // trace of its own.
    activeTraces.set('s1', (await startTrace(outbox, { subtaskId: 's1' }))!);
    const said = { role: 'assistant', sender: 'codex' } as const;
    const other = makeConversationSink(outbox, 'c1', {}).createMessage({
      ...said,
      content: 'Of another step',
    });
    const sink = makeConversationSink(outbox, 'c1', { subtaskId: 's1' });
    sent = [];
    // Both are begun without waiting for the first. Their order must then come from the code under
    // test, not from this test.
    const own = [sink.createMessage({ ...said, content: 'I build it.' }), sink.createStep(step)];
    answer();
    await Promise.all([...own, other]);
    const order = sent.map(({ body }) => body.content ?? body.title);
    expect(order.filter((text) => text !== 'Of another step')).toEqual(['I build it.', 'Build']);
  });

  it('hands over what it made for the owner', async () => {
    const sink = makeConversationSink(outbox, 'c1', { subtaskId: 's1' });
    for (const refType of ['agent_declared', 'page_check'])
      await sink.createArtifact({ kind: 'image', location: 'local', title: 'x', refType });
    // What the agent declared as a result is promoted for the owner; a picture from checking a
    // page is kept, but not promoted.
    expect(bodies('/artifacts').map(({ promote }) => promote)).toEqual([true, false]);
    // Two pages of one name are two results: pages tell results apart by their data.
    const files = ['/site/index.html', '/site/fr/index.html'];
    for (const localPath of files)
      await sink.createArtifact({ kind: 'html', location: 'local', title: 'index.html', localPath });
    expect(
      bodies('/artifacts')
        .slice(2)
        .map(({ data }) => data.localPath),
    ).toEqual(files);
    const service = {
      kind: 'service',
      location: 'cloud',
      title: 'Shop',
      url: 'http://localhost:4000',
    } as const;
    await sink.createArtifact(service);
    expect(bodies('/artifacts').at(-1)?.data).toEqual({ cloudUrl: service.url });
    // Taken as a set, the paths show that none of the five artifacts went to the conversation.
    expect(new Set(paths())).toEqual(new Set([`POST ${run}/artifacts`]));
  });
});

it('tells a task of the account of its steps before its end', async () => {
  const sink = makeAiAgentTaskSink(outbox, { taskId: 't2', sessionTaskId: 't1' });
  await sink.onRunStart?.();
  await sink.createMessage({ role: 'assistant', sender: 'codex', content: 'hunter2-secret' });
  // Left open on purpose: the failing run has to close it, and must do so before the task itself
  // is told of its end.
  const open = await sink.createStep({ type: 'tool_call', title: 'Look', status: 'in_progress' });
  await sink.createArtifact({
    kind: 'html',
    location: 'local',
    title: 'a b.html',
    localPath: '/tmp/a b.html',
  });
  // A summary of changes leads to no request at all, which is why the list below has seven entries
  // for eight calls.
  await sink.createArtifact({
    kind: 'document',
    location: 'local',
    title: '1 file changed',
    refType: 'change_summary',
  });
  // The session goes to t1, named as the session's task, while everything else goes to t2.
  await sink.setSession('codex', 's1');
  await sink.onRunEnd?.('failed', 'Out of credit');
  expect(
    sent.map(({ method, path, body }) => [`${method} ${path.replace('/v1/ai-agent-tasks', '')}`, body]),
  ).toMatchObject([
    ['PUT /t2', { status: 'in_progress' }],
    ['POST /t2/steps', { type: 'ai-message', name: 'codex', description: '[redacted]', status: 'completed' }],
    ['POST /t2/steps', { type: 'tool-call', name: 'Look', status: 'in_progress' }],
    [
      'POST /t2/artifacts',
      { url: 'file:///a%20b.html', type: 'document', metadata: { kind: 'html', action_type: 'open_file' } },
    ],
    ['PUT /t1', { metadata: { local_agent_session: { agent: 'codex', id: 's1' } } }],
    [`PUT /t2/steps/${open}`, { status: 'failed' }],
    ['PUT /t2', { status: 'failed', error_message: 'Out of credit' }],
  ]);
});

describe('work that names no conversation', () => {
  it('goes to one of its own project, or to one of none', () => {
    expect(activeConversation.getActive('p1')).toBeUndefined();
    activeConversation.setActive('c1', 'p1');
    // Without a project, the latest conversation is meant. A project gets its own, and p2 gets
    // nothing rather than one that belongs to p1.
    expect([
      activeConversation.getActive(),
      activeConversation.getActive('p1'),
      activeConversation.getActive('p2'),
    ]).toEqual(['c1', 'c1', undefined]);
    activeConversation.setActive('c0');
    // c0 belongs to no project, so p2 may use it; p1 keeps the one it has.
    expect([activeConversation.getActive('p1'), activeConversation.getActive('p2')]).toEqual(['c1', 'c0']);
    activeConversation.setActive('c1');
    // c1 is still known as p1's, though it is named without a project this time. Being the latest
    // again, it also ends the use of c0 for p2.
    expect(activeConversation.getActive('p2')).toBeUndefined();
  });

  it('is told of the cloud agents at this computer', async () => {
    activeConversation.setActive('c1');
    const entry = {
      timestamp: 0,
      capability: 'clipboard',
      method: 'readText',
      params: {},
      executionTimeMs: 5,
    };
    // Listing the tools leaves no step, so three activities make two requests.
    recordBridgeActivity(outbox, { ...entry, capability: 'tool', method: 'list', result: 'success' });
    recordBridgeActivity(outbox, { ...entry, result: 'success' });
    recordBridgeActivity(outbox, { ...entry, result: 'denied', error: 'User denied the request' });
    await vi.waitFor(() => expect(sent).toHaveLength(2));
    // A refusal by the owner counts as cancelled and keeps its reason.
    expect(bodies('/steps').map(({ status, error }) => [status, error])).toEqual([
      ['completed', undefined],
      ['cancelled', 'User denied the request'],
    ]);
  });

  it('keeps what an agent in a terminal showed last, once', async () => {
    onTerminalData('t1', 'before');
    bindTerminal('t1', 'c1');
    // Colour codes split the secret, so they have to go before secrets are looked for; the other
    // way round, it would be kept in plain sight. The long run of x is there to exceed what is
    // kept.
    onTerminalData('t1', `${'x'.repeat(100_000)}\x1b[31mkey hunter2-\x1b[0msecret\r\n\n\n\n  end  \n`);
    unbindTerminal(outbox, 't1');
    // Unbinding has already told of the end, with -1 for want of an exit code. The exit that
    // follows must not tell it a second time.
    onTerminalExit(outbox, 't1', 0);
    bindTerminal('t2', 'c1');
    // Clearing the screen and a line break leave no text, so t2 gets its message but no artifact.
    // With both for t1, that makes three requests.
    onTerminalData('t2', '\x1b[2J\r\n');
    onTerminalExit(outbox, 't2', 3);
    await vi.waitFor(() => expect(sent).toHaveLength(3));
    const [{ data }] = bodies('/artifacts');
    expect(data.exitCode).toBe(-1);
    // Just the last 8,192 characters are kept, counted after cleaning and redacting. Blank lines
    // in a row shrink to one, and spaces go from the end but not from before "end".
    expect(data.output).toHaveLength(8 * 1024);
    expect(data.output.endsWith('xkey [redacted]\n\n  end')).toBe(true);
    expect(bodies('/messages').map(({ content }) => content)).toEqual([
      'Agent session ended (exit code -1).',
      'Agent session ended (exit code 3).',
    ]);
  });

  it('reads what a terminal showed', () => {
    // Such a sequence may end in a bell or in an escape with a backslash, and the link uses both.
    // The words between its two halves are text and stay.
    const link = '\x1b]8;;https://a.example\x07one\x1b]8;;\x1b\\';
    // The last sequence is never closed. Only its escape character is dropped, since taking
    // everything up to an end that doesn't come would swallow real output.
    expect(clean(`${link} and \x1b]0;title\x1b\\two\x1b[>4;1m\x1bM \t\n\x1b]open`)).toBe(
      'one and two\n]open',
    );
  });
});
