/*
 * Checks how the printed answers of agent tools become model lists, and which opencode program is
 * chosen. The parsers get text directly, listAgentModels runs against fake tools, and observed
 * models go through a real file in a temporary home. The list cache and the result of the opencode
 * search outlive a single call, so the order of calls within a test matters.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { type FakeAgents, fakeAgents } from '@/test/fake-agents';
import { listAgentModels } from './agent-models';
import { parseCodexCatalog, parseLabeledLines, parseTokenLines } from './agent-models.pure';
import { observedModels, rememberObservedModels } from './observed-models';
import {
  bundledOpencodePath,
  findOpencode,
  opencodeBin,
  opencodePath,
  resetOpencodeBinCache,
} from './opencode-bin';

/**
 * Made while the file loads, because a describe body below already joins a path onto it before
 * beforeAll runs.
 */
const home = mkdtempSync(join(tmpdir(), 'agent-models-'));
let agents: FakeAgents;
/** These tools know their models without a cloud. */
const list = (agent: string, options?: { force: boolean }) =>
  listAgentModels({} as UpstreamLike, agent, options);
beforeAll(() => {
  vi.stubEnv('HOME', home);
  agents = fakeAgents({ only: ['codex', 'opencode', 'cursor-agent'] });
});
afterAll(() => {
  agents.remove();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

describe('what the tools print', () => {
  // The heading has no dash, and the hint has more than one word before its dash, so neither
  // matches a row; the second auto loses to the first.
  const cursor =
    'Available models\n\nauto - Auto (default)\nopus[context=1m] - Opus, 1M\nauto - Again\n\nTip: use --model <id> - or /model in a session.';

  it('is read as models, and never as prose', () => {
    expect(parseLabeledLines(cursor)).toEqual([
      { value: 'auto', label: 'Auto (default)' },
      { value: 'opus[context=1m]', label: 'Opus, 1M' },
    ]);
    // Bold codes put an escape character in front of each id, and an id must start with a letter
    // or digit, so all three rows are dropped. Once stripped they give two models, the repeated
    // auto counting once.
    const coloured = cursor.replace(/^(\S+) - /gm, '\u001b[1m$1\u001b[0m - ');
    expect(parseLabeledLines(coloured)).toEqual([]);
    expect(parseLabeledLines(stripAnsi(coloured))).toHaveLength(2);
    expect(
      parseTokenLines('zai-coding-plan/glm-5.2\r\nanthropic/claude-opus-5\nanthropic/claude-opus-5\nlocal'),
    ).toEqual([
      { value: 'zai-coding-plan/glm-5.2', label: 'glm-5.2', group: 'zai-coding-plan' },
      { value: 'anthropic/claude-opus-5', label: 'claude-opus-5', group: 'anthropic' },
      { value: 'local', label: 'local' },
    ]);
    for (const text of ['Something went wrong.', '']) {
      expect([...parseTokenLines(text), ...parseLabeledLines(text), ...parseCodexCatalog(text)]).toEqual([]);
    }
  });

  it('is sorted, and keeps hidden models hidden', () => {
    const models = [
      { slug: 'last', visibility: 'list' },
      { slug: 'second', visibility: 'list', priority: 2, display_name: ' ' },
      { slug: 'alias', visibility: 'hide', priority: 0 },
      { slug: 'new', visibility: 'preview', priority: 0 },
      { slug: 'first', visibility: 'list', priority: 1, display_name: 'First', description: 'Fast' },
    ];
    // The level without an effort is dropped. The model deep copies last and so has no priority
    // either: both rank as Number.MAX_VALUE, compare as 0, and the stable sort leaves them in
    // input order.
    const levels = { supported_reasoning_levels: [{ effort: 'low' }, { effort: 'high' }, {}] };
    expect(
      parseCodexCatalog(JSON.stringify({ models: [...models, { ...models[0], ...levels, slug: 'deep' }] })),
    ).toEqual([
      { value: 'first', label: 'First', description: 'Fast' },
      { value: 'second', label: 'second' },
      { value: 'last', label: 'last' },
      { value: 'deep', label: 'deep', efforts: ['low', 'high'] },
    ]);
  });
});

it('asks a tool once in a while, and says why there is no list', async () => {
  const asked = () => agents.calls('codex').filter(({ args }) => args[0] === 'debug').length;
  expect((await list('codex')).models?.length).toBeGreaterThan(0);
  await list('codex');
  expect(asked()).toBe(1);
  await list('codex', { force: true });
  expect(asked()).toBe(2);

  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const answers = [
    [{ exitCode: 1, stderr: 'Please log in' }, 'cursor-agent models failed to run'],
    [{ stdout: 'Nothing here\nat all' }, 'parsed 0 models from 20 bytes; starts: Nothing here ⏎ at all'],
    [{ stdout: ' ' }, 'the CLI answered with nothing'],
  ] as const;
  // No force is needed between the answers, since an answer without models is never cached.
  for (const [models, why] of answers) {
    agents.answers('cursor-agent', { models });
    expect(await list('cursor')).toEqual({ models: null, diagnostic: why });
  }
  // The first answer's warning is still the last one: the other two runs succeed and merely parse
  // to nothing, which run() doesn't log.
  expect(warning.mock.lastCall?.[0]).toContain('Please log in');
  warning.mockRestore();
});

it('offers what runs have shown, for a tool without a list', async () => {
  expect(await list('copilot')).toEqual({
    models: null,
    diagnostic: 'no lister: this CLI publishes no model list',
  });
  // Trimming makes the two spellings of b one, and the empty string and the number are dropped,
  // which leaves b and auto. Giving the same names again, in another order, or no usable name at
  // all, returns false.
  expect(await rememberObservedModels('copilot', [' b ', 'auto', 'b', '', 7])).toBe(true);
  expect(await rememberObservedModels('copilot', ['b', 'auto'])).toBe(false);
  expect(await rememberObservedModels('copilot', ['', null])).toBe(false);
  expect((await observedModels('copilot'))?.models).toEqual(['b', 'auto']);
  expect((await list('copilot')).models?.map(({ value }) => value)).toEqual(['auto', 'b']);

  // A file that can't be parsed reads as nothing observed, and remembering a model works again
  // afterwards.
  writeFileSync(join(home, '.brimlet/observed-models.json'), 'not json');
  expect(await observedModels('copilot')).toBeNull();
  expect(await rememberObservedModels('copilot', ['c'])).toBe(true);
});

describe.skipIf(process.platform === 'win32')('the shipped agent program', () => {
  const resources = join(home, 'resources');
  // The place within a folder is fixed, so a second call for the same folder replaces the program
  // there.
  const program = (folder: string, script: string) => {
    const path = join(folder, 'opencode/opencode.exe');
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
    return path;
  };
  // Without the reset, a search could answer with what an earlier one found, before the programs
  // were changed.
  const find = async () => {
    resetOpencodeBinCache();
    return (await findOpencode())?.source;
  };
  beforeEach(() => {
    vi.stubEnv('BRIMLET_OPENCODE', program(join(home, 'own'), 'echo 9.9.9'));
    mkdirSync(join(resources, 'quarn'), { recursive: true });
    Object.assign(process, { resourcesPath: resources });
    // Vitest runs the returned function as the cleanup after each test.
    return () => {
      Object.assign(process, { resourcesPath: undefined });
      resetOpencodeBinCache();
    };
  });

  it("takes a developer's own, then the shipped one, then the system's", async () => {
    const shipped = program(resources, 'echo 1.0.0');
    expect(await find()).toBe('override');
    vi.stubEnv('BRIMLET_OPENCODE', undefined);
    expect(await find()).toBe('bundled');
    expect(opencodeBin()).toMatchObject({ path: shipped, version: '1.0.0' });
    expect(await bundledOpencodePath({ isPackaged: true, resourcesPath: home })).toBeNull();

    program(resources, 'exit 1');
    // Array elements are evaluated from left to right, so the search is over before opencodePath()
    // is read.
    expect([await find(), opencodePath()]).toEqual(['system', 'opencode']);
    agents.answers('opencode', { '--version': { exitCode: 1 } });
    expect([await find(), opencodeBin(), opencodePath()]).toEqual([undefined, null, 'opencode']);
  });
});
