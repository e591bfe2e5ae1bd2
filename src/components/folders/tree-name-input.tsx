'use client';

import { useEffect, useRef } from 'react';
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
  onSubmit: (name: string) => void;
  onCancel: () => void;
}) {
  const field = useRef<HTMLInputElement>(null);
  const settled = useRef(false);
  useEffect(() => {
    const input = field.current!;
    // The menu that led here gives the focus back as it closes.
    const timer = setTimeout(() => {
      input.focus();
      const dot = isFile ? initial.lastIndexOf('.') : -1;
      input.setSelectionRange(0, dot > 0 ? dot : initial.length);
    });
    return () => clearTimeout(timer);
  }, [initial, isFile]);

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
        onKeyDown={({ key, currentTarget }) => {
          if (key === 'Enter') settle(() => onSubmit(currentTarget.value));
          if (key === 'Escape') settle(onCancel);
        }}
        onBlur={({ currentTarget: { value } }) =>
          settle(() => (value.trim() && value !== initial ? onSubmit(value) : onCancel()))
        }
        className="h-6 w-full rounded-sm border border-primary bg-surface px-1.5 text-sm outline-none"
      />
    </div>
  );
}
