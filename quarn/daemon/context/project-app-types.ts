import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import { either, listOf, record, shaped, text } from '@/common/records/schema';
import { isRecent } from '@/common/time-limit';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';

const TTL_MS = 60_000;

/** As they are stored: pages draw an app without a kind as a web page, which nobody should plan by. */
const Kind = record({ type: text(), framework: text() });
const Kinds = either(
  listOf(Kind),
  shaped(record({ apps: listOf(Kind) }), ({ apps }) => apps),
);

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
      reads: Kinds,
    });
    if (apps) {
      const types = apps.flatMap(({ type, framework }) => {
        const word = type?.trim();
        return resolveAppTypeKey(word, framework) ?? (word || []);
      });
      const distinct = [...new Set(types)];
      known.set(projectId, { at: now, types: distinct });
      return distinct;
    }
  } catch {
    // As it was.
  }
  return last?.types ?? [];
}
