import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { invalidateAgentDetectionCache } from '@/quarn/cli/agent-detector';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';
import { type FakeAgents, fakeAgents } from '@/test/fake-agents';

const folder = mkdtempSync(join(tmpdir(), 'local-agents-'));
let cloud: RunningCloud;
let daemon: TestDaemon;
let signedOut: TestDaemon;
let agents: FakeAgents;

// Home folder and fake tools must be in place, and earlier findings forgotten, before a daemon
// looks; otherwise the tools of the real computer would show up.
beforeAll(async () => {
  vi.stubEnv('HOME', folder);
  agents = fakeAgents({ only: ['codex', 'opencode'] });
  invalidateAgentDetectionCache();
  cloud = await startCloud({ port: 0, dataFolder: join(folder, 'cloud'), env: {} });
  const account = await signUpComputer(cloud.url, 'jane@example.com');
  daemon = await startTestDaemon({ cloud: { url: cloud.url, bridgeToken: account.bridgeToken } });
  signedOut = await startTestDaemon();
});
afterAll(async () => {
  daemon.stop();
  signedOut.stop();
  await cloud.close();
  agents.remove();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Gives undefined for an agent that isn't listed, which fails the `toMatchObject` it is passed to.
 */
const row = (answer: { body: { data: { agents: { agentId: string }[] } } }, agentId: string) =>
  answer.body.data.agents.find((agent) => agent.agentId === agentId);

test('joins what is installed here with what the account knows', async () => {
  const before = await daemon.get('/v1/local-agents');
  expect(before.body.data).toMatchObject({
    hasConnectedAgent: false,
    defaultAgent: null,
    needsOnboarding: true,
  });
  expect(row(before, 'codex')).toMatchObject({
    id: 'codex',
    status: 'detected',
    installed: true,
    usable: true,
  });
  // One agent, two names: `claude_code` is its `agentId`, `claude` the `id` used in the paths
  // below.
  expect(row(before, 'claude_code')).toMatchObject({ id: 'claude', installed: false, usable: false });

  // Connected on the account, though this computer lacks the tool.
  expect((await daemon.page.post('/v1/local-agents/claude/connect', {})).status).toBeLessThan(300);
  // The connected agent becomes the default although it isn't installed here.
  const after = await daemon.get('/v1/local-agents');
  expect(after.body.data).toMatchObject({ defaultAgent: 'claude_code', needsOnboarding: false });
  expect(row(after, 'claude_code')).toMatchObject({ status: 'connected', connectedAt: expect.any(String) });

  expect((await daemon.page.remove('/v1/local-agents/claude')).status).toBe(200);
  expect((await daemon.get('/v1/local-agents')).body.data.hasConnectedAgent).toBe(false);
});

// An empty answer still counts as an answer: onboarding is due, and the registry isn't reported as
// unavailable.
test('an account that takes the report without a word has no agents yet', async () => {
  cloud.faults.add({ path: '*/local-agents/report', times: 1 });
  const { data } = (await daemon.get('/v1/local-agents')).body;
  expect(data).toMatchObject({ needsOnboarding: true, defaultAgent: null });
  expect(data).not.toHaveProperty('registryUnavailable');
});

// Without an account the request still succeeds, with the failure told inside the data. Onboarding
// isn't asked for, since nobody knows whether an agent is connected.
test('shows what is installed when the account gives no answer', async () => {
  const answer = await signedOut.get('/v1/local-agents');
  expect(answer.status).toBe(200);
  expect(answer.body.data).toMatchObject({
    hasConnectedAgent: false,
    needsOnboarding: false,
    registryUnavailable: true,
    registryError: { status: 401, message: expect.stringContaining('Not signed in') },
  });
  expect(row(answer, 'codex')).toMatchObject({ status: 'detected', usable: true });
});

// The daemon without an account is asked, so nothing here can come from the registry.
test('answers about one agent from this computer alone', async () => {
  const get = async (path: string) => (await signedOut.get(`/v1/local-agents/${path}`)).body.data;
  expect(await get('opencode/usage')).toMatchObject({ id: 'opencode', status: 'unsupported', message: /./ });
  expect((await get('usage')).usage.map(({ id }: { id: string }) => id)).toEqual([
    'codex',
    'opencode',
    'brimlet_code',
  ]);
  expect((await get('spend')).spend).toMatchObject({ turns: 0 });
  expect(await get('codex/health')).toMatchObject({ ok: true, reply: 'ok' });
  expect((await get('codex/models')).models.length).toBeGreaterThan(0);
  // No list is `null` with a reason, which a caller can tell from an empty list.
  expect(await get('claude_code/models')).toEqual({
    models: null,
    diagnostic: 'no lister: this CLI publishes no model list',
  });
});

// The `usage` paths exist for reading, so another method on them gets 405 and not 404.
test.each([
  ['POST', 'claude/nope', 404],
  ['DELETE', 'kimi', 404],
  ['POST', 'usage', 405],
  ['POST', 'claude/usage', 405],
  ['PUT', '', 405],
])('%s /local-agents/%s answers %i', async (method, path, status) => {
  // The cast only quiets the type check; the real method picks the function.
  const call = { POST: daemon.post, DELETE: daemon.remove, PUT: daemon.put }[method as 'POST'];
  expect((await call(`/v1/local-agents/${path}`)).status).toBe(status);
});
