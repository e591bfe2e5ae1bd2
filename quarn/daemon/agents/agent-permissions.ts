import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRoleAgent, type RoleAgent } from '@/common/agents/agent-ids.pure';
import { isRecord } from '@/common/daemon/json.pure';
import { changeUserFile } from '@/quarn/cli/user-file';
import { OPENCODE_CONFIG_SCHEMA } from './gateway-credential';

/**
 * Agents run without a terminal, so a tool's own permission prompt has nobody to answer it. Two tools keep
 * their allow lists in a file of the user's; here the product's command and harmless reads are added to
 * them. The daemon asks the owner about everything risky that the product's command does.
 *
 * What the user wrote stays, and the user's answer to anything wins.
 */
const CURSOR_RULE = 'Shell(brimlet)';

const OPENCODE_CATCH_ALL = '*';
/** Commands that read. */
export const OPENCODE_READS: readonly string[] = [
  'ls *',
  'cat *',
  'head *',
  'tail *',
  'pwd',
  'echo *',
  'which *',
  'wc *',
  'grep *',
  'rg *',
  'git status*',
  'git log*',
  'git diff*',
  'git show*',
];
/** The same, and those that mostly do. */
const OPENCODE_HARMLESS: readonly string[] = [...OPENCODE_READS, 'find *', 'git branch*'];
const OPENCODE_GLOB = 'brimlet *';

/** Call it before a turn of that agent. Never throws, and writes only when something is missing. */
export function ensureAgentPermissions(agentId: string): void {
  if (isRoleAgent(agentId)) ALLOWS_BRIMLET[agentId]?.();
}

/** Null for tools that are told on their command line. */
const ALLOWS_BRIMLET: Readonly<Record<RoleAgent, (() => void) | null>> = {
  claude_code: null,
  codex: null,
  opencode: () => ensureOpencodeAllowsBrimlet(),
  brimlet_code: () => ensureOpencodeAllowsBrimlet(),
  cursor: () => ensureCursorAllowsBrimlet(),
  copilot: null,
};

export const cursorConfigPath = (home = homedir()): string => join(home, '.cursor', 'cli-config.json');

/** In the order in which they are looked for; the first is made when there is none. */
export function opencodeConfigPaths(home = homedir()): string[] {
  const { XDG_CONFIG_HOME, APPDATA } = process.env;
  const config = XDG_CONFIG_HOME?.trim() ? XDG_CONFIG_HOME : join(home, '.config');
  return [
    join(config, 'opencode', 'opencode.json'),
    ...(process.platform === 'win32' && APPDATA?.trim() ? [join(APPDATA, 'opencode', 'opencode.json')] : []),
    join(home, '.opencode.json'),
  ];
}

export function ensureCursorAllowsBrimlet(home = homedir()): void {
  const path = cursorConfigPath(home);
  if (!existsSync(path)) return;
  changeJson(path, (config) => {
    const permissions = isRecord(config.permissions) ? config.permissions : {};
    const { deny, allow } = permissions;
    if (Array.isArray(deny) && deny.some((rule) => String(rule).includes('brimlet'))) return undefined;
    const allowed: unknown[] = Array.isArray(allow) ? allow : [];
    if (allowed.some((rule) => String(rule) === CURSOR_RULE)) return undefined;
    return { ...config, permissions: { ...permissions, allow: [...allowed, CURSOR_RULE] } };
  });
}

export function ensureOpencodeAllowsBrimlet(home = homedir()): void {
  const paths = opencodeConfigPaths(home);
  const path = paths.find((candidate) => existsSync(candidate)) ?? paths[0];
  if (!path) return;
  changeJson(path, (config) => {
    const permission = isRecord(config.permission) ? config.permission : answerForAll(config.permission);
    const own = isRecord(permission.bash)
      ? permission.bash
      : // One word for all of bash, or for everything, is the user's catch-all.
        answerForAll(permission.bash ?? permission[OPENCODE_CATCH_ALL]);
    const bash = withOurRules(own);
    return bash && { ...config, permission: { ...permission, bash } };
  });
}

const answerForAll = (answer: unknown): Record<string, unknown> =>
  typeof answer === 'string' ? { [OPENCODE_CATCH_ALL]: answer } : {};

/**
 * The last rule that matches a command decides, so ours go in front of the user's: every rule the user
 * wrote for a command outranks them. Only a catch-all of the user's must stay before ours, or the
 * product's command would never run. Nothing when no rule is missing.
 */
function withOurRules(own: Record<string, unknown>): Record<string, unknown> | undefined {
  const deniesAll = own[OPENCODE_CATCH_ALL] === 'deny';
  const ours = [OPENCODE_CATCH_ALL, ...(deniesAll ? [] : OPENCODE_HARMLESS), OPENCODE_GLOB];
  const missing = ours.filter((pattern) => !Object.hasOwn(own, pattern)).map((pattern) => [pattern, 'allow']);
  if (missing.length === 0) return undefined;
  const rules = Object.entries(own);
  const after = rules.findIndex(([pattern]) => pattern === OPENCODE_CATCH_ALL) + 1;
  return Object.fromEntries([...rules.slice(0, after), ...missing, ...rules.slice(after)]);
}

/** Rewrites a JSON file of the user's, unless `change` has nothing to add or the file isn't an object. */
function changeJson(
  path: string,
  change: (config: Record<string, unknown>) => Record<string, unknown> | undefined,
): void {
  try {
    changeUserFile(path, (text) => {
      const config: unknown =
        text === '' && !existsSync(path) ? { $schema: OPENCODE_CONFIG_SCHEMA } : JSON.parse(text);
      const changed = isRecord(config) ? change(config) : undefined;
      return changed ? `${JSON.stringify(changed, null, 2)}\n` : text;
    });
  } catch {
    // Unreadable or protected: the worst that follows is the refusal the user had before.
  }
}
