/*
 * Runs the assignment rules over one made-up team, from a raw task row to the tool, model and
 * effort that come out. The table sends each row through `step` and `runsOn`, so the row reader is
 * exercised along with `assignmentFor`. The later tests cover resting tools, the plan shown with a
 * task's detail, and the size and checking texts a step is given. The team is shared and never
 * changed, so the tests can run in any order.
 */
import { expect, it } from 'vitest';
import type { RoleConfig } from '@/common/agents/agent-config';
import { readProjectTask } from '@/common/tasks/project-task';
import type { RunnerContext } from './plan-context';
import { assignmentFor, withPlannedRunners } from './step-assignment.pure';
import { budgetBlock, checkingBlock, stepBudget } from './step-budget.pure';

/**
 * `more` is spread last, so it can override any default. The cast lets a teammate leave out
 * fields.
 */
const teammate = (role: string, more: object = {}) =>
  ({ id: `role_${role}`, role, agent: 'codex', backupAgent: null, enabled: true, ...more }) as RoleConfig;
/**
 * The conversation's own tool, model and effort differ from most of the teammates', so a result
 * shows which level it came from.
 */
const team: RunnerContext = {
  agentType: 'claude_code',
  model: 'claude-opus-5',
  effort: 'high',
  roles: [
    teammate('designer', { model: 'gpt-5-codex', effort: 'medium', instructions: 'Draw.' }),
    teammate('web', { agent: 'claude_code' }),
    teammate('api', { agent: 'opencode' }),
    teammate('mobile', {
      agent: 'cursor',
      backupAgent: 'claude_code',
      backupModel: 'claude-sonnet-5',
      model: 'x',
    }),
    teammate('python', { enabled: false, instructions: 'Count.' }),
    teammate('security', { agent: 'claude_code', model: 'claude-opus-5' }),
  ],
};
/**
 * Overrides are given under the row's names, such as `agent_override`, and reach `step.override`
 * through the reader.
 */
const step = (row: object) => readProjectTask({ id: 's', title: 'S', status: 'todo', ...row })!;
/**
 * One tool counts as missing by default, which is what pushes `mobile` to its backup.
 */
const runsOn = (row: object, installed = (agent: string) => agent !== 'cursor') => {
  const { agentType, model, effort, roleConfig } = assignmentFor(step(row), team, installed);
  return [agentType, model, effort, roleConfig?.role];
};

// A model stays with its tool: `api` runs on another tool with none stored, so model and effort
// are undefined rather than the conversation's. `mobile` falls to its backup and takes
// `backupModel`, not `x`, but gets effort `high` because that backup is the conversation's tool.
// `qa` has no teammate and takes the reporting model, while the model stored for `security` beats
// it.
it.each<[what: string, row: object, expected: unknown[]]>([
  ['nobody in particular', {}, ['claude_code', 'claude-opus-5', 'high', undefined]],
  [
    'a teammate with a tool of their own',
    { role: 'designer' },
    ['codex', 'gpt-5-codex', 'medium', 'designer'],
  ],
  ['a teammate on the conversation’s tool', { role: 'web' }, ['claude_code', 'claude-opus-5', 'high', 'web']],
  ['another tool without a model', { role: 'api' }, ['opencode', undefined, undefined, 'api']],
  ['a backup with its own model', { role: 'mobile' }, ['claude_code', 'claude-sonnet-5', 'high', 'mobile']],
  ['one who is switched off', { role: 'python' }, ['claude_code', 'claude-opus-5', 'high', undefined]],
  ['a tester nobody set up', { role: 'qa' }, ['claude_code', 'sonnet', 'high', undefined]],
  [
    'a checker with a chosen model',
    { role: 'security' },
    ['claude_code', 'claude-opus-5', 'high', 'security'],
  ],
  [
    'whoever is named on the step',
    { role: 'designer', agent_override: ' gemini ', agent_model_override: 'gemini-3-pro' },
    ['gemini', 'gemini-3-pro', undefined, undefined],
  ],
  [
    'a teammate, harder than usual',
    { role: 'designer', agent_effort_override: 'high' },
    ['codex', 'gpt-5-codex', 'high', 'designer'],
  ],
])('gives a step to %s', (_, row, expected) => {
  expect(runsOn(row)).toEqual(expected);
});

it('leaves a resting tool alone while another can do it, and shows the plan without the team’s settings', () => {
  const rests = (agent: string) => agent === 'codex';
  expect(assignmentFor(step({ role: 'designer' }), team, () => true, rests).agentType).toBe('claude_code');
  // With nothing else installed, the resting tool is still used.
  expect(assignmentFor(step({ role: 'designer' }), team, (agent) => agent === 'codex', rests).agentType).toBe(
    'codex',
  );
  const detail = { id: 't', title: 'T', secret: 1, subtasks: [{ id: 's', role: 'designer' }] };
  expect(withPlannedRunners(detail, readProjectTask, team, () => true)).toMatchObject({
    secret: 1,
    planned_runner: { agentType: 'claude_code' },
    subtasks: [{ planned_runner: { agentType: 'codex', model: 'gpt-5-codex', effort: 'medium' } }],
  });
  // Without a team there is nobody to name, so the runner is null.
  expect(withPlannedRunners(detail, readProjectTask, null, () => true).planned_runner).toBeNull();
});

it('tells a step its size and who judges its work', () => {
  const minutes = ['10m', ' 30m ', '45m', '1h', '1h+', 'about an hour', null].map((size) => {
    const found = stepBudget(size);
    return found && [found.minutes, found.ceilingMs / 60_000];
  });
  expect(minutes).toEqual([[10, 20], [30, 45], [45, 60], [60, 90], [0, 120], null, null]);
  // A dot doesn't match a line break, so the pattern also fixes which line each phrase stands on.
  expect(budgetBlock({ estimate: '30m' }).join('\n')).toMatch(
    /about 30 minutes.*\n.*\n.*Do not widen the step.*\n.*STOP and say so/,
  );
  expect(budgetBlock({ estimate: null })).toEqual([]);
  const told = ['web', 'designer', 'devops', 'qa', 'security', 'pm', 'astrologer', null].filter(
    (role) => checkingBlock({ role }).length > 0,
  );
  expect(told).toEqual(['web', 'designer', 'devops']);
});
