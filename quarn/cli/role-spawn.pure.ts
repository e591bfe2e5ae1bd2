import { ROLE_AGENTS, type RoleAgent } from '@/common/agents/agent-ids.pure';
import { AGENT_TOOLS } from '@/common/agents/tools';
import { anyText, recordOf } from '@/common/daemon/json.pure';

/** The command lines of a teammate's own short run: one prompt in, one text out, no terminal. */

export interface RoleSpawnOptions {
  model?: string;
  effort?: string;
  readOnly?: boolean;
  /** The file with the teammate's MCP servers, for tools that take one. */
  mcpConfigPath?: string;
  /** What the tool is told of them beside it. */
  mcpArgs?: readonly string[];
  /** Whether the installed tool knows a flag that older versions refuse. */
  supports?: (command: string, flag: string) => boolean;
}

export interface RoleSpawn {
  command: string;
  args: string[];
}

const given = (flag: string, value: string | undefined) => (value ? [flag, value] : []);

/**
 * While Claude Code plans, it would let a model judge whether a command may run. That lets some of them write, and ends
 * the whole turn in an error where the account doesn't have it.
 */
export const planSettings = (supports: RoleSpawnOptions['supports']) =>
  supports?.('claude', '--settings') ? ['--settings', '{"useAutoModeDuringPlan":false}'] : [];

/** What the owner attaches or points at may lie anywhere, and nobody is there to let Claude Code read it. */
export const readingAnywhere = (supports: RoleSpawnOptions['supports']) =>
  supports?.('claude', '--allowedTools') ? ['--allowedTools', 'Read'] : [];

/** Otherwise Codex is taught to ask for what its sandbox refuses, which nobody is there to allow, and tells the owner to. */
export const ASKING_NOBODY = ['-c', 'approval_policy="never"'];

interface RoleCommand {
  /** The prompt goes to standard input, clear of the limits of a command line. */
  fromStdin?: true;
  args(prompt: string, options: RoleSpawnOptions, readOnly: readonly string[]): string[];
}

/** Null for an agent that only runs as part of a task. */
const COMMANDS: Readonly<Record<RoleAgent, RoleCommand | null>> = {
  claude_code: {
    fromStdin: true,
    args: (_, { model, effort, mcpConfigPath, mcpArgs = [], supports }, readOnly) => [
      ...mcpArgs,
      ...readingAnywhere(supports),
      '-p',
      '--output-format',
      'json',
      ...given('--model', model),
      ...(supports?.('claude', '--effort') ? given('--effort', effort) : []),
      ...given('--mcp-config', mcpConfigPath),
      ...(readOnly.length > 0 ? planSettings(supports) : []),
      ...readOnly,
    ],
  },
  codex: {
    fromStdin: true,
    args: (_, { model, mcpArgs = [] }, readOnly) => [
      'exec',
      '--skip-git-repo-check',
      ...ASKING_NOBODY,
      ...given('-m', model),
      ...mcpArgs,
      ...readOnly,
      '-',
    ],
  },
  opencode: {
    fromStdin: true,
    args: (_, { model, effort }, readOnly) => [
      'run',
      ...given('--model', model),
      ...given('--variant', effort),
      ...readOnly,
    ],
  },
  brimlet_code: null,
  cursor: {
    args: (prompt, { model }, readOnly) => ['-p', prompt, '--trust', ...given('--model', model), ...readOnly],
  },
  copilot: {
    args: (prompt, { model, mcpConfigPath, supports }, readOnly) => [
      '-p',
      prompt,
      ...(readOnly.length > 0 ? [] : ['--allow-all-tools']),
      '--no-ask-user',
      '--no-color',
      ...['--allow-all-paths', '--silent'].filter((flag) => supports?.('copilot', flag)),
      ...(mcpConfigPath ? ['--additional-mcp-config', `@${mcpConfigPath}`] : []),
      ...given('--model', model),
      ...readOnly,
    ],
  },
};

/** Agents that can be sent to only look. */
export const LOOKOUTS: readonly RoleAgent[] = ROLE_AGENTS.filter((agent) => COMMANDS[agent]);

export const rolePromptFromStdin = (agent: RoleAgent) => COMMANDS[agent]?.fromStdin === true;

export function spawnSpec(
  agent: RoleAgent,
  prompt: string,
  options: RoleSpawnOptions = {},
): RoleSpawn | undefined {
  const command = COMMANDS[agent];
  const { bin, readOnlyArgs } = AGENT_TOOLS[agent];
  return command
    ? { command: bin, args: command.args(prompt, options, options.readOnly ? readOnlyArgs : []) }
    : undefined;
}

/** The text inside a tool's JSON answer, when it has one. */
export function extractText(value: unknown): string | undefined {
  const { result, text, output, message } = recordOf(value);
  return anyText(result) ?? anyText(text) ?? anyText(output) ?? anyText(message);
}
