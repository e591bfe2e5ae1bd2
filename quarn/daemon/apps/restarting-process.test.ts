import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { RestartingProcess } from './restarting-process';

// Its rests are a tenth as long.
vi.mock('node:timers/promises', async (original) => {
  const real = await original<{ setTimeout: typeof sleep }>();
  return { ...real, setTimeout: (ms: number) => real.setTimeout(ms / 10) };
});

test('a server runs with what was saved last, however often that was, and rests where it writes code itself', async () => {
  const cwd = mkdtempSync(join(tmpdir(), 'restarts-'));
  const save = (text: string) => writeFileSync(join(cwd, 'server.js'), text);
  save('first');
  const starts: string[] = [];
  let writes = false;
  const server = await RestartingProcess.start({
    cwd,
    hasWatcher: false,
    async spawn() {
      starts.push(readFileSync(join(cwd, 'server.js'), 'utf8'));
      if (writes) writeFileSync(join(cwd, 'made.js'), `Start ${starts.length}`);
      return {
        pid: 1,
        ended: () => false,
        exitCode: () => null,
        onOutput() {},
        onExit() {},
        kill: async () => {},
      };
    },
    comesUp: async () => true,
    onRestart() {},
  });
  server.watch();
  for (let i = 1; i <= 40; i++) {
    save(`save ${i}`);
    await sleep(300);
  }
  await vi.waitFor(() => expect(starts.at(-1)).toBe('save 40'));
  save('later');
  await vi.waitFor(() => expect(starts.at(-1)).toBe('later'));

  await server.caughtUp();
  writes = true;
  const before = starts.length;
  save('with a date');
  await vi.waitFor(() => expect(starts.at(-1)).toBe('with a date'));
  await server.caughtUp();
  expect(starts.length - before).toBeLessThan(10);
  await server.kill();
});
