'use client';

import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { decimalMark, toNumberText } from '@/common/text/number-text.pure';
import { cn } from './cn';
import { ErrorNote } from './error-note';

export const FIELD =
  'w-full rounded-md border border-input bg-raised px-2.5 text-foreground text-sm outline-none transition-[border-color,box-shadow] hover:border-(--bm-text-tertiary)/60 focus-visible:border-primary focus-visible:ring-3 focus-visible:ring-primary/20 disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-danger aria-invalid:ring-danger/20';

export function Input({ className, type = 'text', onKeyDown, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      type={type}
      className={cn(FIELD, 'h-8', className)}
      {...rest}
      onKeyDown={(event) => {
        // In languages written by way of others, Enter and Escape first end the word itself.
        if (!event.nativeEvent.isComposing) onKeyDown?.(event);
      }}
    />
  );
}

/** The first field that holds half a date or no number: it reads as empty, and would be sent so. */
export const unreadableField = (form: HTMLElement) =>
  [...form.querySelectorAll('input')].find(({ validity }) => validity.badInput || validity.customError);

type NumberProps<T> = Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'onBlur' | 'type'> & {
  value: T;
  onChange: (value: T) => void;
};

/** A number as it is typed; null for what can't be read. Where only whole ones are meant, "1,000" is a thousand. */
function numberIn(typed: string, isWhole: boolean): number | null {
  // On the way to 12,5 stands 12 and a comma.
  const text = typed.trim().replace(/(?<=\d)[.,]$/, '');
  const thousands = isWhole && /^-?\d{1,3}[.,]\d{3}$/.test(text);
  const number = toNumberText(thousands ? text.replace(/[.,]/, '') : text, decimalMark());
  return number === null ? null : Number(number);
}

/** Why a number can't be taken, in a few words. */
function numberProblem(number: number | null | undefined, min: number, max: number): string {
  if (number === undefined) return '';
  if (number === null) return 'Write it like 1000 or 12.5';
  if (number >= min && number <= max) return '';
  if (max === Number.POSITIVE_INFINITY) return `${min} at least`;
  return min === Number.NEGATIVE_INFINITY ? `${max} at most` : `From ${min} to ${max}`;
}

/**
 * A number as it is typed: on the way to 1.05 stands 1.0, which would lose its end as a number. An empty box is none. The
 * browser's own field for numbers leaves out a comma where the computer writes points: 12,5 would be 125.
 */
export function OptionalNumberInput({
  value: given,
  onChange,
  min = Number.NEGATIVE_INFINITY,
  max = Number.POSITIVE_INFINITY,
  step,
  ...rest
}: NumberProps<number | undefined>) {
  const [typed, setTyped] = useState<{ text: string; left?: { value: number | undefined } } | null>(null);
  const [least, most] = [Number(min), Number(max)];
  // Where a number belongs, agents also write words.
  const value = Number.isNaN(given) ? undefined : given;
  const read = (text: string) => (text.trim() ? numberIn(text, Number(step) === 1) : undefined);
  const problem = typed ? numberProblem(read(typed.text), least, most) : '';
  if (typed?.left && (!problem || value !== typed.left.value)) setTyped(null);
  // What can't be taken stays where nothing else holds, so that it can be put right.
  const text = typed?.left && value !== undefined ? undefined : typed?.text;
  const isWrong = problem !== '' && text !== undefined;
  const take = (text: string) => {
    setTyped({ text });
    const number = read(text);
    // Of 150 where 100 is the most, 15 was never meant.
    onChange(numberProblem(number, least, most) ? undefined : (number ?? undefined));
  };
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Input
        inputMode="decimal"
        autoComplete="off"
        {...rest}
        {...(isWrong && { 'aria-invalid': true })}
        ref={(box) => box?.setCustomValidity(isWrong ? problem : '')}
        value={text ?? value ?? ''}
        onChange={({ target }) => take(target.value)}
        onKeyDown={(event) => {
          const way = event.key === 'ArrowUp' ? 1 : event.key === 'ArrowDown' ? -1 : 0;
          if (!way) return;
          event.preventDefault();
          const next = (value ?? 0) + way * (Number(step) || 1);
          take(String(Number(Math.min(most, Math.max(least, next)).toFixed(6))));
        }}
        onBlur={() => setTyped(typed && { ...typed, left: { value } })}
      />
      {/* Also once the number before holds again: else nobody learns why. A form that refuses the field says so itself. */}
      {problem && !rest['aria-invalid'] ? (
        <ErrorNote compact className="w-0 min-w-full" reason={problem} />
      ) : null}
    </div>
  );
}

/** The same where there is always one. Once a box is left that is empty or can't be taken, what held before holds again. */
export function NumberInput({ value, onChange, ...rest }: NumberProps<number>) {
  const before = useRef(value);
  return (
    <OptionalNumberInput
      {...rest}
      value={value}
      onFocus={() => {
        before.current = value;
      }}
      onChange={(next = before.current) => next !== value && onChange(next)}
    />
  );
}

/** What is sent by Enter in a field or by its button. The page stays, and `onSubmit` does the work. */
export function Form({
  onSubmit,
  ...rest
}: Omit<ComponentProps<'form'>, 'onSubmit'> & { onSubmit: () => unknown }) {
  return (
    <form
      {...rest}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    />
  );
}

/**
 * The `onKeyDown` of a text of several lines: there Enter alone begins the next one, and sends the form together with Ctrl
 * or Cmd. As in a field of one line, nothing is sent while the button for it can't be pressed.
 */
export function sendForm(event: KeyboardEvent<HTMLTextAreaElement>): void {
  const { form } = event.currentTarget;
  const sends = event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.nativeEvent.isComposing;
  if (!form || !sends || event.defaultPrevented) return;
  event.preventDefault();
  const buttons = [...form.elements].filter((each) => each instanceof HTMLButtonElement);
  buttons.find(({ type }) => type === 'submit')?.click();
}

export function Textarea({ className, onKeyDown, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      className={cn(FIELD, 'field-sizing-content min-h-16 resize-none py-1.5', className)}
      {...rest}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        sendForm(event);
      }}
    />
  );
}

/**
 * For a value of any number of lines. What is masked is a password field as long as it has one line: dots that are only drawn
 * are read aloud by screen readers as the secret that they stand for.
 */
export function ValueBox({
  masked = false,
  className,
  onKeyDown,
  onBeforeInput,
  onFocus,
  onBlur,
  ...rest
}: ComponentProps<'textarea'> & { masked?: boolean }) {
  const [isLong, setIsLong] = useState(false);
  const isLine = masked && !isLong && !String(rest.value ?? '').includes('\n');
  const Box = (isLine ? 'input' : 'textarea') as 'textarea';
  const field = useRef<HTMLTextAreaElement>(null);
  /** Where one writes, while one does. */
  const caret = useRef<number | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: one box has taken the place of the other, and its focus with it.
  useLayoutEffect(() => {
    if (caret.current === null || document.activeElement === field.current) return;
    field.current?.focus({ preventScroll: true });
    field.current?.setSelectionRange(caret.current, caret.current);
  }, [isLine]);
  const keepCaret = ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) => {
    caret.current = currentTarget.selectionEnd;
  };
  const addLines = (event: SyntheticEvent<HTMLTextAreaElement>, text: string) => {
    event.preventDefault();
    const { selectionStart, selectionEnd } = event.currentTarget;
    flushSync(() => setIsLong(true));
    field.current?.setSelectionRange(selectionStart, selectionEnd);
    // As if it had been typed, so that it can be undone.
    document.execCommand('insertText', false, text);
  };
  return (
    <Box
      {...(isLine ? { type: 'password' } : { rows: 1 })}
      // What a browser keeps for the sign-in doesn't belong here.
      autoComplete={isLine ? 'new-password' : 'off'}
      spellCheck={false}
      {...rest}
      ref={field}
      className={cn('field-sizing-content resize-none', masked && 'bm-masked', className)}
      onKeyDown={(event) => {
        if (isLine && event.key === 'Enter' && event.shiftKey) addLines(event, '\n');
        else onKeyDown?.(event);
      }}
      onBeforeInput={(event) => {
        // Pasted, dropped or dictated. The line break at the end of a copied line isn't meant.
        if (isLine && event.data?.trimEnd().includes('\n')) addLines(event, event.data);
        else onBeforeInput?.(event);
      }}
      onFocus={(event) => {
        keepCaret(event);
        onFocus?.(event);
      }}
      onInput={keepCaret}
      onSelect={keepCaret}
      onBlur={(event) => {
        caret.current = null;
        setIsLong(false);
        onBlur?.(event);
      }}
    />
  );
}

/**
 * A key or another value that a program reads. A pasted one keeps its lines; Enter sends the form, as in any short field,
 * and together with Shift begins another line.
 */
export function ValueInput({ className, onKeyDown, ...rest }: ComponentProps<typeof ValueBox>) {
  return (
    <ValueBox
      className={cn(FIELD, 'block max-h-40 min-h-8 py-1.25 [overflow-wrap:anywhere]', className)}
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

/** The name of a control, and whether it has to be filled in. */
export const FieldName = ({ label, required }: { label: ReactNode; required?: boolean }) => (
  <>
    {label}
    {required ? <span className="text-danger"> *</span> : null}
  </>
);

/** A control with its name above and a hint or the reason of its refusal below. */
export function Field({
  label,
  required,
  hint,
  error,
  className,
  children,
}: {
  label: ReactNode;
  required?: boolean;
  hint?: ReactNode;
  error?: ReactNode;
  className?: string;
  children: (control: { id: string; 'aria-invalid'?: true; 'aria-describedby'?: string }) => ReactNode;
}) {
  const id = useId();
  const note = error || hint ? `${id}-note` : undefined;
  return (
    <div className={cn('flex flex-col gap-1.5', className)}>
      <Label htmlFor={id}>
        <FieldName label={label} required={required} />
      </Label>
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
