/*
 * Checks the rules by which stored workflow records become what the canvas shows: schedule texts,
 * references between nodes, names, positions and spoken labels. Where the stored shape matters,
 * the input goes through `readAs` first, so such a test covers the reading as well as the function
 * it is about. The builders `node` and `edge`, halfway down, serve the tests that need a graph
 * without a stored record. The tests share no changing state and may run in any order.
 */
import { expect, test } from 'vitest';
import { readAs } from '@/common/records/schema';
import { Workflow, type WorkflowExecution, WorkflowTrigger } from '@/common/records/workflow';
import { withNames } from './canvas-names.pure';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { scheduleSummary } from './trigger-schedule.pure';
import {
  nodeReference,
  renameReferences,
  schemaToVariableFields,
  upstreamNodes,
} from './variable-fields.pure';
import { latestExecution } from './workflow-badges.pure';
import { freeName, freePlace, outputsOf, renamedOutput, toCanvas } from './workflow-graph.pure';

test.each([
  ['*/1 * * * *', 'Every minute'],
  ['*/15 * * * *', 'Every 15 min'],
  ['0 */6 * * *', 'Every 6h'],
  ['5 9 */1 * *', 'Daily 9:05'],
  ['0 9 */7 * *', 'Weekly 9:00'],
  ['30 14 * * *', 'Daily 14:30'],
  ['30 14 * * 1', 'Every Monday at 14:30'],
  ['* * * * *', 'Every minute'],
  ['0 * * * *', 'Every hour'],
  ['0,30 9 * * *', 'Daily at 09:00 and 09:30'],
])('the schedule %s reads "%s"', (cron, summary) => {
  // The configuration is `unknown` because it comes in two shapes, both tried below.
  const trigger = (configuration: unknown) =>
    readAs(WorkflowTrigger, { id: 't', type: 'schedule', configuration })!;
  expect(scheduleSummary(trigger({ schedule: { cron } }))).toBe(summary);
  // The second shape is a JSON string with `cron` at its top, not under `schedule`. Both have to
  // give the same words.
  expect(scheduleSummary(trigger(JSON.stringify({ cron })))).toBe(summary);
});

// The dot form serves plain names. A space or a dot in the name needs brackets, since `$node.v1.2`
// would read as a path, and a name with a single quote is put in double quotes.
test('references reach their node whatever it is called', () => {
  expect(['Fetch', 'Send Mail', 'v1.2', "Ada's list"].map(nodeReference)).toEqual([
    '$node.Fetch',
    "$node['Send Mail']",
    "$node['v1.2']",
    '$node["Ada\'s list"]',
  ]);
});

test('references follow a node that is renamed, and leave all other text alone', () => {
  // Builds the same text around one spelling of the reference. Everything else in it has to
  // survive a rename: the longer name `Fetch it`, a reference outside the braces, and a plain
  // value that happens to be `Fetch`.
  const parameters = (name: string) => ({
    body: `{"a": {{$node${name}.output.a}}, "b": "{{ $node["Fetch it"].output }} $node.Fetch.output"}`,
    mappings: [{ source: `{{$node${name}.output}}`, target: 'Fetch' }],
  });
  // All three spellings end up in brackets, because the new name has a space.
  for (const written of ['.Fetch', "['Fetch']", '["Fetch"]'])
    expect(renameReferences(parameters(written), 'Fetch', 'Get mail')).toEqual(parameters("['Get mail']"));
  // Code has no braces and says `nodes` instead of `$node`. The last term stays, as `nodes` there
  // is a property of `my`.
  const code = `return nodes['Fetch'].a + nodes.Fetch.b + nodes["Fetch it"].c + my.nodes.Fetch`;
  expect(renameReferences({ code }, 'Fetch', 'Get mail')).toEqual({
    code: `return nodes["Get mail"].a + nodes["Get mail"].b + nodes["Fetch it"].c + my.nodes.Fetch`,
  });
  // The `field` of a condition is a reference even without braces; the same text as its `value` is
  // only text.
  const compared = (field: string) => ({ conditions: [{ field, value: '$node.Fetch' }] });
  expect(renameReferences(compared('$node.Fetch.output.n'), 'Fetch', 'Get mail')).toEqual(
    compared("$node['Get mail'].output.n"),
  );
  // `toBe` asks for the very same object when nothing was renamed, so a caller can tell by
  // identity that there is no change.
  const others = parameters('.Other');
  expect(renameReferences(others, 'Fetch', 'Get mail')).toBe(others);
});

test('fields come from both kinds of schema, nested ones too', () => {
  const fields = (schema: unknown) =>
    schemaToVariableFields(schema).map(({ value, type }) => `${value} ${type}`);
  // A flat map may have a field that is itself called `properties`, so that key alone must not
  // make it a JSON schema.
  expect(fields({ amount: { type: 'number', required: true }, properties: { type: 'object' } })).toEqual([
    'amount number',
    'properties object',
  ]);
  // A parent comes before its children, and a child carries the dotted path to it.
  const buyer = { type: 'object', properties: { name: { type: 'string' } } };
  expect(fields({ type: 'object', properties: { buyer } })).toEqual(['buyer object', 'buyer.name string']);
  expect([fields(null), fields('x')]).toEqual([[], []]);
});

/**
 * The label equals the id, so expected names below can be read as ids.
 */
const node = (id: string, x: number, type: CanvasNode['type'] = 'workflowNode'): CanvasNode => ({
  id,
  type,
  position: { x, y: 0 },
  data: { label: id, nodeType: 'mapping' },
});
const edge = (source: string, target: string) => ({ id: source + target, source, target }) as CanvasEdge;

test('a node can use the output of all nodes before it, and of no others', () => {
  const nodes = [
    node('start', 0, 'triggerNode'),
    ...['a', 'b', 'c', 'side', 'after'].map((id) => node(id, 0)),
  ];
  // The last edge closes the loop a, b, a, so the walk back has to end on nodes it has already
  // met.
  const edges = [
    edge('start', 'a'),
    edge('a', 'b'),
    edge('b', 'c'),
    edge('a', 'side'),
    edge('c', 'after'),
    edge('b', 'a'),
  ];
  const ids = (current?: string) => upstreamNodes(nodes, edges, current).map(({ id }) => id);
  // From c the walk meets b, a and the trigger, which is left out. `side` and `after` don't lead
  // to c.
  expect(ids('c')).toEqual(['a', 'b']);
  expect(ids()).toEqual(['a', 'b', 'c', 'side', 'after']);
});

test('a new node gets a name and a place of its own', () => {
  const nodes = [node('Mapping', 0), node('Mapping 2', 240)];
  expect(freeName('Mapping', nodes)).toBe('Mapping 3');
  // The place beside the first node, x 240 and y 0, is taken by the second, so the new one goes
  // down to y 170.
  expect(freePlace(nodes, nodes[0])).toEqual({ x: 240, y: 170 });
});

test('a stored workflow is drawn with its triggers before it', () => {
  const stored = readAs(Workflow, {
    id: 'w',
    name: 'W',
    triggers: [{ id: 't', workflow_id: 'w', type: 'webhook', configuration: {}, enabled: false }],
    nodes: [
      { id: 'n', name: 'N', node_type: 'condition', position_x: 10, position_y: 20, parameters: null },
      { id: 'm', name: 'M', node_type: 'mapping', position_x: 250, position_y: -90 },
      { id: 'o', name: 'O', node_type: 'mapping', position_x: -30, position_y: 190 },
    ],
    connections: [
      { id: 'c', source_node_id: 't', target_node_id: 'n', source_output: 'main', target_input: 'main' },
      { id: 'd', source_node_id: 'n', target_node_id: 'm', source_output: 'true', target_input: 'main' },
      { id: 'e', source_node_id: 'n', target_node_id: 'o', source_output: 'false', target_input: 'main' },
    ],
  });
  const { nodes, edges } = toCanvas(stored!);
  // The trigger is stored without a position. Its x is the leftmost node's -30 less 240, and its y
  // is the 20 of the node it leads to. Parameters stored as null come out as an empty object.
  expect(nodes).toMatchObject([
    {
      id: 't',
      type: 'triggerNode',
      position: { x: -270, y: 20 },
      data: { label: 'Webhook', enabled: false },
    },
    { id: 'n', data: { parameters: {} } },
    { id: 'm' },
    { id: 'o' },
  ]);
  expect(edges.map(({ data }) => data?.isTriggerConnection)).toEqual([true, false, false]);
  // A repeated output counts once, an empty one is dropped, and the fallback comes last.
  const rules = [{ output: 'big' }, { output: 'big' }, { output: '' }];
  expect(outputsOf('switch', { rules, fallbackOutput: 'rest' })).toEqual(['big', 'rest']);
  const renamed = (...outputs: string[]) =>
    renamedOutput('switch', { rules }, { rules: outputs.map((output) => ({ output })) });
  expect(renamed('large')).toEqual({ from: 'big', to: 'large' });
  // Nothing changed, an output added and all outputs removed are no renames.
  expect([renamed('big'), renamed('big', 'small'), renamed()]).toEqual([undefined, undefined, undefined]);
});

test('the latest run is that of the asked workflow', () => {
  const run = (id: string, workflow_id: string, started_at: string) =>
    ({ id, workflow_id, started_at, status: 'success' }) as WorkflowExecution;
  // The newest run of all belongs to b, so picking by date alone would fail.
  const runs = [run('1', 'a', '2026-01-01'), run('2', 'a', '2026-01-03'), run('3', 'b', '2026-01-05')];
  expect([latestExecution(runs, 'a')?.id, latestExecution(runs, 'c')]).toEqual(['2', null]);
});

test('nodes and connections are known by their names to whoever hears them', () => {
  const check = { ...node('check', 0), data: { label: 'Check', nodeType: 'condition' } };
  // Only the first edge has a source handle, and only its label names an output.
  const edges = [{ ...edge('check', 'a'), sourceHandle: 'true' }, edge('a', 'check')];
  const named = withNames([check, node('a', 0)], edges);
  expect(named.nodes[0]!.ariaLabel).toMatch(/^Check, .*leads to a$/);
  expect(named.edges.map(({ ariaLabel }) => ariaLabel)).toEqual(['From Check, true to a', 'From a to Check']);
});
