/*
 * Feeds the memory of last runs with made-up outcomes and reads back its advice, passing each time
 * in as an argument so that nothing depends on the clock.
 */
import { expect, it } from 'vitest';
import { agentAvailability, noteAgentRun } from './agent-availability';

it('lets a tool rest that has hit its limit, and names one that will fail again', () => {
  const minute = 60_000;
  noteAgentRun('codex', 'failed', { code: 'rate_limited' }, 0);
  noteAgentRun('cursor', 'failed', { code: 'not_signed_in', summary: 'Not signed in.' }, 3 * minute);
  noteAgentRun('opencode', 'failed', { code: 'no_answer' }, 0);
  noteAgentRun('claude_code', 'completed', undefined, 0);
  expect(agentAvailability(4 * minute)).toEqual([
    { agentId: 'codex', state: 'resting', note: 'hit its rate limit 4 minutes ago — leave it a while' },
    { agentId: 'cursor', state: 'trouble', note: 'Not signed in. (a minute ago)' },
  ]);
  // By now the 30-minute rest of codex is over, while the failure of cursor is 42 minutes old and
  // is remembered for 60.
  expect(agentAvailability(45 * minute).map(({ agentId }) => agentId)).toEqual(['cursor']);
  noteAgentRun('cursor', 'cancelled', undefined, 46 * minute);
  expect(agentAvailability(46 * minute)).toEqual([]);
});
