import type { DetectorId, RoleAgent } from './agent-ids.pure';

/** What is known about one agent tool on this computer. */
export interface AgentDetection {
  id: DetectorId;
  /** The command that was tried. */
  bin: string;
  /** Found, and it runs: a command that can't answer its own version doesn't count. */
  installed: boolean;
  version?: string;
  /** `unknown` when the tool leaves no sign that can be trusted; treat it as usable. */
  authed: boolean | 'unknown';
}

export interface CliInstallResult {
  installed: boolean;
  /** Where the `brimlet` command stands, or would. */
  binPath: string;
  version?: string;
  /** Programs started by the app find the command. */
  inAppPathReady?: boolean;
  /** Copies in folders that the agents' own shells search. */
  agentShims?: AgentShim[];
  /** What went wrong. Beside `installed: true` it is an update that failed; the present copy still works. */
  error?: string;
  /** For the user, when there was nothing to install. */
  note?: string;
}

export interface AgentShim {
  file: string;
  ok: boolean;
  error?: string;
}

/** A skill file for Claude Code, a block in AGENTS.md for everyone else. */
export type TeachingKind = 'skill' | 'agents';

export interface TeachingResult {
  agent: string;
  /** The file was written; false too when it was already up to date. */
  copied: boolean;
  from: string;
  to: string;
  kind: TeachingKind;
  merged?: boolean;
  error?: string;
}

export interface RolesInjection {
  to: string;
  kind: TeachingKind;
  changed: boolean;
  roleCount: number;
  error?: string;
}

/** What connecting one agent did. */
export interface AgentConnection {
  agent: string;
  sessionFile: string;
  cli: CliInstallResult;
  teaching: TeachingResult;
}

/** What a page hears after it asked to connect an agent. */
export type ConnectResult =
  | ({ ok: true; detected?: AgentDetection; roles?: RolesInjection } & AgentConnection)
  | { ok: false; error: { code: string; message: string } };

/** What the app has put on this computer for the agents. */
export interface AgentInstallStatus {
  cliInstalled: boolean;
  binPath: string;
  inAppPathReady: boolean;
  shellRcPatched: boolean;
  shellRcFiles: string[];
  sessionPresent: boolean;
  teaching: { claude: boolean };
}

export type AgentUsageStatus =
  | 'ok'
  /** The agent answered and named no limit. */
  | 'no_data'
  | 'not_signed_in'
  /** The login lies in the system's keychain and the user hasn't asked for this reading. */
  | 'needs_permission'
  | 'unavailable'
  | 'unsupported';

/** How much of the user's plan with one agent is used. */
export interface AgentUsage {
  id: string;
  status: AgentUsageStatus;
  planLabel?: string;
  windows: UsageWindow[];
  credits?: UsageCredits;
  /** ISO time at which the numbers were true; may be days ago. */
  observedAt?: string;
  fetchedAt: string;
  /** A sentence for the user whenever `status` isn't `ok`. */
  message?: string;
}

export interface UsageWindow {
  key: string;
  label: string;
  /** 0 to 100. */
  usedPercent: number;
  resetsAt?: string;
  severity: 'normal' | 'warning' | 'critical';
  /** This is the window that limits the user now. */
  active?: boolean;
}

export interface UsageCredits {
  enabled?: boolean;
  balanceLabel?: string;
  usedPercent?: number;
}

/** Whether an agent can complete a turn here and now, found out by letting it do one. */
export interface AgentHealth {
  id: string;
  ok: boolean;
  /** `ok`, or why it failed. */
  code: string;
  summary: string;
  version?: string;
  /** The tool's own words. */
  detail?: string;
  reply?: string;
  fix?: AgentFix;
  stages: HealthStage[];
  durationMs: number;
  checkedAt: string;
}

export interface HealthStage {
  stage: 'installed' | 'starts' | 'answers';
  ok: boolean;
}

export interface AgentFix {
  label: string;
  /** To be typed into a terminal. */
  command?: string;
}

/** Why a tool's list of models is missing, when it has none to offer. */
export const NO_MODELS = 'the CLI answered with nothing';

/** One model a tool offers on this computer. */
export interface AgentModelOption {
  /** Given to the tool as it stands. */
  value: string;
  label: string;
  group?: string;
  description?: string;
  efforts?: string[];
}

/** The models that a tool reports. */
export interface AgentModels {
  /** Null where there is no list: then pickers show the models that are known of the tool. */
  models: AgentModelOption[] | null;
  /** Why there is none, so that a failed command and a tool without one can be told apart. */
  diagnostic: string | null;
}

/** One agent tool, as this computer has it and the account knows it. */
export interface LocalAgent {
  /** As teams store it: `claude_code`. */
  agentId: RoleAgent;
  /** As detection reports it: `claude`. */
  id: DetectorId;
  /** "connected": the account works with it. */
  status: string;
  installed: boolean;
  authed: boolean | 'unknown';
  version?: string;
  /** A tool whose sign-in can't be told is let run: it reports its own error. */
  usable: boolean;
  settings?: unknown;
  connectedAt?: string;
}

export interface LocalAgents {
  agents: LocalAgent[];
  hasConnectedAgent: boolean;
  defaultAgent: string | null;
  needsOnboarding: boolean;
  /** The account couldn't be asked: what it is connected with isn't known. */
  registryUnavailable?: true;
  registryError?: { status: number; message: string };
}
