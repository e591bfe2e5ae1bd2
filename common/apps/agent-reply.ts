export interface AgentToolUse {
  name: string;
  status: 'running' | 'done';
}

/** What an owner's own agent answered while it was tried out, or why it didn't. */
export interface AgentChatReply {
  ok: boolean;
  status?: number;
  reply?: string;
  activity?: AgentToolUse[];
  /** What it answered instead of words. */
  raw?: string;
  error?: string;
}

export interface AgentTarget {
  baseUrl: string;
  where: 'local' | 'deployed';
}

/** Whether there is an agent to talk to, and where. */
export interface AgentLook {
  target: AgentTarget | null;
  health: { ok: boolean; status?: number; message: string };
}

/** What an agent answered to a message of a chat service. Any status is an answer. */
export interface ChannelReply {
  ok: boolean;
  status: number | null;
  durationMs: number;
  body: string;
  truncated: boolean;
  url: string;
  error?: string;
  /** What wasn't real about the message. */
  caveats: string[];
  /** How it differs from the answer that was expected. */
  diff?: AnswerDiff | null;
}

export interface AnswerDiff {
  changed: boolean;
  expected: string;
  actual: string;
}

/** A message that a chat service once sent, to be sent again. */
export interface Replay {
  id: string;
  channelId: string;
  note: string | null;
  body: string;
  headers: Record<string, string>;
}
