/*
 * Stores workflows as graphs of nodes, connections and triggers, and starts their runs. The parts
 * are rows placed under the workflow's id, which is how the handlers tell whether a part belongs
 * to it. The editor sends its changes in batches to `draw`, while single parts have routes of
 * their own. Runs begin through `startWorkflow`, from a direct request, an app event or a webhook
 * call; the last two need an active workflow and an enabled trigger. A webhook call may also wait
 * for the answer that the workflow itself gives.
 */
import { parseExactly } from '@/common/daemon/json.pure';
import { AnyRow, listIn } from '@/common/records/schema';
import {
  WorkflowNode as NodeRecord,
  WorkflowTrigger as TriggerRecord,
  WorkflowConnection,
  Workflow as WorkflowRecord,
} from '@/common/records/workflow';
import { searchText } from '@/common/text/search-text.pure';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { findNodeType, NODE_TYPES } from '@/stand-ins/cloud/catalog/node-types';
import { badRequest, Failure, notFound } from '@/stand-ins/cloud/failure';
import { type Body, fieldsOf, only, readChanges, readNew } from '@/stand-ins/cloud/fields';
import { CloudReply, created } from '@/stand-ins/cloud/reply';
import type { CloudRoute, CloudRoutes } from '@/stand-ins/cloud/router';
import type { WorkflowRow, WorkflowTriggerRow } from '@/stand-ins/cloud/rows';
import { startWorkflow } from '@/stand-ins/cloud/workflow-runs';

/** The workflow service: graphs of nodes, what starts them, and their runs. */

const WORKFLOW = only(
  fieldsOf(WorkflowRecord, { name: { required: true }, workflow_type: { initial: 'standard' } }),
  'name',
  'description',
  'workflow_type',
);
const NODE = fieldsOf(NodeRecord, {
  name: { required: true },
  node_type: { required: true },
  parameters: { initial: {} },
});
const LINK = fieldsOf(WorkflowConnection, {
  source_node_id: { required: true },
  target_node_id: { required: true },
  source_output: { initial: 'main' },
  target_input: { initial: 'main' },
});
/**
 * `addTrigger` spreads these fields after its own `workflow_id`, so one let in from the body would
 * win over the workflow in the path. That is why it is marked 'ours'.
 */
const TRIGGER = fieldsOf(TriggerRecord, {
  type: { required: true },
  enabled: { initial: true },
  workflow_id: 'ours',
});

const current = (call: CloudCall) => call.need('workflow', call.param('workflow'));

/**
 * Temporary ids matter only to `draw`, which matches repeated changes by them. They are taken off
 * before a node or connection is shown.
 */
const plain = <T extends { temp_id: string | null }>({ temp_id: _, ...row }: T) => row;

const nodesOf = (call: CloudCall, under: string) => call.store.list('workflow_node', { under }).map(plain);
const linksOf = (call: CloudCall, under: string) => call.store.list('workflow_link', { under }).map(plain);
const triggersOf = (call: CloudCall, under: string) => call.store.list('workflow_trigger', { under });

/** Changes with the workflow and everything drawn in it. */
const versionOf = (call: CloudCall, id: string) =>
  call.store.stamp(id, ['workflow', 'workflow_node', 'workflow_link', 'workflow_trigger']);

/**
 * The version is part of every answer; nodes, connections and triggers are added only when
 * `includeDetails` is 'true' or '1'.
 */
function view(call: CloudCall, workflow: WorkflowRow) {
  const { id } = workflow;
  const shown = { ...workflow, version: versionOf(call, id) };
  if (!['true', '1'].includes(call.asked('includeDetails') ?? '')) return shown;
  return {
    ...shown,
    nodes: nodesOf(call, id),
    connections: linksOf(call, id),
    triggers: triggersOf(call, id),
  };
}

const ofProject = (call: CloudCall, project: string) =>
  call.store.list('workflow', { under: project, order: 'updated_at desc' }).map((row) => view(call, row));

/**
 * Workflows come project by project, each group with the latest update first. The list as a whole
 * is not sorted by time.
 */
function ofOrganization(call: CloudCall) {
  const { id } = call.need('organization', call.param('organization'));
  return call.store.list('project', { under: id }).flatMap((project) => ofProject(call, project.id));
}

/**
 * The status stands after the sent fields, so a new workflow is a draft whatever the body says.
 * Webhooks and app events do not start it until it is activated.
 */
function create(call: CloudCall) {
  const project = call.need('project', call.project);
  const fields = readNew(WORKFLOW, call.body);
  const place = { project_id: project.id, organization_id: project.organization_id };
  return created(
    view(call, call.store.insert('workflow', project.id, { ...place, ...fields, status: 'DRAFT' })),
  );
}

const setStatus = (status: WorkflowRow['status']) => (call: CloudCall) =>
  view(call, call.store.change('workflow', current(call).id, { status }));

/** Takes a node or a trigger away, with what leads to it and from it. */
function removeNode(call: CloudCall, id: string): void {
  // The parent has to be read while the node is still in its place, because the connections are
  // looked up under it.
  const under = call.store.place(id)?.parent;
  // The list is read anew for each end, so a connection from a node to itself is gone by the
  // second pass and is not removed twice.
  for (const field of ['source_node_id', 'target_node_id'])
    for (const link of call.store.list('workflow_link', { under, where: { [field]: id } }))
      call.store.remove(link.id);
  call.store.remove(id);
}

type Drawn = 'workflow_node' | 'workflow_link';

/**
 * A batch of the editor's changes. It names what it made by temporary ids, and may arrive again after it was applied: then
 * changes of what it deleted later on mean nothing any more.
 */
function draw(call: CloudCall) {
  const { id: under } = current(call);
  const { store } = call;
  const { operations } = readNew({ operations: listIn(AnyRow) }, call.body);
  // These map temporary ids to real ones. Things that an earlier delivery already made are entered
  // too, so a repeated batch gets the same ids back.
  const created_nodes: Record<string, string> = {};
  const created_connections: Record<string, string> = {};

  const find = (kind: Drawn, name: unknown) => {
    // A real id is tried first, then a temporary one. A real id from another workflow finds
    // nothing, which keeps a batch from touching a graph that is not its own.
    const direct = store.get(kind, String(name));
    if (direct) return store.place(direct.id)?.parent === under ? direct : undefined;
    return store.first(kind, { under, where: { temp_id: String(name) } });
  };
  /** An end of a connection: a node, or a trigger, which starts the graph. */
  const end = (name: unknown) => {
    // `find` covers nodes by either kind of id, while a trigger is known by its real id only. It
    // too must lie in this workflow.
    const trigger = store.get('workflow_trigger', String(name));
    const found =
      find('workflow_node', name) ?? (trigger && store.place(trigger.id)?.parent === under ? trigger : null);
    return found?.id;
  };

  for (const operation of operations) {
    const temp_id = typeof operation.temp_id === 'string' ? operation.temp_id : null;
    switch (operation.type) {
      case 'CREATE_NODE': {
        // If the node was made by an earlier delivery it is used as it stands: the fields are read
        // again but not written over later edits.
        const known = temp_id ? find('workflow_node', temp_id) : undefined;
        const fields = readNew(NODE, operation);
        const node =
          known ?? store.insert('workflow_node', under, { workflow_id: under, ...fields, temp_id });
        if (temp_id) created_nodes[temp_id] = node.id;
        break;
      }
      case 'UPDATE_NODE': {
        // A node that is no longer there is passed over, so one outdated change does not stop the
        // rest of the batch.
        const node = find('workflow_node', operation.node_id);
        if (node) store.change('workflow_node', node.id, readChanges(NODE, operation));
        break;
      }
      case 'DELETE_NODE': {
        const node = find('workflow_node', operation.node_id);
        // Its connections go as well. A later DELETE_CONNECTION for one of them finds nothing and
        // is passed over.
        if (node) removeNode(call, node.id);
        break;
      }
      case 'CREATE_CONNECTION': {
        const known = temp_id ? find('workflow_link', temp_id) : undefined;
        const fields = readNew(LINK, operation);
        // Ends may be temporary ids from this same batch, so a node has to be created before the
        // connection that uses it. After CREATE_NODE with 't1', a source of 't1' is found and
        // becomes the stored node's id.
        const source_node_id = end(fields.source_node_id);
        const target_node_id = end(fields.target_node_id);
        // A new connection with a missing end is left out and gets no entry in
        // `created_connections`. One that is already known needs no ends, because nothing is
        // inserted for it.
        if (!known && !(source_node_id && target_node_id)) break;
        // Spread after `fields`, these real ids replace the temporary ones that were sent.
        const ends = { source_node_id, target_node_id };
        const link =
          known ?? store.insert('workflow_link', under, { workflow_id: under, ...fields, ...ends, temp_id });
        if (temp_id) created_connections[temp_id] = link.id;
        break;
      }
      case 'DELETE_CONNECTION': {
        const link = find('workflow_link', operation.connection_id);
        if (link) store.remove(link.id);
        break;
      }
      default:
        throw badRequest(`"${operation.type}" is no change of a canvas.`);
    }
  }
  // Read after the last operation, so the version covers the whole batch.
  return { version: versionOf(call, under), created_nodes, created_connections };
}

function addNode(call: CloudCall) {
  const { id } = current(call);
  const fields = readNew(NODE, call.body);
  return created(
    plain(call.store.insert('workflow_node', id, { workflow_id: id, ...fields, temp_id: null })),
  );
}

function addLink(call: CloudCall) {
  const { id } = current(call);
  const fields = readNew(LINK, call.body);
  // Only the parent is compared, so a trigger can be an end just as a node can. Unlike in `draw`,
  // temporary ids are not looked up and a missing end fails the request.
  for (const end of [fields.source_node_id, fields.target_node_id])
    if (call.store.place(end)?.parent !== id) throw notFound('node');
  return created(
    plain(call.store.insert('workflow_link', id, { workflow_id: id, ...fields, temp_id: null })),
  );
}

const node = (call: CloudCall) => call.need('workflow_node', call.param('node'));
const trigger = (call: CloudCall) => call.need('workflow_trigger', call.param('trigger'));

function addTrigger(call: CloudCall) {
  const { id } = current(call);
  const fields = readNew(TRIGGER, call.body);
  return created(call.store.insert('workflow_trigger', id, { workflow_id: id, ...fields }));
}

function nodeTypes(call: CloudCall) {
  const [category, provider] = [call.asked('category'), call.asked('provider')];
  const words = searchText(call.asked('search') ?? '');
  // A category or provider that is not given lets all types pass. The search has to occur as one
  // unbroken piece in the joined name, display name and description, after `searchText` has
  // treated both sides alike.
  return NODE_TYPES.filter(
    (type) =>
      (!category || type.category === category) &&
      (!provider || type.provider === provider) &&
      searchText(`${type.name} ${type.display_name} ${type.description}`).includes(words),
  );
}

function nodeType(call: CloudCall) {
  const found = findNodeType(call.param('name'));
  if (!found) throw notFound('kind of node');
  return found;
}

/**
 * Makes the handler for both lists of runs; `place` says whether they are picked by project or by
 * workflow. Of the window only the limit is used.
 */
const executions = (place: (call: CloudCall) => { project?: string; under?: string }) => (call: CloudCall) =>
  call.store.list('execution', { ...place(call), order: 'newest', limit: call.window(50).limit });

function execution(call: CloudCall) {
  const found = call.need('execution', call.param('execution'));
  // With `includeNodes` the answer is the list of node runs in place of the execution, not inside
  // it.
  if (call.asked('includeNodes') !== 'true') return found;
  return call.store.list('node_run', { under: found.id });
}

function execute(call: CloudCall) {
  const workflow = current(call);
  const trigger = call.store.get('workflow_trigger', call.asked('trigger') ?? '');
  // A trigger of another workflow counts as none: the run still starts, but without a trigger.
  const own = trigger?.workflow_id === workflow.id ? trigger : null;
  const run = startWorkflow(call.cloud, workflow, call.body, own);
  // With `wait` the answer is the run once it has finished, otherwise the execution as it stands
  // right after the start.
  return call.asked('wait') === 'true' ? run.finished : run.execution;
}

/**
 * The configuration may be an object or JSON text. Text that does not parse counts as empty, since
 * `hook` reads this for one webhook trigger after another and a throw would end its search for all
 * of them.
 */
const configurationOf = ({ configuration }: WorkflowTriggerRow): Body => {
  if (typeof configuration !== 'string') return (configuration ?? {}) as Body;
  try {
    return JSON.parse(configuration) as Body;
  } catch {
    return {};
  }
};

/** Fields by their names; one that was answered several times is a list. Of a file there is its name. */
function answersIn(form: FormData | URLSearchParams): Body {
  const answer = (name: string) => {
    const all = form.getAll(name).map((value) => (typeof value === 'string' ? value : value.name));
    return all.length > 1 ? all : all[0];
  };
  // `keys` repeats a name for each of its values, but the repeats give the same entry:
  // `tag=a&tag=b&name=x` becomes `{ tag: ['a', 'b'], name: 'x' }`.
  return Object.fromEntries([...form.keys()].map((name) => [name, answer(name)]));
}

const FORM = /^(?:multipart\/form-data|application\/x-www-form-urlencoded)\b/i;

/** What a program sends, or the fields of a form on somebody's page. Some programs call JSON a form unless told otherwise. */
async function sentFrom(call: CloudCall): Promise<unknown> {
  const text = call.bytes.toString();
  // JSON is tried first whatever type was declared, and undefined means that it did not parse. An
  // empty body and a JSON null both become an empty object.
  const sent = text ? parseExactly(text) : {};
  if (sent !== undefined) return sent ?? {};
  const type = call.headers['content-type'] ?? '';
  // Reached only by a body that is not JSON: `a=1` sent as a form becomes `{ a: '1' }`.
  if (FORM.test(type)) return answersIn(await call.form('The body of this request is not a form.'));
  // Whoever declares JSON and sends something else gets a failure. Under any other type the body
  // goes on as plain text.
  if (/\bjson\b/i.test(type)) throw badRequest('The body of this request is not JSON.');
  return text;
}

/** A call from outside starts the active workflow whose webhook stands at this address. Others may have had it before. */
async function hook(call: CloudCall) {
  const path = `/${call.param('rest')}`;
  const { method } = call.request;
  const found = call.store
    .list('workflow_trigger', { where: { type: 'webhook', enabled: true } })
    .find((candidate) => {
      const webhook = (configurationOf(candidate).webhook ?? {}) as Body;
      // Leading slashes are evened out, so a webhook set up as `orders` or as `/orders` is
      // compared as `/orders`.
      const own = `/${String(webhook.path ?? '').replace(/^\/+/, '')}`;
      const here = own === path && String(webhook.method ?? 'POST').toUpperCase() === method;
      // The status is part of the search itself, so an inactive workflow with the same path and
      // method is passed over and cannot hide an active one.
      return here && call.store.get('workflow', candidate.workflow_id)?.status === 'ACTIVE';
    });
  const workflow = found && call.store.get('workflow', found.workflow_id);
  if (!workflow) throw notFound('webhook');
  const webhook = configurationOf(found!).webhook as Body;
  // The route is open, so the sign-in is checked here, before the body is read and the run starts.
  // A caller who is signed in but may not see the workflow gets the same 401 as one who is not.
  if (webhook.authentication && !(call.caller && call.maySee(workflow.id)))
    throw new Failure(401, 'unauthorized', 'This webhook needs a sign-in.');
  // A copy, so that taking a header out leaves those of the call untouched.
  const headers = { ...call.headers };
  // Kept with the run and read by the models in it, a sign-in here would let others in.
  if (call.caller) delete headers.authorization;
  const input = { body: await sentFrom(call), query: answersIn(call.query), headers };
  const run = startWorkflow(call.cloud, workflow, input, found);
  // Only a workflow with a 'respond' node makes the caller wait. Any other is answered with the
  // run's id as soon as it has started.
  const answers =
    call.store.count('workflow_node', { under: workflow.id, where: { node_type: 'respond' } }) > 0;
  const response = answers ? await run.responded : null;
  // No response can mean a failed run or one that never reached its 'respond' node. Only the
  // finished run tells which: an error becomes a 500, anything else falls through to the run's id.
  if (answers && !response && (await run.finished).status === 'error')
    throw new Failure(500, 'workflow_failed', 'The workflow failed before it had an answer.');
  if (!response) return { execution_id: run.execution.id };
  const body = typeof response.body === 'string' ? response.body : JSON.stringify(response.body);
  // Browsers take a text without this for one in an old alphabet.
  const type = response.contentType.replace(/^text\/[^;]+$/, '$&; charset=utf-8');
  // The type is spread last and so wins over a `content-type` among the response's headers. By now
  // `text/html` has become `text/html; charset=utf-8`, while a type that already has a parameter
  // is unchanged.
  return new CloudReply(response.status, body, { ...response.headers, 'content-type': type });
}

function appEvent(call: CloudCall) {
  const found = trigger(call);
  const workflow = call.store.get('workflow', found.workflow_id);
  // A disabled trigger and an inactive workflow are answered as if the trigger did not exist.
  // Otherwise the body is the run's input, and the answer does not wait for the run to end.
  if (workflow?.status !== 'ACTIVE' || !found.enabled) throw notFound('trigger');
  return { execution_id: startWorkflow(call.cloud, workflow, call.body, found).execution.id };
}

/**
 * Builds a delete handler from a way to find the row and a way to remove it. The default removes
 * just that row; nodes and triggers pass `removeNode`, so that no connection is left pointing at
 * them.
 */
const removed =
  (
    find: (call: CloudCall) => { id: string },
    remove = (call: CloudCall, id: string) => call.store.remove(id),
  ) =>
  (call: CloudCall) => {
    const { id } = find(call);
    remove(call, id);
    return { deleted: true, id };
  };

/**
 * Takes the body as bytes because `sentFrom` decides by itself how to read it.
 */
const HOOK: CloudRoute = { open: true, takes: 'bytes', answer: hook };

/**
 * Nodes, connections and triggers are listed and added below a workflow, but changed and deleted
 * by their own id alone. The webhook address is entered under five methods with one handler, since
 * `hook` compares the method with the one in the trigger's configuration.
 */
export const cloudWorkflowRoutes: CloudRoutes = {
  'GET /workflow/project/:project': (call) => ofProject(call, call.project),
  'GET /workflow/organization/:organization': ofOrganization,
  'POST /workflow': create,
  'GET /workflow/:workflow': (call) => view(call, current(call)),
  'PUT /workflow/:workflow': (call) =>
    view(call, call.store.change('workflow', current(call).id, readChanges(WORKFLOW, call.body))),
  'DELETE /workflow/:workflow': removed(current),
  'GET /workflow/:workflow/visualization': (call) => {
    const { id } = current(call);
    return { nodes: nodesOf(call, id), edges: linksOf(call, id) };
  },
  'POST /workflow/:workflow/activate': setStatus('ACTIVE'),
  'POST /workflow/:workflow/deactivate': setStatus('INACTIVE'),
  'PATCH /workflow/:workflow/canvas': draw,
  'GET /workflow/:workflow/nodes': (call) => nodesOf(call, current(call).id),
  'POST /workflow/:workflow/nodes': addNode,
  'GET /workflow/nodes/:node': (call) => plain(node(call)),
  'PATCH /workflow/nodes/:node': (call) =>
    plain(call.store.change('workflow_node', node(call).id, readChanges(NODE, call.body))),
  'DELETE /workflow/nodes/:node': removed(node, removeNode),
  'GET /workflow/:workflow/connections': (call) => linksOf(call, current(call).id),
  'POST /workflow/:workflow/connections': addLink,
  'DELETE /workflow/connections/:link': removed((call) => call.need('workflow_link', call.param('link'))),
  'GET /workflow/node-types/all': nodeTypes,
  'GET /workflow/node-types/:name': nodeType,
  'GET /workflow/:workflow/triggers': (call) => triggersOf(call, current(call).id),
  'POST /workflow/:workflow/triggers': addTrigger,
  'PUT /workflow/triggers/:trigger': (call) =>
    call.store.change('workflow_trigger', trigger(call).id, readChanges(TRIGGER, call.body)),
  'DELETE /workflow/triggers/:trigger': removed(trigger, removeNode),
  'GET /workflow/project/:project/executions': executions((call) => ({ project: call.project })),
  'GET /workflow/:workflow/executions': executions((call) => ({ under: current(call).id })),
  'GET /workflow/executions/:execution': execution,
  'POST /workflow/:workflow/execute': execute,
  'POST /events/:trigger': appEvent,
  ...Object.fromEntries(
    ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'].map((method) => [`${method} /hooks/*`, HOOK]),
  ),
};
