/*
 * Checks the agent adapters from both sides: options become the arguments of a command line, and
 * decoded output lines become ParsedEvent objects. Recorded turns are replayed whole and folded
 * into texts, steps and a last state, while single lines are compared event by event. What a
 * program's command line supports is answered from one shared set of strings, which tests fill
 * before they build arguments. The rest covers the joining of partial replies by eachEvent, the
 * lookup of adapters by id, and the helpers that shorten texts and find the sentence in a failure.
 */
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { asErrorText, trunc } from './adapter-shared.pure';
import type { BuildArgsOptions, ParsedEvent } from './adapter-types';
import { agentCommands, getAdapter, supportsStructuredRun } from './agent-adapters';
import { eachEvent } from './agent-output';

/**
 * Vitest moves vi.mock above the imports, so the set that its factory refers to has to be created
 * up there as well. A plain const would not be initialised yet if an adapter asked for a flag
 * while it loads.
 */
const flags = vi.hoisted(() => new Set<string>());
vi.mock('@/quarn/cli/cli-flags', () => ({
  // The key is the program's name and the flag, not the adapter's id: "claude --effort" is what
  // turns the flag on for claude_code, and it says nothing about the same flag of another program.
  cliSupportsFlag: (command: string, flag: string) => flags.has(`${command} ${flag}`),
}));

/**
 * Turns an unknown id into an error that names it, so that a mistyped id in a table isn't reported
 * as a property read on undefined.
 */
const adapter = (id: string) => {
  const found = getAdapter(id);
  if (!found) throw new Error(`No adapter for ${id}`);
  return found;
};
const parse = (id: string, line: unknown) => adapter(id).parseEvent(line);

/**
 * Two of its lines are file headers. For an input of { patchText: PATCH }, patchedFiles finds
 * "docs/plan.md" and then "old.md", skipping the Begin, End and "+# Plan" lines; filesNamed makes
 * the first the filePath and leaves ["old.md"] as moreFiles. The order in the patch therefore
 * decides which file is the main one.
 */
const PATCH = '*** Begin Patch\n*** Add File: docs/plan.md\n+# Plan\n*** Delete File: old.md\n*** End Patch';

describe('what the real tools print', () => {
  /** The events of a recorded turn as a run would keep them: one step a call, whoever repeats it. */
  function play(id: string, file: string) {
    // The path is resolved against this module, so the working directory doesn't matter. Trimming
    // comes before splitting because a final line break would leave an empty last entry, on which
    // JSON.parse throws.
    const lines = readFileSync(new URL(`./recorded/${file}.jsonl`, import.meta.url), 'utf8')
      .trim()
      .split('\n');
    const texts: string[] = [];
    // Keyed by the call's id and kept in the order of the first mention. "failed" stays absent
    // until a result arrives, so a call that is never answered doesn't match an expected failed:
    // false. Calls without an id would share the one entry under undefined.
    const steps = new Map<string | undefined, { type: string; title: string; failed?: boolean }>();
    // Collects the members of all events. A later value replaces an earlier one as a whole, so
    // usage here is what the last event with usage stated, not the sum that a run would make of
    // the increments.
    const last: ParsedEvent = {};
    for (const line of lines) {
      const event = parse(id, JSON.parse(line));
      if (event.assistantText) texts.push(event.assistantText);
      const { toolCall, toolResult } = event;
      // A tool may name the same call again when it finishes. Storing it a second time would
      // replace the entry and lose a "failed" already noted on it.
      if (toolCall && !steps.has(toolCall.id)) {
        steps.set(toolCall.id, { type: toolCall.stepType, title: toolCall.title });
      }
      // Looked up only after the call is stored, because one event can carry both a call and its
      // result, as Cursor's completed calls do.
      const step = steps.get(toolResult?.id);
      // An event without a result is looked up under undefined, which could find a call that has
      // no id. Checking toolResult as well keeps such an event from marking that step.
      if (step && toolResult) step.failed = toolResult.isError;
      // Members that an event lacks leave the earlier ones alone, so an errorText from the middle
      // of a turn is still there at the end and the check for undefined notices it.
      Object.assign(last, event);
    }
    return { texts, steps: [...steps.values()], last };
  }

  // Each row holds the adapter's id, the name of its recording and the expected usage. Claude
  // Code's 2400 cached tokens exceed its 1200 input tokens, so the input figure can't include
  // them. Copilot's premiumRequests of 0 must come through, since a stated zero differs from a
  // missing figure.
  it.each([
    [
      'claude_code',
      'claude',
      { costUsd: expect.any(Number), inputTokens: 1200, outputTokens: 120, cachedInputTokens: 2400 },
    ],
    ['opencode', 'opencode', { costUsd: 0.00048, inputTokens: 400, outputTokens: 40 }],
    ['copilot', 'copilot', { premiumRequests: 0 }],
  ])('%s', (id, file, usage) => {
    const { texts, steps, last } = play(id, file);
    expect(texts).toEqual(['On it.', 'All done.']);
    expect(steps).toEqual([
      { type: 'command', title: 'Read missing.txt', failed: true },
      { type: 'file_edit', title: 'Update notes.md', failed: false },
    ]);
    // The match is partial because the last state also holds leftovers such as the final toolCall.
    // The session id may be anything that isn't empty.
    expect(last).toMatchObject({ done: true, sessionId: expect.stringMatching(/./), usage });
    expect(last.errorText).toBeUndefined();
  });

  // In this recording notes.md is saved through a command, so the step stays a "command" and no
  // "file_edit" is expected, unlike in the turns above.
  it('codex', () => {
    const { texts, steps, last } = play('codex', 'codex');
    expect(texts).toEqual(['On it.', 'All done.']);
    expect(steps).toEqual([
      { type: 'command', title: 'Read missing.txt', failed: true },
      { type: 'command', title: 'Save notes.md', failed: false },
    ]);
    // By the contract of ParsedUsage the 30 reasoning tokens are already within the 120 output
    // tokens; adding the two would count them twice.
    expect(last).toMatchObject({
      done: true,
      usage: { inputTokens: 3600, outputTokens: 120, reasoningTokens: 30 },
    });
  });
});

describe('command lines', () => {
  // The fixed prompt shows how each adapter hands it over: it appears in the arguments of Cursor
  // and Copilot, and is missing from those of Claude Code, Codex and OpenCode.
  const args = (id: string, options: BuildArgsOptions = {}) => adapter(id).buildArgs('THE PROMPT', options);
  // Joining with spaces hides where one argument ends: "THE PROMPT" and "--deny-tool=shell(git
  // branch)" are single arguments. Use args where the boundaries matter.
  const line = (id: string, options?: BuildArgsOptions) => args(id, options).join(' ');

  // The set is shared by the whole module, so a flag added in one test would otherwise change the
  // command lines of the next.
  beforeEach(() => flags.clear());

  it('gives Claude Code only the flags it lists', () => {
    // With no flag known, the requested effort is left out instead of being passed to a program
    // that might refuse it. Without an autonomy the permission mode is bypassPermissions.
    expect(line('claude_code', { effort: 'high' })).toBe(
      '-p --output-format stream-json --verbose --permission-mode bypassPermissions',
    );
    flags.add('claude --allowedTools').add('claude --effort');
    // Both session ids are given on purpose: the expected arguments hold "--resume s1" and no
    // trace of s2, because the resumed session wins.
    const options = {
      resumeSessionId: 's1',
      sessionId: 's2',
      model: 'opus',
      effort: 'high',
      mcpConfigPath: '/t/mcp.json',
    };
    // The slice skips "-p", "--output-format", "stream-json" and "--verbose", which the line above
    // already covers. Comparing a list proves that each allowed tool is an argument of its own
    // behind its own flag.
    expect(args('claude_code', { autonomy: 'ask', ...options }).slice(4)).toEqual([
      '--permission-mode',
      'acceptEdits',
      '--allowedTools',
      'Bash(brimlet:*)',
      '--allowedTools',
      'Read',
      '--resume',
      's1',
      '--model',
      'opus',
      '--effort',
      'high',
      '--mcp-config',
      '/t/mcp.json',
    ]);
    expect(line('claude_code', { sessionId: 's2' })).toContain('--session-id s2');
    flags.add('claude --add-dir');
    // The flag is repeated for each folder, in the order given, not followed by a list.
    expect(line('claude_code', { otherFolders: ['/a', '/b'] })).toContain('--add-dir /a --add-dir /b');
  });

  it('has Copilot build again in a session that it planned in', () => {
    flags.add('copilot --mode');
    const resumed = { resumeSessionId: 'u1' };
    // A resumed session may still be in the mode of its earlier turn, so a turn that may build
    // names "interactive" outright. A planning turn gets --plan instead, as the table further down
    // shows, and must not have --mode beside it.
    expect(line('copilot', { autonomy: 'ask', ...resumed })).toContain('--mode interactive --resume u1');
    expect(line('copilot', { autonomy: 'plan', ...resumed })).not.toContain('--mode');
  });

  it('keeps the options of Codex in front of its subcommand', () => {
    // Everything before "resume" belongs to exec, so options added later have to go in front of it
    // too. The closing "-" makes Codex read the prompt from its input.
    expect(line('codex', { autonomy: 'ask', resumeSessionId: 't_9', model: 'm', effort: 'low' })).toBe(
      'exec --json --skip-git-repo-check -c approval_policy="never" --sandbox workspace-write -c sandbox_workspace_write.network_access=true -m m -c model_reasoning_effort=low resume t_9 -',
    );
    flags.add('codex --add-dir');
    // Set before the arguments are built, because building them leaves a folder that exists on
    // disk, as checked below; a fresh home keeps the user's own out of it.
    vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'home-')));
    const building = args('codex', { otherFolders: ['/a'], resumeSessionId: 't_9' });
    // The first added folder has a path that varies, so only its existence is checked, while the
    // rest is compared exactly. If it were missing, the default '' would fail that check.
    const [npmCache = '', ...others] = building.slice(building.indexOf('--add-dir') + 1);
    expect(others).toEqual(['--add-dir', '/a', 'resume', 't_9', '-']);
    expect(existsSync(npmCache)).toBe(true);
    const looking = line('codex', { autonomy: 'plan', resumeSessionId: 't_9' });
    // For a plan, a permission profile takes the place of the sandbox option; the two are not
    // given together.
    expect(looking).toMatch(/ -c default_permissions="look" resume t_9 -$/);
    expect(looking).not.toContain('--sandbox');
  });

  it('gives OpenCode the flag for a free hand only where it is known', () => {
    // Two conditions have to hold: the autonomy is "auto" and the program knows the flag. Each of
    // the outer checks leaves one of them unmet.
    expect(line('opencode', { autonomy: 'auto' })).not.toContain('--auto');
    flags.add('opencode --auto');
    expect(line('opencode', { autonomy: 'auto' })).toMatch(/ --auto$/);
    expect(line('opencode', { autonomy: 'ask' })).not.toContain('--auto');
  });

  // No flag is registered for these rows. So brimlet_code gets nothing for "auto", while its
  // effort becomes "--variant high"; Cursor's effort is dropped, though its model is passed. The
  // "as const" at the end keeps values such as 'plan' from widening to string, which
  // BuildArgsOptions would not accept.
  it.each([
    ['opencode', {}, 'run --format json --print-logs'],
    [
      'brimlet_code',
      { autonomy: 'auto', resumeSessionId: 'ses_5', model: 'm', effort: 'high' },
      'run --format json --print-logs --session ses_5 --model m --variant high',
    ],
    ['opencode', { autonomy: 'plan' }, 'run --format json --print-logs --agent plan'],
    ['cursor', {}, '-p THE PROMPT --output-format stream-json --trust'],
    [
      'cursor',
      { autonomy: 'auto', model: 'sonnet-4-thinking', effort: 'high', resumeSessionId: 'c1' },
      '-p THE PROMPT --output-format stream-json --trust --force --resume c1 --model sonnet-4-thinking',
    ],
    ['cursor', { autonomy: 'plan' }, '-p THE PROMPT --output-format stream-json --trust --mode plan'],
    [
      'copilot',
      { autonomy: 'plan', mcpConfigPath: '/t/mcp.json', sessionId: 'u1', model: 'auto' },
      '-p THE PROMPT --output-format json --no-ask-user --no-color --plan --deny-tool=shell(git branch) --deny-tool=shell(git tag) --deny-tool=shell(git grep) --deny-tool=shell(uniq) --allow-tool=shell(brimlet:*) --additional-mcp-config @/t/mcp.json --session-id u1 --model auto',
    ],
  ] as const)('%s with %j', (id, options, expected) => {
    expect(line(id, options)).toBe(expected);
  });
});

describe('single lines', () => {
  // An empty errorText beside done means that the turn ended badly with nothing to tell, which
  // differs from having no errorText. The failed rows that carry a session id expect no sessionId,
  // so that it isn't resumed next time. The number after "Limit reached|" is in seconds, hence the
  // division by 1_000; the date is built from local parts, so 3:04 PM holds in any time zone. A
  // table row such as "|Ana|1893456000|" has to stay as it is.
  const cases: [agent: string, line: unknown, event: ParsedEvent][] = [
    // Claude Code: a session it can't find is no failure to report; a provider's failure is.
    [
      'claude_code',
      {
        type: 'result',
        is_error: true,
        session_id: 's',
        errors: ['No conversation found with session ID: s'],
      },
      { done: true, errorText: '' },
    ],
    [
      'claude_code',
      { type: 'result', is_error: true, result: '', errors: ['x'], session_id: 's' },
      { done: true, errorText: '' },
    ],
    [
      'claude_code',
      { type: 'result', is_error: true, errors: ['Something else went wrong'] },
      { done: true, errorText: 'Something else went wrong' },
    ],
    [
      'claude_code',
      { type: 'result', is_error: true, result: `Limit reached|${+new Date(2030, 0, 2, 15, 4) / 1_000}` },
      { done: true, errorText: expect.stringMatching(/^Limit reached until Jan 2, 2030, 3:04\sPM$/) },
    ],
    [
      'claude_code',
      { type: 'assistant', message: { content: [{ type: 'text', text: 'Limit reached|1893456000' }] } },
      { assistantText: expect.stringMatching(/^Limit reached until /) },
    ],
    [
      'claude_code',
      { type: 'assistant', message: { content: [{ type: 'text', text: '|Ana|1893456000|' }] } },
      { assistantText: '|Ana|1893456000|' },
    ],
    [
      'claude_code',
      {
        type: 'assistant',
        is_api_error_message: true,
        message: { content: [{ type: 'text', text: 'Not logged in' }] },
      },
      {},
    ],
    [
      'claude_code',
      {
        type: 'assistant',
        parent_tool_use_id: 'toolu_1',
        message: { content: [{ type: 'text', text: 'Report for the agent that sent me' }] },
      },
      {},
    ],
    [
      'claude_code',
      {
        type: 'assistant',
        message: {
          content: [
            {
              type: 'tool_use',
              id: 't',
              name: 'Write',
              input: { file_path: '/home/ada/.claude/plans/wobbly-summit.md' },
            },
          ],
        },
      },
      {
        toolCall: {
          id: 't',
          name: 'Write',
          input: { file_path: '/home/ada/.claude/plans/wobbly-summit.md' },
          stepType: 'todo',
          title: 'Update the plan',
        },
      },
    ],
    [
      'claude_code',
      {
        type: 'user',
        message: {
          content: [
            {
              type: 'tool_result',
              tool_use_id: 't',
              content: '<tool_use_error>Read it first.</tool_use_error>',
              is_error: true,
            },
          ],
        },
      },
      { toolResult: { id: 't', output: 'Read it first.', isError: true } },
    ],
    // A sub-agent that works beside it: the call's answer is its report, not that it was sent.
    [
      'claude_code',
      {
        type: 'user',
        message: { content: [{ type: 'tool_result', tool_use_id: 't', content: 'Async agent launched' }] },
        tool_use_result: { isAsync: true },
      },
      {},
    ],
    [
      'claude_code',
      {
        type: 'system',
        subtype: 'task_notification',
        tool_use_id: 't',
        status: 'completed',
        output_file: '/tmp/a',
        summary: 'Three files.',
      },
      { toolResult: { id: 't', output: 'Three files.', isError: false } },
    ],
    [
      'claude_code',
      {
        type: 'system',
        subtype: 'task_notification',
        tool_use_id: 't',
        status: 'completed',
        output_file: '',
        summary: 'A command',
      },
      {},
    ],
    [
      'claude_code',
      {
        type: 'user',
        message: {
          content: [
            {
              type: 'tool_result',
              tool_use_id: 't',
              content: [
                { type: 'text', text: 'Two orders' },
                { type: 'image', source: { data: 'iVBO' } },
              ],
            },
          ],
        },
      },
      { toolResult: { id: 't', output: 'Two orders', isError: false } },
    ],
    [
      'claude_code',
      { type: 'result', session_id: 's1', total_cost_usd: 0.02 },
      { done: true, sessionId: 's1', usage: { costUsd: 0.02 } },
    ],
    [
      'claude_code',
      {
        type: 'result',
        total_cost_usd: 0.75,
        model_usage_since_last_result: { opus: { costUSD: 0.25 }, haiku: { costUSD: 0.125 } },
      },
      { done: true, usage: { costUsd: 0.375 } },
    ],
    ['claude_code', { type: 'result', usage: { cache_read_input_tokens: 9 } }, { done: true }],
    // Codex
    ['codex', { type: 'turn.failed', error: { message: 'boom' } }, { done: true, errorText: 'boom' }],
    [
      'codex',
      { type: 'turn.failed', error: { message: '{"detail":"The model is not supported."}' } },
      { done: true, errorText: 'The model is not supported.' },
    ],
    [
      'codex',
      {
        type: 'turn.failed',
        error: { message: '{"error":{"type":"invalid_request_error","message":"No tool output found."}}' },
      },
      { done: true, errorText: '400 No tool output found.' },
    ],
    [
      'codex',
      {
        type: 'turn.failed',
        error: {
          message:
            'unexpected status 403 Forbidden: See https://a.io/x, url: https://api.io/v1, request id: r',
        },
      },
      { done: true, errorText: 'unexpected status 403 Forbidden: See https://a.io/x' },
    ],
    ['codex', { type: 'turn.completed' }, { done: true }],
    [
      'codex',
      {
        type: 'item.completed',
        item: {
          id: 'i',
          type: 'file_change',
          status: 'failed',
          changes: [{ kind: 'add', path: '/w/b.txt' }],
        },
      },
      { toolResult: { id: 'i', output: 'add /w/b.txt', isError: true } },
    ],
    [
      'codex',
      {
        type: 'item.completed',
        item: {
          id: 'i',
          type: 'command_execution',
          status: 'declined',
          aggregated_output: '',
          exit_code: null,
        },
      },
      { toolResult: { id: 'i', output: '', isError: true } },
    ],
    [
      'codex',
      {
        type: 'item.started',
        item: { id: 'i', type: 'mcp_tool_call', server: 'gmail', tool: 'send_email', arguments: { to: 'a' } },
      },
      {
        toolCall: {
          id: 'i',
          name: 'gmail.send_email',
          title: 'gmail.send_email',
          stepType: 'mcp_call',
          input: { to: 'a' },
        },
      },
    ],
    [
      'codex',
      {
        type: 'item.completed',
        item: {
          id: 'i',
          type: 'mcp_tool_call',
          status: 'failed',
          result: null,
          error: { message: 'MCP tool call cancelled' },
        },
      },
      { toolResult: { id: 'i', output: 'MCP tool call cancelled', isError: true } },
    ],
    [
      'codex',
      {
        type: 'item.completed',
        item: { id: 'i', type: 'mcp_tool_call', result: { content: [{ type: 'text', text: 'Two orders' }] } },
      },
      { toolResult: { id: 'i', output: 'Two orders', isError: false } },
    ],
    // OpenCode
    [
      'opencode',
      {
        type: 'tool_use',
        part: {
          callID: 'c',
          tool: 'bash',
          state: { status: 'running', title: 'exit 3', input: { command: 'exit 3' } },
        },
      },
      {
        toolCall: {
          id: 'c',
          name: 'bash',
          input: { command: 'exit 3' },
          stepType: 'command',
          title: 'Run the exit command',
        },
      },
    ],
    [
      'opencode',
      {
        type: 'tool_use',
        part: {
          callID: 'c',
          tool: 'apply_patch',
          state: { status: 'running', input: { patchText: PATCH } },
        },
      },
      {
        toolCall: {
          id: 'c',
          name: 'apply_patch',
          input: { patchText: PATCH },
          stepType: 'file_edit',
          title: 'Update plan.md',
          filePath: 'docs/plan.md',
          moreFiles: ['old.md'],
        },
      },
    ],
    [
      'opencode',
      {
        type: 'error',
        sessionID: 'ses_9',
        part: { error: { message: 'provider returned 429: rate limit exceeded' } },
      },
      { sessionId: 'ses_9', errorText: 'provider returned 429: rate limit exceeded' },
    ],
    [
      'opencode',
      { type: 'error', error: { name: 'APIError', data: { message: 'Overloaded' } } },
      { errorText: 'Overloaded' },
    ],
    [
      'opencode',
      { type: 'error', error: { name: 'APIError', data: { message: 'User not found.', statusCode: 401 } } },
      { errorText: '401 User not found.' },
    ],
    [
      'opencode',
      { type: 'step_finish', part: { reason: 'tool-calls', tokens: { input: 671, output: 8 } } },
      {},
    ],
    [
      'opencode',
      {
        type: 'text',
        sessionID: 'ses_9',
        part: { synthetic: true, text: 'Continue if you have next steps.' },
      },
      { sessionId: 'ses_9' },
    ],
    // Cursor, whose calls come in two spellings
    [
      'cursor',
      { type: 'user', session_id: 'c', message: { content: [{ type: 'text', text: 'the prompt' }] } },
      { sessionId: 'c' },
    ],
    [
      'cursor',
      { type: 'result', is_error: true, session_id: 'chat_gone', result: 'No chat found with id: chat_gone' },
      { done: true, errorText: 'No chat found with id: chat_gone' },
    ],
    [
      'cursor',
      {
        type: 'tool_call',
        subtype: 'completed',
        call_id: '1',
        tool_call: {
          shellToolCall: { args: { command: 'npm test' }, result: { success: { stdout: '42 passing' } } },
        },
      },
      {
        toolCall: {
          id: '1',
          name: 'shellToolCall',
          input: { command: 'npm test' },
          stepType: 'command',
          title: 'Run the tests',
        },
        toolResult: { id: '1', output: '42 passing', isError: false },
      },
    ],
    [
      'cursor',
      {
        type: 'tool_call',
        subtype: 'completed',
        call_id: '2',
        tool_call: {
          tool: {
            case: 'readToolCall',
            value: {
              args: { path: '/a.ts' },
              result: { result: { case: 'error', value: { error: 'ENOENT' } } },
            },
          },
        },
      },
      {
        toolCall: {
          id: '2',
          name: 'readToolCall',
          input: { path: '/a.ts' },
          stepType: 'tool_call',
          title: 'Read a.ts',
          filePath: '/a.ts',
        },
        toolResult: { id: '2', output: 'ENOENT', isError: true },
      },
    ],
    ['cursor', { type: 'tool_call', call_id: '3', tool_call: { $typeName: 'x' } }, {}],
    // Copilot
    [
      'copilot',
      {
        type: 'session.auto_mode_resolved',
        data: { chosenModel: 'gpt-5.4', availableModels: ['claude-haiku-4.5'] },
      },
      { observedModels: ['claude-haiku-4.5', 'gpt-5.4'] },
    ],
    ['copilot', { type: 'session.auto_mode_resolved', data: {} }, {}],
    [
      'copilot',
      {
        type: 'tool.execution_start',
        data: { toolCallId: 't', toolName: 'task', arguments: { description: 'Count the files' } },
      },
      {
        toolCall: {
          id: 't',
          name: 'task',
          input: { description: 'Count the files' },
          stepType: 'tool_call',
          title: 'Count the files',
        },
      },
    ],
    ['copilot', { type: 'assistant.message', data: { parentToolCallId: 't', content: 'Three files.' } }, {}],
    [
      'copilot',
      {
        type: 'tool.execution_start',
        data: {
          toolCallId: 't',
          toolName: 'my-crm-find-customer',
          mcpServerName: 'my-crm',
          mcpToolName: 'find-customer',
        },
      },
      {
        toolCall: {
          id: 't',
          name: 'mcp__my-crm__find-customer',
          stepType: 'mcp_call',
          title: 'Find customer',
        },
      },
    ],
    ['copilot', { type: 'session.error', data: { message: 'rate limited' } }, { errorText: 'rate limited' }],
    [
      'copilot',
      { type: 'result', sessionId: 's', exitCode: 2 },
      { done: true, sessionId: 's', errorText: 'copilot exited with code 2' },
    ],
    [
      'copilot',
      {
        type: 'tool.execution_complete',
        data: { toolCallId: 't', success: false, error: { message: 'nope' } },
      },
      { toolResult: { id: 't', output: 'nope', isError: true } },
    ],
    [
      'copilot',
      {
        type: 'tool.execution_complete',
        data: { toolCallId: 't', result: { content: 'soup.md\n<shellId: 0 completed with exit code 0>' } },
      },
      { toolResult: { id: 't', output: 'soup.md', isError: false } },
    ],
  ];

  // Some expected values are worked out, not copied. Claude Code's cost is 0.25 + 0.125 = 0.375,
  // the spend since the last result, not the total of 0.75. Codex's "400" appears nowhere in its
  // line and comes from the type invalid_request_error, while the sentence is unpacked from JSON
  // inside the message. Copilot's chosen model joins the available ones.
  it.each(cases)('%s: %j', (id, line, event) => {
    // Strict equality counts a key that holds undefined as a difference, so an adapter must remove
    // absent members, as present does, and not merely leave them undefined.
    expect(parse(id, line)).toStrictEqual(event);
  });

  it('survives whatever a tool prints', () => {
    // Ranges from values that are no object at all to a plausible envelope with broken blocks
    // inside, which gets past a check of the outer type alone.
    const odd = [
      null,
      undefined,
      0,
      '',
      [],
      { type: 42 },
      {},
      { type: 'assistant', message: { content: [null, 7] } },
    ];
    // Going through the shared list of agents covers a newly listed one as well, and fails if it
    // has no adapter. The answer must be an empty event, not just the absence of an exception.
    for (const id of ROLE_AGENTS) for (const line of odd) expect(parse(id, line)).toStrictEqual({});
  });

  // Each row lists names that must count as writing and names that must not. Matching on a part of
  // the name isn't enough: "mcp__docs__write" contains "write" but belongs to an MCP server, and
  // NotebookRead differs from NotebookEdit only in its ending.
  it.each([
    [
      'claude_code',
      ['Write', 'MultiEdit', 'NotebookEdit'],
      ['Read', 'Glob', 'WebFetch', 'NotebookRead', 'Bash'],
    ],
    ['opencode', ['write', 'Edit', 'patch'], ['read', 'todo_write', 'linear_create_issue', 'bash']],
    [
      'copilot',
      ['str_replace_editor', 'create'],
      ['view', 'mcp__docs__write', 'github/create_issue', 'bash'],
    ],
  ])('%s: only tools that write can produce a file', (id, writing, others) => {
    // Wraps the bare name in each agent's own kind of event, without any input, so the step type
    // can follow from the name alone.
    const callOf = (name: string) => ({
      claude_code: { type: 'assistant', message: { content: [{ type: 'tool_use', name }] } },
      opencode: { type: 'tool_use', part: { tool: name } },
      copilot: { type: 'tool.execution_start', data: { toolName: name } },
    });
    // The cast only satisfies the compiler; the event is picked by the real id. An event without a
    // toolCall counts as not writing.
    const writes = (name: string) =>
      parse(id, callOf(name)[id as 'opencode']).toolCall?.stepType === 'file_edit';
    // Comparing the filtered lists, not a boolean, makes a failure show which names were judged
    // wrongly.
    expect(writing.filter(writes)).toEqual(writing);
    expect(others.filter(writes)).toEqual([]);
  });
});

it('puts together what an agent says in pieces, until it does something else', async () => {
  const says = (text: string) => ({ type: 'assistant', message: { content: [{ type: 'text', text }] } });
  const call = { type: 'tool_call', call_id: '1', tool_call: { shellToolCall: { args: { command: 'ls' } } } };
  // The call splits the reply in two, and the piece that is only a line break has to survive, or
  // the list item would run on from "Done:".
  const lines = [says('I lo'), says('ok.'), call, says('Done:'), says('\n'), says('- a cart')];
  const told: (string | undefined)[] = [];
  await eachEvent(
    Readable.from(lines.map((line) => `${JSON.stringify(line)}\n`)),
    adapter('cursor'),
    ({ assistantText, toolCall }) => void told.push(assistantText, toolCall?.id),
  );
  expect(told.filter(Boolean)).toEqual(['I look.', '1', 'Done:\n- a cart']);
});

it('tells every tool when its owner wants a plan alone', () => {
  for (const id of ROLE_AGENTS) {
    // The prompt is empty and the same both times, so only the autonomy can make the arguments
    // differ.
    const args = (autonomy: BuildArgsOptions['autonomy']) => adapter(id).buildArgs('', { autonomy });
    expect(args('plan'), id).not.toEqual(args('auto'));
  }
});

it('knows which agents can run a turn', () => {
  expect(getAdapter()?.id).toBe('claude_code');
  // Both ids lead to the very same object, so an adapter's own id need not be the one it was asked
  // for by.
  expect(getAdapter('brimlet_code')).toBe(getAdapter('opencode'));
  // "constructor" is a name that plain objects inherit, so a bare lookup by key would find
  // something for it. The empty id isn't taken for the default either, although getAdapter without
  // an argument has one.
  for (const id of ['', 'gemini', 'constructor']) expect(supportsStructuredRun(id)).toBe(false);
  // The three common commands come first, in their fixed order, followed by the one that Codex
  // adds.
  expect(agentCommands('codex').map(({ id }) => id)).toEqual([
    'new_session',
    'continue_last',
    'switch_model',
    'compact',
  ]);
  expect(getAdapter('copilot')?.newSessionId?.()).toMatch(/^[0-9a-f-]{36}$/);
});

it('finds the sentence inside a failure', () => {
  expect(asErrorText({ name: 'X', data: { message: 'A sentence.' } })).toBe('A sentence.');
  // Here error is an object, not a text, so the sentence is found only by the last attempt, one
  // layer down.
  expect(asErrorText({ error: { message: 'Session expired.' } })).toBe('Session expired.');
  // Without any sentence the whole value is shown as JSON, so its code isn't lost.
  expect(asErrorText({ code: 42 })).toBe('{"code":42}');
  // Neither is a record, and asText replaces both with an empty text before turning it into JSON.
  expect(asErrorText(null)).toBe(asErrorText(undefined));
  // The ellipsis counts towards the limit: 61 characters become 59 and the mark, 60 in all.
  expect(trunc('x'.repeat(61), 60)).toBe(`${'x'.repeat(59)}…`);
});
