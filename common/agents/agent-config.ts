import type { TaskRunner } from '@/common/records/project-task';
import type { RoleAgent } from './agent-ids.pure';
import type { AgentDetection } from './detection';

/** The team of a project, as every part of the app sees it once the stored record has been read. */
export interface AgentConfig {
  /** Null while nobody chose one, or when this build doesn't offer the chosen tool. */
  mainAgent: RoleAgent | null;
  backupAgent: RoleAgent | null;
  mainAgentConfig?: MainAgentSettings;
  backupAgentConfig?: MainAgentSettings;
  roles: RoleConfig[];
}

/** Settings of the manager, one record for its main tool and one for its backup. */
export interface MainAgentSettings {
  /** The manager's own system prompt. */
  instructions?: string;
  model?: string;
  effort?: string;
  mcp?: McpConnection[];
  skills?: string[];
  displayName?: string;
  avatarUrl?: string;
}

/** One teammate the manager can hand work to. */
export interface RoleConfig {
  id: string;
  /** Which part it plays, such as `designer`; `pm` is the manager's own card. */
  role: string;
  /** What it was called before: work that was planned then still goes to it. */
  formerRoles?: string[];
  agent: RoleAgent;
  backupAgent: RoleAgent | null;
  /** The teammate's briefing. */
  instructions?: string;
  enabled: boolean;
  model?: string;
  backupModel?: string;
  effort?: string;
  /** Toolkits of connected apps it may use. Absent means no choice was made; an empty list means none. */
  apps?: string[];
  mcp?: McpConnection[];
  skills?: string[];
  /** What it should read first. */
  references?: RoleReference[];
  advanced?: AdvancedSettings;
  avatarUrl?: string;
}

export interface McpConnection {
  id: string;
  name: string;
  transport: 'stdio' | 'http' | 'sse';
  command?: string;
  args?: string[];
  url?: string;
  env?: Record<string, string>;
  enabled: boolean;
}

export interface RoleReference {
  id: string;
  kind: 'folder' | 'file' | 'url' | 'doc';
  value: string;
  description?: string;
}

/** Additions to the command line and environment of the teammate's tool. */
export interface AdvancedSettings {
  extraArgs?: string[];
  env?: Record<string, string>;
}

/** A team together with what this computer has: who of it works here. */
export interface ResolvedAgents extends AgentConfig {
  /** Where nobody chose, whoever is here. */
  effectiveMainAgent: RoleAgent | null;
  /** What a turn of the manager would run on now; without an agent when nobody could. */
  managerRunsOn: TaskRunner;
  detected: AgentDetection[];
  statuses: Record<string, Pick<AgentDetection, 'installed' | 'authed'>>;
}
