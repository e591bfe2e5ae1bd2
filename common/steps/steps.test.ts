/*
 * Covers how a recorded step is read: its command line cut into words and commands, a call that
 * hands work to another agent tool, and the skill, server or reference it used. Most cases are
 * rows of input and expected result. Those that expect null matter as much as the others, since
 * they keep a mere likeness from counting as evidence.
 */
import { describe, expect, it } from 'vitest';
import type { RoleReference } from '@/common/agents/agent-config';
import { cpuTime } from '@/test/cpu-time';
import { argsOf, commandSegments } from './shell-words.pure';
import { classifyStepResource, stepResource } from './step-resource.pure';
import { detectSubagentCommand } from './subagent-command.pure';

describe('command lines', () => {
  // The empty pair of quotes still makes a word, and quoted text joins what touches it: `--to='a
  // b'c` is one word. In `C:\work` the backslash stays, as it stands before neither a blank nor a
  // quote.
  it.each([
    ['bash -lc "npm test"', ['bash', '-lc', 'npm test']],
    [String.raw`say "it's \"so\"" --to='a b'c`, ['say', `it's "so"`, '--to=a bc']],
    [String.raw`python C:\work\run.py ""`, ['python', String.raw`C:\work\run.py`, '']],
    [`don't stop`, [`don't`, 'stop']],
  ])('reads the words of %s', (command, words) => {
    expect(argsOf(command)).toEqual(words);
  });

  it('finds commands in substitutions, not in quoted text', () => {
    // The double quotes hold a `$(`, so only the quote marks are stepped over and the cut leaves
    // `A="` behind. `"a|b"` holds none and is skipped whole. The `&` of `2>&1` cuts like any
    // other, hence the lone `1`.
    expect(commandSegments(`A="$(codex exec 'x')"; grep "a|b" f & run 2>&1`)).toEqual([
      'A="',
      `codex exec 'x')"`,
      'grep "a|b" f',
      'run 2>',
      '1',
    ]);
  });

  it('reads long hostile input in time', () => {
    const took = cpuTime(() => {
      // Going over 100,000 characters anew from each of them would take about 5 billion steps, so
      // a scan that starts over at every quote shows up here.
      for (const text of ['"'.repeat(100_000), `\\"'`.repeat(50_000), '"$('.repeat(50_000)]) {
        commandSegments(text);
        argsOf(text);
      }
    });
    expect(took).toBeLessThan(5_000);
  });
});

describe('work handed to another agent tool', () => {
  it.each([
    [
      `codex exec -s workspace-write --json 'review the ERP order flow'`,
      'codex',
      'review the ERP order flow',
    ],
    [`PORT=3000 npx -y @openai/codex exec 'do the thing'`, 'codex', 'do the thing'],
    ['/opt/homebrew/bin/claude -p "fix the header"', 'claude_code', 'fix the header'],
    ['opencode run "add tests; then run them" &', 'opencode', 'add tests; then run them'],
  ])('recognises %s', (command, agent, prompt) => {
    expect(detectSubagentCommand(command)).toMatchObject({ agent, kind: 'cli', prompt, probe: false });
  });

  it.each(['codex exec --help 2>&1 | head -50', 'claude --version', 'codex login status'])(
    'knows %s for a mere question',
    (command) => {
      const found = detectSubagentCommand(command);
      expect(found).toMatchObject({ probe: true });
      // `toMatchObject` lets extra keys pass, so the missing prompt needs a check of its own.
      expect(found).not.toHaveProperty('prompt');
    },
  );

  // A tool's name inside a path or a quoted pattern, as in `tail -30 /tmp/codex-run.log`, is no
  // call of that tool.
  it.each([
    'cd /tmp && gemini -p "summarise the log"',
    'tail -30 /tmp/codex-run.log',
    'sleep 25; tail -f /tmp/codex-run.log',
    'grep -rE "foo|codex exec" src/',
    'rm -rf ./gemini-output',
    'cursor .',
    'npm run dev > /tmp/smart-erp-dev.log 2>&1',
    '',
  ])('is not misled by %j', (command) => {
    expect(detectSubagentCommand(command)).toBeNull();
  });
});

describe('what a step used', () => {
  const reference = (kind: RoleReference['kind'], value: string, description?: string): RoleReference => ({
    id: 'r',
    kind,
    value,
    ...(description && { description }),
  });
  const brand = reference('folder', '/Users/x/proj/docs/brand', 'The brand guide');
  // The slash at the end is dropped for the comparison, so `/b/42/cards/7` matches, while the
  // label keeps the address as given.
  const board = reference('url', 'https://boards.example.org/b/42/');

  it.each([
    [
      'mcp__linear__create_issue',
      { file: brand.value },
      { kind: 'mcp', label: 'linear', detail: 'create issue' },
    ],
    ['mcp__linear', {}, { kind: 'mcp', label: 'linear' }],
    ['Skill', { skill: 'brand-voice' }, { kind: 'skill', label: 'brand-voice' }],
    [
      'Read',
      { file_path: '/Users/x/proj/.claude/skills/invoice-check/SKILL.md' },
      {
        kind: 'skill',
        label: 'invoice-check',
        detail: '/Users/x/proj/.claude/skills/invoice-check/SKILL.md',
      },
    ],
    [
      'Bash',
      { command: `/bin/zsh -lc "cat a.md && sed -n '1,9p' .claude/skills/brimlet/SKILL.md; ls"` },
      { kind: 'skill', label: 'brimlet', detail: '.claude/skills/brimlet/SKILL.md' },
    ],
    ['Bash', { command: 'cat ~/work/skills/brand-voice/SKILL.md' }, { kind: 'skill', label: 'brand-voice' }],
    [
      'Read',
      { file_path: `${brand.value}/logo.svg` },
      { kind: 'reference', label: 'The brand guide', detail: brand.value },
    ],
    [
      'Fetch',
      { urls: ['https://boards.example.org/b/42/cards/7'] },
      { kind: 'reference', label: board.value },
    ],
    ['Read', { file_path: '/Users/x/proj/docs/branding/notes.md' }, null],
    ['Read', { file_path: '/Users/x/proj/docs/anything.md' }, null],
    ['Say', { text: 'see boards.example.org' }, null],
    ['Read', { nested: { file_path: `${brand.value}/logo.svg` } }, null],
    ['Bash', { command: 'npm test' }, null],
    ['Read', undefined, null],
    ['my_crm.find_customer', {}, { kind: 'mcp', label: 'my.crm', detail: 'find customer' }],
    ['my_crm_find_customer', {}, { kind: 'mcp', label: 'my.crm', detail: 'find customer' }],
    ['mystery', {}, null],
  ])('%s with %j used %j', (tool, input, used) => {
    // `docs` comes first and would win over the brand folder if it matched, but a path without a
    // slash needs six characters. `my` and `my.crm` both fit `my_crm_find_customer`; the longer
    // one wins and leaves `find customer` as the detail.
    const references = [reference('folder', 'docs'), brand, board];
    const context = { skills: ['brand-voice'], references, servers: ['my', 'my.crm'] };
    expect(classifyStepResource({ tool, input, context })).toEqual(used);
  });

  it('finds a document by its whole name only', () => {
    const context = { references: [reference('doc', 'Brand guide')] };
    // Both texts contain `brand guide`. Here an `l` follows it, and a letter or digit on either
    // side rules the match out; the full stop in the next text does not.
    expect(classifyStepResource({ input: { text: 'opened Brand guidelines' }, context })).toBeNull();
    expect(classifyStepResource({ input: { text: 'opened Brand guide.' }, context })?.label).toBe(
      'Brand guide',
    );
  });

  it('lets the tag of a recorded step win over the rules', () => {
    const tag = { kind: 'reference', label: 'Handbook' };
    expect(stepResource({ input: { brimlet_resource: tag, brimlet_tool: 'mcp__linear__x' } })).toEqual(tag);
    // Without a tag the rules read the step's own input. Keys that begin with `brimlet_` are left
    // out of the texts, so `invoices` is the only candidate for the skill's name.
    expect(stepResource({ input: { brimlet_tool: 'Skill', skill: 'invoices' } })?.label).toBe('invoices');
    expect(stepResource({})).toBeNull();
  });
});
