/*
 * Drives RestartingProcess with a fake spawn over a real temporary folder, recording starts
 * instead of running a server. The first test lets file changes alone cause restarts; the second
 * sets hasWatcher and plays the watcher's printed notice by hand. Both await caughtUp before they
 * compare counts.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { RestartingProcess } from './restarting-process';

// Its rests are a tenth as long.
vi.mock('node:timers/promises', async (original) => {
  const real = await original<{ setTimeout: typeof sleep }>();
  // The sleep imported above is this one too: sleep(300) lasts about 30 ms and sleep(1_000) about
  // 100 ms.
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
      // What the file holds at this moment is what the server would run, so the last entry shows
      // whether a save was missed.
      starts.push(readFileSync(join(cwd, 'server.js'), 'utf8'));
      // The text differs at each start, so restarting for this file would cause the next restart,
      // without end.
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
  // One start is needed for the save; the bound leaves room for a few caused by made.js, but not
  // for a tight loop.
  expect(starts.length - before).toBeLessThan(10);
  await server.kill();
});

test('Node’s own watcher says which changes matter, and sees alone to what its server writes itself', async () => {
  const cwd = mkdtempSync(join(tmpdir(), 'restarts-'));
  let starts = 0;
  let print = (_text: string) => {};
  const server = await RestartingProcess.start({
    cwd,
    hasWatcher: true,
    async spawn() {
      starts++;
      return {
        pid: 1,
        ended: () => false,
        exitCode: () => null,
        onOutput(listener) {
          print = listener;
        },
        onExit() {},
        kill: async () => {},
      };
    },
    comesUp: async () => true,
    // The arrow looks notice up only when called, which must be after its declaration further down
    // has run.
    onRestart: () => notice(),
  });
  const notice = () => print("\x1b[32mRestarting 'server.js'\x1b[39m\n");
  const startsAfter = async (...steps: (() => void)[]) => {
    const before = starts;
    for (const step of steps) {
      step();
      await sleep(1_000);
      await server.caughtUp();
    }
    return starts - before;
  };
  const save = () => writeFileSync(join(cwd, 'server.js'), `Save ${Math.random()}`);
  const saveData = () => writeFileSync(join(cwd, 'visits.json'), `${Math.random()}`);
  server.watch();
  // Nothing that it runs.
  expect(await startsAfter(save)).toBe(0);
  // Its pages are loaded again after that, and have it write its data.
  expect(await startsAfter(save, notice)).toBe(1);
  // The same notice after a data file gives no start, even twice, unlike the one after server.js.
  expect(await startsAfter(saveData, notice, saveData, notice)).toBe(0);
  // Whoever has changed its data may only say so later.
  expect(await startsAfter(() => server.noteChange())).toBe(1);
  await server.kill();
});
