import type { RecordKind } from '@/common/daemon/routes/named';
import { recordsNamed } from '@/common/daemon/routes/records';
import { isRecent } from '@/common/time-limit';
import { readFolderScope } from './project-scope';
import { scopeDenial, scopeOrg } from './project-scope.pure';
import { sendError } from './respond';
import type { Call, DaemonParts, ProjectFinders } from './types';

/**
 * Agents and shells reach the records of their own projects alone. An id leads anywhere, so whose it is gets asked before a
 * request is answered.
 */

type Caller = Pick<Call, 'response' | 'run' | 'scope' | 'orgOf'>;

/** The project a shell or a run works in; nothing for the app's own pages, which see everything. */
export const ownProject = ({ scope }: Pick<Call, 'scope'>): string | undefined => scope.projectId;

/** Lets a caller through to what belongs to these projects. When it gives false, the request has been answered. */
export async function passScope(
  { response, run, scope, orgOf }: Caller,
  ...projectIds: readonly (string | null | undefined)[]
): Promise<boolean> {
  if (!scope.projectId) return true;
  const requested = [...new Set(projectIds.flatMap((id) => id || []))];
  const denial = await scopeDenial({ scope, targets: requested, runProjectId: run?.projectId, orgOf });
  if (!denial) return true;
  sendError(response, 'out_of_scope', denial, 403, { scopeProjectId: scope.projectId ?? null, requested });
  return false;
}

/** The same for a folder that a caller names, by the markers in it. One of no project is in nobody's way. */
export const passFolder = (caller: Caller, folder: string | undefined) =>
  passScope(caller, readFolderScope(folder).projectId);

/** Records hardly ever change hands, and an agent names the same few all the time. */
const KNOWN_MS = 5 * 60_000;

/** Lets a caller through to the records that a request names. When it gives false, the request has been answered. */
export function recordGuard(daemon: DaemonParts, finders: ProjectFinders) {
  const known = new Map<string, { projectId: string; at: number }>();

  async function projectOf(kind: RecordKind, id: string, own: string): Promise<string | undefined> {
    const key = `${kind} ${id} ${own}`;
    const last = known.get(key);
    if (last && isRecent(last.at, KNOWN_MS)) return last.projectId;
    const projectId = await finders[kind](daemon, id, own);
    if (projectId) known.set(key, { projectId, at: Date.now() });
    return projectId;
  }

  return async (call: Call, line: string, params: Record<string, string>, body: unknown) => {
    const own = ownProject(call);
    if (!own) return true;
    const records = recordsNamed(line, { params, query: call.query, body });
    const projects = await Promise.all(records.map(({ kind, id }) => projectOf(kind, id, own)));
    const apps = projects.filter((_, i) => records[i]?.kind === 'app');
    return (await passApps(call, apps)) && passScope(call, ...projects);
  };
}

/** A shell that reaches for an app of another organization is told where to find it. */
async function passApps(
  { response, run, scope, orgOf }: Caller,
  projectIds: readonly (string | undefined)[],
): Promise<boolean> {
  const scopeOrgId = run ? undefined : await scopeOrg(scope, orgOf);
  for (const appProjectId of scopeOrgId ? projectIds : []) {
    if (!appProjectId || appProjectId === scope.projectId) continue;
    if ((await orgOf(appProjectId)) === scopeOrgId) continue;
    const message = `That app belongs to a different organization than this shell is working in (${scopeOrgId}). Open that organization in Brimlet to work on it.`;
    sendError(response, 'out_of_scope', message, 403, { scopeOrgId, appProjectId });
    return false;
  }
  return true;
}

/** The rows of the caller's own project; pages see all of them. */
export function ownRows<T extends { projectId?: string | null }>(
  caller: Pick<Call, 'scope'>,
  rows: readonly T[],
): T[] {
  const own = ownProject(caller);
  return rows.filter(({ projectId }) => !own || projectId === own);
}
