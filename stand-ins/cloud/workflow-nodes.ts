import type { Cloud } from './cloud';
import { askModel, DEFAULT_MODEL, hasModel, type ModelMessage, NO_MODEL } from './cloud-model';
import { executeAction } from './executed-actions';
import { drawPicture } from './pictures';
import type { Workflow, WorkflowNode } from './rows';
import { runCode } from './workflow-code';
import { bindSql, type Comparison, holds, resolve, type WorkflowData } from './workflow-values';

/** What each kind of workflow node does. */

export interface NodeContext {
  cloud: Cloud;
  workflow: Workflow;
  node: WorkflowNode;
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

const timeoutOf = ({ timeout }: Record<string, unknown>) => Number(timeout) || TIMEOUT_MS;

const parsed = (value: unknown): unknown => {
  if (typeof value !== 'string' || !value.trim()) return value || undefined;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
};

async function httpRequest(_: NodeContext, parameters: Record<string, unknown>): Promise<NodeResult> {
  const { method = 'GET', url, headers, body } = parameters as Record<string, string | undefined>;
  if (!url) throw new Error('The request has no address.');
  const answer = await fetch(url, {
    method,
    headers: headers as unknown as Record<string, string> | undefined,
    body:
      ['POST', 'PUT', 'PATCH'].includes(method) && body
        ? typeof body === 'string'
          ? body
          : JSON.stringify(body)
        : undefined,
    signal: AbortSignal.timeout(timeoutOf(parameters)),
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
  const met = combineOperation === 'OR' ? results.includes(true) : !results.includes(false);
  return { output: incoming, way: String(met) };
}

function choose({ node, incoming, data }: NodeContext): NodeResult {
  const { rules = [], fallbackOutput = 'default' } = node.parameters as {
    rules?: (Comparison & { output: string })[];
    fallbackOutput?: string;
  };
  return {
    output: incoming,
    way: rules.find((rule) => holds(rule, incoming, data))?.output ?? fallbackOutput,
  };
}

function map(_: NodeContext, { mappings, expression }: Record<string, unknown>): NodeResult {
  const base = parsed(expression);
  const output: Record<string, unknown> = typeof base === 'object' && base !== null ? { ...base } : {};
  for (const { source, target } of (mappings as { source: unknown; target: string }[] | undefined) ?? [])
    if (target)
      Object.defineProperty(output, target, {
        value: source,
        enumerable: true,
        configurable: true,
        writable: true,
      });
  return { output: Object.keys(output).length > 0 || base === undefined ? output : base };
}

const code =
  (language: 'javascript' | 'python'): Run =>
  async ({ node, incoming, data }) => {
    // The code gets its data as values. Text that is put into code could change what the code does.
    const sent = { code: String(node.parameters.code ?? ''), input: incoming ?? null, nodes: data.outputs };
    return { output: await runCode(language, sent, timeoutOf(node.parameters)) };
  };

function respond(_: NodeContext, parameters: Record<string, unknown>): NodeResult {
  const response = {
    status: Number(parameters.statusCode) || 200,
    contentType: String(parameters.contentType ?? 'application/json'),
    headers: (parameters.headers ?? {}) as Record<string, string>,
    body: parameters.body ?? '',
  };
  return { output: response, response };
}

const name = (value: string) => {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(value)) throw new Error(`"${value}" is no name of a table or column.`);
  return `"${value}"`;
};

async function postgres(
  { cloud, workflow, node, data }: NodeContext,
  parameters: Record<string, unknown>,
): Promise<NodeResult> {
  const query = (sql: string, params: unknown[]) => cloud.databases.query(workflow.project_id, sql, params);
  const own = String(node.parameters.query ?? '').trim();
  if (own) {
    const bound = bindSql(own, data);
    return { output: (await query(bound.sql, bound.params)).rows };
  }
  const params: unknown[] = [];
  const bind = (value: unknown) => `$${params.push(value)}`;
  const record = (field: string) => (parsed(parameters[field]) ?? {}) as Record<string, unknown>;
  const where = () => {
    const parts = Object.entries(record('where')).map(([column, value]) =>
      value === null ? `${name(column)} IS NULL` : `${name(column)} = ${bind(value)}`,
    );
    return parts.length > 0 ? ` WHERE ${parts.join(' AND ')}` : '';
  };
  const table = name(String(parameters.table ?? ''));
  const operation = String(parameters.operation ?? 'SELECT').toUpperCase();
  let sql: string;
  if (operation === 'INSERT') {
    const values = Object.entries(record('data'));
    sql = `INSERT INTO ${table} (${values.map(([column]) => name(column)).join(', ')}) VALUES (${values.map(([, value]) => bind(value)).join(', ')}) RETURNING *`;
  } else if (operation === 'UPDATE') {
    const set = Object.entries(record('data')).map(([column, value]) => `${name(column)} = ${bind(value)}`);
    sql = `UPDATE ${table} SET ${set.join(', ')}${where()} RETURNING *`;
  } else if (operation === 'DELETE') sql = `DELETE FROM ${table}${where()} RETURNING *`;
  else if (operation === 'SELECT') {
    const columns = parsed(parameters.columns);
    const chosen =
      typeof columns === 'string'
        ? columns.split(',').map((column) => column.trim())
        : (columns as string[] | undefined);
    const order = Object.entries(record('orderBy')).map(
      ([column, direction]) => `${name(column)} ${/^desc/i.test(String(direction)) ? 'DESC' : 'ASC'}`,
    );
    const limit = (word: string, value: unknown) =>
      value || value === 0 ? ` ${word} ${bind(Number(value))}` : '';
    sql = `SELECT ${chosen?.length && chosen[0] !== '*' ? chosen.map(name).join(', ') : '*'} FROM ${table}${where()}${
      order.length > 0 ? ` ORDER BY ${order.join(', ')}` : ''
    }${limit('LIMIT', parameters.limit)}${limit('OFFSET', parameters.offset)}`;
  } else throw new Error(`"${operation}" is no operation on a table.`);
  return { output: (await query(sql, params)).rows };
}

async function chat(
  { cloud, incoming }: NodeContext,
  parameters: Record<string, unknown>,
): Promise<NodeResult> {
  if (!hasModel(cloud)) throw new Error(NO_MODEL);
  const messages: ModelMessage[] = (parameters.messages as ModelMessage[] | undefined) ?? [
    { role: 'system', content: String(parameters.instructions ?? '') },
    { role: 'user', content: typeof incoming === 'string' ? incoming : JSON.stringify(incoming ?? '') },
  ];
  const answer = await askModel(cloud, String(parameters.model || DEFAULT_MODEL), messages);
  return { output: answer.message.content ?? '' };
}

async function picture(
  { cloud, workflow, incoming }: NodeContext,
  parameters: Record<string, unknown>,
): Promise<NodeResult> {
  const prompt = String(
    parameters.prompt ?? (typeof incoming === 'string' ? incoming : JSON.stringify(incoming ?? '')),
  );
  return { output: (await drawPicture(cloud, workflow.project_id, prompt)).publicUrl };
}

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
  ai_agent: chat,
  ai_core: chat,
  image_model: picture,
  schedule: begin,
  webhook: begin,
};

/** Every other kind is an action of a connected app. */
function action({ cloud, workflow }: NodeContext, parameters: Record<string, unknown>): NodeResult {
  const { action: slug, connected_account_id: _, toolkit: __, provider: ___, ...sent } = parameters;
  return { output: executeAction(cloud.store, workflow.project_id, String(slug ?? ''), sent) };
}

export async function runNode(context: NodeContext): Promise<NodeResult> {
  const { node, data } = context;
  const parameters = resolve(node.parameters, data) as Record<string, unknown>;
  return (RUNS[node.node_type] ?? action)(context, parameters);
}
