import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type DrivenApp, launchApp } from '@/test/launch-app';

declare const desktopApi: import('@/common/channels/window-api').DesktopApi;

/** The installed command, as an agent calls it. */
const brimlet = (app: DrivenApp, ...args: string[]) =>
  new Promise<{ exitCode: number; data?: unknown }>((done) => {
    const env = { ...process.env, HOME: app.home };
    const command = join(app.home, '.brimlet/bin/brimlet');
    execFile(command, [...args, '--json'], { env, cwd: app.home }, (error, stdout) =>
      done({ exitCode: Number(error?.code ?? 0), data: stdout && JSON.parse(stdout).data }),
    );
  });

test('agents here and in the cloud use the tools of this computer, and its owner decides', async () => {
  const app = await launchApp();
  const { page: cloud } = await app.signUp();
  await expect
    .poll(async () => (await brimlet(app, 'tool', 'list')).data)
    .toContainEqual(expect.objectContaining({ name: 'runCommand' }));
  const runHere = (command: string) =>
    brimlet(app, 'tool', 'run', 'runCommand', '--body', JSON.stringify({ command }));

  // An agent on this computer: the question stands over every other window.
  const allowed = runHere('echo "hello there"');
  const hud = await app.window('/approval-hud');
  await hud.getByText('Run shell command: echo "hello there"').waitFor();
  await hud.getByRole('button', { name: 'Approve' }).click();
  expect(await allowed).toMatchObject({ exitCode: 0, data: { exitCode: 0, stdout: 'hello there\n' } });
  const denied = runHere('echo no');
  await hud.getByText('echo no').waitFor();
  await hud.getByRole('button', { name: 'Deny' }).click();
  expect((await denied).exitCode).toBe(5);
  expect(await runHere('brimlet whoami --json')).toMatchObject({
    data: { exitCode: 0, stdout: expect.stringContaining('ada@example.com') },
  });

  // An agent in the cloud: the same checks, and a box of the system.
  const bridge = () => app.page.evaluate(() => desktopApi.bridgeGetStatus());
  await expect.poll(async () => (await bridge())?.state).toBe('connected');
  const { deviceId } = (await bridge())!;
  const runFromCloud = (command: string) =>
    cloud(`POST /bridge/devices/${deviceId}/commands`, {
      capability: 'tool',
      action: 'runCommand',
      params: { command },
    });
  expect(await runFromCloud('cat ~/.ssh/id_rsa')).toMatchObject({ status: 'denied' });
  await app.desktop.answerDialog({ button: 'Allow Once' });
  expect(await runFromCloud('echo cloud')).toMatchObject({ status: 'success', data: { stdout: 'cloud\n' } });
  await app.desktop.answerDialog({ button: 'Deny' });
  expect(await runFromCloud('brimlet whoami')).toMatchObject({ status: 'denied' });

  // The record of what the cloud did; an agent here could push all of it out.
  const log = await app.page.evaluate(() => desktopApi.bridgeGetActivityLog());
  expect(log.map(({ result, approvalAction }) => [result, approvalAction])).toEqual([
    ['denied', undefined],
    ['success', 'allowed_once'],
    ['denied', 'denied'],
  ]);

  // What an agent says is seen though nobody talks to the voice assistant.
  const { page } = app;
  const news = page.getByRole('complementary', { name: 'From your agents' });
  for (const message of ['The invoice is ready.', 'It is paid.']) {
    await cloud(`POST /bridge/devices/${deviceId}/commands`, {
      capability: 'tool',
      action: 'speakToUser',
      params: { message },
    });
    await news.getByText(message).waitFor();
  }

  // What the owner switches off stays off.
  const settings = new URL('/settings/agent-tools', page.url()).href;
  const commands = page.getByRole('button', { name: /^Commands/ });
  const runCommand = page.getByRole('switch', { name: 'Run command' });
  await page.goto(settings);
  await commands.click();
  await runCommand.click();
  await page.getByText('2/3').waitFor();
  // The switch moves at once, and is busy until the cloud has taken it.
  await expect.poll(() => runCommand.getAttribute('aria-busy')).toBe('false');
  await expect(runFromCloud('ls')).rejects.toThrow('tool_disabled');
  await page.reload();
  await commands.click();
  expect(await runCommand.getAttribute('data-state')).toBe('unchecked');
  await app.quit();
});
