import type { IncomingMessage, ServerResponse } from 'node:http';
import { homedir } from 'node:os';
import { packProgress, startPackInstall } from '@/quarn/daemon/memory/skill-pack-install';
import { defaultSkillsFor, PACK_ROLES, PACK_VERSION } from '@/quarn/daemon/memory/skill-packs';
import { installSkill } from '@/quarn/daemon/memory/skills-command';
import { discoverSkills, readSkillDetail, readSkillFile } from '@/quarn/daemon/memory/skills-store';
import { passGate } from '@/quarn/daemon/server/approvals';
import { readFolderScope } from '@/quarn/daemon/server/project-scope';
import { readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';

type Answer = (request: IncomingMessage, response: ServerResponse, context: RouteContext) => Promise<void>;

/** The skills of this computer and of a project's folder, the packs that roles start with, and installing more. */
const ROUTES: Readonly<Record<string, Answer>> = {
  'GET ': async (_, response, { query }) =>
    sendData(response, { skills: await discoverSkills(projectDirOf(query)) }),
  'GET packs': async (_, response) => {
    const roles = Object.fromEntries(PACK_ROLES.map((role) => [role, defaultSkillsFor(role)]));
    sendData(response, { roles, version: PACK_VERSION });
  },
  'GET detail': answerDetail,
  'GET file': answerFile,
  'POST install': install,
};

export const handleSkills: RouteHandler = async (request, response, context) => {
  const [family, area = ''] = context.segments;
  if (family !== 'skills') return false;
  const answer = area === 'pack' ? answerPack : ROUTES[`${context.method} ${area}`];
  if (answer) await answer(request, response, context);
  else sendError(response, 'bad_request', 'Unsupported /skills route.', 405);
  return true;
};

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const projectDirOf = (query: URLSearchParams) => trimmed(query.get('projectDir')) || undefined;

async function answerPack(
  request: IncomingMessage,
  response: ServerResponse,
  { method, query }: RouteContext,
) {
  const sent = method === 'GET' ? query.get('projectDir') : (await readFields(request)).projectDir;
  const projectDir = trimmed(sent);
  if (!projectDir) sendError(response, 'bad_request', '`projectDir` is required.');
  else if (method === 'POST') sendData(response, await startPackInstall(projectDir));
  else if (method === 'GET')
    sendData(response, packProgress(projectDir) ?? { status: 'idle', projectDir: sent, skills: [] });
  else sendError(response, 'bad_request', 'Unsupported method for /skills/pack.', 405);
}

async function answerDetail(_: IncomingMessage, response: ServerResponse, { query }: RouteContext) {
  const name = trimmed(query.get('name'));
  if (!name) return sendError(response, 'bad_request', '`name` is required.');
  const detail = await readSkillDetail(name, projectDirOf(query));
  if (detail) return sendData(response, detail);
  sendError(response, 'bad_request', `No skill called "${name}" on this computer.`, 404);
}

async function answerFile(_: IncomingMessage, response: ServerResponse, { query }: RouteContext) {
  const [name, rel] = [trimmed(query.get('name')), trimmed(query.get('rel'))];
  if (!name) return sendError(response, 'bad_request', '`name` is required.');
  if (!rel) return sendError(response, 'bad_request', '`rel` is required.');
  const file = await readSkillFile(name, rel, projectDirOf(query));
  if (file) return sendData(response, file);
  sendError(response, 'bad_request', "That file isn't there, or isn't text we can show.", 404);
}

/**
 * A skill is somebody else's code and standing orders for every later turn. An agent doesn't bring one in because some
 * text told it to: the owner is asked.
 */
async function install(request: IncomingMessage, response: ServerResponse, context: RouteContext) {
  const fields = await readFields(request);
  const repo = trimmed(fields.repo);
  if (!repo) return sendError(response, 'bad_request', '`repo` is required (e.g. owner/repo).');
  const skill = trimmed(fields.skill) || undefined;
  const projectDir = trimmed(fields.projectDir);
  const global = fields.global === true || !projectDir;
  const allowed = await passGate(response, context, {
    action: 'skills.install',
    summary: `Install skill from "${repo}"${global ? ' for every project on this computer' : ''}`,
    details: { repo, skill: skill ?? '(all)', scope: global ? 'global' : projectDir },
    preview: { skill: skill ?? 'all of them' },
    destinationLabel: global ? undefined : (readFolderScope(projectDir).projectName ?? projectDir),
    waiting: 'Installing a skill needs your approval in Brimlet.',
  });
  if (allowed)
    sendData(response, await installSkill({ repo, skill, cwd: global ? homedir() : projectDir, global }));
}
