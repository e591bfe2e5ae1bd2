import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import { isRecord } from '@/common/daemon/json.pure';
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
  if (last && now - last.at < TTL_MS) return last.types;
  try {
    const { ok, data } = await upstream.call({ path: '/apps', query: { project: projectId } });
    if (ok && Array.isArray(data)) {
      const types = [...new Set(data.map(typeOf))].filter(Boolean);
      known.set(projectId, { at: now, types });
      return types;
    }
  } catch {
    // As it was.
  }
  return last?.types ?? [];
}

/** Both kinds of service are stored as `api`; only the framework tells a Python one. */
function typeOf(app: unknown): string {
  const { type, framework } = isRecord(app) ? app : {};
  if (typeof type !== 'string') return '';
  const stored = type.trim();
  return (typeof framework === 'string' && resolveAppTypeKey(stored, framework)) || stored;
}
