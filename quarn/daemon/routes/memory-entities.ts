import { anyText, firstText } from '@/common/daemon/json.pure';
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
  'GET /projects/:projectId/requirements': (call) => list(requirements, call),
  'POST /projects/:projectId/requirements': (call) => create(requirements, call),
  'GET /projects/:projectId/requirements/:id': (call) => show(requirements, call),
  'PATCH /projects/:projectId/requirements/:id': (call) => change(requirements, call),

  'GET /projects/:projectId/architecture-decisions': (call) => list(decisions, call),
  'POST /projects/:projectId/architecture-decisions': (call) => create(decisions, call),
  'GET /projects/:projectId/architecture-decisions/:id': (call) => show(decisions, call),
  'PATCH /projects/:projectId/architecture-decisions/:id': (call) => change(decisions, call),
  'DELETE /projects/:projectId/architecture-decisions/:id': removeDecision,
});

interface Family {
  one: string;
  /** What a new record can't do without. */
  needed: readonly string[];
  list(call: Call<'projectId'>): Promise<unknown>;
  get(upstream: Call['upstream'], id: string, cwd?: string): Promise<{ projectId: string } | undefined>;
  create(request: Write): Promise<unknown>;
  update(id: string, request: Write): Promise<unknown>;
}

interface Write {
  fields: Record<string, unknown>;
  call: Call<'projectId'>;
  /** The project's folder, where it has one on this computer. */
  cwd?: string;
}

const requirements: Family = {
  one: 'requirement',
  needed: ['title'],
  list: async (call) => listRequirements(call.upstream, call.projectId, await folderOf(call)),
  get: getRequirement,
  create: ({ fields, call, cwd }) =>
    createRequirement(call.upstream, call.projectId, {
      ...requirementFields(fields),
      title: firstText(fields.title) ?? '',
      cwd,
    }),
  update: (id, { fields, call, cwd }) =>
    updateRequirement(call.upstream, id, { ...requirementFields(fields), cwd }),
};

const requirementFields = ({ title, body, status }: Write['fields']) => ({
  title: firstText(title),
  body: anyText(body),
  status: firstText(status),
});

const decisions: Family = {
  one: 'architecture decision',
  needed: ['title', 'context', 'decision'],
  list: async (call) => {
    const { upstream, query, projectId } = call;
    const filters = { ...listFilters(query), status: query.get('status') ?? undefined };
    if (query.get('withTotal') === '1') return listArchitectureDecisionsPage(upstream, projectId, filters);
    return listArchitectureDecisions(upstream, projectId, await folderOf(call), filters);
  },
  get: getArchitectureDecision,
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

const filing = (fields: Write['fields']) => ({
  ...aboutFields(fields),
  status: firstText(fields.status),
});

const folderOf = (call: Call<'projectId'>) => resolveProjectWorkspace(call, call.projectId);

async function list(family: Family, call: Call<'projectId'>): Promise<void> {
  sendData(call.response, await family.list(call));
}

async function create(family: Family, call: Call<'projectId'>): Promise<void> {
  const fields = await sentFields(call);
  const missing = family.needed.find((name) => !firstText(fields[name]));
  if (missing) throw new Refusal(`\`${missing}\` is required.`);
  sendData(call.response, await family.create({ fields, call, cwd: await folderOf(call) }), 201);
}

type RecordCall = Call<'projectId' | 'id'>;

/** A record of another project doesn't show through this one's path. Gives the project's folder. */
async function findPlace(family: Family, call: RecordCall): Promise<string | undefined> {
  const found = await family.get(call.upstream, call.id);
  if (found?.projectId !== call.projectId) throw noRecord(family.one, call.id);
  return folderOf(call);
}

async function show(family: Family, call: RecordCall): Promise<void> {
  const found = await family.get(call.upstream, call.id, await findPlace(family, call));
  if (!found) throw noRecord(family.one, call.id);
  sendData(call.response, found);
}

async function change(family: Family, call: RecordCall): Promise<void> {
  const fields = await sentFields(call);
  const changed = await family.update(call.id, { fields, call, cwd: await findPlace(family, call) });
  if (!changed) throw noRecord(family.one, call.id);
  sendData(call.response, changed);
}

async function removeDecision(call: RecordCall): Promise<void> {
  const { response, id } = call;
  if (!(await deleteArchitectureDecision(call.upstream, id, await findPlace(decisions, call)))) {
    throw noRecord(decisions.one, id);
  }
  sendData(response, { deleted: true, id });
}
