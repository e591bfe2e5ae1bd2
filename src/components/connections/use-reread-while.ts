import { useEffect } from 'react';

const EVERY_MS = 4_000;

/** Looks again and again while a sign-in is open, whoever began it: agents do so too. */
export function useRereadWhile(waiting: boolean, reload: () => void): void {
  useEffect(() => {
    if (!waiting) return;
    const timer = setInterval(() => document.hidden || reload(), EVERY_MS);
    return () => clearInterval(timer);
  }, [waiting, reload]);
}
