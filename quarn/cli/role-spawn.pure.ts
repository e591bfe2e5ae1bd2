import type { RoleAgent } from '@/common/agents/agent-ids.pure';

/** The command lines of a teammate's own short run: one prompt in, one text out, no terminal. */

export interface RoleSpawnOptions {
  model?: string;
  effort?: string;
  readOnly?: boolean;
  /** The file with the teammate's MCP servers, for tools that take one. */
  mcpConfigPath?: string;
  /** The same as arguments, for Codex. */
  mcpArgs?: readonly string[];
  /** Whether the installed tool knows a flag that older versions refuse. */
  supports?: (command: string, flag: string) => boolean;
}

export interface RoleSpawn {
  command: string;
  args: string[];
}

/** Each tool's own way to change nothing. An agent that isn't here can't be sent to only look. */
export const READ_ONLY_ARGS: Partial<Record<RoleAgent, readonly string[]>> = {
  claude_code: ['--permission-mode', 'plan'],
  codex: ['--sandbox', 'read-only'],
  opencode: ['--agent', 'plan'],
  cursor: ['--mode', 'plan'],
  copilot: ['--plan'],
};

const PROMPT_FROM_STDIN: ReadonlySet<RoleAgent> = new Set(['claude_code', 'codex', 'opencode']);

/** Whether the prompt goes to standard input, clear of the limits of a command line. */
export const rolePromptFromStdin = (agent: RoleAgent) => PROMPT_FROM_STDIN.has(agent);

/** Nothing for an agent that only runs as part of a task. */
export function spawnSpec(
  agent: RoleAgent,
  prompt: string,
  options: RoleSpawnOptions = {},
): RoleSpawn | undefined {
  const { model, effort, mcpConfigPath, mcpArgs = [], supports = () => false } = options;
  const given = (flag: string, value: string | undefined) => (value ? [flag, value] : []);
  const readOnly = options.readOnly ? (READ_ONLY_ARGS[agent] ?? []) : [];
  switch (agent) {
    case 'claude_code':
      return {
        command: 'claude',
        args: [
          '-p',
          '--output-format',
          'json',
          ...given('--model', model),
          ...(supports('claude', '--effort') ? given('--effort', effort) : []),
          ...given('--mcp-config', mcpConfigPath),
          ...readOnly,
        ],
      };
    case 'codex':
      return {
        command: 'codex',
        args: ['exec', '--skip-git-repo-check', ...given('-m', model), ...mcpArgs, ...readOnly, '-'],
      };
    case 'opencode':
      return {
        command: 'opencode',
        args: ['run', ...given('--model', model), ...given('--variant', effort), ...readOnly],
      };
    case 'cursor':
      return {
        command: 'cursor-agent',
        args: ['-p', prompt, '--trust', ...given('--model', model), ...readOnly],
      };
    case 'copilot':
      return {
        command: 'copilot',
        args: [
          '-p',
          prompt,
          '--allow-all-tools',
          '--no-ask-user',
          '--no-color',
          ...['--allow-all-paths', '--silent'].filter((flag) => supports('copilot', flag)),
          ...(mcpConfigPath ? ['--additional-mcp-config', `@${mcpConfigPath}`] : []),
          ...given('--model', model),
          ...readOnly,
        ],
      };
    default:
      return undefined;
  }
}

/** The text inside a tool's JSON answer, when it has one. */
export function extractText(value: unknown): string | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const answer = value as Record<string, unknown>;
  return [answer.result, answer.text, answer.output, answer.message].find(
    (field): field is string => typeof field === 'string',
  );
}
