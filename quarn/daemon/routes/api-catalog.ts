/*
 * Reads a project's catalog, narrowed by the app and environment in the query, and passes a failed
 * read on to the caller instead of showing an empty list.
 */
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { type CatalogEnvironment, readApiCatalog } from '@/quarn/daemon/workbench/api-catalog';

const ENVIRONMENTS: readonly CatalogEnvironment[] = ['local', 'preview', 'live'];

/** What the services of a project can be asked for. */
export const apiCatalogRoutes = routes({
  async 'GET /projects/:projectId/api-catalog'({ response, upstream, query, projectId }) {
    // An environment outside the three, such as "production", counts as not given.
    const catalog = await readApiCatalog(upstream, projectId, {
      appId: query.get('appId') ?? undefined,
      environment: ENVIRONMENTS.find((one) => one === query.get('environment')),
    });
    if (catalog.ok) sendData(response, { projectId, services: catalog.data });
    else relayUpstream(response, catalog);
  },
});
