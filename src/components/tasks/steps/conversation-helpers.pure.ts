/** What lists and composers need of a conversation: its title, and the agent and session it goes on with. */

export interface ConversationRecord {
  title?: string | null;
  scope_label?: string | null;
  created_at?: string | null;
  agent_type?: string | null;
  metadata?: {
    /** By agent; keys that begin with "role:" are the sessions of teammates. */
    agentSessions?: Record<string, { sessionId?: string | null; updatedAt?: string | null }> | null;
    agentSession?: { agent?: string | null; sessionId?: string | null } | null;
    claudeSessionId?: string | null;
  } | null;
}

export { parseMentions, stripMentions } from '@/common/mentions/mention-tokens.pure';

export function conversationTitle({ title, scope_label, created_at }: ConversationRecord): string {
  const named = title?.trim() || scope_label?.trim();
  if (named) return named;
  return `Conversation · ${new Date(created_at ?? Number.NaN).toLocaleDateString()}`;
}

const DEFAULT_AGENT = 'claude_code';

/** The session of an agent that can be taken up again in this conversation. */
export function resumeSessionFor(
  { agent_type, metadata }: ConversationRecord,
  agent?: string | null,
): string | undefined {
  const wanted = agent || agent_type || DEFAULT_AGENT;
  const sessions = metadata?.agentSessions ?? {};
  const single = metadata?.agentSession;
  return (
    (Object.hasOwn(sessions, wanted) ? sessions[wanted]?.sessionId : undefined) ||
    (single?.agent === wanted ? single.sessionId : undefined) ||
    (wanted === DEFAULT_AGENT ? metadata?.claudeSessionId : undefined) ||
    undefined
  );
}

/** The agent that worked on a conversation last. */
export function currentAgentType({ agent_type, metadata }: ConversationRecord): string {
  let latest: { agent: string; at: string } | undefined;
  for (const [agent, session] of Object.entries(metadata?.agentSessions ?? {})) {
    const at = session?.updatedAt ?? '';
    if (!agent.startsWith('role:') && (!latest || at > latest.at)) latest = { agent, at };
  }
  return latest?.agent || metadata?.agentSession?.agent || agent_type || DEFAULT_AGENT;
}

/** Where something runs. */
export const locationBadge = (location: string | null | undefined) =>
  location === 'cloud'
    ? { label: 'Cloud', tone: 'sky' as const }
    : { label: 'Local', tone: 'amber' as const };
