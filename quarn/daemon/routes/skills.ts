/*
 * Answers the daemon's routes about skills: listing them, reading one or a file of it, and
 * installing a role pack or a single skill. `asked` wraps the answering handlers: it gathers the
 * fields and runs the handler only once `passFolder` has agreed to the folder they name. Handlers
 * throw a `Refusal` for input they can't use and answer through `sendData`. The two installs are
 * held back differently: a pack by the caller's project, a single skill by `passGate`.
 */
import { homedir } from 'node:os';
import { firstText } from '@/common/daemon/json.pure';
import type { DaemonLine } from '@/common/daemon/routes';
import { packProgress, startPackInstall } from '@/quarn/daemon/memory/skill-pack-install';
import { defaultSkillsFor, PACK_ROLES, PACK_VERSION } from '@/quarn/daemon/memory/skill-packs';
import { installSkillHere, whyMisnamed } from '@/quarn/daemon/memory/skills-command';
import { discoverSkills, readSkillDetail, readSkillFile } from '@/quarn/daemon/memory/skills-store';
import { passGate } from '@/quarn/daemon/server/approvals';
import { readFolderScope } from '@/quarn/daemon/server/project-scope';
import { readFields } from '@/quarn/daemon/server/read-body';
import { ownProject, passFolder } from '@/quarn/daemon/server/record-scope';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Answer, Call } from '@/quarn/daemon/server/types';

type Fields = Record<string, unknown>;

/** The skills of this computer and of a project's folder, the packs that roles start with, and installing more. */
export const skillRoutes = routes({
  'GET /skills': asked<'GET /skills'>(async ({ response }, fields) =>
    sendData(response, { skills: await discoverSkills(projectDirOf(fields)) }),
  ),
  'GET /skills/packs': asked<'GET /skills/packs'>(({ response }) => {
    const roles = Object.fromEntries(PACK_ROLES.map((role) => [role, defaultSkillsFor(role)]));
    sendData(response, { roles, version: PACK_VERSION });
  }),
  'GET /skills/detail': asked(answerDetail),
  'GET /skills/file': asked(answerFile),
  'GET /skills/pack': asked<'GET /skills/pack'>(({ response }, { projectDir }) => {
    // An empty folder is refused, but one without any known install is not an error: it reads as
    // `idle` with no skills, so a page can ask before anything was started.
    const folder = firstText(projectDir);
    if (!folder) throw unnamed();
    sendData(response, packProgress(folder) ?? { status: 'idle', projectDir: folder, skills: [] });
  }),
  'POST /skills/pack': asked(installPack),
  'POST /skills/install': asked(install),
  '* /skills/pack': refusePack,
  '* /skills': refuse,
  '* /skills/*': refuse,
});

/** Answers with what was asked for in the body or the query, about a folder that the caller may see. */
function asked<L extends DaemonLine>(answer: (call: Call<L>, fields: Fields) => unknown): Answer<L> {
  return async (call) => {
    const { method, request, query } = call;
    // Repeated query parameters don't pile up: `?name=a&name=b` leaves `name` as `b`. In a body a
    // field can be of any type, which is why handlers read theirs through `firstText`.
    const fields = method === 'POST' ? await readFields(request) : Object.fromEntries(query);
    if (await passFolder(call, projectDirOf(fields))) await answer(call, fields);
  };
}

async function refusePack({ request }: Call) {
  // The folder is checked before the method is blamed, so a request without `projectDir` hears
  // about that, and only one that names a folder gets the 405.
  if (!projectDirOf(await readFields(request))) throw unnamed();
  throw new Refusal('Unsupported method for /skills/pack.', 405);
}

function refuse() {
  throw new Refusal('Unsupported /skills route.', 405);
}

/**
 * This may stay a constant below the table because it is first read when a request comes in.
 * `asked` is called while the table is built, so it has to be a hoisted function.
 */
const projectDirOf = ({ projectDir }: Fields) => firstText(projectDir);

const unnamed = () => new Refusal('`projectDir` is required.');

/** Nobody is asked, so whoever isn't the app itself can only have it done in the folder of the project they work in. */
async function installPack(call: Call<'POST /skills/pack'>, fields: Fields) {
  const folder = projectDirOf(fields);
  if (!folder) throw unnamed();
  const { projectId } = readFolderScope(folder);
  // A folder that belongs to no project is refused. With a folder of `p1`, a caller whose own
  // project is `p2` is refused too, while one without a project of its own compares `p1` with
  // itself and passes.
  if (!call.internal && (!projectId || projectId !== (ownProject(call) ?? projectId))) {
    const message = "That folder isn't this project's. Name the folder of this project.";
    throw new Refusal(message, 409, 'folder_unavailable');
  }
  sendData(call.response, await startPackInstall(folder));
}

async function answerDetail({ response }: Call<'GET /skills/detail'>, fields: Fields) {
  const name = firstText(fields.name);
  if (!name) throw new Refusal('`name` is required.');
  const detail = await readSkillDetail(name, projectDirOf(fields));
  if (!detail) throw new Refusal(`No skill called "${name}" on this computer.`, 404);
  sendData(response, detail);
}

async function answerFile({ response }: Call<'GET /skills/file'>, fields: Fields) {
  // Both are read first, but `name` is checked before `rel`: a request that lacks both hears only
  // about `name`.
  const [name, rel] = [firstText(fields.name), firstText(fields.rel)];
  if (!name) throw new Refusal('`name` is required.');
  if (!rel) throw new Refusal('`rel` is required.');
  const file = await readSkillFile(name, rel, projectDirOf(fields));
  if (!file) throw new Refusal("That file isn't there, or isn't text we can show.", 404);
  sendData(response, file);
}

/**
 * A skill is somebody else's code and standing orders for every later turn. An agent doesn't bring one in because some
 * text told it to: the owner is asked.
 */
async function install(call: Call<'POST /skills/install'>, fields: Fields) {
  const { response } = call;
  const repo = firstText(fields.repo);
  if (!repo) throw new Refusal('`repo` is required (e.g. owner/repo).');
  const skill = firstText(fields.skill);
  const projectDir = firstText(fields.projectDir);
  // Only a real `true` counts, so the text `"true"` next to a folder still installs into that
  // folder. Without a folder it is global anyway, which also lets the compiler treat `projectDir`
  // as a string wherever `global` is false.
  const global = fields.global === true || !projectDir;
  // A bad name comes back as an ordinary answer with `success: false`, not as a thrown `Refusal`.
  const misnamed = whyMisnamed(repo, skill);
  // Nobody is asked about what can't be installed.
  if (misnamed) return sendData(response, { success: false, output: '', error: misnamed });
  // The owner sees the scope before deciding: no `skill` is shown as all of them, and a project
  // goes by its name or, lacking one, its path.
  const allowed = await passGate(call, {
    action: 'skills.install',
    summary: `Install skill from "${repo}"${global ? ' for every project on this computer' : ''}`,
    details: { repo, skill: skill ?? '(all)', scope: global ? 'global' : projectDir },
    preview: { skill: skill ?? 'all of them' },
    destinationLabel: global ? undefined : (readFolderScope(projectDir).projectName ?? projectDir),
    waiting: 'Installing a skill needs your approval in Brimlet.',
  });
  if (allowed)
    sendData(response, await installSkillHere({ repo, skill, cwd: global ? homedir() : projectDir, global }));
}
