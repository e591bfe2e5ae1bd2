'use client';

import { useEffect, useRef } from 'react';
import { selectFileName } from '@/src/components/files/select-file-name';
import { rowIndent } from './tree-indent.pure';

/** Where an entry of the tree gets its name. */
export function TreeNameInput({
  initial = '',
  placeholder,
  depth,
  isFile,
  onSubmit,
  onCancel,
}: {
  initial?: string;
  placeholder: string;
  depth: number;
  isFile: boolean;
  /** `byKey`: the keyboard is still here, and goes on from what was named. */
  onSubmit: (name: string, byKey: boolean) => void;
  onCancel: (byKey: boolean) => void;
}) {
  const field = useRef<HTMLInputElement>(null);
  const settled = useRef(false);
  useEffect(() => {
    const input = field.current!;
    // The menu that led here gives the focus back as it closes.
    const timer = setTimeout(() => {
      input.focus();
      if (isFile) selectFileName(input);
      else input.select();
    });
    return () => clearTimeout(timer);
  }, [isFile]);

  /** The field also loses the focus when it is taken away. */
  const settle = (act: () => void) => {
    if (settled.current) return;
    settled.current = true;
    act();
  };
  return (
    <div className="py-px pr-2" style={{ paddingLeft: rowIndent(depth, isFile) }}>
      <input
        ref={field}
        aria-label={placeholder}
        defaultValue={initial}
        placeholder={placeholder}
        onKeyDown={(event) => {
          const { key, currentTarget, nativeEvent } = event;
          if (nativeEvent.isComposing || (key !== 'Enter' && key !== 'Escape')) return;
          // The row that gets the focus now would take the same press for its own, and open.
          event.preventDefault();
          settle(() => (key === 'Enter' ? onSubmit(currentTarget.value, true) : onCancel(true)));
        }}
        onBlur={({ currentTarget: { value } }) =>
          settle(() => (value.trim() && value !== initial ? onSubmit(value, false) : onCancel(false)))
        }
        className="h-6 w-full rounded-sm border border-primary bg-surface px-1.5 text-sm outline-none"
      />
    </div>
  );
}
