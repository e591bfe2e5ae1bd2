'use client';

import { Plus, Trash2 } from 'lucide-react';
import { type ComponentType, type ReactNode, useState } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import {
  Button,
  Field,
  IconButton,
  Input,
  OptionalNumberInput,
  Select,
  type SelectOption,
  Switch,
} from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { VariableTextInput } from '@/src/components/workflow/variable-input';
import type { WorkflowParameters } from '@/src/components/workflow/workflow-daemon-client';
import { hasDouble, headerRows, headersOf, readJsonField, shownText, withValue } from './panel-values.pure';
import { useDraft } from './use-draft';

/**
 * Draws the panel of a node from a list of its fields. Each writes one key of the parameters; what a field shows for an
 * absent key isn't stored until a person changes it.
 */

interface Common {
  /**
   * The key in `parameters`, and also the React key, so it must be unique among its siblings.
   */
  key: string;
  label: string;
  hint?: string;
  placeholder?: string;
}

/**
 * For `json` the typed text goes through `readJsonField` before it is stored; for `text` it is
 * stored as typed.
 */
export interface TextField extends Common {
  kind: 'text' | 'json';
  /** Offers references to data of the running workflow. */
  variables?: boolean;
  multiline?: boolean;
  /** One line that takes more. */
  grows?: boolean;
  /** Names, keys and code. */
  mono?: boolean;
  /** Written when the field is left: others go by its value. */
  settled?: boolean;
  /** Left empty, it keeps what it said. */
  needed?: boolean;
}

/**
 * Can be left empty, which is kept apart from 0.
 */
export interface NumberField extends Common {
  kind: 'number';
  step?: number;
  min?: number;
  max?: number;
}

interface ChoiceField extends Common {
  kind: 'choice';
  options: readonly SelectOption[];
  /**
   * Shown while nothing is stored. It isn't written until a person picks an option.
   */
  initial: string;
  /** The options are numbers. */
  numeric?: boolean;
}

interface SwitchField extends Common {
  kind: 'switch';
}

export interface HeadersField extends Common {
  kind: 'headers';
  none?: string;
}

/**
 * Stored as an array of objects under `key`. The keys of its `fields` are looked up in one entry,
 * not in the node.
 */
interface ListField extends Common {
  kind: 'list';
  add: string;
  none?: { title: string; note?: string; add?: string };
  /** Above each entry's card; without it an entry is one row. */
  heading?: (entry: WorkflowParameters, index: number) => ReactNode;
  /**
   * Makes the entry that "Add" appends. It is given the present entries, so the new one can differ
   * from them.
   */
  fresh: (entries: readonly WorkflowParameters[]) => WorkflowParameters;
  fields: readonly PanelField[];
}

/**
 * For what the other kinds can't draw. The component gets the parameters of its own level: the
 * whole node at the top, one entry inside a list.
 */
interface CustomField {
  kind: 'custom';
  key: string;
  draw: ComponentType<NodePanelProps>;
}

/** Several fields side by side. */
interface RowField {
  /**
   * Layout only. Its fields read and write the same parameters as the row's neighbours, and its
   * `key` is never stored.
   */
  kind: 'row';
  key: string;
  columns: string;
  fields: readonly PanelField[];
}

interface NoteField {
  kind: 'note';
  key: string;
  text: string;
}

/**
 * `when` is asked at each render with the parameters of the field's own level. A hidden field
 * isn't drawn, but its stored value stays.
 */
export type PanelField = (
  | TextField
  | NumberField
  | ChoiceField
  | SwitchField
  | HeadersField
  | ListField
  | CustomField
  | RowField
  | NoteField
) & { when?: (parameters: WorkflowParameters) => boolean };

/**
 * The way in for a whole panel. `PanelFields` below draws the fields alone and is used again for
 * rows and for list entries.
 */
export function PanelForm({
  fields,
  within,
  ...props
}: NodePanelProps & {
  fields: readonly PanelField[];
  /** The key of an object that holds the parameters. */
  within?: string;
}) {
  const { parameters, onParametersChange } = props;
  // Moves the form one level down: the fields see only the inner object, while their changes are
  // written back to the whole. Without `within` this is undefined, and spreading it changes
  // nothing. It has to be spread after `props` to replace the outer pair.
  const own = within && {
    parameters: recordOf(parameters[within]),
    onParametersChange: (next: WorkflowParameters) => onParametersChange(withValue(parameters, within, next)),
  };
  return (
    <div className="flex flex-col gap-4">
      <PanelFields fields={fields} {...props} {...own} />
    </div>
  );
}

export function PanelFields({
  fields,
  bare = false,
  ...props
}: NodePanelProps & {
  fields: readonly PanelField[];
  /** Without labels: their placeholders say what belongs there. */
  bare?: boolean;
}) {
  // `??` replaces only a missing answer, so a field without `when` is shown and one whose `when`
  // returns false is dropped. With `||` the false would turn into true and nothing would ever be
  // hidden.
  return fields
    .filter(({ when }) => when?.(props.parameters) ?? true)
    .map((field) => <PanelField key={field.key} field={field} bare={bare} {...props} />);
}

function PanelField({ field, bare, ...props }: NodePanelProps & { field: PanelField; bare: boolean }) {
  const { parameters, onParametersChange } = props;
  // Every change builds on the parameters of this render and hands up the complete next object,
  // not just the one key.
  const write = (value: unknown) => onParametersChange(withValue(parameters, field.key, value));
  // Custom fields, notes and rows store nothing themselves. Lists write through their own
  // function, and the other kinds use `write`.
  switch (field.kind) {
    case 'custom':
      return <field.draw {...props} />;
    case 'note':
      return <p className="rounded-md bg-muted px-3 py-2 text-muted-foreground text-xs">{field.text}</p>;
    case 'row':
      return (
        <div className="grid items-start gap-2" style={{ gridTemplateColumns: field.columns }}>
          <PanelFields fields={field.fields} bare={bare} {...props} />
        </div>
      );
    case 'list':
      // `bare` isn't passed on, because a list draws its entries bare in any case.
      return <EntryList field={field} {...props} />;
    case 'headers':
      return <Headers field={field} value={parameters[field.key]} onChange={write} />;
    case 'switch':
      return (
        // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is its control
        <label className="flex items-center justify-between gap-3 font-medium text-sm">
          {field.label}
          <Switch checked={Boolean(parameters[field.key])} onCheckedChange={write} />
        </label>
      );
    default: {
      // Made as a function because `Field` calls its child with the attributes that link the
      // control to label and hint. The bare form calls it directly.
      const control = (more: object) => (
        <Control field={field} value={parameters[field.key]} onChange={write} panel={props} {...more} />
      );
      // No label is visible here, so its text goes to the control for screen readers. A hint isn't
      // shown in this form.
      if (bare) return control({ 'aria-label': field.label });
      return (
        <Field label={field.label} hint={field.hint}>
          {control}
        </Field>
      );
    }
  }
}

/**
 * Handles the three kinds that are a single control. `rest` carries the id and aria attributes and
 * must reach the control, or the label loses its connection.
 */
function Control({
  field,
  value,
  onChange,
  panel,
  ...rest
}: {
  field: TextField | NumberField | ChoiceField;
  value: unknown;
  onChange: (value: unknown) => void;
  panel: NodePanelProps;
  id?: string;
  'aria-label'?: string;
  'aria-describedby'?: string;
}) {
  // `||` lets an empty text fall back to `initial` just as a missing value does. For a `numeric`
  // field, picking "404" stores the number 404.
  if (field.kind === 'choice')
    return (
      <Select
        {...rest}
        value={shownText(value || field.initial)}
        options={field.options}
        onChange={(next) => onChange(field.numeric ? Number(next) : next)}
      />
    );
  // The test for an empty text comes first because `Number('')` is 0, and an empty field would
  // otherwise show 0. A number stored as text, such as "30000", is shown as 30000.
  if (field.kind === 'number') {
    const { placeholder, step = 1, min, max } = field;
    return (
      <OptionalNumberInput
        {...rest}
        placeholder={placeholder}
        step={step}
        min={min}
        max={max}
        value={shownText(value) === '' ? undefined : Number(value)}
        onChange={onChange}
      />
    );
  }
  return <TextControl field={field} value={value} onChange={onChange} panel={panel} {...rest} />;
}

/**
 * A text can be written in two ways: at each keystroke, or, with `settled`, once when the field is
 * left.
 */
function TextControl({
  field,
  value,
  onChange,
  panel,
  ...rest
}: {
  field: TextField;
  value: unknown;
  onChange: (value: unknown) => void;
  panel: NodePanelProps;
  id?: string;
  'aria-label'?: string;
  'aria-describedby'?: string;
}) {
  const { placeholder, multiline, grows, mono, variables, settled, needed } = field;
  // What was typed into a `settled` field and isn't written yet. Null means that nothing is held;
  // an empty text means that the field was cleared, so the two can't be swapped.
  const [held, hold] = useState<string | null>(null);
  // Turns the stored value into text for display, and typed text into the value to store. For
  // `json` the two differ, so the draft works with the text.
  const [text, change] = useDraft<string, unknown>(
    value,
    shownText,
    field.kind === 'json' ? readJsonField : (typed) => typed,
    onChange,
  );
  // This branch writes at each keystroke through `change`. `settled`, `needed` and `mono` have no
  // effect on a field with `variables`.
  if (variables) {
    const { node, nodes, edges, projectId, workflowId } = panel;
    // Where the references on offer come from. The id of the current node goes along with the
    // graph.
    const sources = { nodes, edges, projectId, workflowId, currentNodeId: node.id };
    const { id, 'aria-label': label } = rest;
    return (
      <VariableTextInput
        id={id}
        placeholder={placeholder}
        multiline={multiline}
        grows={grows}
        aria-label={label}
        value={text}
        onChange={change}
        {...sources}
      />
    );
  }
  return (
    <Input
      {...rest}
      placeholder={placeholder}
      spellCheck={false}
      value={held ?? text}
      onChange={({ target }) => (settled ? hold : change)(target.value)}
      onBlur={() => {
        // Writes only a real change. If "high" is cleared and the field left, a `needed` field
        // skips the write and shows "high" again, while others store the empty text. Spaces alone
        // count as empty for `needed`. A field that isn't `settled` never holds anything, so
        // nothing happens here.
        if (held !== null && held !== text && (held.trim() || !needed)) change(held);
        // Let go in every case, so that the field follows the stored text again.
        hold(null);
      }}
      className={mono || field.kind === 'json' ? 'font-mono text-xs' : undefined}
    />
  );
}

export function SectionHead({ title, add, onAdd }: { title: string; add: string; onAdd: () => void }) {
  return (
    <div className="mb-2 flex items-center justify-between">
      <h3 className="font-medium text-sm">{title}</h3>
      <Button variant="outline" size="xs" onClick={onAdd}>
        <Plus aria-hidden="true" /> {add}
      </Button>
    </div>
  );
}

/**
 * Shows only an icon, so `label` has to say which entry it deletes.
 */
export const DeleteButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <IconButton size="xs" label={label} onClick={onClick}>
    <Trash2 />
  </IconButton>
);

/**
 * Returns a new array and leaves the given one alone, since it may be part of the stored
 * parameters. The comma in `<T,>` keeps a .tsx file from reading it as a tag.
 */
const replaced = <T,>(entries: readonly T[], index: number, entry: T): T[] =>
  entries.map((old, i) => (i === index ? entry : old));
/**
 * Goes by place, not by content, so of two equal entries only the one at `index` is removed.
 */
const without = <T,>(entries: readonly T[], index: number): T[] => entries.filter((_, i) => i !== index);

/** Entries have no name of their own: an entry is its place in the list. */
function EntryList({ field, ...props }: NodePanelProps & { field: ListField }) {
  const { key, label, add, none, heading, fresh, fields } = field;
  // These are the parameters of the level that holds the list. Each entry is drawn with itself as
  // `parameters`, so a keystroke passes upwards: a new entry, a new list, then new parameters for
  // this level.
  const { parameters, onParametersChange } = props;
  const stored = parameters[key];
  // Anything but an array counts as an empty list. The first entry that is added then replaces it
  // with an array.
  const entries = Array.isArray(stored) ? stored.map(recordOf) : [];
  const write = (next: WorkflowParameters[]) => onParametersChange(withValue(parameters, key, next));
  // Shared by the button in the head and the one in the empty box. The new entry is stored at
  // once, still blank.
  const append = () => write([...entries, fresh(entries)]);
  return (
    <section aria-label={label}>
      <SectionHead title={label} add={add} onAdd={append} />
      {entries.length === 0 && none ? (
        <div className="rounded-md border border-dashed px-3 py-4 text-center text-muted-foreground text-xs">
          <p>{none.title}</p>
          {none.note ? <p className="mt-0.5 text-faint">{none.note}</p> : null}
          {none.add ? (
            <Button variant="link" size="xs" className="mt-1" onClick={append}>
              {none.add}
            </Button>
          ) : null}
        </div>
      ) : null}
      <ul className="space-y-2">
        {entries.map((entry, index) => {
          // Tells entries apart for screen readers and in the delete button, as "Conditions 2"
          // does. Numbers move up after a deletion.
          const name = `${label} ${index + 1}`;
          return (
            <li
              // biome-ignore lint/suspicious/noArrayIndexKey: an entry is its place
              key={index}
              aria-label={name}
              className={
                heading
                  ? 'relative space-y-2 rounded-md border bg-surface p-3'
                  : 'relative grid grid-cols-[minmax(0,1fr)_1.5rem] items-center gap-1'
              }
            >
              {heading ? <h4 className="pr-8 font-medium text-xs">{heading(entry, index)}</h4> : null}
              <PanelFields
                {...props}
                bare
                fields={fields}
                parameters={entry}
                onParametersChange={(next) => write(replaced(entries, index, next))}
              />
              <div className={heading && 'absolute top-2 right-2'}>
                <DeleteButton label={`Delete ${name}`} onClick={() => write(without(entries, index))} />
              </div>
            </li>
          );
        })}
      </ul>
    </section>
  );
}

/**
 * Edits headers as rows of name and value. It doesn't use `EntryList`, because the rows need
 * converting to and from the stored form.
 */
function Headers({
  field: { label, none },
  value,
  onChange,
}: {
  field: HeadersField;
  value: unknown;
  onChange: (headers: unknown) => void;
}) {
  // `headerRows` reads the stored headers into rows and `headersOf` makes the stored form from
  // them. Display, edits and the check for double names all use the rows.
  const [rows, change] = useDraft<ReturnType<typeof headerRows>, unknown>(
    value,
    headerRows,
    headersOf,
    onChange,
  );
  /** The row that was just added is written next. */
  const [added, setAdded] = useState<number | null>(null);
  const add = () => {
    // The length before adding is the index of the new row: with two headers, the third gets index
    // 2. Only the name input of that row takes the focus when it appears.
    setAdded(rows.length);
    // Goes through the same `change` as typing and deleting, so the draft learns of each new row.
    change([...rows, { name: '', value: '' }]);
  };
  return (
    <section aria-label={label}>
      <SectionHead title={label} add="Add" onAdd={add} />
      {rows.length === 0 && none ? <p className="text-faint text-xs">{none}</p> : null}
      <ul className="space-y-2">
        {rows.map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: names change while they are typed
          <li key={index} className="flex items-center gap-1">
            {(['name', 'value'] as const).map((part) => (
              <Input
                key={part}
                autoFocus={part === 'name' && index === added}
                aria-label={`${part === 'name' ? 'Key' : 'Value'} of header ${index + 1}`}
                placeholder={part === 'name' ? 'Key' : 'Value'}
                spellCheck={false}
                value={row[part]}
                onChange={({ target }) => change(replaced(rows, index, { ...row, [part]: target.value }))}
                className="font-mono text-xs"
              />
            ))}
            <DeleteButton label={`Delete header ${index + 1}`} onClick={() => change(without(rows, index))} />
          </li>
        ))}
      </ul>
      {hasDouble(rows.map(({ name }) => name)) ? (
        <p className="mt-1.5 text-warning text-xs">Two headers have one name. The last of them is sent.</p>
      ) : null}
    </section>
  );
}
