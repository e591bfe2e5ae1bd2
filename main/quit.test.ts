import { EventEmitter } from 'node:events';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

const happened: string[] = [];
/** Quits as the runtime does: whoever prevents it decides when it goes on. */
const app = Object.assign(new EventEmitter(), {
  relaunch: () => happened.push('relaunch'),
  quit() {
    let prevented = false;
    app.emit('before-quit', {
      preventDefault: () => {
        prevented = true;
      },
    });
    if (!prevented) happened.push('quit');
  },
});
vi.mock('@/desktop/runtime', () => ({ app }));
const { Quit } = await import('./quit');
const steps = () => [{ name: 'Agents', run: () => happened.push('agents end') }];

let quit: InstanceType<typeof Quit>;
beforeEach(() => {
  happened.length = 0;
  app.removeAllListeners();
  quit = new Quit();
});

test('an update is installed once everything has ended, and not when its owner stays', async () => {
  let may = false;
  quit.quitInOrder(steps, async () => may);
  const install = () => {
    happened.push('install');
    app.quit();
  };
  quit.quitAndLeaveTo(install);
  await new Promise(setImmediate);
  expect([happened, quit.isQuitting()]).toEqual([[], false]);

  may = true;
  quit.quitAndLeaveTo(install);
  await vi.waitFor(() => expect(happened).toEqual(['agents end', 'install', 'quit']));
});

test('started again while it quits, the app comes up once, unless an installer does that', async () => {
  quit.quitInOrder(steps);
  app.quit();
  quit.startAgain();
  quit.startAgain();
  await vi.waitFor(() => expect(happened).toEqual(['agents end', 'relaunch', 'quit']));

  happened.length = 0;
  app.removeAllListeners();
  quit = new Quit();
  quit.quitInOrder(steps);
  quit.quitAndLeaveTo(() => happened.push('install'));
  quit.startAgain();
  await vi.waitFor(() => expect(happened).toEqual(['agents end', 'install']));
});

test('the app quits in order when whoever started it has gone', async () => {
  quit.quitInOrder(steps);
  let held: Socket | undefined;
  const starter = createServer((socket) => {
    held = socket;
  });
  const address = join(tmpdir(), `starter-${process.pid}.sock`);
  await new Promise<void>((done) => starter.listen(address, done));
  quit.quitWithStarter(address);
  await vi.waitFor(() => expect(held).toBeDefined());
  expect(happened).toEqual([]);
  held?.destroy();
  await vi.waitFor(() => expect(happened).toEqual(['agents end', 'quit']));
  starter.close();
});

test('the app quits as well when whoever started it had gone before it could be reached', async () => {
  quit.quitInOrder(steps);
  quit.quitWithStarter(join(tmpdir(), 'nobody.sock'));
  await vi.waitFor(() => expect(happened).toEqual(['agents end', 'quit']));
});
