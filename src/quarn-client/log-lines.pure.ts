import { readTime } from '@/common/text/relative-time.pure';

interface Line {
  ts?: string | number;
}

const at = ({ ts }: Line) => readTime(ts);

/** One log out of what was read and what was pushed, from a time on. Both may hold the same lines. */
export function linesSince<T extends Line>(
  begun: string | undefined,
  read: readonly T[],
  pushed: readonly T[],
): T[] {
  const readUntil = readTime(read.at(-1)?.ts);
  const start = readTime(begun);
  // A line without a time can't be older than anything: every comparison with it is false.
  return [...read, ...pushed.filter((line) => !(at(line) <= readUntil))].filter(
    (line) => !(at(line) < start),
  );
}
