/*
 * Sends real requests through a test daemon to a bridge client whose operations are mocks that
 * mostly hand back their parameters, so an answer shows what reached them. The tests share the
 * daemon, the engine and the mock, and they depend on their order: the first needs `offered` to be
 * null and fills it for those after it. A call that raises a question stays open until the
 * question is resolved, so such tests post without awaiting, answer through `answerNext`, and only
 * then await the response.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { BridgeClient } from '@/bridge/bridge-client';
import { getDefaultBridgeConfig } from '@/bridge/bridge-config';
import { CapabilityRouter } from '@/bridge/capabilities/capability-router';
import type { Approvals } from '@/quarn/daemon/server/approvals';
import type { ToolEngine } from '@/quarn/daemon/server/types';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

/** A signed-out computer on which every operation only tells what it was given. */
const folder = mkdtempSync(join(tmpdir(), 'tools-'));
/**
 * One mock stands behind every operation but `fileInfo`, so its record of calls mixes them all and
 * carries over from test to test until it is cleared.
 */
const did = vi.fn(async (params: object) => params);
const broken = async () => {
  throw new Error('The disk is full.');
};
const engine = new BridgeClient(getDefaultBridgeConfig(), {
  configManager: { getConfig: () => ({ bridge: getDefaultBridgeConfig() }), updateConfig: async () => {} },
  logPath: join(folder, 'log.json'),
  capabilities: new CapabilityRouter({
    filesystem: { readFile: did, writeFile: did, fileInfo: broken },
    shell: { runCommand: did },
    browser: { getCookies: did, uploadFile: did, open: did },
    clipboard: { readText: did },
    'input-control': { keyboardType: did },
  }),
  approvals: {
    loadAlwaysAllowRules: () => {},
    clearAlwaysAllowRules: () => {},
    // The engine's own gate lets everything pass, so the questions these tests answer are those in
    // the daemon's approvals.
    isAlwaysAllowed: () => true,
    isAsking: () => false,
    ask: async () => 'allow_once',
  },
});
/**
 * The daemon looks runs up here by id. An id with no entry, such as `over` further down, gives
 * undefined.
 */
const RUNS: Record<string, object> = {
  talk: { projectId: 'p', autonomy: 'auto' },
  careful: { projectId: 'p', autonomy: 'ask' },
  board: { projectId: 'p', autonomy: 'auto', origin: 'board-dispatch' },
  schedule: { projectId: 'p', autonomy: 'auto', origin: 'schedule' },
};
/**
 * Read through a closure at each request, so assigning it later takes effect without a new daemon.
 */
let offered: ToolEngine | null = null;
let daemon: TestDaemon;
let approvals: Approvals;

beforeAll(async () => {
  daemon = await startTestDaemon({
    desktop: { toolEngine: () => offered },
    hooks: { getActiveRun: (id) => RUNS[id] as never },
  });
  approvals = daemon.daemon.parts.approvals;
});
afterAll(async () => {
  daemon.stop();
  await engine.destroy();
  rmSync(folder, { recursive: true });
});

/**
 * The throw makes `waitFor` try again until a question stands. It settles the first in the list,
 * so no older question may be left over, and the call that asks must already be on its way but not
 * awaited.
 */
const answerNext = (allow: boolean) =>
  vi.waitFor(() => {
    const [question] = approvals.listPendingApprovals();
    if (!question) throw new Error('Nobody is asked.');
    approvals.resolveApproval(question.id, allow);
    return question;
  });

test('without the desktop there is nothing to offer, and a call says so', async () => {
  expect((await daemon.get('/v1/tool/list')).body).toEqual({ data: [] });
  expect(await daemon.post('/v1/tool/readFile')).toMatchObject({
    status: 503,
    body: { error: { code: 'not_connected' } },
  });
  // Everything below needs this; a later test run alone would be answered with 503.
  offered = engine;
});

test('offers what can be done here and is open to local agents', async () => {
  const { data } = (await daemon.get('/v1/tool/list')).body;
  // Compares order and completeness too: `getCookies` and `uploadFile` have an operation in the
  // router, yet must not be listed.
  expect(data.map(({ name }: { name: string }) => name)).toEqual([
    'keyboardType',
    'browserOpen',
    'readFile',
    'writeFile',
    'fileInfo',
    'runCommand',
    'readClipboardText',
  ]);
  expect(Object.keys(data[0])).toEqual(['category', 'name', 'description', 'parameters']);
});

// No row here answers a question, so each must end without one. A success carries no error, which
// makes its message the empty string. `getCookies` gets the same words as a name that doesn't
// exist, while `uploadFile` is told apart with a 404.
test.each<[string, unknown, number, string]>([
  ['readText', undefined, 200, ''],
  ['fileInfo', { path: '~/Documents/a' }, 500, 'The disk is full.'],
  ['list', {}, 400, "Tool 'list' is not supported"],
  ['readFile', { path: '/etc/passwd' }, 400, 'Path not in allowed list: /etc/passwd'],
  ['readText', '{"a":', 400, 'The parameters must be one JSON object of at most 5 MB.'],
  ['getCookies', {}, 400, "Tool 'getCookies' is not supported"],
  [
    'uploadFile',
    { filePath: '~/Documents/a' },
    404,
    "Tool 'uploadFile' isn't available to local agents yet.",
  ],
])('%s %j answers %i %s', async (name, params, status, message) => {
  const answer = await daemon.post(`/v1/tool/${name}`, params);
  expect([answer.status, answer.body.error?.message ?? '']).toEqual([status, message]);
});

test('the owner reads what will run, and nothing runs that was refused', async () => {
  const call = { command: 'ls', args: ['-la'] };
  const denied = daemon.post('/v1/tool/runCommand', call);
  expect(await answerNext(false)).toMatchObject({
    action: 'tool.shell.runCommand',
    summary: expect.stringContaining('Run shell command: ls -la'),
  });
  expect(await denied).toMatchObject({ status: 423, body: { error: { code: 'awaiting_approval' } } });
  // Checks for these parameters rather than for no call at all, since `readText` has already used
  // the same mock.
  expect(did).not.toHaveBeenCalledWith(call);

  const allowed = daemon.post('/v1/tool/runCommand', call);
  await answerNext(true);
  // The mock returns what it was given, so this also shows that the command and its arguments
  // arrived unchanged.
  expect(await allowed).toEqual({ status: 200, body: { data: call } });
  // The log is the record of what came from the cloud: no agent here can fill it.
  expect(engine.getActivityLog()).toEqual([]);
});

test('what the words of a question leave out is asked along, whole', async () => {
  // Refuses every question and waits for the response, so nothing runs and no question is left for
  // the next `answerNext`.
  const ask = async (name: string, params: object) => {
    const answer = daemon.post(`/v1/tool/${name}`, params);
    const { summary, preview } = await answerNext(false);
    await answer;
    return { summary, preview };
  };
  // The summary gives only a count, 9 with the line break, so the text itself has to come in the
  // preview, where the key is masked.
  expect(await ask('keyboardType', { text: 'rm -rf ~\n', apiKey: 'k' })).toEqual({
    summary: expect.stringMatching(/Type text \(9 chars\)$/),
    preview: { text: 'rm -rf ~\n', apiKey: '[hidden]' },
  });
  // 50 lines of 9 characters and a last one of 8 make 458. The telling line is at the end, so a
  // shortened summary would fail the match.
  const content = `${'harmless\n'.repeat(50)}rm -rf ~`;
  expect(await ask('writeFile', { path: '~/Documents/a.sh', content })).toEqual({
    summary: expect.stringMatching(/Write file: .*a\.sh\n\ncontent:\nharmless[\s\S]*rm -rf ~$/),
    preview: undefined,
  });
  expect((await ask('runCommand', { command: 'ls', args: ['-a'], cwd: '~' })).preview).toBeUndefined();
});

test('who allows a file to be written reads that it replaces one, and that this can’t be undone', async () => {
  const path = join(folder, 'contract.txt');
  writeFileSync(path, 'signed');
  // A path outside the allowed list is answered with 400 and no question, so the temporary folder
  // has to be let in before the call.
  await engine.updateSecurity({ allowedPaths: [folder] });
  const answer = daemon.post('/v1/tool/writeFile', { path, content: 'x' });
  expect(await answerNext(false)).toMatchObject({
    summary: expect.stringMatching(/Write file: .*contract\.txt\n\n.*replaced for good/),
    reversible: false,
  });
  await answer;
});

// The last column says whether a question is expected. The same `ls` passes for `talk` but not for
// `board`, although both have autonomy `auto`: the origin differs. For `board`, the command
// decides as well.
test.each([
  ['talk', 'ls', false],
  ['careful', 'ls', true],
  ['board', 'ls', true],
  ['schedule', 'ls', true],
  ['over', 'ls', true],
  ['board', 'brimlet status', false],
])('the run "%s" is asked about for `%s`: %s', async (runId, command, asks) => {
  const answer = daemon.as({ runId }).post('/v1/tool/runCommand', { command });
  // Both directions are checked: a missing question makes `answerNext` fail, and an unexpected one
  // leaves the call open until the test times out.
  if (asks) await answerNext(true);
  expect((await answer).status).toBe(200);
});

test('the question goes with the agent that has stopped waiting, and nothing runs', async () => {
  did.mockClear();
  const { socketPath } = daemon.daemon.getSession();
  // A raw request, because the test has to break the connection itself. Doing so can emit an
  // error, which would be thrown if nothing listened for it.
  const call = request({ socketPath, method: 'POST', path: '/v1/tool/runCommand' }).on('error', () => {});
  call.end('{"command":"ls"}');
  // The question must stand before the connection is cut, or the empty list below would prove
  // nothing.
  await vi.waitFor(() => expect(approvals.listPendingApprovals()).toHaveLength(1));
  call.destroy();
  await vi.waitFor(() => expect(approvals.listPendingApprovals()).toEqual([]));
  expect(did).not.toHaveBeenCalled();
});
