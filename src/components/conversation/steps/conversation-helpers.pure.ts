import type { Conversation } from '@/common/records/conversation';
import { readTime } from '@/common/text/relative-time.pure';

/** What pages need of a conversation's record: its title, and the agent and session it goes on with. */
export type ConversationRecord = Partial<Conversation>;

/** Its sessions were kept first, when there was no other agent. */
const FIRST_AGENT = 'claude_code';

export function conversationTitle({ title, scope_label, created_at }: ConversationRecord): string {
  const name = title?.trim() || scope_label?.trim();
  if (name) return name;
  return `Conversation · ${new Date(readTime(created_at)).toLocaleDateString()}`;
}

/** The agent that worked on a conversation last. */
export function currentAgentType({ agent_type, metadata }: ConversationRecord): string {
  let latest: { agent: string; at: string } | undefined;
  for (const [agent, session] of Object.entries(metadata?.agentSessions ?? {})) {
    const at = session.updatedAt ?? '';
    if (!agent.startsWith('role:') && (!latest || at > latest.at)) latest = { agent, at };
  }
  return latest?.agent || metadata?.agentSession?.agent || agent_type || FIRST_AGENT;
}

/** The session that an agent can take up again in a conversation: its own, and never another agent's. */
export function resumeSessionFor(
  { agent_type, metadata }: ConversationRecord,
  agent = agent_type || FIRST_AGENT,
): string | undefined {
  const { agentSessions, agentSession, claudeSessionId } = metadata ?? {};
  return (
    agentSessions?.[agent]?.sessionId ||
    (agentSession?.agent === agent && agentSession.sessionId) ||
    (agent === FIRST_AGENT && claudeSessionId) ||
    undefined
  );
}

/** Where something runs. */
export const locationBadge = (location: string | null | undefined) =>
  location === 'cloud'
    ? ({ label: 'Cloud', tone: 'sky' } as const)
    : ({ label: 'Local', tone: 'amber' } as const);
