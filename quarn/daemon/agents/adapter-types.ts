import type { AgentFix } from '@/common/agents/detection';
import type { ToolStepType } from '@/common/steps/run-records';
import type { Autonomy } from '@/quarn/daemon/server/approval-rules.pure';

/**
 * The one shape in which the daemon knows an agent tool. Each tool has its own command line,
 * its own stream of events and its own idea of a session; an adapter is the table and the pure
 * functions that translate between them, so that nothing behind it reads a tool's own schema.
 */
export interface AgentAdapter {
  readonly id: string;
  /** The program to start, looked up on the run's PATH. */
  readonly binary: string;
  /** The daemon chooses the id of a new session; otherwise the tool reports the id it chose. */
  readonly setsSessionIdUpFront: boolean;
  /**
   * "stdin": write the whole prompt to the child's input, then close it.
   * "argument": `buildArgs` holds the prompt; close the child's input at once.
   */
  readonly promptTransport: 'stdin' | 'argument';
  /** There exactly when `setsSessionIdUpFront` is true. */
  readonly newSessionId?: () => string;
  /** It sends what it says piece by piece; `eventReader` puts them together. */
  readonly speaksInPieces?: true;
  /** What it states as used is the sum of all turns of its session. */
  readonly sumsUpSession?: true;
  /** A session goes on in the folder in which it was begun, wherever the tool is started. */
  readonly staysInFolder?: true;
  /** Without a model the tool waits for ever instead of failing. */
  readonly requiresModel?: true;
  /** Where the program lies, for a tool that the app may bring along. */
  readonly findProgram?: () => Promise<{ path: string } | null>;
  /**
   * What else holds it to looking, for a tool that its usual arguments alone don't hold. One with a part in the project
   * `reports` through `brimlet`.
   */
  readonly lookingOnly?: (env: NodeJS.Dict<string>, reports: boolean) => Promise<LookingOnly>;
  /** Arguments of one headless turn. Reads which flags the tool knows: await `ensureCliFlags` first. */
  buildArgs(prompt: string, options: BuildArgsOptions): string[];
  /** The meaning of one decoded output line. Never fails, whatever it is given. */
  parseEvent(line: unknown): ParsedEvent;
  readonly commands: readonly AgentCommand[];
}

interface LookingOnly {
  env: NodeJS.Dict<string>;
  /** To be added to its own. */
  args?: readonly string[];
}

/** An adapter leaves out what its tool cannot take. */
export interface BuildArgsOptions {
  autonomy?: Autonomy;
  /** A session the tool itself confirmed on an earlier turn. */
  resumeSessionId?: string;
  /** A fresh id from `newSessionId`; `resumeSessionId` wins over it. */
  sessionId?: string;
  /** The tool's own model id. */
  model?: string;
  effort?: string;
  /** File with the turn's `mcpServers`. */
  mcpConfigPath?: string;
  /** Folders to work in beside the one the tool starts in. */
  otherFolders?: readonly string[];
}

/** Several members may come together; an empty event means there is nothing to act on. */
export interface ParsedEvent {
  /** The tool accepted this session: the one to resume next time. */
  sessionId?: string;
  /** New text of the reply; it is added to what came before. Only a piece may be blank, such as a line break. */
  assistantText?: string;
  toolCall?: ParsedToolCall;
  toolResult?: ParsedToolResult;
  /** The answer of this turn is complete. */
  done?: true;
  /** With `done` why the turn ended badly, without it a problem the run may survive. May be empty. */
  errorText?: string;
  /** An increment: the spend of a turn is the sum of all of them. */
  usage?: ParsedUsage;
  /** Models the tool says this account can run. */
  observedModels?: string[];
}

export interface ParsedToolCall {
  /** The tool's own id of the call; its result carries the same one. */
  id?: string;
  name: string;
  input?: unknown;
  stepType: ToolStepType;
  /** Plain words for the owner. */
  title: string;
  /** The file the call names; only a "file_edit" produced it. */
  filePath?: string;
  /** The others, of a call that changes several at once. */
  moreFiles?: readonly string[];
}

export interface ParsedToolResult {
  id?: string;
  output: string;
  isError: boolean;
}

/** Only figures the tool stated itself: nothing is estimated, and a missing one is never zero. */
export interface ParsedUsage {
  costUsd?: number;
  inputTokens?: number;
  /** Reasoning tokens included. */
  outputTokens?: number;
  /** Read from a cache; writing one is not counted here. */
  cachedInputTokens?: number;
  reasoningTokens?: number;
  /** GitHub Copilot's own unit, neither dollars nor tokens. */
  premiumRequests?: number;
}

/** An entry of the agent menu in a conversation. */
export interface AgentCommand {
  id: string;
  label: string;
  /** False: it exists only while the tool runs interactively in a terminal. */
  headless: boolean;
  description: string;
}

/** What went wrong with an agent tool, as a word that code can act on. */
export type RunErrorCode =
  | 'not_installed'
  | 'not_signed_in'
  | 'not_entitled'
  | 'broken_install'
  | 'needs_permission'
  | 'rate_limited'
  | 'timed_out'
  | 'no_answer'
  | 'unsupported'
  | 'network_error'
  | 'upstream_error'
  /** The provider has no room for the chosen model right now. */
  | 'no_capacity'
  /** The installed version is too old for the options it is given. */
  | 'outdated'
  /** What it has to read, with all that its session holds, is more than the model takes. */
  | 'too_long'
  | 'failed';

/** Why a run failed, in the owner's terms. */
export interface RunError {
  code: RunErrorCode;
  summary: string;
  fix?: AgentFix;
  /** The tool's own words. */
  detail?: string;
}
