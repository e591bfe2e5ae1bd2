/*
 * Runs stored settings through normalizeConfig and whoRuns, and pins down which agent is picked,
 * with which model, effort and backup, or which message is returned. The helper ask turns lists of
 * agent names into the two questions whoRuns puts to the computer: what is installed and what is
 * resting. Two tables go through the manager's turns and a team's steps. The later tests cover
 * resting tools, models that must not follow a change of tool, and the settings handed to the
 * runner, which ask doesn't return.
 */
import { expect, it } from 'vitest';
import type { RoleConfig } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { normalizeConfig } from './agent-config.pure';
import { type Wanted, whoRuns } from './who-runs.pure';

/**
 * What is in `more` is spread last, so a case can replace the agent codex that a card otherwise
 * has.
 */
const card = (role: string, more: object = {}) => ({ id: `role_${role}`, role, agent: 'codex', ...more });

/** What runs, with which model, effort and backup; or why nobody does. */
function ask(stored: object, installed: string, wanted: Wanted = {}, resting = '') {
  // Splitting compares whole names; a plain search in the text could also match a part of one.
  const among = (list: string) => (agent: RoleAgent) => list.split(' ').includes(agent);
  const here = { installed: among(installed), resting: among(resting) };
  const who = whoRuns(normalizeConfig(stored), here, wanted);
  if (!who.ok) return who.message;
  const { agentType, model, effort, backupAgentType } = who.runner;
  // The order matters, as the tables compare by position: agent, model, effort, backup. What
  // whoRuns leaves unset stays in its place as undefined.
  return [agentType, model, effort, backupAgentType];
}

const slots = {
  mainAgent: 'claude_code',
  mainAgentConfig: { model: 'opus', effort: 'high', instructions: 'Be thorough.' },
  backupAgent: 'codex',
  backupAgentConfig: { model: 'gpt-5.6', instructions: 'Be brief.' },
};
/**
 * Compared as a whole, whereas the messages about a tool that isn't installed are matched by their
 * beginning.
 */
const NOBODY = 'No agent was found on this computer. Connect one, then try again.';

// These turns carry no isStep and nothing is resting. Each expected value is either a list, which
// may stop after its last set value, or a message.
it.each<[what: string, stored: object, installed: string, wanted: Wanted, expected: unknown]>([
  ['the main agent', slots, 'claude_code codex', {}, ['claude_code', 'opus', 'high', 'codex']],
  ['its backup while it isn’t here', slots, 'codex', {}, ['codex', 'gpt-5.6', undefined, undefined]],
  ['whoever is here where nobody chose', {}, 'codex copilot', {}, ['codex', undefined, undefined, undefined]],
  ['Claude Code first, also signed out', {}, 'codex claude_code', {}, ['claude_code']],
  ['who worked there before', {}, 'codex copilot', { before: 'copilot' }, ['copilot']],
  ['nobody unasked at the cost of credit', {}, 'brimlet_code', {}, NOBODY],
  [
    'nobody, and says who is missing',
    { mainAgent: 'cursor' },
    'codex',
    {},
    expect.stringMatching(/^Cursor Agent isn’t installed/),
  ],
  [
    'the tool chosen for this work, with none of another’s models',
    { ...slots, roles: [card('pm', { agent: 'claude_code', model: 'opus' })] },
    'claude_code codex',
    { agentType: 'codex' },
    ['codex', undefined, undefined, undefined],
  ],
  [
    'the chosen tool that is missing, for the turn to say who takes over',
    slots,
    'codex',
    { agentType: 'claude_code', model: 'opus' },
    ['claude_code', 'opus', 'high', 'codex'],
  ],
  [
    'the backup on the manager’s card',
    { ...slots, roles: [card('pm', { agent: 'cursor', backupAgent: 'opencode', backupModel: 'x/y' })] },
    'codex opencode',
    {},
    ['opencode', 'x/y', undefined, undefined],
  ],
])('the manager runs on %s', (_, stored, installed, wanted, expected) => {
  const answer = ask(stored, installed, wanted);
  // toEqual compares the lengths of arrays, so a short list is filled up first: ['copilot']
  // becomes copilot and three undefined. A message or matcher is compared as it stands.
  expect(answer).toEqual(Array.isArray(expected) ? Array.from({ ...expected, length: 4 }) : expected);
});

/**
 * The cards sit on top of the slots, so the manager is claude_code with opus and high effort,
 * backed by codex. There is no card for qa, which lets a case ask for a role that nobody set up.
 */
const team = {
  ...slots,
  roles: [
    card('designer', { model: 'gpt-5-codex', effort: 'medium', instructions: 'Draw.' }),
    card('web', { agent: 'claude_code' }),
    card('api', { agent: 'opencode' }),
    card('mobile', { agent: 'cursor', model: 'x', backupAgent: 'claude_code', backupModel: 'sonnet' }),
    card('python', { enabled: false }),
    card('security', { agent: 'claude_code', model: 'opus' }),
    card('writer', { agent: 'gemini', model: 'gemini-3.1-pro-preview' }),
  ],
};

// Cursor isn't among the tools installed here, so the mobile case lands on the backup of its card:
// claude_code with sonnet from the card, and high effort as in the main slot.
it.each<[who: string, wanted: Wanted, expected: unknown[]]>([
  ['nobody in particular', {}, ['claude_code', 'opus', 'high', 'codex']],
  ['a teammate with a tool of their own', { role: 'designer' }, ['codex', 'gpt-5-codex', 'medium']],
  ['a teammate on the manager’s tool', { role: 'web' }, ['claude_code', 'opus', 'high']],
  ['another tool without a model', { role: 'api' }, ['opencode']],
  ['a backup with its own model', { role: 'mobile' }, ['claude_code', 'sonnet', 'high']],
  ['one who is switched off', { role: 'python' }, ['claude_code', 'opus', 'high', 'codex']],
  ['a tester nobody set up', { role: 'qa' }, ['claude_code', 'sonnet', 'high', 'codex']],
  ['a checker with a chosen model', { role: 'security' }, ['claude_code', 'opus', 'high']],
  [
    'whoever is named on the step',
    { role: 'designer', agentType: 'opencode', model: 'x/y' },
    ['opencode', 'x/y'],
  ],
  [
    'a teammate, called by the name that the owner reads',
    { role: 'Designer' },
    ['codex', 'gpt-5-codex', 'medium'],
  ],
  ['a teammate, harder than usual', { role: 'designer', effort: 'high' }, ['codex', 'gpt-5-codex', 'high']],
])('a step is done by %s', (_, wanted, expected) => {
  // isStep comes after the spread, so no row can turn it off.
  const answer = ask(team, 'claude_code codex opencode', { ...wanted, isStep: true });
  expect(answer).toEqual(Array.from({ ...expected, length: 4 }));
});

it('no step waits for a tool that is missing or at its limit while another can do it', () => {
  const step = { isStep: true };
  expect(ask(slots, 'codex', step)).toEqual(['codex', 'gpt-5.6', undefined, undefined]);
  // Here claude_code is installed but resting, and the outcome is the same as if it were missing:
  // codex with the model of the backup slot.
  expect(ask(slots, 'claude_code codex', step, 'claude_code')).toEqual([
    'codex',
    'gpt-5.6',
    undefined,
    undefined,
  ]);
  // With every candidate resting, the first choice is kept rather than refusing the step. The same
  // holds below where codex is the one tool installed.
  expect(ask(slots, 'claude_code codex', step, 'claude_code codex')[0]).toBe('claude_code');
  expect(ask(slots, 'codex', step, 'codex')[0]).toBe('codex');
  // The designer's own codex rests, so the step goes to claude_code. In the next case nothing else
  // is installed, and the resting codex gets it after all.
  expect(ask(team, 'claude_code codex', { ...step, role: 'designer' }, 'codex')[0]).toBe('claude_code');
  expect(ask(team, 'codex', { ...step, role: 'designer' }, 'codex')[0]).toBe('codex');
  expect(ask({}, 'codex', { ...step, role: 'web' })[0]).toBe('codex');
  expect(ask({}, '', { ...step, role: 'web' })).toBe(NOBODY);
  // A tool named on the step itself isn't swapped for another: copilot is missing and the answer
  // says so, although codex is there.
  expect(ask(team, 'codex', { ...step, agentType: 'copilot' })).toMatch(/^GitHub Copilot isn’t installed/);
});

it('a model never goes with a tool it wasn’t chosen for', () => {
  // The writer's gemini isn't installed and claude_code steps in. It gets neither the gemini model
  // of the card nor the opus and high effort of the main slot.
  expect(ask(team, 'claude_code', { role: 'writer' })).toEqual([
    'claude_code',
    undefined,
    undefined,
    undefined,
  ]);
  // Opus was asked for together with claude_code. Once codex takes over, it is dropped, and the
  // gpt-5.6 of the backup slot doesn't replace it.
  expect(ask(team, 'codex', { role: 'security', agentType: 'claude_code', model: 'opus' })).toEqual([
    'codex',
    undefined,
    undefined,
    undefined,
  ]);
  // Called directly because ask leaves out the role's and the main agent's settings. Cursor and
  // its backup claude_code are both missing, so neither x nor sonnet may remain in the role's
  // settings.
  const who = whoRuns(
    normalizeConfig(team),
    { installed: (agent) => agent === 'codex', resting: () => false },
    { role: 'mobile' },
  );
  // If whoRuns refused, roleConfig would be undefined and reading its model below would throw, so
  // a refusal can't pass for a missing model.
  const { roleConfig, mainAgentConfig } = who.ok ? who.runner : {};
  expect([(roleConfig as RoleConfig).model, mainAgentConfig]).toEqual([undefined, undefined]);
});

it('the manager is told and given the same on any tool, and a step nothing of it', () => {
  const manager = { instructions: 'Be kind.', skills: ['teas'], model: 'opus' };
  const here = { installed: () => true, resting: () => false };
  // What a case stores is spread last and replaces whole entries of the slots, such as the entire
  // backupAgentConfig, not single fields in them.
  const settings = (stored: object, wanted: Wanted = {}) => {
    const who = whoRuns(normalizeConfig({ ...slots, mainAgentConfig: manager, ...stored }), here, wanted);
    return who.ok ? [who.runner.mainAgentConfig, who.runner.backupAgentConfig] : who.message;
  };
  // The manager's settings without opus: the model must not show up among the settings that are
  // handed on.
  const kind = { instructions: 'Be kind.', skills: ['teas'] };
  const backupAgentConfig = { model: 'gpt-5.6' };
  // A backup that has just a model takes over the manager's instructions and skills.
  expect(settings({ backupAgentConfig })).toEqual([kind, { ...kind, model: 'gpt-5.6' }]);
  expect(settings({ backupAgentConfig }, { agentType: 'codex' })).toEqual([kind, undefined]);
  // The backup comes from the manager's card here, so the gpt-5.6 and the instructions stored for
  // the slot's codex don't reach opencode.
  expect(settings({ backupAgent: null, roles: [card('pm', { backupAgent: 'opencode' })] })).toEqual([
    kind,
    kind,
  ]);
  // The backup's own instructions win over the manager's, field by field: the skills still come
  // from the manager.
  expect(settings({})).toEqual([kind, { ...kind, instructions: 'Be brief.', model: 'gpt-5.6' }]);
  // A step loses the instructions and skills on both sides, the backup's own “Be brief.” too, and
  // keeps the backup's model.
  expect(settings({}, { isStep: true })).toEqual([undefined, { model: 'gpt-5.6' }]);
});
