'use client';

import { useRouter } from 'next/navigation';
import { useWindowKeys } from '@/src/components/kit/use-window-keys';

/** Cmd or Ctrl with a digit opens the row of that number. */
export function useNumberKeys(rows: readonly { href: string }[]): void {
  const router = useRouter();
  useWindowKeys((event) => {
    if (!(event.metaKey || event.ctrlKey) || event.altKey || event.shiftKey) return;
    // Some keyboards write digits only together with Shift.
    const digit = /^Digit(.)$/.exec(event.code)?.[1] ?? event.key;
    const row = rows[Number(digit) - 1];
    if (!row) return;
    event.preventDefault();
    router.push(row.href);
  });
}
