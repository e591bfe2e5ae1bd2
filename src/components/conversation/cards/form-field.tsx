'use client';

import { type ReactNode, useId } from 'react';
import {
  Checkbox,
  cn,
  ErrorNote,
  Field,
  FieldName,
  Input,
  OptionalNumberInput,
  Select,
  Slider,
  Textarea,
  ValueInput,
} from '@/src/components/kit';
import { cardTexts } from './card-data.pure';
import { type FormField, sliderRange } from './form-rules.pure';

/**
 * Draws the fitting control for one form field and reports each change upwards, holding no value
 * of its own. GenUIFormField sends ticked kinds to Choices, which builds its own fieldset, and
 * wraps the rest in Field, whose `control` props tie the label to what Control draws. The value
 * comes in as unknown, since it may be a default in any form, and each control brings it into the
 * shape it needs. What goes out is a text, a number, a boolean or a list, depending on the field's
 * type.
 */
interface FieldProps {
  field: FormField;
  value: unknown;
  onChange: (value: unknown) => void;
  error?: string;
}

/** One field of an agent's form. */
export function GenUIFormField(props: FieldProps) {
  const { field, error } = props;
  const { type, label, required, helper_text: hint } = field;
  // These kinds put words beside each box or button, so one label tied to one control wouldn't fit
  // them.
  if (type === 'checkbox' || type === 'toggle' || type === 'radio' || type === 'multi_select') {
    return <Choices {...props} />;
  }
  return (
    <Field
      label={label}
      required={required}
      // Both stay: what went wrong is often explained by the help.
      hint={hint}
      error={
        error ? (
          <>
            {error}
            {hint ? <span className="block text-muted-foreground">{hint}</span> : null}
          </>
        ) : undefined
      }
    >
      {(control) => <Control {...props} control={control} />}
    </Field>
  );
}

/** The entry that takes a choice back; a list can't hold an empty value. */
const NONE = '\0none';
/**
 * Types that are passed on to the browser as they are. Others that reach the plain input are drawn
 * as 'text'.
 */
const INPUT_TYPES = ['email', 'url', 'date'];

function Control({ field, value, onChange, control }: FieldProps & { control: { id: string } }): ReactNode {
  const { type, placeholder, disabled, min, max, step } = field;
  // Only a missing value becomes empty: 0 turns into '0' and false into 'false'.
  const text = value === undefined || value === null ? '' : String(value);
  switch (type) {
    case 'textarea':
    case 'code':
      return (
        <Textarea
          {...control}
          rows={field.rows ?? (type === 'code' ? 5 : 3)}
          spellCheck={type !== 'code'}
          placeholder={placeholder}
          disabled={disabled}
          value={text}
          onChange={({ target }) => onChange(target.value)}
          className={cn('field-sizing-fixed resize-y', type === 'code' && 'font-mono text-xs')}
        />
      );
    // The first entry undoes a choice. Picking it sends '', which the form's rules count as
    // missing and which brings the placeholder back. Options whose own value is empty are dropped,
    // as the list couldn't hold them.
    case 'select': {
      const nothing = placeholder || 'Select...';
      return (
        <Select
          {...control}
          placeholder={nothing}
          disabled={disabled}
          value={text}
          onChange={(chosen) => onChange(chosen === NONE ? '' : chosen)}
          options={[
            { value: NONE, label: nothing },
            ...field.options.filter((option) => option.value !== ''),
          ]}
        />
      );
    }
    case 'slider': {
      // Missing ends become 0 and 100. The starting value is worked out with the same function, so
      // it lies within what is drawn here.
      const range = sliderRange(field);
      return (
        <span className="flex items-center gap-3">
          <Slider
            aria-label={field.label}
            {...range}
            step={step || 1}
            disabled={disabled}
            value={[typeof value === 'number' ? value : range.min]}
            onValueChange={([moved]) => onChange(moved)}
          />
          <output htmlFor={control.id} className="w-10 shrink-0 text-right tabular-nums">
            {text}
          </output>
        </span>
      );
    }
  }
  // Masked, and without the limits and the `data-name` that the inputs below receive.
  if (type === 'password') {
    return (
      <ValueInput
        {...control}
        masked
        placeholder={placeholder}
        disabled={disabled}
        value={text}
        onChange={({ target }) => onChange(target.value)}
      />
    );
  }
  // `data-name` is how submitting finds the field that an unreadable box belongs to; without it
  // the message would have no field to go to.
  const limits = { min, max, step, placeholder, disabled, 'data-name': field.name };
  // The empty text is caught before the conversion, because Number('') is 0 and the box would show
  // a zero that nobody entered.
  if (type === 'number') {
    return (
      <OptionalNumberInput
        {...control}
        {...limits}
        value={text === '' ? undefined : Number(text)}
        // An empty box is no answer, and not zero.
        onChange={(next) => onChange(next ?? '')}
      />
    );
  }
  // Also the place for a type that nothing above knows, so such a field can still be filled in.
  return (
    <Input
      {...control}
      {...limits}
      type={INPUT_TYPES.includes(type) ? type : 'text'}
      autoComplete="off"
      value={text}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}

/** Boxes and buttons that are ticked, each with its words beside it. */
function Choices({ field, value, onChange, error }: FieldProps) {
  const { type, label, required, disabled, options, helper_text: hint } = field;
  // Serves twice: it links the fieldset to its help and error, and it groups the radio buttons.
  // Being unique on the page, it keeps equally named fields of two forms from unticking each
  // other.
  const id = useId();
  // Used by 'multi_select' alone; a radio compares the value itself.
  const ticked = cardTexts(value);
  const single = type === 'checkbox' || type === 'toggle';
  // A single box counts as ticked for true alone, so a text 'true' wouldn't tick it. In a
  // multi-select a new tick goes to the end: ['b'] with 'a' ticked becomes ['b', 'a'], in the
  // order of ticking and not of the options. Unticking 'b' then leaves ['a'].
  return (
    <fieldset disabled={disabled} aria-describedby={error || hint ? id : undefined} className="space-y-1.5">
      {single ? (
        <Ticked label={label}>
          <Checkbox checked={value === true} onCheckedChange={onChange} disabled={disabled} />
        </Ticked>
      ) : (
        <>
          <legend className="mb-1.5 font-medium">
            <FieldName label={label} required={required} />
          </legend>
          {options.map((option) => (
            <Ticked key={option.at} label={option.label}>
              {type === 'radio' ? (
                <input
                  type="radio"
                  name={id}
                  disabled={option.disabled}
                  checked={value === option.value}
                  onChange={() => onChange(option.value)}
                  className="size-4 shrink-0 accent-(--bm-blue)"
                />
              ) : (
                <Checkbox
                  disabled={disabled || option.disabled}
                  checked={ticked.includes(option.value)}
                  onCheckedChange={(on) =>
                    onChange(
                      on ? [...ticked, option.value] : ticked.filter((other) => other !== option.value),
                    )
                  }
                />
              )}
            </Ticked>
          ))}
        </>
      )}
      {error || hint ? (
        <div id={id} className="space-y-0.5">
          {hint ? <p className="text-faint text-xs">{hint}</p> : null}
          {error ? <ErrorNote compact reason={error} /> : null}
        </div>
      ) : null}
    </fieldset>
  );
}

/**
 * Wrapping the control in the label makes the words clickable without an id, and dims them along
 * with a disabled control.
 */
const Ticked = ({ label, children }: { label: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the control is handed in
  <label className="flex items-center gap-2 has-disabled:bm-recedes">
    {children}
    <span className="min-w-0">{label}</span>
  </label>
);
