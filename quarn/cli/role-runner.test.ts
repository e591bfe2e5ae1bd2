/*
 * Runs `runRole` against fake agent programs: a test sets what a tool prints and how it ends, then
 * checks the result and the recorded call with its folder, arguments, environment and prompt.
 * Folders and fakes are made anew for each test, so counts of calls start from zero. The last two
 * tests need no process and try the pure helpers directly.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { McpConnection } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { AGENT_TOOLS } from '@/common/agents/tools';
import { type FakeAgents, fakeAgents, hang, say, stderr } from '@/test/fake-agents';
import { runRole } from './role-runner';
import { extractText, LOOKOUTS, spawnSpec } from './role-spawn.pure';

let agents: FakeAgents;
let cwd: string;
beforeEach(() => {
  cwd = mkdtempSync(join(tmpdir(), 'brimlet-work-'));
  // On POSIX systems `homedir()` follows HOME, so what a run keeps there lands in a temporary
  // folder.
  process.env.HOME = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  agents = fakeAgents();
});
// One test removes the fakes itself, so `remove` has to bear a second call.
afterEach(() => agents.remove());

const server = (name: string, enabled = true): McpConnection => ({
  id: name,
  name,
  transport: 'stdio',
  command: 'npx',
  enabled,
});

describe('runRole', () => {
  it('gives a teammate its whole briefing and answers with its words', async () => {
    agents.turn('claude', [say('All tests pass.')]);
    // Longer than Linux allows for a single argument (128 KiB), so it has to travel by standard
    // input.
    const request = `Check this: ${'x'.repeat(200_000)}`;
    const result = await runRole(
      {
        role: 'qa',
        instructions: 'You test.',
        model: 'opus',
        mcp: [server('tracker'), server('off', false), server('')],
      },
      request,
      { agent: 'claude_code', cwd, readOnly: true },
    );
    expect(result).toMatchObject({ role: 'qa', output: 'All tests pass.', exitCode: 0 });
    const call = agents.calls('claude').at(-1);
    expect(call?.cwd).toBe(cwd);
    expect(call?.prompt.startsWith('You test.')).toBe(true);
    expect(call?.prompt.endsWith(request)).toBe(true);
    // Of the three servers only `tracker` is both named and enabled, which is enough for a config
    // file. The read-only arguments come last.
    expect(call?.args.join(' ')).toMatch(
      / --allowedTools Read -p .*--model opus --mcp-config \S+ --permission-mode plan$/,
    );
    expect(call?.env.PATH).toContain('/.brimlet/bin:');
  });

  it('names the servers that a tool cannot be given', async () => {
    // When the wiring doesn't reach a tool, `runRole` passes the servers to `buildPrompt` as
    // `mcpInPreamble`.
    await runRole({ role: 'qa', mcp: [server('tracker')] }, 'Look.', { agent: 'cursor', cwd });
    expect(agents.calls('cursor-agent').at(-1)?.prompt).toContain('meant for you: tracker.');
  });

  it('answers failed, late, missing and refused runs with what there is', async () => {
    agents.script('codex', ['partial', stderr('quota')], { exitCode: 2 });
    agents.script('opencode', ['working', hang()]);
    const run = (agent: RoleAgent, more = {}) => runRole({ role: 'qa' }, 'Go.', { agent, cwd, ...more });
    // `partial` isn't JSON, so the output comes back as printed, and the tool's own exit code is
    // kept.
    expect(await run('codex')).toMatchObject({ output: 'partial\n', stderr: 'quota\n', exitCode: 2 });
    expect(await run('opencode', { timeoutMs: 3_000 })).toMatchObject({ output: 'working\n', exitCode: 124 });
    // Refused before anything starts, because this agent has no command and so isn't in
    // `LOOKOUTS`.
    expect(await run('brimlet_code', { readOnly: true })).toMatchObject({ output: '', exitCode: 1 });
    const stopped = new AbortController();
    // The timed-out run was the first call, so the second marks the moment this one is running and
    // can be stopped.
    void vi.waitUntil(() => agents.calls('opencode').length === 2).then(() => stopped.abort());
    expect(await run('opencode', { signal: stopped.signal })).toMatchObject({ exitCode: 130 });
    agents.remove();
    expect((await run('copilot')).stderr).toMatch(/^Could not start copilot/);
  });
});

it('builds the command line each tool takes', () => {
  // Read-only unless `more` says otherwise. Without `supports`, flags that depend on the installed
  // tool drop out, which is why the first line lacks the effort.
  const line = (agent: RoleAgent, more = {}) =>
    spawnSpec(agent, 'PROMPT', { model: 'm', effort: 'high', readOnly: true, ...more })?.args.join(' ');
  expect(line('claude_code')).toBe('-p --output-format json --model m --permission-mode plan');
  expect(line('claude_code', { supports: () => true })).toContain('--effort high');
  // The closing `-` makes Codex read the prompt from standard input, so `PROMPT` isn't in the
  // line.
  expect(line('codex', { mcpArgs: ['-c', 'a=1'] })).toBe(
    'exec --skip-git-repo-check -c approval_policy="never" -m m -c a=1 --sandbox read-only -',
  );
  expect(line('opencode')).toBe('run --model m --variant high --agent plan');
  expect(line('cursor')).toBe('-p PROMPT --trust --model m --mode plan');
  // Whatever it may run without asking, it would run while it looks.
  expect(line('copilot')).toMatch(/^-p PROMPT --no-ask-user .*--plan --deny-tool/);
  expect(line('copilot', { readOnly: false })).toMatch(/^-p PROMPT --allow-all-tools /);
  // Goes by the list itself, so an agent that gets a command later is checked too.
  for (const agent of LOOKOUTS) {
    expect(line(agent), agent).toContain(AGENT_TOOLS[agent].readOnlyArgs.join(' '));
  }
});

it('finds the text in an answer', () => {
  const values = [{ result: 'a', text: 'b' }, { result: 5, text: 'b' }, { message: 'm' }, [], 7, null];
  // The first field holding text wins, in the order result, text, output, message: `result: 5` is
  // passed over for `b`. Values without fields give undefined, and `runRole` then keeps the raw
  // output.
  expect(values.map(extractText)).toEqual(['a', 'b', 'm', undefined, undefined, undefined]);
});
