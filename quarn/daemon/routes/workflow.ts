import { isRecord, recordOf } from '@/common/daemon/json.pure';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { pickQuery, type RelayOptions, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, sendError } from '@/quarn/daemon/server/respond';
import { anyone, guarded } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { ownProject, passScope } from './record-scope';

/**
 * Workflows, for the pages. They live in a service of their own, beside the account's backend; a run that is waited for
 * takes as long as it takes.
 */
export const workflowRoutes = {
  ...guarded(anyone, {
    'GET /workflows': listWorkflows,
    'GET /workflows/node-types/all': relayedToService,
    'GET /node-types/:name': relayedToService,
    'GET /projects/:projectId/executions': (call) =>
      toService(call, { path: upstreamPath('workflow', 'project', call.projectId, 'executions') }),
    'POST /projects/:projectId/workflows'(call) {
      const body = (sent: unknown) => ({ ...recordOf(sent), project_id: call.projectId });
      return toService(call, { path: '/workflow', body });
    },
  }),
  ...guarded(passWorkflow, {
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
  }),
  ...guarded(passPart, {
    'PATCH /workflows/nodes/:nodeId': relayedToService,
    'DELETE /workflows/nodes/:nodeId': relayedToService,
    'GET /executions/:executionId': relayedToService,
  }),
  ...guarded(passTrigger, {
    'PUT /workflows/triggers/:triggerId': relayedToService,
    'DELETE /workflows/triggers/:triggerId': relayedToService,
  }),
};

async function listWorkflows(call: Call): Promise<void> {
  const project = call.query.get('project') ?? ownProject(call) ?? call.host.getDefaultProjectId();
  if (!project) throw new Refusal('Name the project whose workflows you want: `project`.');
  await toService(call, { path: upstreamPath('workflow', 'project', project), query: {} });
}

const toService = (call: Call, options: RelayOptions) =>
  relay(call, { query: pickQuery(call.query), absolute: true, base: workflowServiceUrl(), ...options });

const readInService = ({ upstream }: Call, path: string) =>
  upstream.callAbsolute(path, { base: workflowServiceUrl() });

function relayedToService(call: Call) {
  return toService(call, { path: pathInService(call) });
}

/** Everything of the service lies under `/workflow`. */
function pathInService({ segments }: Call): string {
  const [family, ...rest] = segments;
  return upstreamPath('workflow', ...(family === 'workflows' ? rest : segments));
}

function passWorkflow(call: Call<'workflowId'>): Promise<boolean> {
  return passScope(call, () => readInService(call, upstreamPath('workflow', call.workflowId)));
}

/** Reads what it is part of: only the workflow knows its project. */
function passPart(call: Call): Promise<boolean> {
  return passScope(call, async () => {
    const part = await readInService(call, pathInService(call));
    if (!part.ok || !isRecord(part.data)) return part;
    return readInService(call, upstreamPath('workflow', String(part.data.workflow_id)));
  });
}

/** A trigger alone doesn't tell whose it is. */
function passTrigger(call: Call): boolean {
  if (!ownProject(call)) return true;
  sendError(call.response, 'out_of_scope', 'Triggers are changed on the page of their workflow.', 403);
  return false;
}
