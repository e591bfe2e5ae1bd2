import { isRecord } from '@/common/daemon/json.pure';

/** The project and organization a caller may touch. */
export interface RequestScope {
  source: 'run' | 'folder' | 'active' | 'none';
  projectId?: string;
  orgId?: string;
  projectName?: string;
  projectRoot?: string;
}

/** The organization of a project, or nothing. Never fails; nothing counts as another organization. */
export type OrgLookup = (projectId: string) => Promise<string | undefined>;

/** The scope of the app's own calls, and of a caller without marker and selection. */
export const UNSCOPED: RequestScope = Object.freeze({ source: 'none' });

/** An agent at work stays with the project of its run, wherever it stands and whatever is open. */
export const scopeOfRun = (scope: RequestScope, projectId: string | undefined): RequestScope =>
  !projectId || projectId === scope.projectId ? scope : { source: 'run', projectId };

/** The query and body keys that name a project anywhere in the API. */
const PROJECT_QUERY_KEYS = ['project', 'projectId', 'project_id'] as const;

/**
 * The projects a request names, in its path, its query and its body: some routes get theirs only in the body,
 * and make folders and fetch code for it.
 */
export function projectIdsInRequest(input: {
  segments: readonly string[];
  query: URLSearchParams;
  body?: unknown;
}): string[] {
  const { segments, query, body } = input;
  const ids = new Set<string>();
  if (segments[0] === 'projects' && segments[1]) ids.add(segments[1]);
  for (const key of PROJECT_QUERY_KEYS) {
    const id = query.get(key)?.trim();
    if (id) ids.add(id);
  }
  if (isRecord(body)) {
    for (const key of PROJECT_QUERY_KEYS) {
      const value = body[key];
      const id = typeof value === 'string' ? value.trim() : '';
      if (id) ids.add(id);
    }
  }
  return [...ids];
}

/**
 * Why a request may not touch what it names, as a sentence for the caller, or null when it may.
 * A run stays on its project; everybody else stays in the organization they stand in. An organization that
 * can't be found out counts as another one.
 */
export async function scopeDenial(input: {
  scope: RequestScope;
  targets: readonly string[];
  runProjectId?: string;
  orgOf: OrgLookup;
}): Promise<string | null> {
  const { scope, targets, runProjectId, orgOf } = input;
  if (targets.length === 0) return null;

  if (runProjectId) {
    const foreign = targets.filter((id) => id !== runProjectId);
    if (foreign.length === 0) return null;
    return (
      `This run was started on project ${runProjectId} and is confined to it. ` +
      `It asked for ${foreign.join(', ')}.\n\n` +
      'A run does what the person who started it was looking at. ' +
      'To work on another project, start a run there.'
    );
  }

  // Most requests name the project they come from: nothing to look up.
  const others = targets.filter((id) => id !== scope.projectId);
  if (others.length === 0) return null;
  const orgId = await scopeOrg(scope, orgOf);
  if (!orgId) return null;
  const foreign: string[] = [];
  for (const id of others) {
    if ((await orgOf(id)) !== orgId) foreign.push(id);
  }
  if (foreign.length === 0) return null;
  const where =
    scope.source === 'folder' && scope.projectRoot
      ? `because you are working in ${scope.projectRoot}`
      : 'the one open in Brimlet';
  return (
    `This shell works inside one organization — ${orgId}, ${where}. ` +
    `It asked for ${foreign.join(', ')}, which is not in it.\n\n` +
    "You can move freely between this organization's projects — pass --project <id>, or cd into one. " +
    "Another organization's work is not reachable from here, and that is deliberate."
  );
}

export async function scopeOrg(scope: RequestScope, orgOf: OrgLookup): Promise<string | undefined> {
  return scope.orgId ?? (scope.projectId ? await orgOf(scope.projectId) : undefined);
}

/**
 * Narrows a project list to the caller's organization: an id that a list never shows can't be passed on.
 * Rows without an organization stay, so that an older backend hides nobody's own projects.
 */
export function filterProjectsForScope<T>(
  scope: RequestScope,
  projects: readonly T[],
  orgId = scope.orgId,
): T[] {
  if (!orgId) return [...projects];
  return projects.filter((row) => (orgOfRow(row) ?? orgId) === orgId);
}

/** The organization in a project row of the cloud. */
export function orgOfRow(row: unknown): string | undefined {
  if (!isRecord(row)) return undefined;
  const orgId = row.organization_id ?? row.organizationId;
  return typeof orgId === 'string' && orgId !== '' ? orgId : undefined;
}
