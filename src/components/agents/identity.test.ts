/*
 * Checks how agents are named, how a task tells which agent, model and effort it runs with, and
 * which model a new task starts on. The cases go through both places that can name a local agent,
 * the model id and the task's metadata, and then through the states of a team whose main agent is
 * signed out.
 */
import { describe, expect, test } from 'vitest';
import type { ResolvedAgents } from '@/common/agents/agent-config';
import { describeTaskRun, getAgentInfo, resolveTaskAgent } from './agent-identity';
import { computerAgentModel, FALLBACK_MODEL } from './use-default-model';

// The last row has no fixed name: underscores and the step from small letter to capital become
// spaces, and the first letter is raised.
test.each([
  ['', 'Brimlet AI'],
  ['data_analysis', 'Data Analyst'],
  ['agent_book_keeperHelper', 'Agent book keeper Helper'],
])('the agent "%s" is called %s', (key, name) => {
  expect(getAgentInfo(key).name).toBe(name);
});

test('a task says who does it, with which model', () => {
  // Flattens the answer to name, model and effort, so that each case fits on one line.
  const run = (task: Parameters<typeof describeTaskRun>[0]) => {
    const { agent, model, effort } = describeTaskRun(task);
    return [agent.name, model, effort];
  };
  // After "local:" come agent, model and effort, parted by "#". A prefix naming another provider
  // stays on the model, the agent's own "codex/" goes, and an empty effort reads as undefined.
  expect(run({ model: 'local:codex#openai/gpt-5#high' })).toEqual(['Codex', 'openai/gpt-5', 'high']);
  expect(run({ model: 'local:codex#codex/gpt-5#' })).toEqual(['Codex', 'gpt-5', undefined]);
  // The metadata wins over the model id, and the spaces around its model are trimmed.
  const metadata = { local_agent_type: 'claude_code', local_agent_model: ' opus ' };
  expect(run({ model: 'openai/gpt-5', metadata })).toEqual(['Claude Code', 'opus', undefined]);
  expect(run({ model: 'openai/gpt-5', category: 'computer' })[0]).toBe('Computer Use Agent');
  expect(resolveTaskAgent({}, 'video')).toMatchObject({ id: 'video', isLocal: false });
});

describe('the model of a new task', () => {
  // Codex is the main agent but signed out, so claude_code stands in. The expected model is
  // therefore the backup's "opus" and not the "gpt-5" of the main agent; the closing "#" is an
  // effort left empty.
  const agents: ResolvedAgents = {
    mainAgent: 'codex',
    backupAgent: 'claude_code',
    roles: [],
    managerRunsOn: { agentType: 'claude_code', model: null, effort: null },
    statuses: {},
    mainAgentConfig: { model: 'gpt-5', effort: 'high' },
    backupAgentConfig: { model: 'opus' },
    effectiveMainAgent: 'claude_code',
    detected: [
      { id: 'claude', bin: 'claude', installed: true, authed: true },
      { id: 'codex', bin: 'codex', installed: true, authed: false },
    ],
  };
  // A team that isn't loaded gives null, so callers can tell "not known yet" from a settled choice
  // of the cloud model.
  test.each([
    ['is not known yet', null, null],
    ['is that of the agent that stands in', agents, 'local:claude_code#opus#'],
    ['is in the cloud when the agent is signed out', { ...agents, effectiveMainAgent: null }, FALLBACK_MODEL],
    [
      'is in the cloud without an agent',
      { ...agents, mainAgent: null, effectiveMainAgent: null },
      FALLBACK_MODEL,
    ],
  ])('%s', (_, given, model) => {
    expect(computerAgentModel(given)).toBe(model);
  });
});
