import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { McpConnection } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { offeredAgent } from '@/common/agents/tools';
import { isRecord } from '@/common/daemon/json.pure';
import { envWithAgentPath } from '@/quarn/cli/agent-path';
import { execTargetFor } from '@/quarn/cli/exec-target.pure';

/**
 * The MCP servers of a role reach whichever tool draws the step, for that one run and without touching
 * the tool's own configuration. Their variables hold keys, so they never stand on a command line, which
 * every program on the computer can read.
 */
export interface McpWiring {
  servers: readonly McpConnection[];
  /** False: name the servers in the prompt instead. */
  wired: boolean;
  /** Claude Code, Copilot: becomes the adapter's `mcpConfigPath`. */
  configPath?: string;
  /** Claude Code, Codex: options that go in front of all others. */
  extraArgs?: string[];
  /** Codex: variables to lay over the child's environment, for the servers it starts. */
  env?: Record<string, string>;
  /** OpenCode: to be merged into `OPENCODE_CONFIG_CONTENT`. */
  configJson?: Record<string, unknown>;
  /** Call it once when the run has ended. */
  cleanup: () => void;
}

/** Hands the servers to a tool in the way it takes them. Never throws. */
export function wireMcpFor(agentId: string, servers: readonly McpConnection[]): McpWiring {
  const none: McpWiring = { servers, wired: false, cleanup: () => {} };
  const agent = offeredAgent(agentId);
  if (servers.length === 0 || !agent) return none;
  try {
    const handed = WIRES[agent]?.(process.platform === 'win32' ? servers.map(withoutBatchFile) : servers);
    return handed ? { ...none, wired: true, ...handed } : none;
  } catch {
    return none;
  }
}

/** Windows starts no batch file by itself, such as `npx`, and not every tool knows a way around that. */
function withoutBatchFile(server: McpConnection): McpConnection {
  if (!server.command) return server;
  const { via, command, args, env } = execTargetFor(server.command, server.args ?? [], {
    env: envWithAgentPath(),
  });
  if (via === 'cmd' || via === 'unresolved') return server;
  return { ...server, command, args, env: { ...env, ...server.env } };
}

/** Gives nothing when none of the servers is usable. */
type Wire = (servers: readonly McpConnection[]) => Partial<McpWiring> | undefined;

const wireOpencode: Wire = (servers) => {
  const configJson = opencodeConfig(servers);
  return hasEntries(configJson.mcp) ? { configJson } : undefined;
};

/** Null for a tool that takes none per run. */
const WIRES: Readonly<Record<RoleAgent, Wire | null>> = {
  claude_code: (servers) => ({
    ...configFile(servers),
    // It asks before every call, and refuses it where nobody can answer. The owner chose these servers.
    extraArgs: servers.flatMap(({ name }) => ['--allowedTools', `mcp__${safeName(name)}`]),
  }),
  copilot: configFile,
  codex: (servers) => {
    const { extraArgs, env } = codexServers(servers);
    return extraArgs.length > 0 ? { extraArgs, env } : undefined;
  },
  opencode: wireOpencode,
  brimlet_code: wireOpencode,
  cursor: null,
};

function configFile(servers: readonly McpConnection[]): Pick<McpWiring, 'configPath' | 'cleanup'> {
  const folder = mkdtempSync(join(tmpdir(), 'brimlet-mcp-'));
  const cleanup = () => {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // The system clears its temporary folder itself.
    }
  };
  const configPath = join(folder, 'mcp.json');
  try {
    writeFileSync(configPath, JSON.stringify(buildMcpConfig(servers)), { mode: 0o600 });
  } catch (error) {
    cleanup();
    throw error;
  }
  return { configPath, cleanup };
}

/** The document that Claude Code and Copilot read. A server without what its transport needs is left out. */
function buildMcpConfig(servers: readonly McpConnection[]): { mcpServers: Record<string, object> } {
  const entries = servers.flatMap(({ name, transport, url, command, args, env }): [string, object][] => {
    if (transport === 'http' || transport === 'sse') return url ? [[name, { type: transport, url }]] : [];
    const entry = { command, ...(args?.length && { args }), ...(hasEntries(env) && { env }) };
    return command ? [[name, entry]] : [];
  });
  return { mcpServers: Object.fromEntries(entries) };
}

function codexServers(servers: readonly McpConnection[]): {
  extraArgs: string[];
  env: Record<string, string>;
} {
  const extraArgs: string[] = [];
  const shared: Record<string, string> = {};
  for (const { server, transport, url, command, args = [], env = {} } of withSafeNames(servers)) {
    const set = (key: string, value: string) => extraArgs.push('-c', `mcp_servers.${server}.${key}=${value}`);
    const target = transport === 'stdio' ? command : url;
    if (!target) continue;
    set(transport === 'stdio' ? 'command' : 'url', toml(target));
    // Newer versions ask before every call, and refuse it where nobody can answer. The owner chose these servers.
    set('default_tools_approval_mode', toml('approve'));
    if (transport !== 'stdio') continue;
    if (args.length > 0) set('args', tomlList(args));
    // Codex passes variables on by name. Two servers with the same name and other values can't share one.
    const [own, passed] = split(Object.entries(env), ([key, value]) => (shared[key] ?? value) !== value);
    for (const [key, value] of passed) shared[key] = value;
    if (passed.length > 0) set('env_vars', tomlList(passed.map(([key]) => key)));
    if (own.length > 0)
      set('env', `{${own.map(([key, value]) => `${safeName(key)} = ${toml(value)}`).join(', ')}}`);
  }
  return { extraArgs, env: shared };
}

function opencodeConfig(servers: readonly McpConnection[]): { mcp: Record<string, object> } {
  const named = withSafeNames(servers);
  const entries = named.flatMap(({ server, transport, url, command, args = [], env }): [string, object][] => {
    if (transport !== 'stdio') return url ? [[server, { type: 'remote', url, enabled: true }]] : [];
    const entry = {
      type: 'local',
      command: [command, ...args],
      ...(hasEntries(env) && { environment: env }),
      enabled: true,
    };
    return command ? [[server, entry]] : [];
  });
  return { mcp: Object.fromEntries(entries) };
}

/**
 * Adds a run's servers to an inline configuration. What stands there wins every key it defines, so that a
 * tool can never take away the managed model's credential.
 */
export function mergeOpencodeConfig(
  existing: string | undefined,
  fragment: object | undefined,
): string | undefined {
  if (!fragment) return existing;
  if (!existing) return JSON.stringify(fragment);
  let current: unknown;
  try {
    current = JSON.parse(existing);
  } catch {
    return existing;
  }
  if (!isRecord(current)) return existing;
  const added = fragment as Record<string, unknown>;
  const merged = { ...added, ...current };
  if (isRecord(added.mcp) && isRecord(current.mcp)) merged.mcp = { ...added.mcp, ...current.mcp };
  return JSON.stringify(merged);
}

const hasEntries = (value: object | undefined): boolean => Object.keys(value ?? {}).length > 0;

/** A dot would open a table of its own. */
const safeName = (name: string): string => name.replace(/[^\w-]/g, '_');

/** Names in other letters can come out alike, and two servers under one name would share their settings. */
function withSafeNames(servers: readonly McpConnection[]): (McpConnection & { server: string })[] {
  const taken = new Set<string>();
  return servers
    .filter(({ name }) => name !== '')
    .map((connection) => {
      const own = safeName(connection.name);
      let server = own;
      for (let count = 2; taken.has(server); count++) server = `${own}_${count}`;
      taken.add(server);
      return { ...connection, server };
    });
}

const ESCAPES: Readonly<Record<string, string>> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' };

/** Always quoted, so that no value can become another setting. */
const toml = (value: string): string =>
  `"${value.replace(/[\\"]/g, '\\$&').replace(/[\n\r\t]/g, (char) => ESCAPES[char] ?? char)}"`;
const tomlList = (values: readonly string[]): string => `[${values.map(toml).join(', ')}]`;

function split<T>(items: readonly T[], test: (item: T) => boolean): [T[], T[]] {
  return [items.filter(test), items.filter((item) => !test(item))];
}
