'use client';

import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { cn } from './cn';
import { ErrorNote } from './error-note';

export const FIELD =
  'w-full rounded-md border border-input bg-raised px-2.5 text-foreground text-sm outline-none transition-[border-color,box-shadow] hover:border-(--bm-text-tertiary)/60 focus-visible:border-primary focus-visible:ring-3 focus-visible:ring-primary/20 disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-danger aria-invalid:ring-danger/20';

export function Input({ className, type = 'text', onKeyDown, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      type={type}
      className={cn(FIELD, 'h-8 text-ellipsis', className)}
      {...rest}
      onKeyDown={(event) => {
        // In languages written by way of others, Enter and Escape first end the word itself.
        if (!event.nativeEvent.isComposing) onKeyDown?.(event);
      }}
    />
  );
}

type NumberProps<T> = Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'onBlur' | 'type'> & {
  value: T;
  onChange: (value: T) => void;
};

/** A number as it is typed: on the way to 1.05 stands 1.0, which would lose its end as a number. An empty box is none. */
export function OptionalNumberInput({ value, onChange, ...rest }: NumberProps<number | undefined>) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <Input
      {...rest}
      type="number"
      value={typed ?? value ?? ''}
      onChange={({ target }) => {
        setTyped(target.value);
        // What lies beyond its limits changes nothing, and is gone once the box is left.
        if (target.validity.rangeUnderflow || target.validity.rangeOverflow) return;
        onChange(target.value === '' ? undefined : Number(target.value));
      }}
      onBlur={() => setTyped(null)}
    />
  );
}

/** The same where there is always one. An emptied box changes nothing, and shows what holds again once it is left. */
export const NumberInput = ({ onChange, ...rest }: NumberProps<number>) => (
  <OptionalNumberInput {...rest} onChange={(value) => value !== undefined && onChange(value)} />
);

export function Textarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      className={cn(FIELD, 'field-sizing-content min-h-16 resize-none py-1.5', className)}
      {...rest}
    />
  );
}

/**
 * A key or another value that a program reads. A pasted one keeps its lines; Enter sends the form, as in any short field,
 * and together with Shift begins another line.
 */
export function ValueInput({
  masked = false,
  className,
  onKeyDown,
  ...rest
}: ComponentProps<'textarea'> & { masked?: boolean }) {
  return (
    <textarea
      rows={1}
      autoComplete="off"
      spellCheck={false}
      className={cn(
        FIELD,
        'field-sizing-content block max-h-40 min-h-8 resize-none py-1.25 [overflow-wrap:anywhere]',
        masked && 'bm-masked',
        className,
      )}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        const sends = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
        if (!sends || event.defaultPrevented) return;
        event.preventDefault();
        event.currentTarget.form?.requestSubmit();
      }}
      {...rest}
    />
  );
}

export function Label({ className, ...rest }: ComponentProps<'label'>) {
  // biome-ignore lint/a11y/noLabelWithoutControl: the caller ties it to its control
  return <label className={cn('font-medium text-sm', className)} {...rest} />;
}

/** A control with its name above and a hint or the reason of its refusal below. */
export function Field({
  label,
  hint,
  error,
  className,
  children,
}: {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  className?: string;
  children: (control: { id: string; 'aria-invalid'?: true; 'aria-describedby'?: string }) => ReactNode;
}) {
  const id = useId();
  const note = error || hint ? `${id}-note` : undefined;
  return (
    <div className={cn('flex flex-col gap-1.5', className)}>
      <Label htmlFor={id}>{label}</Label>
      {children({
        id,
        ...(error ? { 'aria-invalid': true } : {}),
        ...(note ? { 'aria-describedby': note } : {}),
      })}
      {note ? (
        <div id={note}>
          {error ? <ErrorNote compact reason={error} /> : <p className="text-faint text-xs">{hint}</p>}
        </div>
      ) : null}
    </div>
  );
}
