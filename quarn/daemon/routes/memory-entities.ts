/*
 * Answers the calls that list, create, read and change a project's requirements and architecture
 * decisions, and the one that deletes a decision. The generic `create`, `read` and `change` hold
 * the shared steps, while a `Family` object supplies the required fields and the store functions
 * for its kind of record. Calls that name a record go through `findPlace`, which checks that it
 * belongs to the project in the path and gives that project's folder. Lists go straight to the
 * store.
 */
import { anyText, firstText } from '@/common/daemon/json.pure';
import type { ArchitectureDecisionRow, RequirementRow } from '@/common/records/project-memory';
import { resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import {
  createArchitectureDecision,
  createRequirement,
  deleteArchitectureDecision,
  getArchitectureDecision,
  getRequirement,
  listArchitectureDecisions,
  listArchitectureDecisionsPage,
  listRequirements,
  updateArchitectureDecisionMeta,
  updateRequirement,
} from '@/quarn/daemon/memory/memory-store';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { aboutFields, listFilters, noRecord } from './record-fields';

/** What a project must do, and why it is built the way it is. */
export const memoryEntityRoutes = routes({
  'GET /projects/:projectId/requirements': async (call) =>
    sendData(call.response, await listRequirements(call.upstream, call.projectId, await folderOf(call))),
  'POST /projects/:projectId/requirements': async (call) =>
    sendData(call.response, await create(requirements, call), 201),
  'GET /projects/:projectId/requirements/:requirementId': async (call) =>
    sendData(call.response, await read(requirements, call, call.requirementId)),
  'PATCH /projects/:projectId/requirements/:requirementId': async (call) =>
    sendData(call.response, await change(requirements, call, call.requirementId)),

  'GET /projects/:projectId/architecture-decisions': listDecisions,
  'POST /projects/:projectId/architecture-decisions': async (call) =>
    sendData(call.response, await create(decisions, call), 201),
  'GET /projects/:projectId/architecture-decisions/:decisionId': async (call) =>
    sendData(call.response, await read(decisions, call, call.decisionId)),
  'PATCH /projects/:projectId/architecture-decisions/:decisionId': async (call) =>
    sendData(call.response, await change(decisions, call, call.decisionId)),
  async 'DELETE /projects/:projectId/architecture-decisions/:decisionId'(call) {
    const { response, upstream, decisionId: id } = call;
    // The delete below is given the id and the folder but not the project, so a decision of
    // another project has to be stopped here.
    const cwd = await findPlace(decisions, call, id);
    if (!(await deleteArchitectureDecision(upstream, id, cwd))) throw noRecord(decisions.one, id);
    sendData(response, { deleted: true, id });
  },
});

/**
 * What the shared steps need to know of one kind of record. `one` is its name in the not-found
 * answer.
 */
interface Family<Row> {
  one: string;
  /** What a new record can't do without. */
  needed: readonly string[];
  /**
   * `cwd` is left out when just the owner matters, as in `findPlace`, and passed when the record
   * itself is the answer.
   */
  get(upstream: Call['upstream'], id: string, cwd?: string): Promise<Row | undefined>;
  create(request: Write): Promise<Row>;
  update(id: string, request: Write): Promise<Row | undefined>;
}

/**
 * What a create or update works from: the fields as they were sent, and the call for its upstream,
 * project and run.
 */
interface Write {
  fields: Record<string, unknown>;
  call: Call<'projectId'>;
  /** The project's folder, where it has one on this computer. */
  cwd?: string;
}

const requirements: Family<RequirementRow> = {
  one: 'requirement',
  needed: ['title'],
  get: getRequirement,
  // `create` has already refused a missing title, so the `''` fallback isn't reached from there.
  create: ({ fields, call, cwd }) =>
    createRequirement(call.upstream, call.projectId, {
      ...requirementFields(fields),
      title: firstText(fields.title) ?? '',
      cwd,
    }),
  update: (id, { fields, call, cwd }) =>
    updateRequirement(call.upstream, id, { ...requirementFields(fields), cwd }),
};

/**
 * Picks the fields by name, so anything else that was sent doesn't reach the store.
 */
const requirementFields = ({ title, body, status }: Write['fields']) => ({
  title: firstText(title),
  body: anyText(body),
  status: firstText(status),
});

const decisions: Family<ArchitectureDecisionRow> = {
  one: 'architecture decision',
  needed: ['title', 'context', 'decision'],
  get: getArchitectureDecision,
  // The needed texts have passed the check in `create`. A call without a run, or with one that is
  // no longer active, records no conversation.
  create: ({ fields, call, cwd }) =>
    createArchitectureDecision(call.upstream, call.projectId, {
      ...filing(fields),
      title: firstText(fields.title) ?? '',
      context: firstText(fields.context) ?? '',
      decision: firstText(fields.decision) ?? '',
      consequences: firstText(fields.consequences),
      // Whose work led to it is known from the run that records it, not from what it says.
      conversationId: call.run && getActiveRun(call.run.id)?.conversationId,
      cwd,
    }),
  // Its text stays as it was written; a newer decision takes its place.
  update: (id, { fields, call }) => updateArchitectureDecisionMeta(call.upstream, id, filing(fields)),
};

/**
 * Shared by create and update; for a decision it is all that a later change passes on.
 */
const filing = (fields: Write['fields']) => ({
  ...aboutFields(fields),
  status: firstText(fields.status),
});

const folderOf = (call: Call<'projectId'>) => resolveProjectWorkspace(call, call.projectId);

async function listDecisions(call: Call<'GET /projects/:projectId/architecture-decisions'>): Promise<void> {
  const { response, upstream, query, projectId } = call;
  const filters = { ...listFilters(query), status: query.get('status') ?? undefined };
  // The form with a total is answered without looking up the project's folder; the plain list
  // below needs it.
  if (query.get('withTotal') === '1')
    return sendData(response, await listArchitectureDecisionsPage(upstream, projectId, filters));
  const all = await listArchitectureDecisions(upstream, projectId, await folderOf(call), filters);
  sendData(response, all);
}

/**
 * All that `findPlace` reads of a record, so it can take either family.
 */
type Owned = { projectId: string };

async function create<Row extends Owned>(family: Family<Row>, call: Call<'projectId'>): Promise<Row> {
  const fields = await sentFields(call);
  // Goes through the needed fields in their order and names the first one missing: a decision sent
  // with just a title is refused for `context`, not for `decision`.
  const missing = family.needed.find((name) => !firstText(fields[name]));
  if (missing) throw new Refusal(`\`${missing}\` is required.`);
  return family.create({ fields, call, cwd: await folderOf(call) });
}

/** A record of another project doesn't show through this one's path. Gives the project's folder. */
async function findPlace(family: Family<Owned>, call: Call<'projectId'>, id: string) {
  const found = await family.get(call.upstream, id);
  // An unknown id gives undefined, which never equals the path's project, so a missing record and
  // one of another project get the same answer.
  if (found?.projectId !== call.projectId) throw noRecord(family.one, id);
  return folderOf(call);
}

async function read<Row extends Owned>(
  family: Family<Row>,
  call: Call<'projectId'>,
  id: string,
): Promise<Row> {
  // The record is fetched twice: `findPlace` finishes its check first, then this reads it again
  // with the folder. The check below covers a record that is gone by then.
  const found = await family.get(call.upstream, id, await findPlace(family, call, id));
  if (!found) throw noRecord(family.one, id);
  return found;
}

async function change<Row extends Owned>(
  family: Family<Row>,
  call: Call<'projectId'>,
  id: string,
): Promise<Row> {
  const fields = await sentFields(call);
  // The arguments are awaited before `update` is called, so a record of another project is refused
  // before anything is changed.
  const changed = await family.update(id, { fields, call, cwd: await findPlace(family, call, id) });
  if (!changed) throw noRecord(family.one, id);
  return changed;
}
