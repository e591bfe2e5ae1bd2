import { isRecord } from '@/common/daemon/json.pure';
import { isRecent } from '@/common/time-limit';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { readKnownApps, soon } from './known-apps';
import { type OrgLookup, orgOfRow } from './project-scope.pure';

/** Long enough that ordinary work never asks again, short enough to correct itself. */
const TTL_MS = 5 * 60_000;

type OrgByProject = Map<string, string>;

/**
 * Tells the organization of a project. It guards access, so no failure ever becomes a yes: nothing counts as somebody else's
 * organization. While the cloud is away or slow, what it said last counts.
 */
export class OrgIndex {
  /** One answer of the project list serves every lookup. */
  private known?: { byProject: OrgByProject; at: number };
  private loading?: Promise<OrgByProject | undefined>;

  constructor(private readonly upstream: UpstreamLike) {}

  /** Another project can be another organization, a sign-out another account. */
  resetOrgIndex(): void {
    this.known = undefined;
    this.loading = undefined;
  }

  readonly orgOf: OrgLookup = async (projectId) => {
    if (!projectId) return undefined;
    const { byProject, at = 0 } = this.known ?? {};
    const known = isRecent(at, TTL_MS) ? byProject?.get(projectId) : undefined;
    if (known) return known;
    const asked = this.ask(projectId).catch(() => undefined);
    const answer = await soon(asked);
    return orgOfRow(answer ? answer.data : ((await lastOrgOf(projectId)) ?? (await asked)?.data));
  };

  /** The row of a project, or as much of it as tells its organization. */
  private async ask(projectId: string): Promise<UpstreamResult> {
    const listed = (await this.list())?.get(projectId);
    if (listed) return { ok: true, status: 200, data: { organizationId: listed } };
    // A member of a single project reaches it without seeing it in the list.
    const keptIn = this.known;
    const one = await this.upstream.call({ path: `/projects/${encodeURIComponent(projectId)}` });
    const orgId = one.ok ? orgOfRow(one.data) : undefined;
    if (orgId && keptIn === this.known) keptIn?.byProject.set(projectId, orgId);
    return one;
  }

  /** Fetches the account's projects, once for everybody who waits. */
  private list(): Promise<OrgByProject | undefined> {
    if (this.loading) return this.loading;
    const started = fetchList(this.upstream).then((byProject) => {
      // After a reset the answer still serves those who wait for it, but it may be another account's.
      if (this.loading === started) {
        this.loading = undefined;
        if (byProject) this.known = { byProject, at: Date.now() };
      }
      return byProject;
    });
    this.loading = started;
    return started;
  }
}

/** As one of its apps was last described. */
async function lastOrgOf(projectId: string) {
  const apps = [...(await readKnownApps()).values()];
  return apps.find((app) => app.projectId === projectId && app.organizationId);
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
