/*
 * Checks that a turn meant for a tool that isn't installed moves to a backup without the first
 * tool's model and effort. The detector is mocked to find only `codex` and `opencode`, so
 * `claude_code`, named throughout the team, is missing.
 */
import { expect, it, vi } from 'vitest';
import { normalizeConfig } from '@/quarn/daemon/context/agent-config.pure';
import { replaceMissing, teamForTurn } from './turn-team';

vi.mock('@/quarn/cli/agent-detector', () => ({
  detectAgents: async () => ['codex', 'opencode'].map((id) => ({ id, installed: true })),
}));

const CLAUDE = { agent: 'claude_code', model: 'our-own', effort: 'max' };
const team = normalizeConfig({
  mainAgent: 'claude_code',
  backupAgent: 'codex',
  backupAgentConfig: { model: 'gpt-5.6', instructions: 'Be brief.' },
  roles: [
    { ...CLAUDE, role: 'pm' },
    { ...CLAUDE, role: 'designer', backupAgent: 'opencode', backupModel: 'x/y' },
    { ...CLAUDE, role: 'web' },
  ],
});

// `designer` has a backup of its own. `web` has none and takes the team's `codex`, but not its
// model `gpt-5.6`, which only the turn without a role gets.
it.each([
  [undefined, 'codex', 'gpt-5.6'],
  ['designer', 'opencode', 'x/y'],
  ['web', 'codex', undefined],
])(
  'puts %s on a tool that is here, with nothing that was chosen for the other',
  async (agentRole, agent, model) => {
    const turn = await replaceMissing(teamForTurn(team, { agentRole }));
    expect([turn.agentType, turn.model, turn.effort]).toEqual([agent, model, undefined]);
    expect([turn.roleConfig?.model, turn.roleConfig?.effort]).not.toContain('our-own');
    expect(turn.mainAgentConfig?.instructions).toBe(agentRole ? undefined : 'Be brief.');
  },
);
