import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, test, vi } from 'vitest';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { sender, signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';
import { appendAppMentions, resolveResumeSessionId } from './conversation-turn';

/**
 * Serves as HOME and also holds the cloud's data, so removing this one folder at the end clears up
 * after both.
 */
const home = mkdtempSync(join(tmpdir(), 'conversations-'));
let cloud: RunningCloud;
let account: TestAccount;
let daemon: TestDaemon;
/**
 * A function rather than a value, because one test starts a second daemon on the same account. It
 * reads `cloud` and `account` when called, so it works only once `beforeAll` has set them.
 */
const start = () =>
  startTestDaemon({
    cloud: { url: cloud.url, bridgeToken: account.bridgeToken },
    hooks: { getActiveRun: (key) => activeRuns.get(key) },
  });

// The order matters: HOME is replaced before anything starts, signing up needs the cloud's
// address, and the daemon needs the account's token.
beforeAll(async () => {
  vi.stubEnv('HOME', home);
  cloud = await startCloud({ port: 0, dataFolder: join(home, 'cloud'), env: {} });
  account = await signUpComputer(cloud.url, 'jane@example.com');
  daemon = await start();
});
// The folder goes last, since the cloud keeps its data in it until it is closed.
afterAll(async () => {
  activeRuns.clear();
  daemon.stop();
  await cloud.close();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

// The caller asks for `opencode` each time. Without a team that wish is kept; with an enabled
// manager the manager's `claude_code` wins; with the manager disabled the team's main agent
// `codex` does, and still not the caller's wish.
test('a new conversation belongs to the agent of the manager', async () => {
  const team = (roles: object[]) => account.page('PUT /agent-config', { mainAgent: 'codex', roles });
  const open = async () =>
    (await daemon.post('/v1/conversations', { agentType: 'opencode', title: 'x' })).body.data.agent_type;
  expect(await open()).toBe('opencode');
  await team([{ id: 'r', role: 'pm', agent: 'claude_code' }]);
  expect(await open()).toBe('claude_code');
  await team([{ id: 'r', role: 'pm', agent: 'claude_code', enabled: false }]);
  expect(await open()).toBe('codex');
});

test('steps that a dead daemon left open are closed, but none that is still worked on', async () => {
  const { id } = await account.page('POST /conversations', {});
  for (const status of ['completed', 'in_progress', 'failed', 'pending'])
    await account.page(`POST /conversations/${id}/steps`, { type: 'command', title: status, status });
  // An agent of the cloud works on: this computer knows nothing of it.
  const byCloud = { type: 'task', ref_type: 'ai_agent_task', ref_id: 'task', status: 'in_progress' };
  // Settling leaves out steps with this `ref_type`, so this one must read `in_progress` to the
  // very end.
  await account.page(`POST /conversations/${id}/steps`, byCloud);
  const statuses = async (reader = daemon) =>
    (await reader.get(`/v1/conversations/${id}/steps`)).body.data.data.map(
      (one: { status: string }) => one.status,
    );
  // Nobody has answered it.
  const question = { type: 'bridge:requestHumanInput', ref_type: 'local_ask', status: 'in_progress' };
  // A `local_ask` closes as `cancelled` instead of `completed`, because without its answer the
  // question came to nothing.
  await account.page(`POST /conversations/${id}/steps`, question);
  const left = ['completed', 'in_progress', 'failed', 'pending', 'in_progress', 'in_progress'];

  // What other computers did a moment ago says nothing about now.
  const other = await account.page('POST /conversations', {});
  // The pending step matters: with no open step, reading would return before asking for runs
  // elsewhere. This read asks while the laptop has none yet, so an answer remembered from here
  // must not decide about the run that starts below.
  await account.page(`POST /conversations/${other.id}/steps`, { type: 'command', status: 'pending' });
  await daemon.get(`/v1/conversations/${other.id}/steps`);

  // A run in this process ends the settling at once, so all six statuses come back as they were
  // written.
  activeRuns.set('step-1', { conversationId: id, projectId: '' } as ActiveRun);
  expect(await statuses()).toEqual(left);
  // Cleared so that the next check rests on the laptop's run alone.
  activeRuns.clear();

  // A second device of the same account and project, with a token of its own, plays the other
  // computer at work.
  const device = { userId: account.user, projectId: account.project, deviceId: 'laptop', platform: 'linux' };
  const { token } = await account.page('POST /bridge/login', { ...device, deviceName: 'Laptop' });
  const laptop = sender(cloud.url, token);
  const job = await laptop('POST /job-runs', { runKey: id, conversationId: id, status: 'running' });
  // Its record is that of the first turn there, long ago.
  for (let i = 0; i < 200; i++)
    await laptop('POST /job-runs', { runKey: `since then ${i}`, status: 'completed' });
  // The steps stay open although 200 newer records now follow the one that is still running.
  expect(await statuses()).toEqual(left);

  // Not awaited yet, because the test has to play the laptop meanwhile: it waits until the job run
  // carries an error, ends the run, and only then takes the answer.
  const stopping = daemon.page.post(`/v1/conversations/${id}/turn/stop`);
  await vi.waitFor(async () => expect((await laptop(`GET /job-runs/${job.id}`)).error).toBeTruthy());
  await laptop(`PATCH /job-runs/${job.id}`, { status: 'completed' });
  expect((await stopping).body.data).toEqual({ stopped: true });
  const later = await start();
  // Lets exactly one closing of a step fail, which hits the first open step in the list.
  cloud.faults.add({ method: 'PATCH', path: '*/steps/*', status: 500, times: 1 });
  const closed = ['failed', 'completed', 'in_progress', 'cancelled'];
  // The step that met the 500 keeps `in_progress`, since a status changes in the answer only after
  // the cloud took it. The loop still goes on to the pending step and the question.
  expect(await statuses(later)).toEqual(['completed', 'in_progress', ...closed]);
  // The next read tries again what failed. The fault is used up, so the second step closes too.
  expect(await statuses(later)).toEqual(['completed', 'completed', ...closed]);
  later.stop();
});

test('a step of a plan that a colleague’s computer does is left alone', async () => {
  const task = await account.computer('POST /quarn/project-tasks', { title: 'Bread' });
  const step = await account.computer('POST /quarn/project-tasks', { title: 'Knead', parentTaskId: task.id });
  const { id: conversationId } = await account.page('POST /conversations', {});
  const runs = '/quarn/project-subtasks';
  // The attempt ties the plan's step to the conversation, so what is recorded under it shows up
  // among that conversation's steps.
  const attempt = await account.computer(`POST ${runs}/${step.id}/runs`, { conversationId });
  const work = { type: 'command', title: 'Mix', status: 'in_progress' };
  await account.computer(`POST ${runs}/runs/${attempt.id}/steps`, work);
  const status = async () =>
    (await daemon.get(`/v1/conversations/${conversationId}/steps`)).body.data.data[0].status;
  expect(await status()).toBe('in_progress');
  // Once the attempt has ended, nothing holds the step open any more. It closes as `completed`
  // even though the attempt failed, because only questions and checks are cancelled.
  await account.computer(`PATCH ${runs}/runs/${attempt.id}`, { status: 'failed', resultSummary: null });
  expect(await status()).toBe('completed');
});

describe('the session a turn goes on in', () => {
  const sessions = { codex: { sessionId: 'c' }, 'role:designer:codex': { sessionId: 'd' } };
  // Each row gives a name, the stored metadata, the arguments agent, role and asked session, and
  // the session expected. `codex` asking for `x` gets it because it has a record of its own;
  // `opencode` asking for `c` has none and gets nothing. With the role `designer` the key is
  // `role:designer:codex`, and its `d` wins over the `x` asked for.
  it.each([
    ['its own', { agentSessions: sessions }, ['codex'], 'c'],
    [
      'the one the page names, when the agent has one',
      { agentSessions: sessions },
      ['codex', undefined, 'x'],
      'x',
    ],
    ["never another agent's", { agentSessions: sessions }, ['opencode', undefined, 'c'], undefined],
    ["a teammate's own", { agentSessions: sessions }, ['codex', 'designer', 'x'], 'd'],
    ['an older record', { agentSession: { agent: 'codex', sessionId: 'o' } }, ['codex'], 'o'],
    [
      'an older record of another agent',
      { agentSession: { agent: 'codex', sessionId: 'o' } },
      ['claude_code'],
      undefined,
    ],
    ['the oldest record', { claudeSessionId: 'k' }, ['claude_code'], 'k'],
    ['the oldest record is no one else’s', { claudeSessionId: 'k' }, ['opencode', undefined, 'k'], undefined],
  ] as const)('is %s', (_, metadata, [agent, role, asked], session) => {
    expect(resolveResumeSessionId({ metadata }, agent, role, asked)).toBe(session);
  });
});

it('tells an agent which apps a message means', () => {
  const app = (value: unknown, label?: string) => ({ type: 'quarn_app', value, label });
  // A mention's value is split at `||`: first the id, then parts such as `path:`. `app_2` has
  // neither label nor path, so its id stands in for the name and the line says that no folder is
  // linked.
  const text = appendAppMentions('Fix it', [
    app('app_1||path:/code/erp||type:web', 'Smart ERP'),
    app('app_2'),
    { type: 'file', value: '/a' },
    app(''),
    app(undefined),
  ]);
  expect(text.split('\n').slice(0, 5)).toEqual([
    'Fix it',
    '',
    'Apps mentioned above (Brimlet runs these):',
    '- Smart ERP — app id `app_1`, code at `/code/erp`',
    '- app_2 — app id `app_2`, no folder linked on this computer',
  ]);
  expect(text).toContain('`brimlet project app <id>`');
  // Without a single usable app the message comes back unchanged, with no heading over an empty
  // list.
  expect([appendAppMentions('x', undefined), appendAppMentions('x', [app('')])]).toEqual(['x', 'x']);
});
