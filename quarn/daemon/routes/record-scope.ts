import { readAs, record, text } from '@/common/records/schema';
import type { UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { readFolderScope } from '@/quarn/daemon/server/project-scope';
import { scopeDenial } from '@/quarn/daemon/server/project-scope.pure';
import { relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import type { Call } from '@/quarn/daemon/server/types';

/**
 * The request pipeline refuses projects that a request names. A route that is given a record's id finds out here whose
 * project that is; otherwise an id would lead anywhere.
 */

type Caller = Pick<Call, 'response' | 'run' | 'scope' | 'orgOf'>;

/** Whatever says which project it belongs to. */
const Owned = record({ projectId: text() });

/** The project a shell or a run works in; nothing for the app's own pages, which see everything. */
export const ownProject = ({ run, scope }: Pick<Call, 'run' | 'scope'>): string | undefined =>
  run?.projectId || scope.projectId;

/**
 * Lets a caller through to a record. `record` is its project, or a function that reads the record, which is only called
 * for callers that aren't free to go anywhere. When it gives false, the request has been answered.
 */
export async function passScope(
  { response, run, scope, orgOf }: Caller,
  record: string | null | undefined | (() => Promise<UpstreamResult>),
): Promise<boolean> {
  if (!ownProject({ run, scope })) return true;
  let projectId = record;
  if (typeof projectId === 'function') {
    const found = await projectId();
    if (!found.ok) {
      relayUpstream(response, found);
      return false;
    }
    projectId = readAs(Owned, found.data)?.projectId;
  }
  const requested = projectId ? [projectId] : [];
  const denial = await scopeDenial({ scope, targets: requested, runProjectId: run?.projectId, orgOf });
  if (!denial) return true;
  sendError(response, 'out_of_scope', denial, 403, { scopeProjectId: scope.projectId ?? null, requested });
  return false;
}

/** The same for a folder that a caller names, by the markers in it. One of no project is in nobody's way. */
export const passFolder = (caller: Caller, folder: string | undefined) =>
  passScope(caller, readFolderScope(folder).projectId);

/** The rows of the caller's own project; pages see all of them. */
export function ownRows<T extends { projectId?: string | null }>(
  caller: Pick<Call, 'run' | 'scope'>,
  rows: readonly T[],
): T[] {
  const own = ownProject(caller);
  return rows.filter(({ projectId }) => !own || projectId === own);
}
