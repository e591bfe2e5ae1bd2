'use client';

import { useRef } from 'react';
import { cn, ErrorNote, Input, Textarea } from '@/src/components/kit';
import { referenceProblem } from './variable-fields.pure';
import { VariableInsertMenu, type VariableMenuProps } from './variable-menu';

/** A text of a workflow node that may refer to data of the running workflow. */
export function VariableTextInput({
  value,
  onChange,
  placeholder,
  multiline = false,
  grows = false,
  className,
  id,
  'aria-label': label,
  ...sources
}: VariableMenuProps & {
  value: string;
  onChange: (value: string) => void;
  placeholder?: string;
  multiline?: boolean;
  /** One line that takes more. */
  grows?: boolean;
  className?: string;
  id?: string;
  'aria-label'?: string;
}) {
  const field = {
    id,
    'aria-label': label,
    value,
    placeholder,
    spellCheck: false,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
  const look = cn('pr-16 font-mono text-xs', className);
  const box = useRef<HTMLDivElement>(null);
  /** What is typed next stands behind the reference. */
  const goOn = () => {
    const input = box.current?.querySelector<HTMLInputElement | HTMLTextAreaElement>('input, textarea');
    input?.focus();
    input?.setSelectionRange(input.value.length, input.value.length);
  };
  // The run would go on without it and call itself a success.
  const problem = sources.nodes && referenceProblem(value, sources.nodes);
  return (
    <div ref={box} className="relative">
      {multiline ? (
        <Textarea rows={6} {...field} className={cn('field-sizing-fixed min-h-0', look)} />
      ) : grows ? (
        <Textarea
          rows={1}
          {...field}
          // Behind an address, a line break came with Enter or from a spreadsheet. Other texts may go on below.
          onBlur={() => /^\S*[@/]\S*\n+$/.test(value) && onChange(value.trimEnd())}
          className={cn('block max-h-60 min-h-8 py-1.75', look)}
        />
      ) : (
        <Input {...field} className={look} />
      )}
      <div className="absolute top-1 right-1 rounded-sm bg-raised">
        <VariableInsertMenu {...sources} onSelect={(text) => onChange(value + text)} onInserted={goOn} />
      </div>
      {problem ? <ErrorNote compact className="mt-1.5" reason={problem} /> : null}
    </div>
  );
}
