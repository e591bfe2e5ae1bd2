// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { RoleConfig } from '@/common/agents/agent-config';
import type { usePmRunOn } from './use-pm-run-on';
import { useTeammates } from './use-teammates';

it('everybody of the team can be addressed, also beside those whom the owner added or switched off', () => {
  const saved = (role: string, enabled = true): RoleConfig => ({
    id: `id-${role}`,
    role,
    enabled,
    agent: 'codex',
    backupAgent: null,
  });
  // Keeps only the enabled roles, as a map from role to agent, so someone switched off is missing
  // from it altogether.
  const addressed = (roles: RoleConfig[]) => {
    const manager = { config: { roles }, agentType: 'copilot' } as unknown as ReturnType<typeof usePmRunOn>;
    const { result } = renderHook(() => useTeammates('p1', manager));
    return Object.fromEntries(
      result.current.roles.flatMap(({ role, enabled, agent }) => (enabled ? [[role, agent]] : [])),
    );
  };
  // With nothing saved, the roles come from the built-in list, on the manager's agent.
  expect(addressed([])).toMatchObject({ designer: 'copilot', web: 'copilot' });
  // A saved role replaces the built-in entry even when it is disabled. That is why web moves to
  // codex, designer isn't filled in again, and qa, which nobody saved, stays on copilot.
  const team = addressed([saved('Translator'), saved('web'), saved('designer', false)]);
  expect(team).toMatchObject({ Translator: 'codex', web: 'codex', qa: 'copilot' });
  expect(team).not.toHaveProperty('designer');
});
