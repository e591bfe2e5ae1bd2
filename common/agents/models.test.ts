/*
 * Checks the texts that people and stored choices pass around: model ids, the names made from
 * them, argument lists and shell commands. Most cases are tables of input and expected output, so
 * a changed rule shows up as the one row it breaks. The last two tests guard quoting, where a slip
 * would split or alter an argument.
 */
import { describe, expect, it } from 'vitest';
import { launchWithPrompt, roleAgentName } from './agent-catalogue';
import { formatArgs, parseArgs } from './argument-text.pure';
import {
  isForeignModel,
  localAgentIdFromModel,
  localAgentModelValue,
  localEffortFromModel,
  localModelFromModel,
} from './model-ids.pure';
import {
  formatModelName,
  getProviderSlugFromGatewayModelId,
  modelName,
  prettyModelName,
} from './model-names.pure';

describe('local model ids', () => {
  it('reads back what it wrote, and every shorter form', () => {
    const parts = (id: string) => [
      localAgentIdFromModel(id),
      localModelFromModel(id),
      localEffortFromModel(id),
    ];
    expect(parts(localAgentModelValue('opencode', 'zai/glm-5.2', 'high'))).toEqual([
      'opencode',
      'zai/glm-5.2',
      'high',
    ]);
    // An empty middle part has to stay in place, or the effort would be read as the model.
    expect(parts('local:claude_code##high')).toEqual(['claude_code', undefined, 'high']);
    for (const id of ['local:codex', 'local:codex#', 'local:codex##']) {
      expect(parts(id)).toEqual(['codex', undefined, undefined]);
    }
    expect(parts('moonshotai/kimi-k2.5')).toEqual([undefined, undefined, undefined]);
  });

  // Foreign needs both vendors known and different. "o10" fails the pattern, which wants one digit
  // and then an end, hyphen or dot; an id with a provider in front names no vendor either.
  it.each([
    ['sonnet', 'codex', true],
    ['gpt-5.4', 'claude_code', true],
    ['o3-mini', 'claude_code', true],
    ['o10', 'claude_code', false],
    ['anthropic/claude-opus-5', 'codex', false],
    ['claude-opus-5', 'opencode', false],
    ['', 'codex', false],
  ])('%s on %s is foreign: %s', (model, agent, foreign) => {
    expect(isForeignModel(model, agent)).toBe(foreign);
  });
});

describe('model names', () => {
  it.each([
    ['openrouter/openai/gpt-4o', 'GPT-4o'],
    ['claude-sonnet-5', 'Claude Sonnet-5'],
    ['sonnet', 'Claude Sonnet-5'],
    ['claude-haiku-4-5', 'Claude Haiku-4 5'],
    ['deepseek/deepseek-r1', 'DeepSeek R1'],
    ['o3-mini', 'O3 Mini'],
    ['qwen3-coder:free', 'Qwen3 Coder (Free)'],
    ['meta-llama/llama-3.3-70b-instruct', 'Llama-3.3 70b Instruct'],
  ])('%s is written %s', (id, name) => {
    expect(prettyModelName(id)).toBe(name);
  });

  it('names models, local agents and providers on task pages', () => {
    expect(formatModelName('moonshotai/kimi-k2.5')).toBe('Kimi K2.5');
    expect(formatModelName('openrouter/openai/gpt-5-mini')).toBe('GPT 5 Mini');
    expect(formatModelName('local:claude_code##high')).toBe('Claude Code');
    // The slug comes back as written; the alias to "z-ai" is applied only when a label or picture
    // is looked up.
    expect(getProviderSlugFromGatewayModelId('vercel/zai/glm-4.6')).toBe('zai');
    expect(modelName('vercel/sonnet')).toBe('sonnet');
    expect(roleAgentName('kimi')).toBe('kimi');
  });
});

it('keeps arguments apart through the text a person edits', () => {
  const table = [
    ['-y', '-y'],
    ['two words', '"two words"'],
    ['{"a": 1}', `'{"a": 1}'`],
    ["it's me", `"it's me"`],
    ['"x"', `'"x"'`],
    [`it's"x"`, `it's"x"`],
    [`say "it's me"`, `"say "'"it'"'s me"'"'`],
    [`'a' "b"`, `"'a' "'"b"'`],
    ['two\nlines', '"two\nlines"'],
    ['', `""''`],
  ];
  const args = table.map(([arg = '']) => arg);
  // All rows are joined into one text, so reading it back also proves that the borders between
  // arguments hold.
  const text = table.map(([, written]) => written).join(' ');
  expect(formatArgs(args)).toBe(text);
  expect(parseArgs(text)).toEqual(args);
  // A lone `""` yields no argument, whereas the `""''` of the table reads back as an empty one. A
  // quote that is never closed stays as a plain character.
  expect(parseArgs(`  a   'b c' "" it's "open`)).toEqual(['a', 'b c', "it's", '"open']);
});

it('hands a prompt to the shell as one word, whatever it holds', () => {
  // Single quotes keep `$HOME` from being expanded; the apostrophe closes them, stands escaped,
  // and opens them again.
  expect(launchWithPrompt('claude', " it's $HOME ")).toBe(String.raw`claude 'it'\''s $HOME'`);
  expect(launchWithPrompt('claude', "it's", 'powershell')).toBe("claude 'it''s'");
  // In cmd a line break would end the command, so it becomes a space, and inside double quotes `&`
  // doesn't start a second command.
  expect(launchWithPrompt('claude', 'say "hi"\r\n& go', 'cmd')).toBe('claude "say ""hi"" & go"');
  // A blank prompt adds no empty argument.
  expect(launchWithPrompt('codex', '  ')).toBe('codex');
});
