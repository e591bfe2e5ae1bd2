import type { ApiCatalogAnswer } from '@/common/apps/api-calls';
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { type CatalogEnvironment, readApiCatalog } from '@/quarn/daemon/workbench/api-catalog';

const ENVIRONMENTS: readonly CatalogEnvironment[] = ['local', 'preview', 'live'];

/** What the services of a project can be asked for. */
export const handleApiCatalog: RouteHandler = async (_request, response, context) => {
  const { method, query, upstream } = context;
  const [family, projectId = '', part, ...more] = context.segments;
  if (method !== 'GET' || family !== 'projects' || part !== 'api-catalog' || more.length > 0) return false;
  const apps = await upstream.call({ path: '/apps', query: { project: projectId } });
  if (!apps.ok) {
    relayUpstream(response, apps);
    return true;
  }
  const services = await readApiCatalog(upstream, apps.data, {
    appId: query.get('appId') ?? undefined,
    environment: ENVIRONMENTS.find((one) => one === query.get('environment')),
  });
  sendData(response, { projectId, services } satisfies ApiCatalogAnswer);
  return true;
};
