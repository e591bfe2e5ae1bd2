/** References to data of a running workflow, and the comparisons that decide its way. */

export interface WorkflowData {
  input: unknown;
  env: Record<string, string>;
  /** Outputs of the nodes that already ran, by node name. */
  outputs: Record<string, unknown>;
}

const REFERENCE = /\{\{\s*(\$[^{}]*?)\s*\}\}/g;

/** The names of a path such as `a.b[0]['c d']`. */
const steps = (path: string) =>
  [...path.matchAll(/\[\s*(?:'([^']*)'|"([^"]*)"|(\d+))\s*\]|([^.[\]]+)/g)].map(
    ([, single, double, index, plain]) => single ?? double ?? index ?? plain!.trim(),
  );

function follow(value: unknown, names: string[]): unknown {
  let found = value;
  for (const name of names) {
    if (typeof found !== 'object' || found === null || !Object.hasOwn(found, name)) return undefined;
    found = (found as Record<string, unknown>)[name];
  }
  return found;
}

function lookUp(reference: string, data: WorkflowData): unknown {
  const [head, ...rest] = steps(reference.slice(1));
  if (head === 'input') return follow(data.input, rest);
  if (head === 'env') return data.env[rest[0] ?? ''];
  const [name, output, ...fields] = rest;
  return head === 'node' && output === 'output' ? follow(data.outputs[name ?? ''], fields) : undefined;
}

const asText = (value: unknown) =>
  value === undefined || value === null ? '' : typeof value === 'string' ? value : JSON.stringify(value);

/** Puts values in the place of references. A text that is one reference alone keeps the value's type. */
export function resolve(value: unknown, data: WorkflowData): unknown {
  if (Array.isArray(value)) return value.map((entry) => resolve(entry, data));
  if (typeof value === 'object' && value !== null)
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, resolve(entry, data)]));
  if (typeof value !== 'string') return value;
  const [only] = value.trim().matchAll(REFERENCE);
  if (only && only[0] === value.trim()) return lookUp(only[1]!, data);
  return value.replace(REFERENCE, (_, reference: string) => asText(lookUp(reference, data)));
}

/**
 * SQL with its references as values that are sent beside it, so that data from outside can never become part
 * of the statement.
 */
export function bindSql(sql: string, data: WorkflowData): { sql: string; params: unknown[] } {
  const params: unknown[] = [];
  const taken = Math.max(0, ...[...sql.matchAll(/\$(\d+)/g)].map(([, number]) => Number(number)));
  if (taken > 0) throw new Error('Write references such as {{$input.body.id}} in place of $1.');
  const text = sql.replace(/'\{\{\s*(\$[^{}]*?)\s*\}\}'|\{\{\s*(\$[^{}]*?)\s*\}\}/g, (_, quoted, plain) => {
    params.push(lookUp(quoted ?? plain, data) ?? null);
    return `$${params.length}`;
  });
  return { sql: text, params };
}

const isEmpty = (value: unknown) =>
  value === undefined ||
  value === null ||
  value === '' ||
  (typeof value === 'object' && Object.keys(value as object).length === 0);

const OPERATORS: Record<string, (value: unknown, other: string) => boolean> = {
  equals: (value, other) => asText(value) === other,
  notEquals: (value, other) => asText(value) !== other,
  contains: (value, other) => asText(value).includes(other),
  greaterThan: (value, other) => Number(value) > Number(other),
  lessThan: (value, other) => Number(value) < Number(other),
  isEmpty: (value) => isEmpty(value),
  isNotEmpty: (value) => !isEmpty(value),
};

export interface Comparison {
  field: string;
  operator: string;
  value?: unknown;
}

/** Compares a field of the data that reached the node, or a reference, with a value. */
export function holds(
  { field, operator, value }: Comparison,
  incoming: unknown,
  data: WorkflowData,
): boolean {
  const compare = OPERATORS[operator];
  if (!compare) throw new Error(`"${operator}" is no comparison.`);
  const left = field.includes('{{')
    ? resolve(field, data)
    : (follow(incoming, steps(field)) ?? follow(data.input, steps(field)));
  return compare(left, asText(resolve(value, data)));
}
