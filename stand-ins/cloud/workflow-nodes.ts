/*
 * Carries out one workflow node and returns its output, with the way to follow or an HTTP response
 * where the kind has one. runNode resolves the node's parameters against the workflow's data and
 * passes them to the handler that RUNS holds for the node type, or else to action. Handlers can
 * also read the unresolved form in node.parameters. They use it where an inserted value needs its
 * own treatment, as in addresses, HTML, SQL and code. A node fails by throwing.
 */
import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { messageOfRequest } from '@/common/text/error-message.pure';
import { findAction, schemaOf } from './catalog/toolkits';
import type { Cloud } from './cloud';
import { askModel, DEFAULT_MODEL, hasModel, type ModelMessage, type ModelTool } from './cloud-model';
import { executeAction } from './executed-actions';
import { drawPicture } from './pictures';
import type { WorkflowNodeRow, WorkflowRow } from './rows';
import { runCode } from './workflow-code';
import {
  bindSql,
  type Comparison,
  holds,
  readJson,
  resolve,
  resolveBody,
  resolveHtml,
  resolveUrl,
  STORED,
  storedValue,
  valueAsText,
  type WorkflowData,
} from './workflow-values';

/** What each kind of workflow node does. */

export interface NodeContext {
  cloud: Cloud;
  workflow: WorkflowRow;
  node: WorkflowNodeRow;
  /** What the node before it put out, else the workflow's input. */
  incoming: unknown;
  data: WorkflowData;
}

export interface NodeResult {
  output: unknown;
  /** The only way that is followed from here; all of them, when absent. */
  way?: string;
  /** The answer for whoever called the workflow's address. */
  response?: { status: number; contentType: string; headers: Record<string, string>; body: unknown };
}

type Run = (context: NodeContext, parameters: Record<string, unknown>) => Promise<NodeResult> | NodeResult;

const TIMEOUT_MS = 30_000;

/**
 * In milliseconds; a missing, zero or unreadable timeout gives the default.
 */
const timeoutOf = ({ timeout }: Record<string, unknown>) => Number(timeout) || TIMEOUT_MS;

/**
 * Reads JSON out of text and leaves other text as it is, so '["a"]' becomes a list while 'a, b'
 * stays text. An empty text becomes undefined.
 */
const parsed = (value: unknown): unknown => {
  if (typeof value !== 'string' || !value.trim()) return value || undefined;
  const read = parseExactly(value);
  return read === undefined ? value : read;
};

async function httpRequest(
  { node, data }: NodeContext,
  parameters: Record<string, unknown>,
): Promise<NodeResult> {
  const method = String(parameters.method || 'GET');
  // Taken from the unresolved parameters, so that resolveUrl still sees which parts are inserted
  // values.
  const url = resolveUrl(String(node.parameters.url ?? ''), data).trim();
  if (!url) throw new Error('The request has no address.');
  // Other methods send no body; fetch refuses one on a GET.
  const body = ['POST', 'PUT', 'PATCH'].includes(method)
    ? resolveBody(node.parameters.body, data)
    : undefined;
  const headers = new Headers((parameters.headers ?? {}) as Record<string, string>);
  // A body that is a value goes out as JSON below, and a content type set on the node wins over
  // this one.
  if (typeof body === 'object' && !headers.has('content-type'))
    headers.set('content-type', 'application/json');
  // Only a failed request throws. An answer such as 404 is a normal result, with its status in the
  // output for later nodes to test.
  const answer = await fetch(url, {
    method,
    headers,
    body: typeof body === 'string' || body === undefined ? body : JSON.stringify(body),
    signal: AbortSignal.timeout(timeoutOf(parameters)),
  }).catch((error) => {
    throw new Error(`The address couldn’t be reached: ${messageOfRequest(error)}`);
  });
  const output = {
    status: answer.status,
    headers: Object.fromEntries(answer.headers),
    body: parsed(await answer.text()),
  };
  return { output };
}

function condition({ node, incoming, data }: NodeContext): NodeResult {
  const { combineOperation, conditions = [] } = node.parameters as {
    combineOperation?: string;
    conditions?: Comparison[];
  };
  const results = conditions.map((each) => holds(each, incoming, data));
  // Without conditions, the default combination is met and OR is not, because neither list holds
  // the value looked for.
  const met = combineOperation === 'OR' ? results.includes(true) : !results.includes(false);
  return { output: incoming, way: String(met) };
}

/**
 * The first rule that holds decides, so their order matters. A rule with an empty output leads to
 * the fallback, as if none had held.
 */
function choose({ node, incoming, data }: NodeContext): NodeResult {
  const { rules = [], fallbackOutput } = node.parameters as {
    rules?: (Comparison & { output: string })[];
    fallbackOutput?: string;
  };
  return {
    output: incoming,
    way: rules.find((rule) => holds(rule, incoming, data))?.output || fallbackOutput || 'default',
  };
}

/**
 * Lays the mapped fields over a copy of the object that the expression gives: {"a": 1} with a
 * mapping of 2 to "b" gives {"a": 1, "b": 2}.
 */
function map({ node, data }: NodeContext, { mappings }: Record<string, unknown>): NodeResult {
  const base = resolveBody(node.parameters.expression, data) || undefined;
  const output: Record<string, unknown> = typeof base === 'object' ? { ...base } : {};
  // Defining the property instead of assigning it makes a target named __proto__ an ordinary
  // field; an assignment would set the prototype.
  for (const { source, target } of (mappings as { source: unknown; target: string }[] | undefined) ?? [])
    if (target)
      Object.defineProperty(output, target, {
        value: source,
        enumerable: true,
        configurable: true,
        writable: true,
      });
  // A base that is no object, such as the text "hello", is put out only when no mapping filled a
  // field.
  return { output: Object.keys(output).length > 0 || base === undefined ? output : base };
}

/**
 * An undefined input becomes null because JSON would drop the key, and the Python wrapper fails
 * without it.
 */
const code =
  (language: 'javascript' | 'python'): Run =>
  async ({ node, incoming, data }) => {
    // The code gets its data as values. Text that is put into code could change what the code does.
    const sent = { code: String(node.parameters.code ?? ''), input: incoming ?? null, nodes: data.outputs };
    return { output: await runCode(language, sent, timeoutOf(node.parameters)) };
  };

function respond({ node, data }: NodeContext, parameters: Record<string, unknown>): NodeResult {
  const contentType = String(parameters.contentType ?? 'application/json');
  // Read unresolved, because a page needs its inserted values treated as HTML and other bodies
  // don't.
  const { body } = node.parameters;
  const isPage = contentType.includes('html') && typeof body === 'string';
  const response = {
    status: Number(parameters.statusCode) || 200,
    contentType,
    headers: (parameters.headers ?? {}) as Record<string, string>,
    body: isPage ? resolveHtml(body, data) : (resolveBody(body, data) ?? ''),
  };
  return { output: response, response };
}

/** Names of tables and columns are written in any language, such as "gerät" or "Preis in €". */
const name = (value: string) => {
  if (!value.trim()) throw new Error('The name of a table or column is missing.');
  // Doubling the quotes keeps the name one identifier: a"b becomes "a""b".
  return `"${value.trim().replaceAll('"', '""')}"`;
};

/**
 * Runs the node's own SQL if it has any, else builds a statement from operation, table and fields.
 * The helpers share params: the order in which they call bind numbers the placeholders, so values
 * must be bound only for SQL that is really sent.
 */
async function postgres(
  { cloud, workflow, node, incoming, data }: NodeContext,
  parameters: Record<string, unknown>,
): Promise<NodeResult> {
  const query = async (sql: string, params: unknown[]) => {
    // The kinds are matched to the values by position; a value without one is converted with an
    // empty kind.
    const kinds = params.length > 0 ? await cloud.databases.kindsOfValues(workflow.project_id, sql) : [];
    const values = params.map((value, index) => storedValue(value, kinds[index] ?? ''));
    return cloud.databases.query(workflow.project_id, sql, values);
  };
  const own = String(node.parameters.query ?? '').trim();
  if (own) {
    const bound = bindSql(own, incoming, data);
    const { rows, affected } = await query(bound.sql, bound.params);
    return { output: affected > 0 ? STORED : rows };
  }
  const params: unknown[] = [];
  // push returns the new length, so the first value becomes $1 and the second $2.
  const bind = (value: unknown) => `$${params.push(value)}`;
  // The field as the node holds it, before values are inserted. An absent or empty field counts as
  // an empty object.
  const written = (field: string): unknown => {
    const stored = node.parameters[field];
    if (stored === undefined || stored === '') return {};
    return typeof stored === 'string' ? readJson(stored) : stored;
  };
  // Text is parsed before values are inserted, so a quote inside an inserted value can't break the
  // JSON.
  const record = (field: string): Record<string, unknown> => {
    const value = resolve(written(field), data);
    // Read as nothing, a condition that can't be read would choose every row.
    if (!isRecord(value)) throw new Error(`"${field}" has to be a JSON object such as {"id": 1}.`);
    return value;
  };
  const given = () => {
    const values = Object.entries(record('data'));
    if (values.length === 0)
      throw new Error('There is nothing to store. Say what, as a JSON object such as {"name": "Ada"}.');
    return values;
  };
  // Reads operation, which is declared further down, so it can only be called after that
  // declaration.
  const where = () => {
    const conditions = written('where');
    // A value that didn't arrive finds no row: only who writes null means those without one.
    const isWithout = (column: string) => isRecord(conditions) && conditions[column] === null;
    // In SQL, a comparison with a bound null is never true; only IS NULL finds such rows.
    const parts = Object.entries(record('where')).map(([column, value]) =>
      isWithout(column) ? `${name(column)} IS NULL` : `${name(column)} = ${bind(value)}`,
    );
    // An empty request would delete a whole table where it says itself which rows are meant.
    if (parts.length === 0 && !isRecord(conditions) && operation !== 'SELECT')
      throw new Error('Nothing arrived that says which rows are meant.');
    return parts.length > 0 ? ` WHERE ${parts.join(' AND ')}` : '';
  };
  const table = name(String(parameters.table ?? ''));
  const operation = String(parameters.operation ?? 'SELECT').toUpperCase();
  let sql: string;
  if (operation === 'INSERT') {
    const values = given();
    sql = `INSERT INTO ${table} (${values.map(([column]) => name(column)).join(', ')}) VALUES (${values.map(([, value]) => bind(value)).join(', ')}) RETURNING *`;
  } else if (operation === 'UPDATE') {
    // The new values are bound before the conditions. Data {"name": "Ada"} and where {"id": 1}
    // give SET "name" = $1 WHERE "id" = $2.
    const set = given().map(([column, value]) => `${name(column)} = ${bind(value)}`);
    sql = `UPDATE ${table} SET ${set.join(', ')}${where()} RETURNING *`;
  } else if (operation === 'DELETE') sql = `DELETE FROM ${table}${where()} RETURNING *`;
  else if (operation === 'SELECT') {
    // Columns can come as a list, as a JSON list in text or as names separated by commas.
    const columns = parsed(parameters.columns);
    const chosen =
      typeof columns === 'string'
        ? columns.split(',').map((column) => column.trim())
        : (columns as string[] | undefined);
    const { orderBy } = node.parameters;
    const inWords =
      typeof orderBy === 'string' && /^[\p{L}\p{N}_\s,]+$/u.test(orderBy) ? orderBy.split(',') : null;
    // Plain words and a JSON object both end as pairs: "name desc, id" becomes "name" DESC, "id"
    // ASC, the same as {"name": "desc", "id": "asc"}.
    const orders = inWords?.map((part) => part.trim().split(/\s+/)) ?? Object.entries(record('orderBy'));
    const order = orders.map(
      ([column = '', direction]) => `${name(column)} ${/^desc/i.test(String(direction)) ? 'DESC' : 'ASC'}`,
    );
    // Zero is a real limit and is kept, while an empty or missing value leaves the clause out.
    const limit = (word: string, value: unknown) =>
      value || value === 0 ? ` ${word} ${bind(Number(value))}` : '';
    sql = `SELECT ${chosen?.length && chosen[0] !== '*' ? chosen.map(name).join(', ') : '*'} FROM ${table}${where()}${
      order.length > 0 ? ` ORDER BY ${order.join(', ')}` : ''
    }${limit('LIMIT', parameters.limit)}${limit('OFFSET', parameters.offset)}`;
  } else throw new Error(`"${operation}" is no operation on a table.`);
  // RETURNING * makes the changing statements give back the rows they touched, so each operation
  // puts out rows.
  return { output: (await query(sql, params)).rows };
}

/** How long an agent may go on using its tools. */
const TURNS = 20;

/** Agents of this computer work on a schedule too, but not in a workflow. */
const NO_MODEL =
  'This step needs a cloud model, and none is set up here. Start Brimlet with OPENROUTER_API_KEY to have one. An agent on this computer can do such work every few hours or days: choose Goals and schedules in Settings.';

/**
 * Only real numbers are passed on as settings; the text "0.5" counts as not given.
 */
const given = (value: unknown) => (typeof value === 'number' ? value : undefined);

/**
 * Asks the model in turns until it answers without calling a tool. Each turn adds to messages in
 * place, so callers pass a list of their own.
 */
async function ask(
  { cloud, workflow }: NodeContext,
  parameters: Record<string, unknown>,
  messages: ModelMessage[],
  tools: ModelTool[] = [],
): Promise<NodeResult> {
  if (!hasModel(cloud)) throw new Error(NO_MODEL);
  const { provider } = parameters;
  const named = String(parameters.model || DEFAULT_MODEL);
  // A provider is put before a bare model name: "acme" and "m1" give "acme/m1". A name that
  // already has a slash stays as it is.
  const model =
    provider && provider !== 'openrouter' && !named.includes('/') ? `${provider}/${named}` : named;
  const settings = { temperature: given(parameters.temperature), max_tokens: given(parameters.maxTokens) };
  for (let turn = 0; turn < TURNS; turn++) {
    const { message } = await askModel(cloud, model, messages, tools, undefined, settings);
    if (!message.tool_calls?.length) return { output: message.content ?? '' };
    // The message with the calls has to stand before the tool results that refer to its ids.
    messages.push(message);
    for (const { id, function: call } of message.tool_calls) {
      // The model may name a tool that this node doesn't offer. It then gets an error as the
      // result and can go on, and nothing is executed.
      const known = tools.some(({ name }) => name === call.name);
      const result = known
        ? executeAction(cloud.store, workflow.project_id, call.name, parsed(call.arguments) ?? {})
        : { error: 'There is no such tool.' };
      messages.push({ role: 'tool', tool_call_id: id, content: JSON.stringify(result) });
    }
  }
  throw new Error(`The agent wasn't done after ${TURNS} steps.`);
}

/**
 * Runs before the first request to the model, so one unusable tool fails the node at once.
 */
function toolOf({ type, name }: Record<string, unknown>): ModelTool {
  const known = type === 'composio' ? findAction(String(name)) : undefined;
  if (!known)
    throw new Error(
      `The tool "${name}" of type "${type}" can't be used here. Name an action of a connected app, such as GMAIL_SEND_EMAIL, with the type composio.`,
    );
  const { slug, description } = known.found;
  return { name: slug, description, parameters: schemaOf(known.found) };
}

const agent: Run = (context, parameters) => {
  const { incoming } = context;
  const tools = (parameters.tools as Record<string, unknown>[] | undefined) ?? [];
  const messages: ModelMessage[] = [
    { role: 'system', content: valueAsText(parameters.instructions) },
    { role: 'user', content: typeof incoming === 'string' ? incoming : JSON.stringify(incoming ?? '') },
  ];
  // The instructions and the incoming value are the whole conversation at the start; nothing is
  // carried over from earlier runs.
  return ask(context, parameters, messages, tools.map(toolOf));
};

const chat: Run = (context, parameters) => {
  const messages = (parameters.messages as ModelMessage[] | undefined) ?? [];
  if (messages.length === 0) throw new Error('This step has no messages for the model. Add one.');
  const text = (content: unknown) => (typeof content === 'string' ? content : JSON.stringify(content ?? ''));
  // The defaults stand first so that the node's own parameters replace them. No tools are passed,
  // and contents that aren't text are sent as JSON.
  return ask(
    context,
    { maxTokens: 1000, temperature: 1, ...parameters },
    messages.map((message) => ({ ...message, content: text(message.content) })),
  );
};

async function picture(
  { cloud, workflow, incoming }: NodeContext,
  parameters: Record<string, unknown>,
): Promise<NodeResult> {
  // The incoming value serves as the prompt only if the node has none; an empty prompt is still
  // used.
  const prompt = valueAsText(parameters.prompt ?? incoming);
  return { output: (await drawPicture(cloud, workflow.project_id, prompt)).publicUrl };
}

/**
 * Puts out the workflow's input and ignores incoming, since these nodes are where a run starts.
 */
const begin: Run = ({ data }) => ({ output: data.input });

const RUNS: Record<string, Run> = {
  http_request: httpRequest,
  condition,
  switch: choose,
  mapping: map,
  code_javascript: code('javascript'),
  code_python: code('python'),
  respond,
  postgres,
  ai_agent: agent,
  ai_core: chat,
  image_model: picture,
  schedule: begin,
  webhook: begin,
};

/** Every other kind is an action of a connected app. */
function action({ cloud, workflow }: NodeContext, parameters: Record<string, unknown>): NodeResult {
  // The named fields are taken out, and the rest go to the action as its arguments.
  const { action: slug, connected_account_id: _, toolkit: __, provider: ___, ...sent } = parameters;
  return { output: executeAction(cloud.store, workflow.project_id, String(slug ?? ''), sent) };
}

/**
 * Being async, it turns an error thrown by a synchronous handler into a rejection too, so callers
 * have one way to catch failures.
 */
export async function runNode(context: NodeContext): Promise<NodeResult> {
  const { node, data } = context;
  const parameters = resolve(node.parameters, data) as Record<string, unknown>;
  return (RUNS[node.node_type] ?? action)(context, parameters);
}
