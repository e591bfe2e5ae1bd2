import { readdirSync, readFileSync } from 'node:fs';

/** Command lines of all running processes that were started with this home folder (Linux only). */
export function processesOf(home: string): string[] {
  if (process.platform !== 'linux') return [];
  const read = (pid: string, file: string) => {
    try {
      return readFileSync(`/proc/${pid}/${file}`, 'utf8').split('\0');
    } catch {
      return []; // It ended meanwhile.
    }
  };
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && read(name, 'environ').includes(`HOME=${home}`))
    .map((pid) => read(pid, 'cmdline').join(' ').trim())
    .filter(Boolean); // A process that only waits to be collected has no command line.
}
