import { isRecord } from '@/common/daemon/json.pure';
import type { CanvasEdge, CanvasNode } from './canvas-records';

/** What a text of a workflow node can refer to, and how such a reference is written. */

export interface VariableField {
  /** Where it stands below its prefix: `customer.name`. */
  value: string;
  type: string;
  description: string;
}

const DEEPEST = 5;

/**
 * The fields that a schema describes, nested ones after their parent. A schema is a map of fields, as the editor writes
 * it, or a JSON schema with `properties`. A list is one field: which of its entries is meant, only its reader knows.
 */
export function schemaToVariableFields(schema: unknown, prefix = '', depth = 0): VariableField[] {
  if (!isRecord(schema) || depth > DEEPEST) return [];
  return Object.entries(propertiesOf(schema) ?? schema).flatMap(([name, field]) => {
    if (!isRecord(field)) return [];
    const value = prefix ? `${prefix}.${name}` : name;
    const nested = propertiesOf(field);
    const type = typeof field.type === 'string' ? field.type : nested ? 'object' : 'any';
    const description = typeof field.description === 'string' ? field.description : '';
    return [{ value, type, description }, ...(nested ? schemaToVariableFields(field, value, depth + 1) : [])];
  });
}

/** Of a JSON schema. A field that is itself called "properties" has a type and no fields of its own. */
function propertiesOf(schema: Record<string, unknown>): Record<string, unknown> | undefined {
  const { properties } = schema;
  return isRecord(properties) && typeof properties.type !== 'string' ? properties : undefined;
}

const BADGES: Record<string, string> = {
  string: 'str',
  number: 'num',
  integer: 'num',
  boolean: 'bool',
  object: 'obj',
  array: 'arr',
};
export const typeBadge = (type: string) => BADGES[type] ?? type;

/** The path to a node. Names that would end it early stand in brackets. */
export function nodeReference(name: string): string {
  if (/^[\p{L}\p{N}_$-]+$/u.test(name)) return `$node.${name}`;
  const quote = name.includes("'") ? '"' : "'";
  return `$node[${quote}${name}${quote}]`;
}

const NODE_IN_REFERENCE = /\$node(?:\.([^.[\]{}]+)|\[\s*(?:'([^']*)'|"([^"]*)")\s*\])/g;
/** The nodes that come before one with code are handed to it as `nodes`. */
const NODE_IN_CODE = /(?<![\w$.])nodes(?:\.([\p{L}\p{N}_$]+)|\[\s*(?:'([^']*)'|"([^"]*)")\s*\])/gu;

/** What a condition compares may stand there without braces. */
const COMPARED = /^\s*\$node\b.*|\{\{[^{}]*\}\}/g;

/** Parameters in which all references to a node lead to its new name. The same object when there is none. */
export function renameReferences<T>(value: T, from: string, to: string): T {
  const follow = (text: string, pattern: RegExp, renamed: string) =>
    text.replace(pattern, (whole, plain?: string, single?: string, double?: string) =>
      (plain?.trim() ?? single ?? double) === from ? renamed : whole,
    );
  const text = JSON.stringify(value, (key, part: unknown) => {
    if (typeof part !== 'string') return part;
    const inReferences = key === 'field' ? COMPARED : /\{\{[^{}]*\}\}/g;
    const followed = part.replace(inReferences, (reference) =>
      follow(reference, NODE_IN_REFERENCE, nodeReference(to)),
    );
    return key === 'code' ? follow(followed, NODE_IN_CODE, `nodes[${JSON.stringify(to)}]`) : followed;
  });
  return text === JSON.stringify(value) ? value : (JSON.parse(text) as T);
}

const INPUT_IN_REFERENCE = /\$input\.([\p{L}\p{N}_$-]+)/gu;
/** What starts a workflow has these parts, and a field stands in one of them. */
const INPUT_PARTS = ['body', 'query', 'headers'];

/**
 * Why nothing is put in the place of a reference: no node has its name, as after a slip or once it was deleted; or what
 * starts the workflow has no such part.
 */
export function referenceProblem(text: string, nodes: readonly CanvasNode[]): string | undefined {
  const named = (name: string) => nodes.filter(({ data }) => data.label === name);
  const references: string[] = text.match(/\{\{[^{}]*\}\}/g) ?? [];
  const field = references
    .flatMap((reference) => [...reference.matchAll(INPUT_IN_REFERENCE)])
    .map(([, name = '']) => name)
    .find((name) => !INPUT_PARTS.includes(name));
  if (field) return `Nothing is put in the place of “$input.${field}”. Write {{$input.body.${field}}}.`;
  const missing = references
    .flatMap((reference) => [...reference.matchAll(NODE_IN_REFERENCE)])
    .map(([, plain, single, double]) => plain?.trim() ?? single ?? double ?? '')
    .find((name) => named(name).every(({ type }) => type === 'triggerNode'));
  if (missing === undefined) return undefined;
  return named(missing).length > 0
    ? `“${missing}” is a trigger: what it brings is {{$input.body}}.`
    : `No node is called “${missing}”, so nothing is put in its place.`;
}

export const referenceTo = (path: string) => `{{${path}}}`;

/** All nodes that lead to a node, however far before it; without one, every node. */
export function upstreamNodes(
  nodes: readonly CanvasNode[],
  edges: readonly CanvasEdge[],
  currentNodeId?: string,
): CanvasNode[] {
  const own = nodes.filter(({ type }) => type !== 'triggerNode');
  if (!currentNodeId) return own;
  const seen = new Set<string>();
  const open = [currentNodeId];
  for (const id of open)
    for (const { source, target } of edges)
      if (target === id && !seen.has(source)) {
        seen.add(source);
        open.push(source);
      }
  return own.filter(({ id }) => seen.has(id));
}

export interface VariableCategory {
  category: string;
  color: string;
  variables: readonly { syntax: string; copy: string; desc: string }[];
}

const INPUT = 'var(--bm-warning)';
const NODE = 'var(--bm-blue-text)';
const ENV = 'var(--bm-success)';

export const VARIABLE_REFERENCE_CATALOGUE: readonly VariableCategory[] = [
  {
    category: 'Trigger input',
    color: INPUT,
    variables: [
      {
        syntax: '{{$input.body.field}}',
        copy: '{{$input.body.}}',
        desc: 'What the workflow was started with: the body of a call, the data of an event, or the input of a manual run.',
      },
      { syntax: '{{$input.query.name}}', copy: '{{$input.query.}}', desc: 'A query parameter of a call.' },
    ],
  },
  {
    category: 'Other nodes',
    color: NODE,
    variables: [
      {
        syntax: '{{$node.Name.output.field}}',
        copy: '{{$node.Name.output}}',
        desc: 'What an earlier node put out. A name with blanks stands in brackets and quotes.',
      },
      {
        syntax: "{{$node['A name'].output.field}}",
        copy: "{{$node['A name'].output}}",
        desc: 'The same for a name with blanks.',
      },
    ],
  },
  {
    category: 'Environment',
    color: ENV,
    variables: [
      {
        syntax: '{{$env.KEY}}',
        copy: '{{$env.}}',
        desc: 'An environment variable of the project’s main app.',
      },
    ],
  },
];

/** Finds every reference in a text, with the colour in which it is shown. */
export const VARIABLE_HIGHLIGHT_PATTERNS: readonly { pattern: RegExp; color: string }[] = [
  { pattern: /\{\{\s*\$input\b[^{}]*\}\}/g, color: INPUT },
  { pattern: /\{\{\s*\$node\b[^{}]*\}\}/g, color: NODE },
  { pattern: /\{\{\s*\$env\b[^{}]*\}\}/g, color: ENV },
];
