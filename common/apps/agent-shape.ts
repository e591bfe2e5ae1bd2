/** What an app that is an AI agent can do, as the files in its folder say. */
export interface AgentShape {
  /** Its agent folder holds something. */
  scaffolded: boolean;
  /** The first paragraph of its instructions. */
  purpose: string | null;
  instructionWords: number;
  model: string | null;
  tools: { name: string; description: string | null; approval: AgentApproval | null }[];
  /** Where people reach it. The built-in one, for trying it, is always there. */
  channels: { id: string; route: string; builtIn: boolean }[];
  connections: AgentShapeConnection[];
  skills: string[];
  skillDetails: { name: string; description: string | null }[];
  subagents: { id: string; description: string | null }[];
  schedules: { id: string; cron: string | null }[];
  hooks: string[];
  evals: { id: string; description: string | null }[];
  /** Both null for the framework's own default. */
  sandbox: { backend: string | null; networkPolicy: string | null };
  dynamicCapabilityCount: number;
  memory: { id: string; description: string | null; backend: AgentMemoryBackend }[];
  /** What is missing, in words for its owner. */
  notes: string[];
}

/** When a person is asked before something is used. Null where the source says nothing, which is not `never`. */
export type AgentApproval = 'always' | 'once' | 'never' | 'custom';

export interface AgentShapeConnection {
  name: string;
  kind: 'mcp' | 'openapi' | 'unknown';
  auth: 'none' | 'static' | 'interactive' | 'per-caller' | 'unknown';
  description: string | null;
  approval: AgentApproval | null;
}

/** `db` is the database of the app's own project. */
export type AgentMemoryBackend = 'file' | 'db' | 'custom' | 'unknown';

/** What `GET /v1/apps/:appId/agent-shape` answers. */
export interface AgentShapeAnswer extends AgentShape {
  appId: string;
  /** The app's folder on this computer. */
  folder: string | null;
}

/** A run of an agent app's own evals, as `/v1/apps/:appId/evals/run` answers. Only the exit code is a fact. */
export interface EvalRun {
  appId: string;
  running: boolean;
  /** The end of what it has printed. */
  output: string;
  /** Null while it runs, and when it was stopped or couldn't be run. */
  exitCode: number | null;
  /** Milliseconds since 1970; 0 when there has been none. */
  startedAt: number;
}
