/*
 * Runs the health check from end to end against fake agent tools, then tries the text rules behind
 * its verdicts on their own. In the first part a scripted tool prints what a real one would, the
 * check reads it as a turn, and the report is compared, along with how the tool was called. The
 * second part needs no process: it hands single sentences and output lines to the pure functions.
 * The home folder is replaced for the whole run, and the tests of a turn share one set of fake
 * tools.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { type FakeAgents, type FakeTool, fakeAgents, hang, say, stderr } from '@/test/fake-agents';
import { checkAgentHealth } from './agent-health';
import { classify, meaningfulError, providerRefusalIn } from './agent-health.pure';

const home = mkdtempSync(join(tmpdir(), 'health-'));
/** These tools need none. */
const noCloud = {} as UpstreamLike;
beforeAll(() => {
  // The check makes its scratch repository below the home folder, so this has to be in place
  // before the first check runs, or it would land in the real one.
  vi.stubEnv('HOME', home);
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

describe('a test turn', () => {
  let agents: FakeAgents;
  beforeAll(() => {
    // Cursor is left out on purpose: it plays the tool that isn't installed.
    agents = fakeAgents({ only: ['claude', 'codex', 'opencode', 'copilot'] });
  });
  afterAll(() => agents.remove());

  const signedOut = 'Not logged in · Please run /login';
  /** What the real tools print, in the order of their worst moments. */
  const turns: Record<string, { tool: FakeTool; steps: (string | object)[]; exitCode?: number }> = {
    claude: {
      tool: 'claude',
      steps: [
        {
          type: 'assistant',
          is_api_error_message: true,
          message: { content: [{ type: 'text', text: signedOut }] },
        },
        { type: 'result', is_error: true, session_id: 's', result: signedOut },
      ],
      exitCode: 1,
    },
    codex: {
      tool: 'codex',
      steps: [
        stderr('- To review requests yourself, run this turn from the TUI.'),
        {
          type: 'turn.failed',
          error: { message: 'exceeded retry limit, last status: 429 Too Many Requests' },
        },
      ],
      exitCode: 1,
    },
    copilot: { tool: 'copilot', steps: ['{"type":"assistant.idle"}'] },
    opencode: {
      tool: 'opencode',
      steps: Array.from({ length: 2 }, () =>
        stderr(
          'timestamp=2026-12-30T04:40:17.272Z level=ERROR run=f4 message="stream error" providerID=p small=false agent=build error.error="AI_APICallError: Incorrect API key provided"',
        ),
      ).concat(hang()),
    },
  };

  it('names a signed-out, a limited, a silent, a missing and a broken tool apart, each with its fix', async () => {
    for (const { tool, steps, exitCode } of Object.values(turns)) agents.script(tool, steps, { exitCode });
    const ids = ['claude', 'codex', 'copilot', 'opencode', 'cursor'];
    // The checks run side by side, but the reports come back in the order of the ids, which the
    // expected rows rely on. The opencode script never ends by itself: its error line comes twice,
    // which is the number of refusals that makes the check kill the tool and judge by the refusal
    // instead of waiting out the 60 seconds.
    const reports = await Promise.all(ids.map((id) => checkAgentHealth(noCloud, id)));
    expect(reports.map(({ code, summary, fix }) => [code, summary, fix?.command])).toEqual([
      ['not_signed_in', "Claude Code isn't signed in.", 'claude auth login'],
      ['rate_limited', 'Codex hit its rate limit.', undefined],
      ['no_answer', "GitHub Copilot CLI ran but didn't answer.", undefined],
      ['not_signed_in', "opencode isn't signed in.", 'opencode auth login'],
      ['not_installed', "Cursor Agent isn't installed on this computer.", expect.stringContaining('curl')],
    ]);
    // A tool counts as started once it has printed a line of JSON, even if it then exits with 1 as
    // here. Only a reply that isn't blank passes the last stage.
    expect(reports[0]).toMatchObject({
      ok: false,
      detail: signedOut,
      version: expect.stringContaining('2.1'),
      stages: [
        { stage: 'installed', ok: true },
        { stage: 'starts', ok: true },
        { stage: 'answers', ok: false },
      ],
    });
  });

  it('asks read-only, in a folder of its own, and believes only an answer', async () => {
    // The condition is a piece of the check's own prompt, "Reply with exactly one word: ok."
    agents.turn('codex', [say('ok')], { when: 'one word' });
    const { ok, reply } = await checkAgentHealth(noCloud, 'codex');
    // Codex has been called before in this group, so the last call that carries a task is the one
    // to look at.
    const call = agents.calls('codex').findLast(({ args }) => args[0] === 'exec');
    expect(call?.args).toContain('default_permissions="look"');
    expect(call?.cwd).toBe(join(home, '.brimlet/agent-health'));
    expect([ok, reply]).toEqual([true, 'ok']);

    // Whoever only wants to know whether it starts pays for no task.
    const asked = () => agents.calls('codex').filter(({ args }) => args[0] === 'exec').length;
    // Counted as a difference, because earlier checks have already given codex tasks. With
    // `untried`, an installed tool is reported as ok before any turn is prepared.
    const before = asked();
    expect((await checkAgentHealth(noCloud, 'codex', { untried: true })).ok).toBe(true);
    expect(asked()).toBe(before);
  });

  it('gives up on a tool that says nothing', async () => {
    // Without a word of output the text is empty and classifies as plain `failed`, the one verdict
    // that a timeout replaces. Had the tool named a cause first, that cause would stand.
    agents.script('copilot', [hang()]);
    const report = await checkAgentHealth(noCloud, 'copilot', { timeoutMs: 1_500 });
    expect(report).toMatchObject({ code: 'timed_out', fix: { command: 'copilot login' } });
  });
});

it('tells a broken installation from none', async () => {
  const agents = fakeAgents({ only: ['cursor-agent'] });
  // The program is there and exits with 1. Only ENOENT, where nothing could be found to run, leads
  // to `not_installed`; other failures give `broken_install` with the tool's own line as the
  // detail.
  const broken = { '--version': { exitCode: 1, stderr: 'Error: native binary not installed.' } };
  agents.answers('cursor-agent', broken);
  expect(await checkAgentHealth(noCloud, 'cursor')).toMatchObject({
    code: 'broken_install',
    detail: 'Error: native binary not installed.',
    fix: { label: 'Reinstall the CLI, then test again.' },
  });
  agents.remove();
});

describe('the words of a failure', () => {
  // Several of these would suit two rules, so the table also pins the order of the rules. "Context
  // limit reached" must meet the rule for length before the one for "limit reached", and
  // "RESOURCE_EXHAUSTED: Quota exceeded" stops at the quota, while the same code without that word
  // goes on to `no_capacity`. The linter's "rejected" stays `failed` because no command or tool
  // call is mentioned.
  it.each([
    ['Permission required to run shell command: brimlet task show', 'needs_permission'],
    ['This command requires approval: brimlet artifact list', 'needs_permission'],
    ['The user rejected permission to use this specific tool call.', 'needs_permission'],
    ['permission denied to run command: brimlet deploy', 'needs_permission'],
    ['Error: connect ECONNREFUSED 127.0.0.1:8000', 'network_error'],
    ['API Error: Request timed out.', 'network_error'],
    ['the file was rejected by the linter', 'failed'],
    ['Context limit reached', 'too_long'],
    ['Prompt is too long', 'too_long'],
    ['The provider rejected the prompt as too long, but automatic recovery could not reduce it.', 'too_long'],
    ['Request too large (max 32MB). Accumulated images pushed the request over the limit.', 'too_long'],
    ['IneligibleTierError: this client is no longer supported for individuals', 'not_entitled'],
    ['usage limit exceeded for this month', 'rate_limited'],
    ['429 rate limit exceeded', 'rate_limited'],
    ['RESOURCE_EXHAUSTED: Quota exceeded', 'rate_limited'],
    ['ConnectError: [resource_exhausted] Error', 'no_capacity'],
    ['Credit balance is too low', 'rate_limited'],
    ["You're out of usage credits. Switch to another model", 'rate_limited'],
    ['You hit your spend cap set in your workspace.', 'rate_limited'],
    ['402 Payment Required', 'rate_limited'],
    ['Your plan has ended.', 'not_entitled'],
    ['401 Unauthorized', 'not_signed_in'],
    ['invalid api key', 'not_signed_in'],
    ['Error: not logged in. Run `opencode auth login`.', 'not_signed_in'],
    ['Error: No authentication information found.', 'not_signed_in'],
    ['401 authentication_failed', 'not_signed_in'],
    ["Your sign-in to your organization's gateway has expired", 'not_signed_in'],
    ['Authentication is required to use this model.', 'not_signed_in'],
    ['Error: 503 Service Unavailable', 'upstream_error'],
    ['The server is overloaded. Please try again later.', 'upstream_error'],
    ["error: unknown option '--effort'", 'outdated'],
    ["error: unexpected argument '--json' found", 'outdated'],
    ["Error: unknown model 'opus-9'", 'failed'],
    ["Cannot find module '../build/Release/keytar.node'", 'broken_install'],
  ])('%s: %s', (text, code) => {
    // The id only changes the wording and the fix, so one id is enough to test the codes.
    expect(classify('claude', text).code).toBe(code);
  });

  // A null status becomes "Connection error", whereas 529 and its error are joined to "529
  // overloaded" before the rules see them.
  it.each([
    [{ type: 'system', subtype: 'api_retry', error_status: null, error: 'unknown' }, 'network_error'],
    [{ type: 'system', subtype: 'api_retry', error_status: 529, error: 'overloaded' }, 'upstream_error'],
    [
      {
        type: 'error',
        message: 'Reconnecting... waiting for network (Connection failed: error sending request)',
      },
      'network_error',
    ],
  ])('a tool that tries again says why: %j', (line, code) => {
    // A line that isn't recognised as a refusal turns into an empty text, which classifies as
    // `failed` and so can't pass for one of the expected codes.
    expect(classify('claude', providerRefusalIn(line) ?? '').code).toBe(code);
  });

  it('points to the file that refused a command only where there is one', () => {
    const refused = 'Permission required to run shell command: brimlet task show';
    expect(classify('opencode', refused).fix?.label).toMatch(/permission\.bash.*opencode\.json/);
    expect(classify('cursor', refused).fix?.label).not.toContain('opencode.json');
    // A managed agent has no sign-in of its own to offer. The key must be absent altogether, not
    // just undefined.
    expect(classify('brimlet_code', '401').fix).not.toHaveProperty('command');
  });

  it('finds the line that says why', () => {
    const noise = '(node:12) Warning: old\nUsing FileKeychain fallback\n    at x (y.js:1)\n';
    // "Starting up" is no noise either and comes first, but the line with a word like
    // "unauthorized" is preferred.
    expect(meaningfulError(`${noise}Starting up\n  401 Unauthorized  \n`)).toBe('401 Unauthorized');
    // When everything is noise, the first line that isn't blank is still better than nothing.
    expect(meaningfulError(noise)).toBe('(node:12) Warning: old');
    // The check tells a silent tool from a failing one by this empty string.
    expect(meaningfulError(' \n')).toBe('');
  });
});
