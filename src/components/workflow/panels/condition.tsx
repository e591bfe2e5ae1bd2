/*
 * Describes the fields of three workflow node panels as plain data and passes each description to
 * `PanelForm`, which draws the fields and reports edits. The condition and switch panels share one
 * builder for the trio of field, operator and value, and differ in the operators offered and in
 * what a new entry holds. Nothing here keeps state: what is shown comes from the `parameters` in
 * the props, and a change goes back through the same props. The mapping panel also draws a notice
 * worked out from the sources entered so far.
 */
import type { SelectOption } from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { type PanelField, PanelForm } from './panel-form';
import { freeRuleOutput, shownText } from './panel-values.pure';

/** They compare with a value, and so choose the way at a switch too. */
const SWITCH_OPERATORS: SelectOption[] = [
  { value: 'equals', label: 'is' },
  { value: 'notEquals', label: 'is not' },
  { value: 'contains', label: 'contains' },
  { value: 'greaterThan', label: 'is greater than' },
  { value: 'lessThan', label: 'is less than' },
];
/**
 * Adds the two tests that need no value. A switch rule is not offered them, because its list stops
 * at the shared five.
 */
const CONDITION_OPERATORS: SelectOption[] = [
  ...SWITCH_OPERATORS,
  { value: 'isEmpty', label: 'is empty' },
  { value: 'isNotEmpty', label: 'is not empty' },
];

/**
 * Must name the same operators as the extra entries above. One that is added there but not here
 * would still ask for a value.
 */
const WITHOUT_VALUE = ['isEmpty', 'isNotEmpty'];

/**
 * The given `field` becomes the placeholder, which is the visible hint inside a list entry, since
 * entries are drawn without labels. `as const` keeps each `kind` a literal, so that the result
 * fits the `PanelField` union.
 */
const comparison = (field: string, operators: SelectOption[]) =>
  [
    { kind: 'text', key: 'field', label: 'Field', placeholder: field, mono: true },
    { kind: 'choice', key: 'operator', label: 'Comparison', options: operators, initial: 'equals' },
    {
      kind: 'text',
      key: 'value',
      label: 'Value',
      placeholder: 'Value',
      // Receives the entry's own parameters, not those of the node. With `isEmpty` the value is
      // hidden; a missing operator becomes the text "undefined", which isn't in the list, so the
      // value stays visible beside the displayed "is". Hiding doesn't clear what was typed.
      when: ({ operator }: Record<string, unknown>) => !WITHOUT_VALUE.includes(String(operator)),
    },
  ] as const;

const CONDITION: readonly PanelField[] = [
  {
    kind: 'choice',
    key: 'combineOperation',
    label: 'Combine with',
    options: [
      { value: 'AND', label: 'AND' },
      { value: 'OR', label: 'OR' },
    ],
    initial: 'AND',
  },
  {
    kind: 'list',
    key: 'conditions',
    label: 'Conditions',
    add: 'Add',
    none: { title: 'No conditions yet', add: 'Add first condition' },
    // Counted from the place in the list, so deleting Condition 1 turns Condition 2 into Condition
    // 1.
    heading: (_, index) => `Condition ${index + 1}`,
    // Writes the operator out, because the `initial` of a choice is only displayed and not stored.
    fresh: () => ({ field: '', operator: 'equals', value: '' }),
    fields: comparison('Field (e.g. data.amount)', CONDITION_OPERATORS),
  },
  {
    kind: 'custom',
    key: 'legend',
    // Takes no props and writes nothing, so `legend` serves only as the key of the drawn element.
    draw: () => (
      <p className="flex gap-4 text-xs">
        <span className="text-success">● True</span>
        <span className="text-danger">● False</span>
      </p>
    ),
  },
];
export const ConditionNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={CONDITION} />;

const SWITCH: readonly PanelField[] = [
  {
    kind: 'list',
    key: 'rules',
    label: 'Rules',
    add: 'Add Rule',
    none: { title: 'No rules yet', add: 'Add first rule' },
    // Follows the stored output. As that field is `settled`, the heading changes when the field is
    // left, not at each letter.
    heading: ({ output }) => `Output: ${output}`,
    // Gets the rules already in the list, so the output of a new one can depend on theirs.
    fresh: (rules) => ({ field: '', operator: 'equals', value: '', output: freeRuleOutput(rules) }),
    fields: [
      ...comparison('Field', SWITCH_OPERATORS),
      {
        kind: 'text',
        key: 'output',
        label: 'Output name',
        placeholder: 'Output name',
        settled: true,
        needed: true,
      },
    ],
  },
  { kind: 'text', key: 'fallbackOutput', label: 'Fallback Output', placeholder: 'default', settled: true },
];
export const SwitchNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={SWITCH} />;

/** What may be a field as a condition names it. Here its name would stand in the record, and not its value. */
const FIELD_NAME = /^[\p{L}_][\p{L}\p{N}_.]*$/u;

/**
 * Drawn outside the list, so it sees the parameters of the whole node and can look through all
 * mappings at once.
 */
function WordsAsWritten({ parameters: { mappings } }: NodePanelProps) {
  // Tolerates parameters written by hand: anything but an array counts as no mappings, and a null
  // entry is read as having no source.
  const sources = Array.isArray(mappings) ? mappings.map((each) => shownText(each?.source).trim()) : [];
  // Only the first match is named. Of the sources "order id", "data.amount" and "total", the first
  // fails on its space and the notice quotes "data.amount".
  const name = sources.find((source) => FIELD_NAME.test(source));
  if (!name) return null;
  return (
    <p className="text-muted-foreground text-xs">
      “{name}” is put there word for word. “Var” inserts the value of a field.
    </p>
  );
}

/**
 * The list has no `heading`, so each mapping is one line with its delete button beside it. The
 * inner row is only layout: `source` and `target` are written to the entry itself, never under a
 * key `mapping`.
 */
const MAPPING: readonly PanelField[] = [
  {
    kind: 'list',
    key: 'mappings',
    label: 'Field Mappings',
    add: 'Add',
    none: { title: 'No mappings defined' },
    fresh: () => ({ source: '', target: '' }),
    fields: [
      {
        kind: 'row',
        key: 'mapping',
        columns: 'minmax(0, 3fr) auto minmax(0, 2fr)',
        fields: [
          {
            kind: 'text',
            key: 'source',
            label: 'Source field',
            placeholder: 'Source field',
            variables: true,
          },
          { kind: 'custom', key: 'arrow', draw: () => <span className="self-center text-faint">→</span> },
          { kind: 'text', key: 'target', label: 'Target field', placeholder: 'Target field', mono: true },
        ],
      },
    ],
  },
  { kind: 'custom', key: 'words', draw: WordsAsWritten },
  {
    kind: 'text',
    key: 'expression',
    label: 'Expression (optional)',
    variables: true,
    multiline: true,
    placeholder: 'Custom transformation expression...',
  },
];
export const MappingNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={MAPPING} />;
