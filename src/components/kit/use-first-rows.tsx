'use client';

import { type ReactNode, useState } from 'react';
import { Button } from './button';

/** The beginning of a list that others stand below, and the way to more of it. */
export function useFirstRows<T>(rows: readonly T[], step: number): [shown: readonly T[], more: ReactNode] {
  const [count, setCount] = useState(step);
  const left = rows.length - count;
  if (left <= 0) return [rows, null];
  return [
    rows.slice(0, count),
    <Button
      key="more"
      size="xs"
      variant="ghost"
      className="w-full text-muted-foreground"
      onClick={() => setCount(count + step)}
    >
      Show {Math.min(left, step)} more{left > step ? ` of ${left.toLocaleString()}` : ''}
    </Button>,
  ];
}
