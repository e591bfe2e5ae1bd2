/*
 * Checks how loosely shaped team settings become one normalized config, how that config picks the
 * agent and model for a piece of work, and how an edited config is merged back over what was
 * stored. Most cases build their team with `normalizeConfig` and pass the result on to the
 * resolvers, `teammateCalled` or `withStoredValues`, so a change in normalizing shows up in the
 * later cases too. Which tools are installed or resting is passed in as predicates, so each case
 * states it for itself. The last case covers labels, which come from two other modules.
 */
import { describe, expect, it } from 'vitest';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { roleLabel } from '@/common/tasks/roles.pure';
import { agentLine } from '@/common/tasks/task-vocabulary.pure';
import {
  normalizeConfig,
  resolveEffectiveMain,
  resolveEffectiveRoleAgent,
  resolvePmRunOn,
  teammateCalled,
  withStoredValues,
} from './agent-config.pure';

describe('normalizeConfig', () => {
  it('takes anything, and both spellings', () => {
    expect(normalizeConfig(null)).toEqual({ mainAgent: null, backupAgent: null, roles: [] });
    // The snake_case key counts like its camelCase twin. An entry that isn't even an object, here
    // 7, still becomes an enabled card on `claude_code` instead of being dropped.
    expect(normalizeConfig({ main_agent: 'codex', roles: [7] })).toEqual({
      mainAgent: 'codex',
      backupAgent: null,
      roles: [{ id: '', role: '', agent: 'claude_code', backupAgent: null, enabled: true }],
    });
  });

  it('drops a model of another maker’s tool with its effort, and keeps everything else', () => {
    // `Opus` on a `codex` card goes in spite of its capital letter and takes `low` with it. The
    // blank `backupModel` doesn't hide the other spelling, so `sonnet` is found, and it stays
    // because the backup tool is `claude_code`.
    const { mainAgentConfig, mainAgent, roles } = normalizeConfig({
      mainAgent: 'gemini',
      mainAgentConfig: { model: 'claude-opus-5', effort: 'high', instructions: ' Be kind ' },
      roles: [
        {
          id: 'r',
          role: 'qa',
          agent: 'codex',
          model: 'Opus',
          effort: 'low',
          backupAgent: 'claude_code',
          backupModel: ' ',
          backup_model: 'sonnet',
        },
      ],
    });
    expect(mainAgent).toBeNull();
    expect(mainAgentConfig).toEqual({ instructions: ' Be kind ' });
    expect(roles[0]).toEqual({
      id: 'r',
      role: 'qa',
      agent: 'codex',
      backupAgent: 'claude_code',
      backupModel: 'sonnet',
      enabled: true,
    });
  });

  it('leaves what it had to mend as it is stored, unless somebody chose something else', () => {
    const stored = {
      backup_agent: 'gemini',
      mainAgent: 'claude_code',
      mainAgentConfig: { model: 'gpt-5' },
      roles: [
        { id: 'a', role: 'web', agent: 'gemini', model: 'gemini-3', later: 1 },
        { id: 'b', role: 'qa', agent: 'codex', model: 'opus', effort: 'high' },
      ],
    };
    // The round trip through JSON gives a deep copy without undefined keys, as a client would send
    // it back, and one that can be changed below without touching `stored`.
    const shown = JSON.parse(JSON.stringify(normalizeConfig(stored)));
    const { backup_agent: backupAgent, ...others } = stored;
    expect(withStoredValues(stored, shown)).toEqual({ backupAgent, ...others });
    shown.backupAgent = 'codex';
    // Only the model of card `b` was chosen anew. Its stored `high` comes back although
    // normalizing had left it out, and card `a` keeps both `gemini` and the unknown field `later`.
    shown.roles[1].model = 'gpt-5';
    expect(withStoredValues(stored, shown)).toEqual({
      backupAgent: 'codex',
      ...others,
      roles: [stored.roles[0], { ...stored.roles[1], model: 'gpt-5' }],
    });
  });

  it('keeps only well-formed servers, references and pictures', () => {
    const [role] = normalizeConfig({
      roles: [
        {
          mcp: [{ id: ' a ', name: 'A', transport: 'x' }, { id: 'b' }],
          references: [{ kind: 'odd', value: ' /docs ' }, { value: ' ' }],
          advanced: { extraArgs: [' '], env: { ' ': 'x', A: 1 } },
          avatarUrl: 'http://x/y.png',
          skills: [''],
        },
      ],
    }).roles;
    // `toMatchObject` compares the length of arrays, so this also proves that the server without a
    // name and the blank reference are gone. The unknown transport `x` turns into `stdio`, and the
    // unknown kind into `doc`.
    expect(role).toMatchObject({
      mcp: [{ id: 'a', name: 'A', transport: 'stdio', enabled: true }],
      references: [{ id: '', kind: 'doc', value: '/docs' }],
    });
    // Looks at the keys themselves, because a key holding undefined would slip through `toEqual`.
    expect(Object.keys(role ?? {})).not.toEqual(expect.arrayContaining(['advanced']));
    expect(role?.avatarUrl ?? role?.skills).toBeUndefined();
  });
});

describe('who does the work', () => {
  // Curried, so that a list of tools becomes the predicate that the resolvers ask. `installed()`
  // says no to every tool, and the same helper serves as `isResting` below.
  const installed =
    (...agents: RoleAgent[]) =>
    (agent: RoleAgent) =>
      agents.includes(agent);
  const config = normalizeConfig({
    mainAgent: 'codex',
    mainAgentConfig: { model: 'gpt-5', effort: 'low' },
    roles: [{ role: 'pm', agent: 'claude_code', model: 'claude-opus-5', effort: 'high' }],
  });
  const withoutRow = { ...config, roles: config.roles.map((role) => ({ ...role, enabled: false })) };

  // In the third row `codex` is also the main agent, yet `gpt-5` from the main slot isn't
  // borrowed: naming another tool for a turn brings neither model nor effort with it.
  it.each([
    ['the manager’s card', config, {}, { agent: 'claude_code', model: 'claude-opus-5', effort: 'high' }],
    ['the main slot once the card is off', withoutRow, {}, { agent: 'codex', model: 'gpt-5', effort: 'low' }],
    ['another tool without the first one’s model', config, { agentType: 'codex' }, { agent: 'codex' }],
    [
      'the tool’s own default when asked for',
      config,
      { model: '' },
      { agent: 'claude_code', model: '', effort: 'high' },
    ],
  ])('takes %s', (_, team, turn, expected) => {
    expect(resolvePmRunOn(team, turn)).toEqual({ model: undefined, effort: undefined, ...expected });
  });

  it('falls back to what is installed, and names the configured tool when nothing is', () => {
    const slots = { mainAgent: 'codex', backupAgent: 'cursor' } as const;
    expect(resolveEffectiveMain(slots, installed('cursor'))).toBe('cursor');
    // With nothing installed the main slot still names its tool, whereas a role gets null in the
    // next case.
    expect(resolveEffectiveMain(slots, installed())).toBe('codex');
  });

  it('lets resting tools rest while another can work', () => {
    const role = { agent: 'claude_code', backupAgent: null } as const;
    const resting = installed('claude_code');
    expect(resolveEffectiveRoleAgent(role, installed('claude_code', 'codex'), { isResting: resting })).toBe(
      'codex',
    );
    // Resting only matters while there is an alternative: the sole installed tool is used even
    // though it rests.
    expect(resolveEffectiveRoleAgent(role, installed('claude_code'), { isResting: resting })).toBe(
      'claude_code',
    );
    expect(resolveEffectiveRoleAgent(role, installed('brimlet_code', 'opencode'))).toBe('opencode');
    expect(resolveEffectiveRoleAgent(role, installed())).toBeNull();
  });
});

it('two cards of one name both stay, each with what was set up for it', () => {
  const called = ['Designer', 'designer', 'DESIGNER', 'Web Engineer', 'web engineer'];
  const { roles } = normalizeConfig({ roles: called.map((role, at) => ({ id: `r${at}`, role })) });
  // `Web Engineer` becomes `web`, and the later `web engineer` keeps its words because that name
  // is taken by then. `Designer` stays as well, since another card is already called exactly
  // `designer`.
  expect(roles.map(({ role }) => role)).toEqual(['Designer', 'designer', 'DESIGNER', 'web', 'web engineer']);
});

it('a teammate who is called like one of the catalogue is that one, except the manager', () => {
  const called = ['Designer', 'web engineer', 'Translator', 'Project Manager', 'qa'];
  const team = { roles: called.map((role, at) => ({ id: `r${at}`, role })) };
  expect(normalizeConfig(team).roles.map(({ role }) => role)).toEqual([
    'designer',
    'web',
    'Translator',
    'Project Manager',
    'qa',
  ]);
  // Their owner's own word stays in what is stored.
  expect(withStoredValues(team, { ...normalizeConfig(team) }).roles).toMatchObject([
    { role: 'Designer' },
    {},
    {},
    {},
    {},
  ]);
});

it('what was planned for a teammate still goes to them after they got other names, until somebody else has that name', () => {
  let team: unknown = { roles: [{ id: 'a', role: 'Translator' }] };
  // Each save merges into the result of the one before. Earlier names survive only this way, so
  // starting from a fresh object would lose them.
  const save = (...roles: object[]) => {
    team = withStoredValues(team, { ...normalizeConfig(team), roles });
  };
  const whoIs = (name: string) => teammateCalled(normalizeConfig(team).roles, name)?.id;
  const called = (role: string) => ({ ...normalizeConfig(team).roles[0], role });
  save(called('Interpreter'));
  save(called('Linguist'));
  expect(['Translator', 'Interpreter', 'Linguist', 'Writer'].map(whoIs)).toEqual(['a', 'a', 'a', undefined]);
  save(called('Linguist'), { id: 'b', role: 'Translator' });
  // A current name outranks a former one: `Translator` now leads to `b`, while `Interpreter`,
  // which nobody else has taken, still leads to `a`.
  expect(['Translator', 'Interpreter'].map(whoIs)).toEqual(['b', 'a']);
});

it('everybody reads the same name of a teammate, whoever wrote it', () => {
  const names = [null, 'web', 'web engineer', 'iOS expert', 'e-commerce writer', 'data-entry'];
  expect(names.map(roleLabel)).toEqual([
    'Project Manager',
    'Web Engineer',
    'Web Engineer',
    'iOS expert',
    'e-commerce writer',
    'Data Entry',
  ]);
  const work = { role: 'iOS expert', agentType: 'codex', agentModel: null };
  // Without a role the line names just the tool, although `roleLabel` turns null into the manager.
  expect([agentLine(work), agentLine({ ...work, role: null })]).toEqual(['iOS expert · Codex', 'Codex']);
});
