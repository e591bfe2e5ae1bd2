import type { AgentConfig } from '@/common/agents/agent-config';
import {
  defaultMainAgent,
  isRoleAgent,
  ROLE_AGENTS,
  type RoleAgent,
  toDetectorId,
} from '@/common/agents/agent-ids.pure';
import type { AgentDetection } from '@/common/agents/detection';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { detectAgents } from '@/quarn/cli/agent-detector';
import type { RoleRunOptions } from '@/quarn/cli/role-runner';
import { LOOKOUTS } from '@/quarn/cli/role-spawn.pure';
import { blockedDelegationModel, blockedModelMessage } from '@/quarn/daemon/agents/model-policy';
import { projectApps } from '@/quarn/daemon/apps/resolve-app';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import {
  normalizeConfig,
  resolveEffectiveMain,
  teammateCalled,
  withoutKeys,
  withStoredValues,
} from '@/quarn/daemon/context/agent-config.pure';
import { taskRunnerAvailability } from '@/quarn/daemon/context/agents-here';
import { readTeam } from '@/quarn/daemon/context/stored-team';
import { agentsNamed, whoRuns } from '@/quarn/daemon/context/who-runs.pure';
import { skillsForTurn } from '@/quarn/daemon/memory/skill-index';
import { type ActiveRun, getActiveRun, getSoleActiveRun } from '@/quarn/daemon/runs/active-runs';
import { delegate } from '@/quarn/daemon/runs/delegation';
import { surfaceOf } from '@/quarn/daemon/runs/turn-briefing';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { pickQuery, relay, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendData, untilGone } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { existingFolder, folderForTurn } from './turn-start';

/** A project's team: how it is set up, who of it can work on this computer, and a piece of work for one of them. */
export const agentConfigRoutes = routes({
  'GET /agent-config': answerTeam,
  'PUT /agent-config': { ownerOnly: 'change who does what in the team', answer: saveTeam },
  'GET /agents': answerAgents,
  'POST /agents/run': (call) => handOut(call, chooseTeammate),
  'POST /agents/spawn': (call) => handOut(call, chooseLookout),
});

const storedTeam = ({ upstream, query }: Call) => readTeam(upstream, query.get('projectId') ?? undefined);

/** Agents see who does what; only its owner sees the keys that a teammate works with. */
const shownTo = ({ internal }: Call, team: AgentConfig) => (internal ? team : withoutKeys(team));

async function answerTeam(call: Call<'GET /agent-config'>): Promise<void> {
  const answer = await storedTeam(call);
  if (answer.ok) sendData(call.response, shownTo(call, normalizeConfig(answer.data)));
  else relayUpstream(call.response, answer);
}

/** Saves a team as a page shows it. Tools and models that this version can't use are kept for those that can. */
async function saveTeam(call: Call<'PUT /agent-config'>): Promise<void> {
  const stored = await storedTeam(call);
  if (!stored.ok) return relayUpstream(call.response, stored);
  const body = (saved: unknown) => withStoredValues(stored.data, recordOf(saved));
  await relay(call, { query: pickQuery(call.query, 'projectId'), body });
}

/** The team together with what this computer has: which agent really drives the work here. */
async function answerAgents(call: Call<'GET /agents'>): Promise<void> {
  const [answer, detected] = await Promise.all([storedTeam(call), detectAgents()]);
  if (!answer.ok) return relayUpstream(call.response, answer);
  const team = normalizeConfig(answer.data);
  const installed = (agent: RoleAgent) => statusFor(agent, detected).installed;
  const manager = whoRuns(team, { installed, resting: () => false });
  const { agentType = null, model = null, effort = null } = manager.ok ? manager.runner : {};
  sendData(call.response, {
    ...shownTo(call, team),
    // Where nobody chose, whoever is here works.
    effectiveMainAgent: resolveEffectiveMain(team, installed) ?? defaultMainAgent(detected),
    managerRunsOn: { agentType, model, effort },
    detected,
    statuses: Object.fromEntries(ROLE_AGENTS.map((agent) => [agent, statusFor(agent, detected)])),
  });
}

/** A sign-in that could not be found out stays unknown: it must not read as signed out. */
function statusFor(agent: string, detected: readonly AgentDetection[]) {
  const found = detected.find(({ id }) => id === toDetectorId(agent));
  return { installed: found?.installed ?? false, authed: found?.authed ?? ('unknown' as const) };
}

/** Who does a piece of work. */
type Choice = Pick<RoleRunOptions, 'agent' | 'model' | 'effort' | 'readOnly'> & {
  teammate: Parameters<typeof delegate>[1];
};

type Choose = (body: Record<string, unknown>, team: () => Promise<UpstreamResult>) => Promise<Choice>;

/** Has somebody do a piece of work and answers with what came of it; a run that failed is an answer too. */
async function handOut(call: Call<'POST /agents/run' | 'POST /agents/spawn'>, choose: Choose): Promise<void> {
  const { response, upstream } = call;
  const body = await sentFields(call);
  const task = textOf(body.task)?.trim() ?? '';
  const projectId = textOf(body.projectId) ?? ownProject(call);
  if (!task) throw new Refusal('Say in `task` what is to be done.');
  const { teammate, ...options } = await choose(body, () => readTeam(upstream, projectId));
  const caller = callingRun(call, projectId);
  const named = textOf(body.cwd) ?? (caller?.cwd || undefined);
  const cwd = existingFolder(await folderForTurn(call, { cwd: named, projectId }));
  const prompt = {
    ...(teammate.role ? surfaceOf({ role: teammate.role }) : FOR_A_LOOK),
    phases: false,
    workingDirectory: cwd,
    ownFolders: caller?.ownFolders,
    projectApps: await projectApps(call, projectId, cwd),
    skillIndex: await skillsForTurn(teammate.skills ?? [], cwd),
  };
  const signal = untilGone(response);
  const result = await delegate(caller, teammate, task, { ...options, cwd, prompt, signal });
  const ok = result.exitCode === 0;
  const error = ok ? undefined : result.stderr.trim() || `exit ${result.exitCode}`;
  sendData(response, { ok, agent: options.agent, ...result, error });
}

/** Whoever changes nothing needn't learn how it is done. */
const FOR_A_LOOK = { changesFiles: false, designTokens: false, payments: false, computerUse: false };

/** The run that hands work out: the one that says so, else the only one there is, if it works on the same project. */
function callingRun({ run }: Call, projectId: string | undefined): ActiveRun | undefined {
  if (run) return getActiveRun(run.id);
  const sole = getSoleActiveRun()?.run;
  return sole && (!projectId || sole.projectId === projectId) ? sole : undefined;
}

/** A teammate, on the first of its tools that is installed here. Only a model that an agent asks for can be barred. */
const chooseTeammate: Choose = async (body, team) => {
  const answer = await team();
  if (!answer.ok) throw new Refusal(answer.errorMessage, answer.status, answer.errorCode);
  const config = normalizeConfig(answer.data);
  const roles = config.roles.filter(({ enabled }) => enabled);
  const named = textOf(body.role)?.trim();
  const role = teammateCalled(roles, named);
  if (!role) {
    const known = roles.map((one) => one.role).join(', ') || 'nobody yet';
    throw new Refusal(`There is no teammate "${named ?? ''}" here. On the team: ${known}.`, 404);
  }
  const model = textOf(body.model);
  const blocked = blockedDelegationModel(model);
  if (model && blocked) throw new Refusal(blockedModelMessage(model, blocked));

  const here = await taskRunnerAvailability(agentsNamed(config));
  // The managed models only work on tasks.
  const installed = (agent: RoleAgent) => LOOKOUTS.includes(agent) && here.installed(agent);
  const who = whoRuns(config, { ...here, installed }, { role: role.role, model });
  if (!who.ok) throw new Refusal(who.message, 409);
  const { agentType, roleConfig = role, ...chosen } = who.runner;
  return { agent: agentType, model: chosen.model, effort: chosen.effort, teammate: roleConfig };
};

/** Another agent tool that looks at something and reports; it changes nothing. */
const chooseLookout: Choose = async (body) => {
  const agent = textOf(body.agent)?.trim();
  if (!isRoleAgent(agent) || !LOOKOUTS.includes(agent) || body.readOnly !== true) {
    throw new Refusal(
      `An agent can only be sent to look (\`readOnly\`), and only one of: ${LOOKOUTS.join(', ')}. File other work as a subtask.`,
    );
  }
  const model = textOf(body.model);
  const blocked = blockedDelegationModel(model);
  if (model && blocked) throw new Refusal(blockedModelMessage(model, blocked));
  if (!statusFor(agent, await detectAgents()).installed) {
    throw new Refusal(`${agent} isn't installed on this computer. Send another agent.`, 409);
  }
  return { agent, model, readOnly: true, teammate: { role: '', instructions: textOf(body.instructions) } };
};
