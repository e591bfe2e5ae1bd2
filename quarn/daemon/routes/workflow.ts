import { isRecord } from '@/common/daemon/json.pure';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { pickQuery, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { UpstreamClient, type UpstreamResult } from '@/quarn/daemon/server/upstream';
import { ownProject, passScope } from './record-scope';

/** What the pages ask for, and where the workflow service answers it. ":name" stands for one part. */
const PATHS: Readonly<Record<string, string>> = {
  'GET /workflows/node-types/all': '/workflow/node-types/all',
  'GET /node-types/:name': '/workflow/node-types/:name',
  'GET /projects/:project/executions': '/workflow/project/:project/executions',
  'POST /projects/:project/workflows': '/workflow',
  'GET /executions/:execution': '/workflow/executions/:execution',
  'PATCH /workflows/nodes/:node': '/workflow/nodes/:node',
  'DELETE /workflows/nodes/:node': '/workflow/nodes/:node',
  'PUT /workflows/triggers/:trigger': '/workflow/triggers/:trigger',
  'DELETE /workflows/triggers/:trigger': '/workflow/triggers/:trigger',
  'GET /workflows/:workflow': '/workflow/:workflow',
  'PUT /workflows/:workflow': '/workflow/:workflow',
  'DELETE /workflows/:workflow': '/workflow/:workflow',
  'POST /workflows/:workflow/activate': '/workflow/:workflow/activate',
  'POST /workflows/:workflow/deactivate': '/workflow/:workflow/deactivate',
  'POST /workflows/:workflow/nodes': '/workflow/:workflow/nodes',
  'POST /workflows/:workflow/connections': '/workflow/:workflow/connections',
  'GET /workflows/:workflow/triggers': '/workflow/:workflow/triggers',
  'POST /workflows/:workflow/triggers': '/workflow/:workflow/triggers',
  'GET /workflows/:workflow/executions': '/workflow/:workflow/executions',
  'POST /workflows/:workflow/execute': '/workflow/:workflow/execute',
};

/**
 * Workflows, for the pages. They live in a service of their own, beside the account's backend; a run that is waited for
 * takes as long as it takes.
 */
export const handleWorkflow: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const service = workflowService(context);
  if (method === 'GET' && segments.join('/') === 'workflows') {
    const project = context.query.get('project') ?? ownProject(context) ?? context.host.getDefaultProjectId();
    if (project) {
      const path = upstreamPath('workflow', 'project', project);
      return relay({ ...context, upstream: service }, { path, absolute: true });
    }
    sendError(response, 'bad_request', 'Name the project whose workflows you want: `project`.');
    return true;
  }

  const found = find(method, segments);
  if (!found) return false;
  const { path, names } = found;
  if (!(await passScope(context, () => projectOf(service, names)))) return true;
  const body = method === 'POST' && names.project ? ofProject(names.project) : undefined;
  const query = pickQuery(context.query);
  return relay({ ...context, upstream: service }, { path, query, absolute: true, ...(body && { body }) });
};

const ofProject = (project: string) => (sent: unknown) => ({
  ...(isRecord(sent) ? sent : {}),
  project_id: project,
});

function workflowService({ host }: RouteContext): UpstreamClient {
  return new UpstreamClient({
    getBridgeJwt: () => host.getBridgeJwt(),
    getCoreApiUrl: workflowServiceUrl,
  });
}

function find(method: string, segments: readonly string[]) {
  for (const [route, target] of Object.entries(PATHS)) {
    const [verb, pattern] = route.split(' ') as [string, string];
    const parts = pattern.slice(1).split('/');
    if (verb !== method || parts.length !== segments.length) continue;
    const names: Record<string, string> = {};
    const fits = parts.every((part, i) => {
      if (part.startsWith(':')) names[part.slice(1)] = segments[i]!;
      return part.startsWith(':') || part === segments[i];
    });
    if (!fits) continue;
    const path = target
      .slice(1)
      .split('/')
      .map((part) => (part.startsWith(':') ? names[part.slice(1)]! : part));
    return { path: upstreamPath(...path), names };
  }
  return undefined;
}

/** Reads whose record this is, up to the workflow that knows its project. */
async function projectOf(
  service: UpstreamClient,
  { project, workflow, node, execution, trigger }: Record<string, string>,
): Promise<UpstreamResult> {
  const read = (...parts: string[]) => service.callAbsolute(upstreamPath('workflow', ...parts));
  if (workflow) return read(workflow);
  if (node || execution) {
    const record = await (node ? read('nodes', node) : read('executions', execution!));
    return record.ok && isRecord(record.data) ? read(String(record.data.workflow_id)) : record;
  }
  if (trigger) {
    const errorMessage = 'Triggers are changed on the page of their workflow.';
    return { ok: false, status: 403, errorCode: 'out_of_scope', errorMessage };
  }
  // A named project was checked with the request; kinds of nodes belong to nobody.
  return { ok: true, status: 200, data: { project_id: project ?? null } };
}
