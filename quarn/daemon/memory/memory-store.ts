import { given } from '@/common/daemon/json.pure';
import {
  ArchitectureDecisionRow,
  type DecisionChanges,
  type NewDecision,
  type RecordPage,
  type RequirementChanges,
  RequirementRow,
} from '@/common/records/project-memory';
import { readAs, type Schema } from '@/common/records/schema';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import {
  askCloud,
  askForAll,
  askIfThere,
  createInCloud,
  type ListFilters,
  listQuery,
  readPage,
  readRows,
} from './cloud-records';
import { hasMirror, type MirrorFolder, removeMirror, writeMirror } from './mirror-files';

/**
 * What a project must do, and why it is built the way it is. The cloud keeps both; a file of each lies in the project's
 * folder for the agents that work there, and is written again by whoever reads the record and misses it. A decision's
 * text never changes: a newer one takes its place.
 */
interface Family<Row> {
  path: string;
  one: string;
  many: string;
  folder: MirrorFolder;
  reads: Schema<Row>;
  mirror(row: Row): string;
}

const REQUIREMENTS: Family<RequirementRow> = {
  path: '/requirements',
  one: 'requirement',
  many: 'requirements',
  folder: { path: '.brimlet/memory/requirements', what: 'memory' },
  reads: RequirementRow,
  mirror: requirementMirror,
};

const DECISIONS: Family<ArchitectureDecisionRow> = {
  path: '/architecture-decisions',
  one: 'architecture decision',
  many: 'architecture decisions',
  folder: { path: '.brimlet/memory/decisions', what: 'memory' },
  reads: ArchitectureDecisionRow,
  mirror: decisionMirror,
};

type Kept = { id: string; filePath: string | null };

// Requirements

export interface RequirementFields extends RequirementChanges {
  /** The project's folder, where it has one on this computer. */
  cwd?: string;
}

export function createRequirement(
  upstream: UpstreamLike,
  projectId: string,
  { title, body, status = 'draft', cwd }: RequirementFields & { title: string },
): Promise<RequirementRow> {
  return create(upstream, REQUIREMENTS, projectId, { title, body, status }, cwd);
}

/** Newest first. */
export async function listRequirements(upstream: UpstreamLike, projectId: string, cwd?: string) {
  const { path, many, reads } = REQUIREMENTS;
  const all = await askForAll(upstream, `list ${many}`, { path, query: { project: projectId }, reads });
  return repairMirrors(REQUIREMENTS, all, cwd);
}

export const getRequirement = (upstream: UpstreamLike, id: string, cwd?: string) =>
  get(upstream, REQUIREMENTS, id, cwd);

export async function updateRequirement(
  upstream: UpstreamLike,
  id: string,
  { cwd, title, body, status }: RequirementFields,
): Promise<RequirementRow | undefined> {
  const present = await getRequirement(upstream, id);
  const changes = given({ title, body, status });
  if (!present || Object.keys(changes).length === 0) return present;
  const answer = await change(upstream, REQUIREMENTS, id, changes);
  if (!answer) return undefined;
  return withMirror(upstream, REQUIREMENTS, answer.row ?? { ...present, ...changes }, cwd);
}

// Decisions

export interface DecisionFields extends NewDecision {
  /** The conversation whose work led to it. */
  conversationId?: string;
  cwd?: string;
}

export type DecisionFilters = ListFilters & { status?: string };

export function createArchitectureDecision(
  upstream: UpstreamLike,
  projectId: string,
  { cwd, status = 'accepted', ...fields }: DecisionFields,
): Promise<ArchitectureDecisionRow> {
  return create(upstream, DECISIONS, projectId, { ...fields, status }, cwd);
}

/** Newest first. */
export const listArchitectureDecisions = (
  upstream: UpstreamLike,
  projectId: string,
  cwd?: string,
  filters: DecisionFilters = {},
) => list(upstream, DECISIONS, projectId, filters, cwd);

/** For lists that say how many there are in all. Leaves the files alone: paging would write fifty at a time. */
export async function listArchitectureDecisionsPage(
  upstream: UpstreamLike,
  projectId: string,
  filters: DecisionFilters = {},
): Promise<RecordPage<ArchitectureDecisionRow>> {
  const query = { ...listQuery(projectId, filters), withTotal: 1 };
  const answer = await askCloud(upstream, `list ${DECISIONS.many}`, { path: DECISIONS.path, query });
  return readPage(DECISIONS.reads, answer, filters);
}

export const getArchitectureDecision = (upstream: UpstreamLike, id: string, cwd?: string) =>
  get(upstream, DECISIONS, id, cwd);

/** How a decision is filed. Its file holds its text, and stays as it is. */
export async function updateArchitectureDecisionMeta(
  upstream: UpstreamLike,
  id: string,
  { status, labels, webAppId, infraRefs }: DecisionChanges,
): Promise<ArchitectureDecisionRow | undefined> {
  const changes = given({ status, labels, webAppId, infraRefs });
  if (Object.keys(changes).length === 0) return getArchitectureDecision(upstream, id);
  return (await change(upstream, DECISIONS, id, changes))?.row;
}

/** For a record that should never have been made. Gives false when there was none. */
export async function deleteArchitectureDecision(
  upstream: UpstreamLike,
  id: string,
  cwd?: string,
): Promise<boolean> {
  const decision = await getArchitectureDecision(upstream, id);
  if (!decision) return false;
  const request = { path: at(DECISIONS, id), method: 'DELETE', changes: [] };
  await askIfThere(upstream, `delete ${DECISIONS.one} ${id}`, request);
  if (cwd && decision.filePath) {
    await removeMirror(cwd, decision.filePath, id).catch((error) =>
      console.error(`[Brimlet Code] Failed to remove decision mirror for ${id}:`, error),
    );
  }
  return true;
}

/** The reasoning behind a change, among the latest decisions. */
export async function latestDecisionForConversation(
  upstream: UpstreamLike,
  conversationId: string,
  projectId?: string,
): Promise<ArchitectureDecisionRow | undefined> {
  const rows = await list(upstream, DECISIONS, projectId, {});
  return rows.find((row) => row.conversationId === conversationId);
}

// Both

const at = <Row>(family: Family<Row>, id: string) => family.path + upstreamPath(id);

async function create<Row extends Kept>(
  upstream: UpstreamLike,
  family: Family<Row>,
  projectId: string,
  body: object,
  cwd: string | undefined,
): Promise<Row> {
  const { path, one, reads } = family;
  const query = { project: projectId };
  const row = await createInCloud(upstream, `create ${one}`, reads, { path, query, body, changes: [] });
  return withMirror(upstream, family, row, cwd);
}

async function list<Row extends Kept>(
  upstream: UpstreamLike,
  family: Family<Row>,
  projectId: string | undefined,
  filters: DecisionFilters,
  cwd?: string,
): Promise<Row[]> {
  const query = listQuery(projectId, filters);
  const answer = await askCloud(upstream, `list ${family.many}`, { path: family.path, query });
  return repairMirrors(family, readRows(family.reads, answer), cwd);
}

async function get<Row extends Kept>(
  upstream: UpstreamLike,
  family: Family<Row>,
  id: string,
  cwd?: string,
): Promise<Row | undefined> {
  const answer = await askIfThere(upstream, `get ${family.one} ${id}`, { path: at(family, id) });
  const row = readAs(family.reads, answer?.data);
  return row && (await repairMirrors(family, [row], cwd))[0];
}

/** Nothing when the record is gone; a cloud that answers without the record has changed it all the same. */
async function change<Row>(
  upstream: UpstreamLike,
  family: Family<Row>,
  id: string,
  body: object,
): Promise<{ row?: Row } | undefined> {
  const request = { path: at(family, id), method: 'PATCH', body, changes: [] };
  const answer = await askIfThere(upstream, `update ${family.one} ${id}`, request);
  return answer && { row: readAs(family.reads, answer.data) };
}

/** Writes a record's file and notes its path on the record, unless it stands there already. */
async function withMirror<Row extends Kept>(
  upstream: UpstreamLike,
  family: Family<Row>,
  row: Row,
  cwd: string | undefined,
): Promise<Row> {
  const filePath = await writeMirror(cwd, family.folder, row.id, family.mirror(row));
  if (!filePath || filePath === row.filePath) return row;
  await askCloud(upstream, `update ${family.one} ${row.id}`, {
    path: at(family, row.id),
    method: 'PATCH',
    body: { filePath },
    changes: [],
  }).catch((error) =>
    console.error(`[Brimlet Code] Failed to persist filePath for ${family.one} ${row.id}:`, error),
  );
  return { ...row, filePath };
}

/** Writes the files that are missing. What is there stays as it is, and a record that never had one gets none. */
function repairMirrors<Row extends Kept>(
  family: Family<Row>,
  rows: Row[],
  cwd: string | undefined,
): Promise<Row[]> {
  return Promise.all(
    rows.map(async (row) => {
      if (!cwd || !row.filePath || (await hasMirror(cwd, row.filePath))) return row;
      const filePath = await writeMirror(cwd, family.folder, row.id, family.mirror(row));
      return filePath ? { ...row, filePath } : row;
    }),
  );
}

function requirementMirror(row: RequirementRow): string {
  return `${frontmatter(row)}\n${row.body}\n`;
}

function decisionMirror(row: ArchitectureDecisionRow): string {
  const sections = [`## Context\n\n${row.context}`, `## Decision\n\n${row.decision}`];
  if (row.consequences) sections.push(`## Consequences\n\n${row.consequences}`);
  return `${frontmatter(row)}\n${sections.join('\n\n')}\n`;
}

/** A JSON text is a double-quoted YAML text too. */
function frontmatter({ id, title, status, createdAt }: RequirementRow | ArchitectureDecisionRow): string {
  const lines = Object.entries({ id, title, status, createdAt }).map(
    ([key, value]) => `${key}: ${JSON.stringify(value)}`,
  );
  return `---\n${lines.join('\n')}\n---\n`;
}
