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
