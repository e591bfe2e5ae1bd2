'use client';

import { Plus } from 'lucide-react';
import { Button, cn, Field, Input, Select, Switch, Textarea } from '@/src/components/kit';
import { DeleteButton } from './panels/panel-form';
import { hasDouble } from './panels/panel-values.pure';
import { useDraft } from './panels/use-draft';
import { newField, readSchema, type SchemaField, writeSchema } from './schema-builder.pure';

/**
 * The lower-case value is what ends up as `type` in the stored schema; "string" must stay among
 * them, since `readSchema` and `newField` fall back to it.
 */
const TYPES = ['String', 'Number', 'Boolean', 'Array', 'Object'].map((label) => ({
  value: label.toLowerCase(),
  label,
}));

/** Edits the fields that a request is expected to have; `value` is their schema as JSON text. */
export function SchemaBuilder({
  value,
  onChange,
  className,
}: {
  value: string;
  onChange: (value: string) => void;
  className?: string;
}) {
  // Rows are edited as a draft because the text can't hold everything a row can: `writeSchema`
  // leaves out a row with a blank name and keeps the last of two with the same name. Rows read
  // back from the text after each key could therefore vanish while a name is being retyped. Null
  // rows would be written as an empty object.
  const [fields, change] = useDraft<SchemaField[] | null, string>(
    value,
    readSchema,
    (next) => writeSchema(next ?? []),
    onChange,
  );
  // `readSchema` gives null for text that doesn't parse and for a bare JSON null. Leaving here,
  // with no row or button that could call `change`, keeps the hand-written text as it is. It has
  // to come after `useDraft`, since hooks must run in the same order on each render.
  if (!fields)
    return (
      <p
        role="alert"
        className={cn(
          'rounded-md border border-danger/30 bg-danger/8 px-3 py-2 text-danger text-xs',
          className,
        )}
      >
        Invalid JSON format. Please fix in raw mode.
      </p>
    );
  // A new row arrives with a free name, so `writeSchema` keeps it at once: after two rows it is
  // "field_3", or the next number up if that is taken. The warning about doubles matters because
  // the text is built with `Object.fromEntries`, where a later entry overwrites an earlier one.
  return (
    <div className={cn('space-y-2', className)}>
      {fields.length === 0 ? (
        <p className="text-faint text-xs">No fields defined. Add a field to define the expected structure.</p>
      ) : null}
      {fields.map((field, index) => {
        // Finds the row by position, as names may be blank or double. Spreading the old row
        // carries `more` along, so keys written by hand survive an edit made here and go back into
        // the text.
        const set = (changes: Partial<SchemaField>) =>
          change(fields.map((old, i) => (i === index ? { ...old, ...changes } : old)));
        // With the name as key, each typed letter would mount a new input and lose the focus. The
        // inputs take their values from the row, so after a deletion the rows that move up still
        // show their own values.
        return (
          <fieldset
            // biome-ignore lint/suspicious/noArrayIndexKey: names change while they are typed
            key={index}
            aria-label={`Field ${index + 1}`}
            className="group space-y-3 rounded-md border bg-surface p-3"
          >
            <div className="grid grid-cols-[1fr_8rem] gap-2">
              <Field label="Field Name">
                {(control) => (
                  <Input
                    {...control}
                    placeholder="e.g. email"
                    spellCheck={false}
                    value={field.name}
                    onChange={({ target }) => set({ name: target.value })}
                  />
                )}
              </Field>
              <Field label="Type">
                {(control) => (
                  <Select
                    {...control}
                    value={field.type}
                    options={TYPES}
                    onChange={(type) => set({ type })}
                  />
                )}
              </Field>
            </div>
            <Field label="Description & Example">
              {(control) => (
                <Textarea
                  {...control}
                  className="min-h-13 resize-y"
                  placeholder="Describe this field (e.g. User email address)"
                  value={field.description}
                  onChange={({ target }) => set({ description: target.value })}
                />
              )}
            </Field>
            <div className="flex items-center justify-between">
              {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is its control */}
              <label title="Required Field" className="flex items-center gap-2 text-sm">
                <Switch checked={field.required} onCheckedChange={(required) => set({ required })} />
                Required
              </label>
              <div className="opacity-0 focus-within:opacity-100 group-hover:opacity-100">
                <DeleteButton
                  label={`Delete field ${field.name || index + 1}`}
                  onClick={() => change(fields.filter((_, i) => i !== index))}
                />
              </div>
            </div>
          </fieldset>
        );
      })}
      {hasDouble(fields.map(({ name }) => name)) ? (
        <p className="text-warning text-xs">Two fields have one name. The last of them is kept.</p>
      ) : null}
      <Button
        variant="outline"
        size="sm"
        className="w-full"
        onClick={() => change([...fields, newField(fields)])}
      >
        <Plus aria-hidden="true" /> Add Field
      </Button>
    </div>
  );
}
