/** Milliseconds of computing that some work takes: unlike the clock, the same on a busy computer. */
export function cpuTime(work: () => void): number {
  const before = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}
