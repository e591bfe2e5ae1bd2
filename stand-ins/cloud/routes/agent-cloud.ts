/*
 * Answers everything under `/agent-cloud`: hosted agents, their runs and versions, and the parts
 * that hang below them, such as secrets and triggers. An agent row holds the settings in use;
 * publishing copies them into a numbered version, and a rollback copies a version back over the
 * row. One list of field names, taken from the body's field table, decides what such a copy holds.
 * Routes for parts and for simple lists are generated from names and merged with the handwritten
 * ones into a single table. The routes of one agent share a lookup that also checks a project
 * named in the query.
 */
import { HOSTED_PARTS } from '@/common/agents/hosted-parts';
import { HostedAgent as HostedAgentRecord } from '@/common/records/hosted-agent';
import { anyRecord, numeric, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { CHAT_PROVIDERS } from '@/stand-ins/cloud/catalog/chat-providers';
import { MANAGED_MODELS } from '@/stand-ins/cloud/catalog/models';
import { DEFAULT_MODEL } from '@/stand-ins/cloud/cloud-model';
import { balanceOf } from '@/stand-ins/cloud/credits';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import { fieldsOf, readChanges, readNew } from '@/stand-ins/cloud/fields';
import { startRun, streamRun } from '@/stand-ins/cloud/hosted-runs';
import { CloudReply, created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { AgentRunRow, HostedAgentRow, Row } from '@/stand-ins/cloud/rows';
import { groupedByField, sumUp } from '@/stand-ins/cloud/usage';

/** Hosted agents: versioned agents of the cloud with what they may use, and their runs. */

const { image_url: imageUrl, ...FIELDS } = fieldsOf(HostedAgentRecord, {
  name: { required: true },
  handle: { initial: '' },
  role: { initial: 'assistant' },
  provider: { initial: 'openrouter' },
  model: { initial: DEFAULT_MODEL },
  variant: 'ours',
  status: 'ours',
  version: 'ours',
});
/**
 * The image is taken out of the derived fields and put back as `imageUrl`, so bodies, rows and
 * version copies use that spelling here.
 */
const AGENT = { ...FIELDS, imageUrl, instructions: text() };

/**
 * A field added to `AGENT` enters this list by itself, and with it every published version and
 * every duplicate.
 */
const SETTINGS = Object.keys(AGENT) as (keyof HostedAgentRow)[];
const settingsOf = (agent: HostedAgentRow) =>
  Object.fromEntries(SETTINGS.map((name) => [name, agent[name]])) as Partial<HostedAgentRow>;

/**
 * Each run of other characters becomes one hyphen, so a single one at either end is all there is
 * to strip: "My Agent!" gives "my-agent-" and then "my-agent". A name without any Latin letter or
 * digit, such as "???", ends up empty and becomes "agent".
 */
const handleOf = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'agent';

/**
 * Without a `project_id` in the query only the lookup itself decides. An agent of another project
 * is answered as not found, the same as one that doesn't exist.
 */
function agent(call: CloudCall): HostedAgentRow {
  const found = call.need('hosted_agent', call.param('agent'));
  // A project that is named must be the agent's own.
  if (call.asked('project_id') && call.project !== found.project_id) throw notFound('agent');
  return found;
}

function create(call: CloudCall) {
  const project_id = call.project;
  const fields = readNew(AGENT, call.body);
  // The handle starts as an empty string when none is sent, so `||` is needed here; `??` would
  // keep the empty one.
  const handle = fields.handle || handleOf(fields.name);
  // The handle, status and version stand after the spread and so win over what the body brought.
  // Version 0 means that nothing was published yet, since the first publishing makes it 1.
  return created(
    call.store.insert('hosted_agent', project_id, {
      project_id,
      ...fields,
      handle,
      status: 'draft',
      version: 0,
    }),
  );
}

const CAPABILITIES = [
  { id: 'chat', label: 'Answer messages', description: 'The agent answers in conversations and channels.' },
];

const catalogue = (call: CloudCall) => {
  const name = call.param('name');
  if (name === 'models') return MANAGED_MODELS;
  if (name === 'capabilities') return CAPABILITIES;
  throw notFound('catalogue');
};

const organizationOf = (call: CloudCall) => call.need('project', call.project).organization_id;

/**
 * The credit must be above zero: a balance of 0 is refused and carries a reason, while 0.5 is
 * allowed and has no `reason` key.
 */
function access(call: CloudCall) {
  const available_credit = balanceOf(call.store, organizationOf(call));
  const allowed = available_credit > 0;
  return { allowed, available_credit, ...(!allowed && { reason: 'Your organization has no credit left.' }) };
}

function usage(call: CloudCall) {
  const project_id = call.project;
  const from = call.asked('from');
  const where = { surface: 'agent_cloud', project_id, created_at: from ? { above: from } : undefined };
  // Usage is stored under the organization, so the project is a condition on the rows and not the
  // place to look in.
  const rows = call.store.list('usage', { under: organizationOf(call), where });
  const byAgent = call.asked('group_by') === 'agent';
  // The first ten characters of an ISO time are its date, which gives all rows of one day the same
  // key. The day is added to every row, though it is only used when the grouping isn't by agent.
  const keyed = rows.map((row) => ({ ...row, day: row.created_at.slice(0, 10) }));
  return {
    rows: [...groupedByField(keyed, byAgent ? 'agent' : 'day')].map(([key, own]) => ({
      key,
      creditsSpent: sumUp(own).creditsSpent,
      runs: own.length,
    })),
  };
}

/**
 * Takes the test mark off a run before it leaves; the choice of route already tells which kind it
 * is.
 */
const runView = ({ is_test: _, ...run }: AgentRunRow) => run;

function runs(call: CloudCall) {
  const { limit } = call.window(30);
  // Test runs are left out here and have a list of their own under their agent.
  const where = { is_test: false };
  return call.store.list('agent_run', { project: call.project, where, order: 'newest', limit }).map(runView);
}

const run = (call: CloudCall) => call.need('agent_run', call.param('run'));

/**
 * Makes the handler for real or for test runs; the two differ only in the mark that `startRun`
 * receives.
 */
function start(isTest: boolean) {
  return (call: CloudCall) => {
    const { input } = readNew({ input: anyRecord() }, call.body);
    // The input may be wrapped or be the body itself: `{ input: { message: "Hi" } }` and `{
    // message: "Hi" }` start the same run. The message is checked on whichever was taken, and one
    // of only spaces is refused.
    const sent = input ?? call.body;
    if (typeof sent.message !== 'string' || !sent.message.trim())
      throw badRequest('Say what the agent should do.');
    const chosen = agent(call);
    // Looked up for its check alone, before the run starts. A conversation id that isn't a string
    // is not looked up.
    if (typeof sent.conversation_id === 'string') call.need('conversation', sent.conversation_id);
    return created(runView(startRun(call.cloud, chosen, sent as unknown as AgentRunRow['input'], isTest)));
  };
}

function events(call: CloudCall): CloudReply {
  // The run is looked up before the reply is made, so an unknown one ends as an ordinary refusal
  // and not inside a stream that has already begun.
  const { id } = run(call);
  const after = call.askedNumber('after_seq', 0);
  const headers = { 'content-type': 'text/event-stream', 'cache-control': 'no-cache, no-transform' };
  // The body is a function that gets the response and writes to it as events come, starting after
  // the sequence number asked for. The `no-transform` header tells proxies in between to leave the
  // stream as it is.
  return new CloudReply(200, (response: never) => void streamRun(call.cloud, id, after, response), headers);
}

function publish(call: CloudCall) {
  const chosen = agent(call);
  const version = chosen.version + 1;
  // The copy is stored before the agent takes its number. A draft at version 0 gets a stored
  // version 1 with its present settings and then becomes published at version 1.
  call.store.insert('agent_version', chosen.id, { version, settings: settingsOf(chosen) });
  return call.store.change('hosted_agent', chosen.id, { status: 'published', version });
}

/** Takes the agent back to the version before, or to the named one. */
function rollBack(call: CloudCall) {
  const chosen = agent(call);
  // An agent at version 3 goes back to 2 when the body names none. Versions start at 1, so going
  // back from 1 looks for 0, finds nothing and ends as not found.
  const version = readNew({ version: numeric() }, call.body).version ?? chosen.version - 1;
  const found = call.store.first('agent_version', { under: chosen.id, where: { version } });
  if (!found) throw notFound('version');
  // The stored settings replace those of the agent, including edits that were never published. The
  // number comes last, so that the agent shows the version it went back to.
  return call.store.change('hosted_agent', chosen.id, { ...found.settings, version });
}

/**
 * Copies the settings only: secrets, triggers and other parts stay below the first agent, and so
 * do its versions and runs. A copy of "Helper" is called "Helper copy", has the handle
 * "helper-copy" and starts as an unpublished draft.
 */
function duplicate(call: CloudCall) {
  const chosen = agent(call);
  const name = `${chosen.name} copy`;
  return created(
    call.store.insert('hosted_agent', chosen.project_id, {
      ...settingsOf(chosen),
      project_id: chosen.project_id,
      name,
      handle: handleOf(name),
      status: 'draft',
      version: 0,
    }),
  );
}

/** Values of secrets go in and never come out. */
function itemView(kind: string, item: Row): Row {
  // Compares the name of the part, not the kind it is stored as, so callers must pass `secrets`
  // and not `agent_secrets`. The `set` mark tells a reader that there is an entry without showing
  // its value.
  if (kind !== 'secrets') return item;
  const { value: _, ...shown } = item;
  return { ...shown, set: true };
}

/**
 * Gives each hosted part the same four routes. Each row that goes out passes through `itemView`,
 * which a new route here has to do as well, or values of secrets would come out.
 */
const items: CloudRoutes[] = HOSTED_PARTS.map((name) => {
  const path = `/agent-cloud/:agent/${name}`;
  // The name in the path becomes the stored kind: `triggers`, for example, is kept as
  // `agent_triggers`.
  const kind = `agent_${name.replace('-', '_')}`;
  // The item has to lie below the agent in the path; an id from another agent doesn't count.
  const item = (call: CloudCall) => call.needBelow(kind, agent(call).id, call.param('item'));
  // A caller can't choose the id or the project of an item, because both are dropped from the
  // body. The other fields are stored as sent.
  const sent = ({ body: { id: _, project_id: __, ...fields } }: CloudCall) => fields;
  return {
    [`GET ${path}`]: (call) =>
      call.store.list(kind, { under: agent(call).id }).map((row) => itemView(name, row)),
    [`POST ${path}`]: (call) => created(itemView(name, call.store.insert(kind, agent(call).id, sent(call)))),
    [`PATCH ${path}/:item`]: (call) => itemView(name, call.store.change(kind, item(call).id, sent(call))),
    [`DELETE ${path}/:item`]: (call) => {
      const { id } = item(call);
      call.store.remove(id);
      return { deleted: true, id };
    },
  };
});

/**
 * Read-only lists, each made from the last part of its path and the kind of its rows, newest
 * first.
 */
const READS: CloudRoutes = Object.fromEntries(
  [
    ['versions', 'agent_version'],
    ['sandbox-templates', 'sandbox_template'],
    ['artifacts', 'artifact'],
    ['trigger-events', 'trigger_event'],
  ].map(([name, kind]) => [
    `GET /agent-cloud/:agent/${name}`,
    (call: CloudCall) => call.store.list(kind!, { under: agent(call).id, order: 'newest' }),
  ]),
);

/**
 * Later tables win in `Object.assign`, so a generated route would replace a handwritten one with
 * the same method and path.
 */
export const cloudAgentCloudRoutes: CloudRoutes = Object.assign(
  {
    'GET /agent-cloud': (call: CloudCall) => call.store.list('hosted_agent', { under: call.project }),
    'POST /agent-cloud': create,
    'GET /agent-cloud/catalog/:name': catalogue,
    'GET /agent-cloud/channels': () =>
      CHAT_PROVIDERS.map(({ id, label, description, credentials }) => ({
        id,
        label,
        description,
        appTypes: ['ai-agent'],
        requiredSteps: credentials.length + 1,
      })),
    'GET /agent-cloud/access': access,
    'GET /agent-cloud/usage': usage,
    'GET /agent-cloud/approvals': (call: CloudCall) =>
      call.store.list('agent_approval', { project: call.project, order: 'newest' }),
    'GET /agent-cloud/artifacts': (call: CloudCall) =>
      call.store
        .list('hosted_agent', { under: call.project })
        .flatMap(({ id }) => call.store.list('artifact', { under: id })),
    'GET /agent-cloud/runs': runs,
    'GET /agent-cloud/runs/:run': (call: CloudCall) => runView(run(call)),
    'GET /agent-cloud/runs/:run/artifacts': (call: CloudCall) =>
      call.store.list('artifact', { under: run(call).id }),
    'GET /v1/runs/:run/events': events,
    'GET /agent-cloud/:agent': agent,
    'PATCH /agent-cloud/:agent': (call: CloudCall) =>
      call.store.change('hosted_agent', agent(call).id, readChanges(AGENT, call.body)),
    'DELETE /agent-cloud/:agent': (call: CloudCall) => {
      const { id } = agent(call);
      call.store.remove(id);
      return { deleted: true, id };
    },
    'POST /agent-cloud/:agent/runs': start(false),
    'POST /agent-cloud/:agent/test-runs': start(true),
    'GET /agent-cloud/:agent/test-runs': (call: CloudCall) =>
      call.store
        .list('agent_run', { under: agent(call).id, where: { is_test: true }, order: 'newest' })
        .map(runView),
    'POST /agent-cloud/:agent/publish': publish,
    'POST /agent-cloud/:agent/rollback': rollBack,
    'POST /agent-cloud/:agent/duplicate': duplicate,
    'GET /agent-cloud/:agent/triggers/:item/setup': (call: CloudCall) => {
      // Only checks that the trigger belongs to this agent; the steps are an empty list for each
      // trigger.
      call.needBelow('agent_triggers', agent(call).id, call.param('item'));
      return { steps: [] };
    },
  },
  READS,
  ...items,
);
