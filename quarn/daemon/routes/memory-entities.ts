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
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { aboutFields, listFilters, sendNoRecord, textField } from './record-fields';

interface Family {
  one: string;
  /** What a new record can't do without. */
  needed: readonly string[];
  list(context: RouteContext, projectId: string): Promise<unknown>;
  get(id: string, cwd?: string): Promise<{ projectId: string } | undefined>;
  create(request: Write): Promise<unknown>;
  update(id: string, request: Write): Promise<unknown>;
  remove?(id: string, cwd?: string): Promise<boolean>;
}

interface Write {
  fields: Record<string, unknown>;
  projectId: string;
  context: RouteContext;
  /** The project's folder, where it has one on this computer. */
  cwd?: string;
}

const requirements: Family = {
  one: 'requirement',
  needed: ['title'],
  list: async (context, projectId) =>
    listRequirements(projectId, await resolveProjectWorkspace(context, projectId)),
  get: getRequirement,
  create: ({ fields, projectId, cwd }) =>
    createRequirement(projectId, { ...requirementFields(fields), title: trimmed(fields.title), cwd }),
  update: (id, { fields, cwd }) => updateRequirement(id, { ...requirementFields(fields), cwd }),
};

const requirementFields = ({ title, body, status }: Write['fields']) => ({
  title: trimmed(title) || undefined,
  body: textField(body),
  status: trimmed(status) || undefined,
});

const decisions: Family = {
  one: 'architecture decision',
  needed: ['title', 'context', 'decision'],
  list: async (context, projectId) => {
    const filters = { ...listFilters(context.query), status: context.query.get('status') ?? undefined };
    if (context.query.get('withTotal') === '1') return listArchitectureDecisionsPage(projectId, filters);
    return listArchitectureDecisions(projectId, await resolveProjectWorkspace(context, projectId), filters);
  },
  get: getArchitectureDecision,
  create: ({ fields, projectId, context, cwd }) =>
    createArchitectureDecision(projectId, {
      ...filing(fields),
      title: trimmed(fields.title),
      context: trimmed(fields.context),
      decision: trimmed(fields.decision),
      consequences: trimmed(fields.consequences) || undefined,
      // Whose work led to it is known from the run that records it, not from what it says.
      conversationId: context.run && getActiveRun(context.run.id)?.conversationId,
      cwd,
    }),
  // Its text stays as it was written; a newer decision takes its place.
  update: (id, { fields }) => updateArchitectureDecisionMeta(id, filing(fields)),
  remove: deleteArchitectureDecision,
};

const filing = (fields: Write['fields']) => ({
  ...aboutFields(fields),
  status: trimmed(fields.status) || undefined,
});

const trimmed = (value: unknown) => textField(value)?.trim() ?? '';

const FAMILIES = new Map([
  ['requirements', requirements],
  ['architecture-decisions', decisions],
]);

/** What a project must do, and why it is built the way it is. */
export const handleMemoryEntities: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [root, projectId, area = '', id, more] = segments;
  const family = FAMILIES.get(area);
  if (root !== 'projects' || !projectId || !family || more) return false;
  const allowed = id ? ['GET', 'PATCH', ...(family.remove ? ['DELETE'] : [])] : ['GET', 'POST'];
  if (!allowed.includes(method)) return false;
  if (!id && method === 'GET') {
    sendData(response, await family.list(context, projectId));
    return true;
  }

  const isWrite = method === 'POST' || method === 'PATCH';
  if (isWrite && (await refuseUnreadableBody(context))) return true;
  const fields = isWrite ? await readFields(request) : {};
  const missing = id ? undefined : family.needed.find((name) => !trimmed(fields[name]));
  if (missing) {
    sendError(response, 'bad_request', `\`${missing}\` is required.`);
    return true;
  }
  if (id && (await family.get(id))?.projectId !== projectId) return sendNoRecord(response, family.one, id);

  const cwd = await resolveProjectWorkspace(context, projectId);
  const write = { fields, projectId, context, cwd };
  if (!id) {
    sendData(response, await family.create(write), 201);
    return true;
  }
  const answers: Record<string, () => Promise<unknown>> = {
    GET: () => family.get(id, cwd),
    PATCH: () => family.update(id, write),
    DELETE: async () => (await family.remove?.(id, cwd)) && { deleted: true, id },
  };
  const answer = await answers[method]?.();
  if (!answer) return sendNoRecord(response, family.one, id);
  sendData(response, answer);
  return true;
};
