import { afterEach, expect, it } from 'vitest';
import { fakeAgents } from '@/test/fake-agents';
import { cliSupportsFlag, ensureCliFlags } from './cli-flags';

const agents = fakeAgents({ only: ['claude', 'opencode', 'copilot'] });
afterEach(() => agents.remove());

it('asks each tool for its help once and knows only the flags that are listed', async () => {
  const env = { ...process.env };
  expect(cliSupportsFlag('claude', '--effort')).toBe(false);
  agents.answers('copilot', { '--help': { stderr: '\x1b[1m--effort-level\x1b[0m <n>', exitCode: 1 } });
  await Promise.all(
    ['claude', 'claude', 'claude', 'opencode', 'copilot', 'cursor-agent'].map((tool) =>
      ensureCliFlags(tool, env),
    ),
  );
  await ensureCliFlags('claude', env);
  expect(agents.calls('claude')).toHaveLength(1);

  const known = (tool: string, ...flags: string[]) => flags.filter((flag) => cliSupportsFlag(tool, flag));
  expect(known('claude', '--effort', '--ALLOWEDTOOLS', '--no-such')).toEqual(['--effort', '--ALLOWEDTOOLS']);
  expect(known('opencode', '--auto', '--effort')).toEqual(['--auto']);
  expect(known('copilot', '--effort', '--effort-level')).toEqual(['--effort-level']);
  expect(known('cursor-agent', '--force')).toEqual([]);
});
