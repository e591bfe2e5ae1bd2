/*
 * Runs the pure team functions on plain objects and compares what comes back: a change of main
 * tool, the form that is stored, nameless and same-named subagents, and edits that were taken
 * back. The cases spread shared or local fixtures into new objects instead of changing them. The
 * last case passes both sides through withoutEmpty before editsOf, because the comparison is meant
 * to see cleaned teams.
 */
import { expect, test } from 'vitest';
import type { AgentConfig, McpConnection, RoleConfig } from '@/common/agents/agent-config';
import { editsOf } from '@/src/components/common/use-changes';
import { needsName, sharedName, toStored, withMainAgent, withoutEmpty } from './own-team.pure';

const team: AgentConfig = {
  mainAgent: 'claude_code',
  mainAgentConfig: { model: 'opus', effort: 'high', instructions: 'Be brief.' },
  backupAgent: 'codex',
  backupAgentConfig: { model: 'gpt-5' },
  roles: [],
};

test('a model stays with the tool it was chosen for, and nobody is their own backup', () => {
  // No choice is passed and codex is the current backup, so its stored gpt-5 moves up with it
  // while claude_code steps down with opus and high. The instructions stay in the main slot,
  // whichever tool fills it.
  expect(withMainAgent(team, 'codex')).toMatchObject({
    mainAgent: 'codex',
    mainAgentConfig: { model: 'gpt-5', effort: undefined, instructions: 'Be brief.' },
    backupAgent: 'claude_code',
    backupAgentConfig: { model: 'opus', effort: 'high' },
  });
  // Cursor held neither slot, so there is no model to bring along. Model and effort become
  // undefined keys, which toEqual ignores, and codex remains the backup.
  const cursor = withMainAgent(team, 'cursor');
  expect(cursor.mainAgentConfig).toEqual({ instructions: 'Be brief.' });
  expect(cursor.backupAgent).toBe('codex');
});

test('what was only begun isn’t stored; what another page set stays as it is', () => {
  const server: McpConnection = { id: 'mcp_1', name: ' ', transport: 'stdio', enabled: true };
  const named = { ...server, name: ' files ', command: ' npx ', env: { KEY: 'k' } };
  const role = {
    id: 'role_1',
    role: ' Translator ',
    agent: 'codex',
    backupAgent: null,
    enabled: false,
  } as const;
  const references = [{ id: 'r', kind: 'url', value: 'https://example.com' }] as const;
  const stored = toStored({
    ...team,
    mainAgentConfig: { displayName: ' ', mcp: [server] },
    roles: [
      { ...role, role: ' ' },
      { ...role, mcp: [server, named], references: [...references] },
    ],
  });
  expect(stored.mainAgentConfig).toBeUndefined();
  // The spread in savedRole carries over env, references and enabled untouched, while the server
  // with a blank name drops out.
  expect(stored.roles).toEqual([
    {
      ...role,
      role: 'Translator',
      mcp: [{ ...named, name: 'files', command: 'npx' }],
      references,
    },
  ]);
  // No choice of apps means all of them; an empty list would mean none.
  expect(stored.roles[0]!.apps).toBeUndefined();
});

test('a subagent that was told or given something isn’t left out for want of a name', () => {
  const begun: RoleConfig = { id: 'role_1', role: ' ', agent: 'codex', backupAgent: null, enabled: true };
  const needs = (set: Partial<RoleConfig>) => needsName({ ...begun, ...set });
  expect([needs({}), needs({ instructions: ' ' })]).toEqual([false, false]);
  const instructions = 'Write short sentences.';
  const references: RoleConfig['references'] = [{ id: 'r', kind: 'url', value: 'https://example.com' }];
  expect([needs({ instructions }), needs({ references })]).toEqual([true, true]);
  expect(needs({ instructions, role: 'Translator' })).toBe(false);
});

test('two subagents can’t be given the same name, however it is written', () => {
  // The id is the position, so a different name at the same index counts as a renamed subagent,
  // not a new one.
  const team = (...names: string[]) =>
    names.map((role, i) => ({ id: `${i}`, role, agent: 'codex' as const, backupAgent: null, enabled: true }));
  const named = (...names: string[]) => sharedName(team(...names), []);
  expect([named('Tax', 'Letters', '', ''), named('Tax', ' tax')]).toEqual([undefined, 'tax']);
  expect(named('web', 'Web Engineer')).toBe('Web Engineer');
  // Those who had it already keep nobody from changing something else.
  const before = team('Tax', 'Tax', 'Letters');
  // Compared with itself, the doubled Tax is already known and passes. In the second list id 2
  // went from Letters to tax, so that card is both new and taken.
  expect([sharedName(before, before), sharedName(team('Tax', 'Tax', 'tax'), before)]).toEqual([
    undefined,
    'tax',
  ]);
});

test('what was filled in and emptied again is no change, except the choice of no app at all', () => {
  const role: RoleConfig = { id: 'role_1', role: '', agent: 'codex', backupAgent: null, enabled: true };
  const before: AgentConfig = { ...team, mainAgentConfig: undefined, roles: [role] };
  const emptied = { instructions: '', mcp: [], skills: [] };
  const after = { ...before, mainAgentConfig: emptied, roles: [{ ...role, ...emptied, references: [] }] };
  expect(editsOf(withoutEmpty(before), withoutEmpty(after))).toBeNull();
  // An empty apps list survives the cleaning, unlike the empty mcp and skills above, so this one
  // must show up as an edit.
  const noApps = { ...before, roles: [{ ...role, apps: [] }] };
  expect(editsOf(withoutEmpty(before), withoutEmpty(noApps))).not.toBeNull();
});
