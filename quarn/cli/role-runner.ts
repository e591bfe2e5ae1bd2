import type { McpConnection, RoleConfig } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { AGENT_TOOLS } from '@/common/agents/tools';
import { getAdapter } from '@/quarn/daemon/agents/agent-adapters';
import { promptFor } from '@/quarn/daemon/agents/long-prompt';
import { type McpWiring, mergeOpencodeConfig, wireMcpFor } from '@/quarn/daemon/agents/mcp-wiring';
import { turnGitEnv } from '@/quarn/daemon/shipping/git-bin';
import { withBrimletPathAsync } from './brimlet-path';
import { cliSupportsFlag, ensureCliFlags } from './cli-flags';
import { PLAIN_OUTPUT_ENV, stripAnsi } from './plain-output.pure';
import { buildPrompt, type PromptOptions, type PromptRole } from './role-prompt.pure';
import { extractText, LOOKOUTS, rolePromptFromStdin, spawnSpec } from './role-spawn.pure';
import { runAgentTool } from './run-agent-tool';

const RUN_TIMEOUT_MS = 300_000;

export interface RoleRunOptions {
  agent: RoleAgent;
  cwd: string;
  /** Overrides the teammate's own. */
  model?: string;
  effort?: string;
  /** Look and report, change nothing. Refused for an agent that can't be held to it. */
  readOnly?: boolean;
  timeoutMs?: number;
  /** Ends the run with everything it started. */
  signal?: AbortSignal;
  /** What else the prompt teaches. Skills are named without description unless `skillIndex` has them. */
  prompt?: PromptOptions;
}

export interface RoleRunResult {
  role: string;
  output: string;
  /** The tool's complaints, or why it never ran. */
  stderr: string;
  /** 0 when the run succeeded. */
  exitCode: number;
  durationMs: number;
}

/**
 * Lets one teammate do a piece of work in a process of its own and hands back what it said. Always
 * resolves: a failed run is a result with its exit code and what was said until then.
 */
export async function runRole(
  role: PromptRole & Pick<RoleConfig, 'role'> & Partial<Pick<RoleConfig, 'model' | 'mcp'>>,
  task: string,
  options: RoleRunOptions,
): Promise<RoleRunResult> {
  const { agent, readOnly, signal, timeoutMs = RUN_TIMEOUT_MS } = options;
  const started = Date.now();
  const result = (output: string, stderr: string, exitCode: number): RoleRunResult => ({
    role: role.role,
    output,
    stderr,
    exitCode,
    durationMs: Date.now() - started,
  });
  if (readOnly && !LOOKOUTS.includes(agent)) {
    return result('', `${agent} can't be kept from changing things, so it can't be sent to only look.`, 1);
  }

  const servers = enabledMcp(role);
  const wiring = servers.length > 0 ? wireMcpFor(agent, servers) : undefined;
  const adapter = getAdapter(agent)!;
  let handed: Awaited<ReturnType<typeof promptFor>> | undefined;
  try {
    const free = await environment(wiring, options.prompt?.ownFolders);
    await ensureCliFlags(AGENT_TOOLS[agent].bin, free);
    const whole = buildPrompt(role, task, {
      ...options.prompt,
      mcpInPreamble: wiring?.wired ? [] : servers,
    });
    handed = await promptFor(adapter, whole, free);
    const { prompt } = handed;
    const spawn = spawnSpec(agent, prompt, {
      model: options.model ?? role.model,
      effort: options.effort,
      readOnly,
      mcpConfigPath: wiring?.configPath,
      mcpArgs: wiring?.extraArgs,
      supports: cliSupportsFlag,
    });
    if (!spawn) return result('', `${agent} works on tasks only. Choose another agent for this.`, 1);

    const held = readOnly ? await adapter.lookingOnly?.(free, false) : undefined;
    const run = await runAgentTool(spawn.command, [...spawn.args, ...(held?.args ?? [])], {
      cwd: options.cwd,
      env: held?.env ?? free,
      input: rolePromptFromStdin(agent) ? prompt : undefined,
      timeoutMs,
      signal,
    });
    if (signal?.aborted) return result(stripAnsi(run.stdout), 'Stopped by the owner.', 130);
    if (run.error) return result('', `Could not start ${spawn.command}: ${run.error.message}`, 127);
    const late = run.timedOut ? `\nStopped after ${Math.round(timeoutMs / 1000)} seconds.` : '';
    return result(
      readable(stripAnsi(run.stdout)),
      stripAnsi(run.stderr) + late,
      run.timedOut ? 124 : (run.code ?? 1),
    );
  } finally {
    wiring?.cleanup();
    await handed?.cleanup();
  }
}

/** The servers a teammate really has. */
export function enabledMcp(role: { mcp?: readonly McpConnection[] }): McpConnection[] {
  return role.mcp?.filter(({ name, enabled }) => name.trim() && enabled) ?? [];
}

async function environment(
  wiring: McpWiring | undefined,
  ownFolders?: readonly string[],
): Promise<NodeJS.Dict<string>> {
  const env: NodeJS.Dict<string> = {
    ...turnGitEnv(await withBrimletPathAsync(), ownFolders),
    ...PLAIN_OUTPUT_ENV,
    ...wiring?.env,
  };
  const config = mergeOpencodeConfig(env.OPENCODE_CONFIG_CONTENT, wiring?.configJson);
  if (config !== undefined) env.OPENCODE_CONFIG_CONTENT = config;
  return env;
}

/** Some tools answer in JSON; what counts is the text in it. */
function readable(stdout: string): string {
  try {
    return extractText(JSON.parse(stdout.trim())) ?? stdout;
  } catch {
    return stdout;
  }
}
