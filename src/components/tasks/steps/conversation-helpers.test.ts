import { expect, it } from 'vitest';
import { conversationTitle, currentAgentType, resumeSessionFor } from './conversation-helpers.pure';

it('takes up the session of the agent that is asked for, and of no other', () => {
  const both = {
    agent_type: 'cursor',
    metadata: {
      agentSessions: {
        'role:web': { sessionId: 'w', updatedAt: '2026-09-01' },
        claude_code: { sessionId: 'c', updatedAt: '2026-03-01' },
        codex: { sessionId: 'x', updatedAt: '2026-03-01' },
      },
    },
  };
  expect([resumeSessionFor(both, 'codex'), resumeSessionFor(both), currentAgentType(both)]).toEqual([
    'x',
    undefined,
    'claude_code',
  ]);
  const old = { metadata: { agentSession: { agent: 'codex', sessionId: 'x' }, claudeSessionId: 'c' } };
  expect([resumeSessionFor(old), resumeSessionFor(old, 'codex'), resumeSessionFor(old, 'cursor')]).toEqual([
    'c',
    'x',
    undefined,
  ]);
  expect([currentAgentType(old), currentAgentType({})]).toEqual(['codex', 'claude_code']);
});

it('names a conversation by what it is about, else by its day', () => {
  const day = new Date('2026-05-04T12:00:00Z').toLocaleDateString();
  expect(conversationTitle({ title: ' ', scope_label: ' Shop ' })).toBe('Shop');
  expect(conversationTitle({ created_at: '2026-05-04T12:00:00Z' })).toBe(`Conversation · ${day}`);
});
