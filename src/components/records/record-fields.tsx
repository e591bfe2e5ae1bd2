'use client';

import type { ReactNode } from 'react';
import { cn, Field, Input, Select, Textarea } from '@/src/components/kit';
import {
  type FieldSpec,
  fieldLabel,
  fromLocalTime,
  needsText,
  toLocalTime,
  type Values,
} from './record-body.pure';

export interface FieldChoice {
  value: string;
  label: ReactNode;
}

/** Stands for the empty value, which the list of choices can't hold itself. */
const NONE = '\0none';

/** One of a list, of which one may be "nothing". What is stored stays choosable when the list doesn't know it. */
export function ChoiceField({
  value,
  onChange,
  options,
  ...rest
}: {
  value: string;
  onChange: (value: string) => void;
  options: readonly FieldChoice[];
  disabled?: boolean;
  className?: string;
  id?: string;
  title?: string;
  'aria-label'?: string;
}) {
  const known = options.some((option) => option.value === value);
  const all = known ? options : [...options, { value, label: value || '—' }];
  return (
    <Select
      value={value || NONE}
      onChange={(next) => onChange(next === NONE ? '' : next)}
      options={all.map((option) => ({ ...option, value: option.value || NONE }))}
      {...rest}
    />
  );
}

const YES_NO = [
  { value: 'false', label: 'No' },
  { value: 'true', label: 'Yes' },
];

/** The fields of a record, short ones side by side. */
export function RecordFields({
  fields,
  values,
  onChange,
  className,
}: {
  fields: readonly FieldSpec[];
  values: Values;
  onChange: (key: string, value: string) => void;
  className?: string;
}) {
  return (
    <div className={cn('grid gap-x-4 gap-y-3.5 sm:grid-cols-2', className)}>
      {fields.map((field) => (
        <Field
          key={field.key}
          label={fieldLabel(field)}
          required={needsText(field)}
          hint={typeof field.hint === 'function' ? field.hint(values) : field.hint}
          className={cn('min-w-0', (field.wide || field.type === 'textarea') && 'sm:col-span-2')}
        >
          {(control) => (
            <RecordControl
              {...control}
              field={field}
              value={values[field.key] ?? ''}
              onChange={(value) => onChange(field.key, value)}
            />
          )}
        </Field>
      ))}
    </div>
  );
}

function RecordControl({
  field,
  value,
  onChange,
  ...control
}: {
  field: FieldSpec;
  value: string;
  onChange: (value: string) => void;
  id: string;
}) {
  const { type, options = [], placeholder, required } = field;
  const typed = {
    placeholder,
    value,
    'aria-required': needsText(field),
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
    ...control,
  };
  switch (type) {
    case 'textarea':
      return <Textarea rows={3} className="max-h-72" {...typed} />;
    case 'select':
      return (
        <ChoiceField
          value={value}
          onChange={onChange}
          options={required ? options : [{ value: '', label: '—' }, ...options]}
          {...control}
        />
      );
    case 'boolean':
      return <ChoiceField value={value || 'false'} onChange={onChange} options={YES_NO} {...control} />;
    case 'number':
      // A field of that type leaves out a comma where the computer writes points: 12,5 would be 125.
      return <Input inputMode="decimal" {...typed} />;
    case 'currency':
      // Stored in small letters, and read in capitals everywhere.
      return <Input className="uppercase" {...typed} />;
    case 'date':
      return <Input type="date" {...typed} />;
    case 'email':
      // A field of that type would hand out `ü.example` as `xn--tda.example`.
      return <Input inputMode="email" {...typed} />;
    case 'datetime':
      return (
        <Input
          type="datetime-local"
          {...typed}
          value={toLocalTime(value)}
          onChange={({ target }) => onChange(fromLocalTime(target.value))}
        />
      );
    default:
      return <Input {...typed} />;
  }
}
