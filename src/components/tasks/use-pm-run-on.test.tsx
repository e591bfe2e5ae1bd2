// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AgentConfig } from '@/common/agents/agent-config';
import { usePmRunOn } from './use-pm-run-on';

type Request = { path: string; method?: string; body?: AgentConfig };

let team: AgentConfig;
/**
 * Turns down writes only; reads go on working, so the hook can still fetch the stored team before
 * its save fails.
 */
let refuses = false;
beforeEach(() => {
  refuses = false;
  team = {
    mainAgent: 'claude_code',
    backupAgent: null,
    roles: [{ id: 'm', role: 'pm', agent: 'claude_code', backupAgent: null, enabled: true }],
  };
  // Stands in for the daemon with `team` as its store. Answers are cloned, so that a test changing
  // `team` doesn't also change what the hook has already read.
  window.quarnApi = {
    fetch: async ({ path, method, body }: Request) => {
      const [manager] = team.roles;
      // Taken from the first card whether or not it is enabled, which is why the hook goes on
      // showing `codex` while that card is off.
      const managerRunsOn = { agentType: manager?.agent, model: null, effort: null };
      if (path === '/agents')
        return { ok: true, status: 200, data: { ...structuredClone(team), managerRunsOn } };
      if (method === 'PUT' && refuses) return { ok: false, status: 500, error: { message: 'No room.' } };
      if (method === 'PUT') team = body!;
      return { ok: true, status: 200, data: structuredClone(team) };
    },
  } as never;
});
afterEach(() => {
  delete window.quarnApi;
});

test('a choice of agent is saved without undoing what was changed elsewhere, or taken back', async () => {
  const { result } = renderHook(() => usePmRunOn('p'));
  await waitFor(() => expect(result.current.agentType).toBe('claude_code'));

  // Another window adds a teammate.
  team.roles.push({ id: 'w', role: 'web', agent: 'opencode', backupAgent: null, enabled: true });
  // The hook read the team before `web` joined. Saving reads it afresh and changes the manager's
  // card alone, so both changes survive.
  await act(() => result.current.setControl({ agentType: 'codex', model: '', effort: '' }));
  expect(team.roles.map(({ role, agent }) => `${role} ${agent}`)).toEqual(['pm codex', 'web opencode']);
  await waitFor(() => expect(result.current.hasOverride).toBe(false));
  expect(result.current.agentType).toBe('codex');

  // Their card may be switched off on the team page, and the choice counts all the same.
  team.roles[0]!.enabled = false;
  // With the card off, the choice goes to `mainAgent` and its settings, and the card keeps
  // `codex`. The empty effort is stored as undefined.
  await act(() => result.current.setControl({ agentType: 'opencode', model: 'm', effort: '' }));
  expect(team).toMatchObject({ mainAgent: 'opencode', mainAgentConfig: { model: 'm' } });
  expect(team.roles[0]).toMatchObject({ agent: 'codex', enabled: false });
  team.roles[0]!.enabled = true;

  refuses = true;
  // `cursor` shows at once, then the refused save drops it and the value last read comes back:
  // `codex`, from the card.
  await act(() => result.current.setControl({ agentType: 'cursor', model: '', effort: '' }));
  expect(result.current.agentType).toBe('codex');
});
