/*
 * Answers for the agents that work for a user: the team, the agent tools on their computers,
 * sub-agents, employee agents and a fixed registry of skills. Teams belong to a project or to the
 * user, while connected tools belong to the user, so they show up on each of the user's devices. A
 * device reports which tools it holds, and replies join that report with the stored connections.
 * Work for an employee agent becomes an AI task in the project that the agent lies in. Plain
 * create, read and change routes come from `collection`; the handwritten ones do what it doesn't
 * cover.
 */
import { isRoleAgent } from '@/common/agents/agent-ids.pure';
import { AnyRow, flag, listIn, oneOf, text, textOr } from '@/common/records/schema';
import { searchText } from '@/common/text/search-text.pure';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { REGISTRY_SKILLS } from '@/stand-ins/cloud/catalog/skills';
import { collection } from '@/stand-ins/cloud/collection';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';
import { createAiTask } from './ai-tasks';

/** Teams, the agent tools on the user's computers, sub-agents, employee agents and the skills registry. */

const NO_TEAM = { mainAgent: null, backupAgent: null, roles: [] };

/** The project that a team is for; without one it is the user's own. */
const teamOwner = (call: CloudCall) => (call.asked('projectId', 'project') ? call.project : call.user.id);

/**
 * The team of the named project comes first, then the user's own, then an empty one. Without a
 * project the first two are the same lookup.
 */
function readTeam(call: CloudCall) {
  const team = (owner: string) => call.store.first('team', { under: owner })?.value;
  return team(teamOwner(call)) ?? team(call.user.id) ?? NO_TEAM;
}

/**
 * Each owner has one team row, which is replaced as a whole and not merged. Writing with a project
 * named leaves the user's own team as it was.
 */
function writeTeam(call: CloudCall) {
  const owner = teamOwner(call);
  const old = call.store.first('team', { under: owner });
  // Kept as sent: absent, null and empty mean different things to those who read it.
  if (old) call.store.change('team', old.id, { value: call.body });
  else call.store.insert('team', owner, { value: call.body });
  return call.body;
}

/**
 * What a device reports about one tool. `authed` is text and not a boolean, because it has a third
 * state, "unknown".
 */
interface FoundAgent {
  agentId: string;
  installed: boolean;
  authed: string;
  version: string | null;
}

/** What this computer holds, together with what the account connected on any of its computers. */
function localAgents(call: CloudCall, found: FoundAgent[]) {
  const connected = call.store.list('connected_agent', { under: call.user.id });
  // Connected tools that this device didn't report are added as not installed. If the device holds
  // A, and A and B are connected, the list is A as installed and connected, then B as connected
  // but not installed.
  const away = connected
    .filter(({ agentId }) => !found.some((agent) => agent.agentId === agentId))
    .map(({ agentId }) => ({ agentId, installed: false, authed: 'unknown', version: null }));
  const agents = [...found, ...away].map((agent) => {
    const known = connected.find(({ agentId }) => agentId === agent.agentId);
    return {
      ...agent,
      status: known ? 'connected' : 'detected',
      settings: known?.settings ?? null,
      connectedAt: known?.created_at ?? null,
    };
  });
  // The default is the first connection in the order the store lists them, and null when there is
  // none.
  return {
    agents,
    hasConnectedAgent: connected.length > 0,
    defaultAgent: connected[0]?.agentId ?? null,
  };
}

/**
 * Hands the id back, so callers can check and use it in one step. An id that `isRoleAgent` doesn't
 * accept ends the request.
 */
const knownAgent = (agentId: unknown) => {
  if (!isRoleAgent(agentId)) throw badRequest(`"${agentId}" is no agent that Brimlet knows.`);
  return agentId;
};

const FOUND = {
  agentId: required(text()),
  installed: flag(),
  authed: initially(oneOf('true', 'false', 'unknown'), 'unknown'),
  version: { ...text(), max: 64 },
};

function report(call: CloudCall) {
  const { agents } = readNew({ agents: required(listIn(AnyRow)) }, call.body);
  // Each entry is read and each id checked before the device is changed, so a single bad entry
  // refuses the whole report and the old list stays.
  const found = agents.map((agent) => readNew(FOUND, agent));
  for (const { agentId } of found) knownAgent(agentId);
  // Replaces the earlier report, so a tool that was uninstalled drops out of the device's list.
  call.store.change('device', call.device.id, { agents: found });
  return localAgents(call, found);
}

function connectAgent(call: CloudCall) {
  const agentId = knownAgent(call.param('agent'));
  const { store, user } = call;
  const known = store.first('connected_agent', { under: user.id, where: { agentId } });
  // An empty body counts as no settings. Connecting again without a body therefore clears settings
  // that were stored before.
  const settings = Object.keys(call.body).length > 0 ? call.body : null;
  if (known) store.change('connected_agent', known.id, { settings });
  else store.insert('connected_agent', user.id, { agentId, settings });
  // The list is built after the write, so the tool already reads as connected. It is found even
  // when this device doesn't hold it, since connections from elsewhere are part of the list.
  const { agents } = localAgents(call, call.who.device?.agents ?? []);
  return agents.find((agent) => agent.agentId === agentId);
}

function disconnectAgent(call: CloudCall) {
  const agentId = knownAgent(call.param('agent'));
  const known = call.store.first('connected_agent', { under: call.user.id, where: { agentId } });
  if (!known) throw notFound('connected agent');
  call.store.remove(known.id);
  // The id in the reply is that of the tool, as in the path, not that of the removed row.
  return { deleted: true, id: agentId };
}

/**
 * Adds the image under a second spelling and keeps the first, so readers of either find it.
 */
const withImage = (row: Row) => ({ ...row, imageUrl: row.image_url });

function subAgents(call: CloudCall) {
  const organization = call.asked('organization_id');
  // With an organization named, the sub-agents of all its projects are joined into one list;
  // otherwise only those of the current project.
  const projects = organization
    ? call.store.list('project', { under: call.need('organization', organization).id }).map(({ id }) => id)
    : [call.project];
  return projects.flatMap((under) => call.store.list('sub_agent', { under })).map(withImage);
}

const employee = (call: CloudCall) => call.need('employee_agent', call.param('agent')).id;

function employeeTask(call: CloudCall) {
  const id = employee(call);
  // The agent lies directly under its project, so its parent is where the task goes. The lookup
  // just before makes sure that there is a place to read.
  return created(createAiTask(call, call.store.place(id)!.parent, { employee_ai_agent_id: id }));
}

/** A message to an employee agent goes on in the thread it names. */
function employeeMessage(call: CloudCall) {
  const id = employee(call);
  const { content } = readNew({ content: required(text()) }, call.body);
  // The message becomes the text of the task. The rest of the body is still read by
  // `createAiTask`, which is how a `primary_task_id` sent along ties the message to its thread.
  const more = { employee_ai_agent_id: id, task: content };
  return created(createAiTask(call, call.store.place(id)!.parent, more));
}

const envs = (call: CloudCall) =>
  call.store.list('employee_env', { under: employee(call) }).map(({ key, value }) => ({ key, value }));

function setEnvs(call: CloudCall) {
  const under = employee(call);
  // Takes one variable or a list of them. A key that exists gets the new value, so a key sent
  // twice ends with the later one, and variables that aren't mentioned stay.
  const sent = Array.isArray(call.body) ? call.body : [call.body];
  for (const entry of sent) {
    const fields = readNew({ key: required(text()), value: textOr('') }, entry);
    const known = call.store.first('employee_env', { under, where: { key: fields.key } });
    if (known) call.store.change('employee_env', known.id, fields);
    else call.store.insert('employee_env', under, fields);
  }
  return envs(call);
}

function removeEnv(call: CloudCall) {
  const key = call.param('key');
  const known = call.store.first('employee_env', { under: employee(call), where: { key } });
  if (!known) throw notFound('variable');
  call.store.remove(known.id);
  return { deleted: true, id: key };
}

function searchSkills(call: CloudCall) {
  // Without a keyword this is an empty text, which every skill contains, so only the category
  // narrows the result.
  const keyword = searchText(call.asked('keyword') ?? '');
  const category = call.asked('category');
  const found = REGISTRY_SKILLS.filter(
    (skill) =>
      searchText(`${skill.name} ${skill.description} ${skill.provider}`).includes(keyword) &&
      (!category || skill.category === category),
  );
  // The total is counted before the cut. With 45 hits, a limit of 20 and an offset of 40, the page
  // holds the last 5 and the total stays 45.
  return call.paged(20, found.length, ({ limit, offset }) => found.slice(offset, offset + limit));
}

function skill(call: CloudCall) {
  const found = REGISTRY_SKILLS.find(({ id }) => id === call.param('skill'));
  if (!found) throw notFound('skill');
  return found;
}

/**
 * The sub-agent collection names no list verb, because their list is the separate route after it,
 * which can also span an organization.
 */
export const cloudAgentRoutes: CloudRoutes = {
  'GET /agent-config': readTeam,
  'PUT /agent-config': writeTeam,
  'POST /local-agents/report': report,
  'POST /local-agents/:agent/connect': connectAgent,
  'DELETE /local-agents/:agent': disconnectAgent,
  ...collection({
    kind: 'sub_agent',
    path: '/v1/sub-agents',
    fields: {
      name: required(text()),
      description: text(),
      system_prompt: text(),
      model: text(),
      provider: text(),
      local_directory: text(),
      image_url: text(),
    },
    verbs: ['create', 'change', 'remove'],
    view: withImage,
  }),
  'GET /v1/sub-agents': subAgents,
  ...collection({
    kind: 'employee_agent',
    path: '/employee-ai-agents',
    fields: {
      name: required(text()),
      description: text(),
      image_url: text(),
      instructions: text(),
      model: text(),
    },
    order: 'oldest',
  }),
  'POST /employee-ai-agents/:agent/message': employeeMessage,
  'POST /employee-ai-agents/:agent/tasks': employeeTask,
  'GET /employee-ai-agents/:agent/envs': envs,
  'POST /employee-ai-agents/:agent/envs': setEnvs,
  'DELETE /employee-ai-agents/:agent/envs/:key': removeEnv,
  'GET /v1/skills-registry': () => REGISTRY_SKILLS,
  'GET /v1/skills-registry/search': searchSkills,
  'GET /v1/skills-registry/categories': () => [...new Set(REGISTRY_SKILLS.map(({ category }) => category))],
  'GET /v1/skills-registry/:skill': skill,
};
