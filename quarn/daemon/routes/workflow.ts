/*
 * Relays workflow calls to the workflow service and turns the daemon's paths into the service's.
 * Where the path follows by rule, `relayedToService` derives it; the routes about a project's
 * list, its executions and a new workflow build theirs from the project's id. Either way the call
 * ends in `toService`, which adds the service's address and the query.
 */
import { recordOf } from '@/common/daemon/json.pure';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { pickQuery, type RelayOptions, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/**
 * Workflows, for the pages. They live in a service of their own, beside the account's backend; a run that is waited for
 * takes as long as it takes.
 */
export const workflowRoutes = routes({
  'GET /workflows': listWorkflows,
  'GET /workflows/node-types/all': relayedToService,
  'GET /node-types/:name': relayedToService,
  'GET /projects/:projectId/executions': (call) =>
    toService(call, { path: upstreamPath('workflow', 'project', call.projectId, 'executions') }),
  'POST /projects/:projectId/workflows'(call) {
    // The project of the path is spread last and wins: a body with `project_id: 'b'` sent to
    // `/projects/a/workflows` goes out with `a`.
    const body = (sent: unknown) => ({ ...recordOf(sent), project_id: call.projectId });
    return toService(call, { path: '/workflow', body, stands: { path: listOf(call.projectId) } });
  },
  'GET /workflows/:workflowId': relayedToService,
  'PUT /workflows/:workflowId': relayedToService,
  'DELETE /workflows/:workflowId': relayedToService,
  'POST /workflows/:workflowId/activate': relayedToService,
  'POST /workflows/:workflowId/deactivate': relayedToService,
  'POST /workflows/:workflowId/nodes': relayedToService,
  'POST /workflows/:workflowId/connections': relayedToService,
  'GET /workflows/:workflowId/triggers': relayedToService,
  'POST /workflows/:workflowId/triggers': relayedToService,
  'GET /workflows/:workflowId/executions': relayedToService,
  'POST /workflows/:workflowId/execute': relayedToService,
  'PATCH /workflows/nodes/:nodeId': relayedToService,
  'DELETE /workflows/nodes/:nodeId': relayedToService,
  'GET /executions/:executionId': relayedToService,
  'PUT /workflows/triggers/:triggerId': relayedToService,
  'DELETE /workflows/triggers/:triggerId': relayedToService,
});

const listOf = (project: string) => upstreamPath('workflow', 'project', project);

async function listWorkflows(call: Call): Promise<void> {
  // `??` passes over a missing value but not an empty one: `?project=` is refused below and
  // doesn't fall back to another project.
  const project = call.query.get('project') ?? ownProject(call) ?? call.host.getDefaultProjectId();
  if (!project) throw new Refusal('Name the project whose workflows you want: `project`.');
  // The project already stands in the path, so `includeDetails` is the one name picked from the
  // query.
  const query = pickQuery(call.query, 'includeDetails');
  await toService(call, { path: listOf(project), query });
}

/**
 * `options` comes last, so a route's own `query` replaces the default one.
 */
const toService = (call: Call, options: RelayOptions) =>
  relay(call, { query: pickQuery(call.query), absolute: true, base: workflowServiceUrl(), ...options });

function relayedToService(call: Call) {
  return toService(call, { path: pathInService(call) });
}

/** Everything of the service lies under `/workflow`. */
function pathInService({ segments }: Call): string {
  // `/workflows/w1/nodes` loses its first segment and becomes `workflow/w1/nodes`, while
  // `/executions/e1` keeps it and becomes `workflow/executions/e1`.
  const [family, ...rest] = segments;
  return upstreamPath('workflow', ...(family === 'workflows' ? rest : segments));
}
