import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type FakeAgents, fakeAgents } from '@/test/fake-agents';
import { readAgentUsage, readAllAgentUsage } from './agent-usage';
import { claudeUsageFromResponse, codexUsageFromAppServerResponse } from './usage-mappers.pure';

let agents: FakeAgents;
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  process.env.HOME = home;
  delete process.env.CLAUDE_CODE_OAUTH_TOKEN;
  agents = fakeAgents();
});
afterEach(() => {
  agents.remove();
  vi.unstubAllGlobals();
});

function save(path: string, value: unknown) {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), typeof value === 'string' ? value : JSON.stringify(value));
}

it("reads Claude's limits in both forms of the answer", () => {
  const scope = { model: { display_name: ' Fable ' } };
  expect(
    claudeUsageFromResponse({
      limits: [
        { kind: 'session', percent: 130, resets_at: '2026-01-01T00:00:00Z', severity: 'critical' },
        { kind: 'weekly_all', percent: 40, is_active: true, severity: 'odd' },
        { kind: 'weekly_scoped', percent: 12.5, scope },
        { kind: 'weekly_all', percent: null },
      ],
      spend: { enabled: true, balance: { amount_minor: 1234, currency: 'USD' }, percent: -3 },
    }),
  ).toMatchObject({
    status: 'ok',
    windows: [
      { key: 'session', label: 'Current session', usedPercent: 100, severity: 'critical', active: false },
      { key: 'weekly_all', label: 'Weekly · all models', severity: 'normal', active: true },
      { key: 'weekly_scoped:Fable', label: 'Weekly · Fable', usedPercent: 12.5 },
    ],
    credits: { enabled: true, balanceLabel: '$12.34', usedPercent: 0 },
  });
  expect(claudeUsageFromResponse({ five_hour: { utilization: 7 } }).windows).toMatchObject([
    { key: 'session', usedPercent: 7 },
  ]);
  expect(claudeUsageFromResponse({}).status).toBe('no_data');
});

it("takes Codex's general allowance, never that of one model", () => {
  const bucket = (limitId: string, minutes: number) => ({
    limitId,
    primary: { usedPercent: 20, windowDurationMins: minutes, resetsAt: 1786825974 },
    secondary: { usedPercent: 5, windowDurationMins: 10_080 },
    credits: { hasCredits: false, unlimited: false, balance: null },
    planType: 'plus',
  });
  const usage = codexUsageFromAppServerResponse({
    rateLimits: bucket('codex_spark', 60),
    rateLimitsByLimitId: { codex: bucket('codex', 300) },
  });
  expect(usage).toMatchObject({
    planLabel: 'Plus',
    windows: [
      { label: '5-hour limit', active: true, resetsAt: new Date(1786825974000).toISOString() },
      { label: 'Weekly limit', active: false },
    ],
    credits: { enabled: false },
  });
  expect(usage?.credits?.balanceLabel).toBeUndefined();
  expect(codexUsageFromAppServerResponse({ rateLimits: bucket('codex_spark', 60) })).toBeUndefined();
});

it('asks Codex itself, and reads its latest sessions when it does not say', async () => {
  const event = (used: number, limit_id?: string) =>
    JSON.stringify({
      timestamp: '2026-08-01T10:00:00Z',
      payload: {
        rate_limits: {
          limit_id,
          primary: { used_percent: used, window_minutes: 90, resets_at: 4e9 },
          secondary: { used_percent: 100, window_minutes: 300, resets_at: 1_785_600_000 },
        },
      },
    });
  save('.codex/sessions/2026/08/02/rollout-b.jsonl', `cut off"rate_limits"}\n${event(99, 'other_model')}\n`);
  save('.codex/sessions/2026/08/01/rollout-a.jsonl', `${event(10)}\n${event(42)}\n{"type":"end"}\n`);
  utimesSync(join(home, '.codex/sessions/2026/08/01/rollout-a.jsonl'), 1, 1);
  expect(await readAgentUsage('codex', { force: true })).toMatchObject({
    observedAt: '2026-08-01T10:00:00Z',
    windows: [
      { usedPercent: 42, label: '2-hour limit' },
      // Full when it was noted, and reset since.
      { usedPercent: 0, resetsAt: undefined },
    ],
  });

  const primary = { usedPercent: 61, windowDurationMins: 300 };
  agents.answers('codex', {
    'app-server': {
      rpc: {
        initialize: { result: {} },
        'account/rateLimits/read': { result: { rateLimits: { limitId: null, primary } } },
      },
    },
  });
  expect(await readAgentUsage('codex', { force: true })).toMatchObject({ windows: [{ usedPercent: 61 }] });
});

it("uses Claude Code's own token once a minute and never hands it on", async () => {
  const answer = vi.fn(async () => Response.json({ limits: [{ kind: 'session', percent: 5 }] }));
  vi.stubGlobal('fetch', answer);
  save('.claude.json', { oauthAccount: { organizationRateLimitTier: 'default_claude_max_5x' } });
  const login = (expiresAt: number) =>
    save('.claude/.credentials.json', { claudeAiOauth: { accessToken: 'sk-ant-secret', expiresAt } });

  login(Date.now() + 10_000);
  expect(await readAgentUsage('claude', { force: true })).toMatchObject({ status: 'not_signed_in' });
  login(Date.now() + 3_600_000);
  const [usage, , cursor, copilot] = await readAllAgentUsage(['claude', 'claude', 'cursor', 'copilot'], {
    force: true,
  });
  expect(usage).toMatchObject({ status: 'ok', planLabel: 'Max (5x)' });
  expect([cursor?.status, copilot?.status]).toEqual(['unsupported', 'unsupported']);
  expect(JSON.stringify(usage)).not.toContain('secret');
  const asked = answer.mock.calls.length;
  await readAgentUsage('claude');
  expect(answer).toHaveBeenCalledTimes(asked);

  let answerLate = (_: Response) => {};
  answer.mockReturnValueOnce(
    new Promise((done) => {
      answerLate = done;
    }),
  );
  const slow = readAgentUsage('claude', { force: true });
  await vi.waitFor(() => expect(answer).toHaveBeenCalledTimes(asked + 1));
  await readAgentUsage('claude', { force: true });
  answerLate(Response.json({ limits: [{ kind: 'session', percent: 4 }] }));
  await slow;
  expect(await readAgentUsage('claude')).toMatchObject({ windows: [{ usedPercent: 5 }] });

  answer.mockImplementation(async () => new Response('', { status: 401 }));
  expect(await readAgentUsage('claude', { force: true })).toMatchObject({ status: 'not_signed_in' });
  answer.mockRejectedValue(new Error('offline'));
  expect(await readAgentUsage('claude', { force: true })).toMatchObject({ status: 'unavailable' });
});
