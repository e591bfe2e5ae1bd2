/*
 * Checks the order in which the sources of an agent's name are believed: dated sessions, then the
 * single older one, then the conversation's own field.
 */
import { expect, it } from 'vitest';
import { currentAgentType } from './conversation-helpers.pure';

// In the first row the teammate's session is the newest of the three and still loses, to `codex`
// from April.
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
  // `agent_type` is "cursor" in each row, so the first two also show that the metadata goes before
  // it.
  expect(currentAgentType({ agent_type: 'cursor', metadata })).toBe(agent);
});
