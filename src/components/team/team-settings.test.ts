/*
 * Checks the functions behind the team page on small hand-made teams, with nothing rendered or
 * fetched. The first test follows one team from its saved rows through building, grouping and
 * saving back; the others feed blank, repeated or mixed input to single steps. The catalogue and
 * the helpers hold no changing state, so the tests can run in any order.
 */
import { expect, test } from 'vitest';
import type { McpConnection, RoleConfig } from '@/common/agents/agent-config';
import {
  applyPack,
  buildTeam,
  groupTeam,
  isDirty,
  mcpPreview,
  partedCommand,
  rowsToEnv,
  settingCount,
  type TeamMember,
  toSaved,
  vendorSpread,
} from './teamSettings.pure';

const role = (id: string, fields: Partial<RoleConfig> = {}): RoleConfig => ({
  id: `id-${id}`,
  role: id,
  agent: 'claude_code',
  backupAgent: null,
  enabled: true,
  ...fields,
});
const catalogue = [{ id: 'pm' }, { id: 'web' }, { id: 'qa' }];
const build = (saved: RoleConfig[], packs = {}) => buildTeam(catalogue, saved, (id) => `new-${id}`, packs);

test('a team has everybody of the catalogue and those who were carried over, and is clean only as saved', () => {
  // qa is there twice: buildTeam keys the saved rows by role, so the later row wins and id-qa
  // comes out instead of old.
  const saved = [
    role('translator'),
    role('qa', { id: 'old' }),
    role('qa', { model: 'opus', enabled: false }),
  ];
  // Ids that start with new- come from idFor and show which members had no saved row. The empty
  // pack of pm adds no skills key at all.
  const team = build(saved, { web: ['find-skills'], pm: [] });
  expect(team.map(({ id }) => id)).toEqual(['new-pm', 'new-web', 'id-qa', 'id-translator']);
  expect(team[1]).toMatchObject({ skills: ['find-skills'], known: true });
  expect(team[0]).not.toHaveProperty('skills');
  expect(isDirty(team, saved)).toBe(true);

  const kept = toSaved(team);
  expect(isDirty(build(kept), kept)).toBe(false);
  const edited = build(kept).map((member) => ({ ...member, model: undefined }));
  expect(isDirty(edited, kept)).toBe(true);
  // Putting each model back makes the team clean again, even where the key then holds undefined:
  // that counts as absent.
  expect(
    isDirty(
      edited.map((member, at) => ({ ...member, model: kept[at]!.model })),
      kept,
    ),
  ).toBe(false);

  // Design gets no member and is dropped. Others goes by known, not by family, so it holds the
  // translator, while qa, whose family verify has no group here, is in none of the three.
  const families: Record<string, string> = { pm: 'lead', web: 'build', qa: 'verify' };
  const groups = groupTeam(
    team,
    (id) => families[id],
    [
      { key: 'build', label: 'Build' },
      { key: 'design', label: 'Design' },
      { key: 'lead', label: 'Lead' },
    ],
    'Others',
  );
  expect(groups.map(({ label, members }) => [label, members.length])).toEqual([
    ['Build', 1],
    ['Lead', 1],
    ['Others', 1],
  ]);
});

test('a team that is saved for the first time leaves the manager on what it runs on', () => {
  const manager = { agentType: 'codex', model: 'gpt-5.6', effort: 'high' };
  const [pm, web] = buildTeam(catalogue, [], (id) => id, undefined, manager);
  expect(pm).toMatchObject({ agent: 'codex', model: 'gpt-5.6', effort: 'high' });
  expect([web!.agent, web!.model]).toEqual(['codex', undefined]);
});

test('default skills are added once, after those that are there', () => {
  const packs = { web: ['find-skills', 'x'] };
  const once = applyPack(build([role('web', { skills: ['x', 'y'] })]), packs);
  expect(once.find(({ role }) => role === 'web')?.skills).toEqual(['x', 'y', 'find-skills']);
  expect(applyPack(once, packs)).toEqual(once);
});

test('says how much was set up, and when everybody runs on one agent', () => {
  const member = (fields: Partial<TeamMember>): TeamMember => ({ ...role('web'), known: true, ...fields });
  expect(settingCount(member({ instructions: '  ' }))).toBe(0);
  // Two skills, the instructions and the env make 4; env counts once, however many variables it
  // has.
  expect(settingCount(member({ instructions: 'x', skills: ['a', 'b'], advanced: { env: { A: '1' } } }))).toBe(
    4,
  );
  const codex = member({ agent: 'codex' });
  // The disabled member is on another agent, but is left out before agents are compared.
  expect(vendorSpread([codex, codex, codex, member({ enabled: false })])).toEqual({
    agent: 'codex',
    onOne: 3,
    total: 3,
  });
  expect(vendorSpread([codex, codex])).toBeNull();
  expect(vendorSpread([codex, codex, member({})])).toBeNull();
});

test('shows what a server is started with, never its secrets', () => {
  const server: McpConnection = { id: '1', name: ' files ', transport: 'stdio', enabled: true };
  const preview = mcpPreview({ ...server, command: ' npx ', args: ['-y'], env: { TOKEN: 'hunter2' } });
  expect(JSON.parse(preview)).toEqual({ files: { command: 'npx', args: ['-y'], env: { TOKEN: '••••' } } });
  expect(mcpPreview({ ...server, command: ' ' })).toBe('Add a command — this server will be skipped.');
  expect(mcpPreview({ ...server, command: 'npx', transport: 'sse', url: ' ' })).toBe(
    'Add a URL — this server will be skipped.',
  );
  // Trimmed, the first and the last key are both A, and the later value wins; the blank one is
  // dropped.
  const rows = [' A ', ' ', 'A'].map((key, index) => ({ id: `${index}`, key, value: `${index}` }));
  expect(rowsToEnv(rows)).toEqual({ A: '2' });
  expect(rowsToEnv([])).toBeUndefined();
});

test('a whole line pasted as the command of a server becomes its program and its arguments', () => {
  const parted = (command: string, args?: string[]) =>
    partedCommand({ id: '1', name: 'files', transport: 'stdio', enabled: true, command, args });
  expect(parted('npx -y files --in "~/My Files"')).toEqual({
    command: 'npx',
    args: ['-y', 'files', '--in', '~/My Files'],
  });
  // Pasted arguments go before those that the server already had.
  expect(parted(' uvx -q ', ['files'])).toEqual({ command: 'uvx', args: ['-q', 'files'] });
  // Undefined means there is nothing to part: the first two have no arguments, the others a slash
  // or backslash in the program.
  const whole = ['npx', '', 'C:\\Program Files\\node.exe', '/Applications/My Files.app/serve'];
  expect(whole.map((command) => parted(command))).toEqual(whole.map(() => undefined));
});
