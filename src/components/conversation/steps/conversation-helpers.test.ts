/*
 * Checks which agent, session and title are picked from a partly filled conversation record. The
 * records are plain objects holding just the fields that a case needs.
 */
import { expect, it } from 'vitest';
import { conversationTitle, currentAgentType, resumeSessionFor } from './conversation-helpers.pure';

// In the first row role:web has the newest date but is skipped for its prefix, so codex from April
// beats claude_code from March.
it.each([
  [
    'the latest, whoever of the team was there since',
    {
      agentSessions: {
        'role:web': { updatedAt: '2026-09-01' },
        claude_code: { updatedAt: '2026-03-01' },
        codex: { updatedAt: '2026-04-01' },
      },
    },
    'codex',
  ],
  ['the one of an older record', { agentSession: { agent: 'opencode' } }, 'opencode'],
  ['the one it was begun with', null, 'cursor'],
])('the agent that worked on a conversation last: %s', (_, metadata, agent) => {
  expect(currentAgentType({ agent_type: 'cursor', metadata })).toBe(agent);
});

it('an agent takes up its own session, and never another one’s', () => {
  const codex = { metadata: { agentSession: { agent: 'codex', sessionId: 'x' }, claudeSessionId: 'c' } };
  expect(['codex', 'claude_code', 'cursor'].map((agent) => resumeSessionFor(codex, agent))).toEqual([
    'x',
    'c',
    undefined,
  ]);
  // With no agent passed, agent_type decides: codex has no session here, and the one of
  // claude_code isn't lent to it.
  const both = { agent_type: 'codex', metadata: { agentSessions: { claude_code: { sessionId: 'c' } } } };
  expect([resumeSessionFor(both), resumeSessionFor(both, 'claude_code')]).toEqual([undefined, 'c']);
});

it('a conversation is named by what it is about, else by its day', () => {
  expect(conversationTitle({ title: ' ', scope_label: ' Shop ' })).toBe('Shop');
  // Formatted here as well, because the text depends on the machine's locale and time zone.
  const day = new Date('2026-05-04T12:00:00Z').toLocaleDateString();
  expect(conversationTitle({ created_at: '2026-05-04T12:00:00Z' })).toBe(`Conversation · ${day}`);
});
