import { BUSINESS_FLAGS } from '@/common/business/business-flags';
import { isConnectedStatus } from '@/common/connections/toolkits.pure';
import { firstText } from '@/common/daemon/json.pure';
import { BusinessConfig } from '@/common/records/business';
import { Project } from '@/common/records/project';
import { either, listIn, listOf, record, type Schema, shaped, text } from '@/common/records/schema';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';

/** Facts for a turn on a project. All are worth having and never worth failing for. */

/** What kind of business the project is, as one sentence. */
export async function fetchBusinessContext(
  upstream: UpstreamLike,
  projectId: string | undefined,
): Promise<string | undefined> {
  const config = await read(upstream, projectId, BusinessConfig, 'business-config');
  const type = config?.business_type?.trim();
  if (!type) return undefined;
  const subtype = config?.business_subtype?.trim();
  const features = Object.entries(BUSINESS_FLAGS).flatMap(([flag, label]) => (config?.[flag] ? [label] : []));
  return (
    `This project is a ${type}${subtype ? ` (${subtype})` : ''} business` +
    (features.length > 0 ? ` with ${features.join(', ')} enabled.` : '.')
  );
}

/** What its owner wrote about the project for the team. */
export async function fetchProjectDescription(
  upstream: UpstreamLike,
  projectId: string | undefined,
): Promise<string | undefined> {
  const project = await read(upstream, projectId, Project);
  return project?.description?.trim() || undefined;
}

const MAX_LISTED = 24;

/** An app as it has been told over time, as far as it matters here. */
const ConnectedApp = record(
  { toolkitSlug: text(), toolkit: text(), slug: text(), appName: text(), status: text() },
  { status: 'state' },
);
const ConnectedApps = either(
  listOf(ConnectedApp),
  shaped(record({ items: listIn(ConnectedApp) }, { items: 'connections' }), ({ items }) => items),
);

/** The outside apps the project can call right now, by toolkit. */
export async function fetchConnectedApps(
  upstream: UpstreamLike,
  projectId: string | undefined,
): Promise<string[]> {
  const connections = (await read(upstream, projectId, ConnectedApps, 'integrations')) ?? [];
  const slugs = connections.flatMap(({ toolkitSlug, toolkit, slug, appName, status }) =>
    // Without a status it counts as connected; one that is still being authorized would fail when called.
    !status || isConnectedStatus(status)
      ? (firstText(toolkitSlug, toolkit, slug, appName)?.toUpperCase() ?? [])
      : [],
  );
  return [...new Set(slugs)].sort().slice(0, MAX_LISTED);
}

async function read<T>(
  upstream: UpstreamLike,
  projectId: string | undefined,
  reads: Schema<T>,
  ...what: string[]
): Promise<T | undefined> {
  if (!projectId) return undefined;
  try {
    return (await upstream.call({ path: upstreamPath('projects', projectId, ...what), reads })).data;
  } catch {
    return undefined;
  }
}
