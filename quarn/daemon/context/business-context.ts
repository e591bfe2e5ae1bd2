import { BUSINESS_FLAGS } from '@/common/business/business-flags';
import { firstText, isRecord } from '@/common/daemon/json.pure';
import { BusinessConfig } from '@/common/records/business';
import { readAs } from '@/common/records/schema';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';

/** Two facts for a turn on a project. Both are worth having and never worth failing for. */

/** What kind of business the project is, as one sentence. */
export async function fetchBusinessContext(
  upstream: UpstreamLike,
  projectId: string | undefined,
): Promise<string | undefined> {
  const config = readAs(BusinessConfig, await read(upstream, projectId, 'business-config'));
  const type = textOf(config?.business_type);
  if (!type) return undefined;
  const subtype = textOf(config?.business_subtype);
  const features = Object.entries(BUSINESS_FLAGS).flatMap(([flag, label]) => (config?.[flag] ? [label] : []));
  return (
    `This project is a ${type}${subtype && ` (${subtype})`} business` +
    (features.length > 0 ? ` with ${features.join(', ')} enabled.` : '.')
  );
}

const MAX_LISTED = 24;
/** A row without a status counts as connected; one that is still being authorized would fail when called. */
const CONNECTED: ReadonlySet<string> = new Set(['', 'ACTIVE', 'CONNECTED', 'ENABLED']);

/** The outside apps the project can call right now, by toolkit. */
export async function fetchConnectedApps(
  upstream: UpstreamLike,
  projectId: string | undefined,
): Promise<string[]> {
  const answer = await read(upstream, projectId, 'integrations');
  const { connections, items } = isRecord(answer) ? answer : {};
  const rows = [answer, connections, items].find(Array.isArray) ?? [];
  const slugs = rows.filter(isRecord).flatMap((row) => {
    if (!CONNECTED.has(textOf(row.status ?? row.state).toUpperCase())) return [];
    const { toolkit_slug, toolkitSlug, toolkit, slug, app_name } = row;
    return textOf(toolkit_slug ?? toolkitSlug ?? toolkit ?? slug ?? app_name).toUpperCase() || [];
  });
  return [...new Set(slugs)].sort().slice(0, MAX_LISTED);
}

async function read(upstream: UpstreamLike, projectId: string | undefined, what: string): Promise<unknown> {
  if (!projectId) return undefined;
  try {
    return (await upstream.call({ path: upstreamPath('projects', projectId, what) })).data;
  } catch {
    return undefined;
  }
}

const textOf = (value: unknown) => firstText(value) ?? '';
