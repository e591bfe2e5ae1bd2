'use client';

import { readTime, type TimeValue, timeAgo } from '@/common/text/relative-time.pure';
import { useTick } from './use-tick';

const MINUTE = 60_000;

/** A time told from now, which stays true while its page is open. */
export function Ago({
  at,
  as = timeAgo,
}: {
  at: TimeValue;
  /** In which words. */
  as?: (at: TimeValue, now: number) => string;
}) {
  const isNew = Math.abs(Date.now() - readTime(at)) < MINUTE;
  return as(at, useTick(true, isNew ? 1_000 : MINUTE));
}
