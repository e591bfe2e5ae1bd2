'use client';

import type { ToolkitEvent } from '@/common/records/connection';
import { titleCase } from '@/common/text/title-case.pure';
import { Checkbox, Field, Input, OptionalNumberInput, Select } from '@/src/components/kit';
import type { EventValues } from './event-settings.pure';

/** No setting is called so. */
const NONE = ' ';

/** The settings of an app's event, in the order in which the app lists them. */
export function EventFields({
  event,
  values,
  errors = {},
  onChange,
}: {
  event: ToolkitEvent;
  /**
   * Kept by the parent. The fields hold no copy, so a change shows only once it comes back through
   * here.
   */
  values: EventValues;
  errors?: Record<string, string>;
  onChange: (values: EventValues) => void;
}) {
  const properties = Object.entries(event.config.properties);
  if (properties.length === 0)
    return <p className="text-muted-foreground text-sm">This event needs no settings.</p>;
  return properties.map(([name, { type, description, enum: options, nullable }]) => {
    const label = titleCase(name);
    const placeholder = `Enter ${label.toLowerCase()}...`;
    // Text for the controls that need it. An absent or null value becomes '', while 0 becomes '0'
    // and so remains visible.
    const value = String(values[name] ?? '');
    // Hands over a new object with one setting replaced. Undefined stands for "not answered".
    const set = (next: unknown) => onChange({ ...values, [name]: next });
    return (
      <Field
        key={name}
        error={errors[name]}
        hint={type === 'boolean' ? undefined : description}
        label={label}
        required={nullable === false}
      >
        {(control) => {
          // Comes before the checks of the type, so a number with fixed choices gets a list as
          // well. The list deals in text; looking the option up again returns the original, so 5
          // stays a number and doesn't become '5'. `NONE` matches no option and gives undefined.
          if (options)
            return (
              <Select
                {...control}
                value={value || NONE}
                options={[
                  { value: NONE, label: 'Select...' },
                  ...options.map((option) => ({ value: String(option), label: String(option) })),
                ]}
                onChange={(next) => set(options.find((option) => String(option) === next))}
              />
            );
          // Only a real `true` ticks the box. The description stands beside it, which is why the
          // hint above is left out for this type.
          if (type === 'boolean')
            return (
              <span className="flex items-center gap-2 text-sm">
                <Checkbox
                  {...control}
                  checked={values[name] === true}
                  onCheckedChange={(on) => set(on === true)}
                />
                {description || name}
              </span>
            );
          // The empty text has to be caught first, since `Number('')` is 0 and an unanswered field
          // would show nought.
          if (type === 'number' || type === 'integer')
            return (
              <OptionalNumberInput
                {...control}
                step={type === 'integer' ? 1 : undefined}
                placeholder={placeholder}
                value={value === '' ? undefined : Number(value)}
                onChange={set}
              />
            );
          // Takes each remaining type as text. An emptied field becomes undefined, not ''.
          return (
            <Input
              {...control}
              placeholder={placeholder}
              value={value}
              onChange={({ target }) => set(target.value || undefined)}
            />
          );
        }}
      </Field>
    );
  });
}
