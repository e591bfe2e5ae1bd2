export interface ConversationRecord {
  agent_type?: string | null;
  metadata?: {
    /** By agent; keys that begin with "role:" are the sessions of teammates. */
    agentSessions?: Record<string, { updatedAt?: string | null }> | null;
    /** As it was kept before a conversation could have several. */
    agentSession?: { agent?: string | null } | null;
  } | null;
}

/** The agent that worked on a conversation last. */
export function currentAgentType({ agent_type, metadata }: ConversationRecord): string {
  let latest: { agent: string; at: string } | undefined;
  for (const [agent, session] of Object.entries(metadata?.agentSessions ?? {})) {
    const at = session?.updatedAt ?? '';
    if (!agent.startsWith('role:') && (!latest || at > latest.at)) latest = { agent, at };
  }
  return latest?.agent || metadata?.agentSession?.agent || agent_type || 'claude_code';
}
