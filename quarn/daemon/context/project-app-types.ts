import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import { AppList } from '@/common/records/app';
import { isRecent } from '@/common/time-limit';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';

const TTL_MS = 60_000;

const known = new Map<string, { at: number; types: string[] }>();

/**
 * The distinct kinds of app in a project. When they can't be read it is what they were: a project doesn't change its
 * shape because a request failed.
 */
export async function fetchProjectAppTypes(
  upstream: UpstreamLike,
  projectId: string | undefined,
  now = Date.now(),
): Promise<string[]> {
  if (!projectId) return [];
  const last = known.get(projectId);
  if (last && isRecent(last.at, TTL_MS, now)) return last.types;
  try {
    const { data: apps } = await upstream.call({
      path: '/apps',
      query: { project: projectId },
      reads: AppList,
    });
    if (apps) {
      const types = [
        ...new Set(apps.map(({ type, framework }) => resolveAppTypeKey(type, framework) ?? type)),
      ];
      known.set(projectId, { at: now, types });
      return types;
    }
  } catch {
    // As it was.
  }
  return last?.types ?? [];
}
