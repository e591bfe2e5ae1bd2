/**
 * What an agent run leaves behind: messages, steps and artifacts. The daemon writes them,
 * the cloud backend keeps them, and pages and reports read them.
 */

/** The kinds of call an agent tool makes. A deliverable is only ever filed from a "file_edit". */
export type ToolStepType = 'command' | 'file_edit' | 'mcp_call' | 'subtask' | 'todo' | 'tool_call';

/** Agents may name a type of their own when they record a step, hence the open end. */
export type RunStepType =
  | ToolStepType
  /** A connected app or a billing action. */
  | 'app_action'
  /** A question to the owner. */
  | 'bridge:requestHumanInput'
  | (string & {});

export type RunStepStatus = 'pending' | 'in_progress' | 'completed' | 'failed' | 'cancelled' | 'skipped';

/** How a whole run ended. */
export type RunOutcome = 'completed' | 'failed' | 'cancelled';

/** Where a step or an artifact comes from; pages know these and take any other as it stands. */
type RunRefType =
  | 'agent_declared'
  | 'auto_approval'
  | 'billing'
  | 'bridge'
  | 'change_summary'
  | 'connection'
  | 'file_edit'
  | 'local_ask'
  | 'page_check'
  | 'restore_point'
  | 'provider'
  | 'terminal'
  | 'verify'
  | (string & {});

/** Where a document comes from that an agent wrote: it has a page of its own, and no file stands for it. */
export const WRITTEN_DOCUMENT = 'agent_created_document';

/** In place of an agent, for what the owner did by hand while no agent was at work. */
export const BY_OWNER = 'owner';

export interface RunStep {
  type: RunStepType;
  /** Plain words for the owner, never a command line or a tool's identifier. */
  title: string;
  status: RunStepStatus;
  /** An agent id, or "brimlet" for what the daemon records itself. */
  agent?: string;
  refType?: RunRefType;
  refId?: string;
  input?: Record<string, unknown>;
  output?: Record<string, unknown>;
  error?: string;
  /** The reply this step belongs to. */
  messageId?: string;
}

export interface RunStepPatch {
  status: RunStepStatus;
  output?: Record<string, unknown>;
  error?: string;
}

export type RunArtifactKind =
  | 'pdf'
  | 'sheet'
  | 'pptx'
  | 'code'
  | 'image'
  | 'video'
  | 'audio'
  | 'document'
  | 'archive'
  | 'markdown'
  | 'html'
  | 'folder'
  | 'app'
  | 'url'
  | 'other'
  | 'report'
  | 'walkthrough'
  | 'before_after'
  | 'checks'
  | 'web_app'
  | 'service'
  | 'design'
  /** The output of a terminal that was bound to a conversation. */
  | 'tool_call'
  /** What only the owner can do next. */
  | 'app_action';

export interface RunArtifact {
  kind: RunArtifactKind;
  location: 'local' | 'cloud';
  title: string;
  /** Absolute path on this computer. */
  localPath?: string;
  url?: string;
  description?: string;
  refType?: RunRefType;
  refId?: string;
  /** Figures the card shows, such as how many checks passed. */
  data?: Record<string, unknown>;
  /** The agent names it as one of the task's deliverables. */
  promote?: boolean;
}

export interface RunMessage {
  role: 'assistant' | 'system' | 'user';
  /** The agent that wrote it, or "brimlet" for text the daemon composed. */
  sender: string;
  /** May hold fenced cards and asks. */
  content: string;
  /** What the message was produced with. */
  context?: { model?: string; effort?: string; run?: string };
  agentRole?: string;
  agentType?: string;
  agentModel?: string;
  subtaskId?: string;
  /** A "status" stands for itself in the thread, beside the work that is folded up later. */
  messageType?: 'request' | 'text' | 'status';
}
