import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test, vi } from 'vitest';
import { filterProcesses, processManager } from './process-manager';
import { system } from './system';

vi.mock('./platform/desktop-services', () => ({
  openUrl: async (url: string) => {
    if (!url.startsWith('https:')) throw new Error('No program opens this');
  },
  openPath: async (path: string) => (path === '/there' ? '' : 'Failed to open path'),
}));

test('a filter is plain text and keeps the titles of the columns, which Windows has none of', () => {
  const lines = ['USER PID COMMAND', 'ada 1 Google Chrome', 'ada 2 node "a"; ls'];
  const chrome = ['ada 1 Google Chrome'];
  expect(filterProcesses(lines, 'CHROME', 'darwin')).toEqual([lines[0], ...chrome]);
  expect(filterProcesses(lines, 'chrome', 'win32')).toEqual(chrome);
  expect(filterProcesses(lines, '"; ls', 'linux')).toEqual([lines[0], lines[2]]);
  const many = Array.from({ length: 80 }, (_, n) => `ada ${n}`);
  expect([filterProcesses(many, '', 'linux').length, filterProcesses(many, '', 'win32').length]).toEqual([
    50, 80,
  ]);
});

test.each([undefined, 0, -3, 2.5, 'abc', '-1', true, [1]])(
  'no process is ended by the id %j',
  async (pid) => {
    await expect(processManager.killProcess({ pid })).rejects.toThrow('pid must be a positive integer');
    await expect(processManager.getProcessInfo({ pid })).rejects.toThrow('pid must be a positive integer');
  },
);

test('ends the one process that is named, by the name of a signal', async () => {
  const child = spawn('sleep', ['60']);
  const pid = child.pid!;
  expect(await processManager.getProcessInfo({ pid })).toMatchObject({
    info: expect.stringContaining('sleep 60'),
  });
  expect(await processManager.killProcess({ pid, signal: 9 })).toMatchObject({ success: false, signal: '9' });
  const ended = once(child, 'exit');
  expect(await processManager.killProcess({ pid: String(pid) })).toEqual({
    success: true,
    pid,
    signal: 'SIGTERM',
  });
  expect(await ended).toEqual([null, 'SIGTERM']);
  expect(await processManager.getProcessInfo({ pid })).toEqual({
    found: false,
    pid,
    error: `No process has the id ${pid}.`,
  });
});

test('tells in its answer what the system could not open', async () => {
  expect(await processManager.openUrl({ url: 'https://a.test' })).toEqual({
    success: true,
    url: 'https://a.test',
  });
  expect(await processManager.openUrl({ url: 'odd:thing' })).toMatchObject({ success: false });
  await expect(processManager.openUrl({ url: 'a.test' })).rejects.toThrow('Invalid URL: "a.test"');
  expect(await processManager.openPath({ path: '/there' })).toEqual({ success: true, path: '/there' });
  expect(await processManager.openPath({ path: '~/x' })).toMatchObject({ success: false, path: '~/x' });
  expect(await system.openApplication({ appName: 'true; true' })).toMatchObject({ success: false });
});
