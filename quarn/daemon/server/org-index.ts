import { isRecord } from '@/common/daemon/json.pure';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { readKnownApps, soon } from './known-apps';
import { orgOfRow } from './project-scope.pure';
import type { OrgLookup } from './types';

/** Long enough that ordinary work never asks again, short enough to correct itself. */
const TTL_MS = 5 * 60_000;

type OrgByProject = Map<string, string>;

/** One answer of the project list serves every lookup of the process. */
let cache: { byProject: OrgByProject; at: number } | undefined;
let loading: Promise<OrgByProject | undefined> | undefined;

/** Forgets everything: another project can be another organization, a sign-out another account. */
export function resetOrgIndex(): void {
  cache = undefined;
  loading = undefined;
}

/**
 * Makes the lookup from a project to its organization. It guards access, so no failure ever becomes a yes: nothing counts as
 * somebody else's organization. While the cloud is away or slow, what it said last counts.
 */
export function orgIndex(upstream: UpstreamLike): OrgLookup {
  return async (projectId) => {
    if (!projectId) return undefined;
    const known = cache && Date.now() - cache.at < TTL_MS ? cache.byProject.get(projectId) : undefined;
    if (known) return known;
    const asked = askForOrg(upstream, projectId).catch(() => undefined);
    const answer = await soon(asked);
    return orgOfRow(answer ? answer.data : ((await lastOrgOf(projectId)) ?? (await asked)?.data));
  };
}

/** The row of a project, or as much of it as tells its organization. */
async function askForOrg(upstream: UpstreamLike, projectId: string): Promise<UpstreamResult> {
  const listed = (await loadList(upstream))?.get(projectId);
  if (listed) return { ok: true, status: 200, data: { organizationId: listed } };
  // A member of a single project reaches it without seeing it in the list.
  const keptIn = cache;
  const one = await upstream.call({ path: `/projects/${encodeURIComponent(projectId)}` });
  const orgId = one.ok ? orgOfRow(one.data) : undefined;
  if (orgId && keptIn === cache) cache?.byProject.set(projectId, orgId);
  return one;
}

/** As one of its apps was last described. */
async function lastOrgOf(projectId: string) {
  const apps = [...(await readKnownApps()).values()];
  return apps.find((app) => app.projectId === projectId && app.organizationId);
}

/** Fetches the account's projects, once for everybody who waits. */
function loadList(upstream: UpstreamLike): Promise<OrgByProject | undefined> {
  if (loading) return loading;
  const started = fetchList(upstream).then((byProject) => {
    // After a reset the answer still serves those who wait for it, but it may be another account's.
    if (loading === started) {
      loading = undefined;
      if (byProject) cache = { byProject, at: Date.now() };
    }
    return byProject;
  });
  loading = started;
  return started;
}

/** Gives nothing for an empty list too: keeping one would refuse a new account its first project. */
async function fetchList(upstream: UpstreamLike): Promise<OrgByProject | undefined> {
  try {
    const result = await upstream.call({ path: '/projects' });
    if (!result.ok || !Array.isArray(result.data)) return undefined;
    const byProject: OrgByProject = new Map();
    for (const row of result.data) {
      const orgId = orgOfRow(row);
      if (orgId && isRecord(row) && typeof row.id === 'string') byProject.set(row.id, orgId);
    }
    return byProject.size > 0 ? byProject : undefined;
  } catch {
    return undefined;
  }
}
