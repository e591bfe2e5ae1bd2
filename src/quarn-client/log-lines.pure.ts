interface Line {
  ts?: string | number;
}

const at = ({ ts }: Line) => (ts === undefined ? Number.NaN : new Date(ts).getTime());

/** One log out of what was read and what was pushed, from a time on. Both may hold the same lines. */
export function linesSince<T extends Line>(
  begun: string | undefined,
  read: readonly T[],
  pushed: readonly T[],
): T[] {
  const last = read.at(-1);
  const readUntil = last ? at(last) : Number.NaN;
  const start = begun ? Date.parse(begun) : Number.NaN;
  // A line without a time can't be older than anything: every comparison with it is false.
  return [...read, ...pushed.filter((line) => !(at(line) <= readUntil))].filter(
    (line) => !(at(line) < start),
  );
}
