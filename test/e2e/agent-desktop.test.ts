/*
 * Runs the app on a virtual desktop of known size and has a cloud agent look at it and click, then
 * a local client type through the daemon. Calls that need the owner's consent are started without
 * waiting, because they settle only after the question is answered. The checks go by effects: a
 * button that disappears, and text that stands in the field where it was meant to go.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { daemonClient } from '@/test/daemon-client';
import { launchApp } from '@/test/launch-app';
import { desktopMissing, startVirtualDesktop } from '@/test/virtual-desktop';

declare const desktopApi: import('@/common/channels/window-api').DesktopApi;

test.skipIf(desktopMissing)(
  `an agent of the cloud sees the desktop and clicks there once its owner allows it ${desktopMissing ?? ''}`,
  async () => {
    const desktop = await startVirtualDesktop(1700, 900);
    onTestFinished(desktop.stop);
    const app = await launchApp({ env: { ...desktop.env, DESKTOP_HEADLESS: '0' } });
    const { page: cloud } = await app.signUp();
    const { page } = app;
    const bridge = () => page.evaluate(() => desktopApi.bridgeGetStatus());
    await expect.poll(async () => (await bridge())?.state).toBe('connected');
    const { deviceId } = (await bridge())!;
    // biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
    const tool = (action: string, params = {}): Promise<any> =>
      cloud(`POST /bridge/devices/${deviceId}/commands`, { capability: 'tool', action, params });

    expect((await tool('getScreenSize')).data).toEqual({ width: 1700, height: 900, scaleFactor: 1 });
    const { windows } = (await tool('listWindows')).data;
    // Where the window lies on the screen, needed below to turn places in the page into places on
    // the desktop.
    const [{ region }] = windows.filter(({ title }: { title: string }) => title.endsWith('Brimlet'));
    const { data } = (await tool('captureWindowScreenshot', { title: 'Brimlet' })).data;
    expect(Buffer.from(data, 'base64').length).toBeGreaterThan(10_000);
    // An image library that brings its own copy of what the system's windows are drawn with crashes the app.
    expect(readFileSync(`/proc/${app.pid}/maps`, 'utf8')).not.toContain('libvips');

    const skip = page.getByRole('button', { name: 'Skip for now' });
    const { x, y } = (await skip.boundingBox())!;
    // The box of the button counts from the corner of the page, the mouse from that of the screen.
    // With the window at 100, 50 and the button at 600, 400 the click goes to 705, 455, five
    // pixels inside the button. This adds up only at a scale factor of 1, which was checked above.
    const click = tool('mouseClick', { x: region.x + x + 5, y: region.y + y + 5 });
    await app.desktop.answerDialog({ button: 'Allow Once' });
    expect(await click).toMatchObject({ status: 'success' });
    await expect.poll(() => skip.isVisible()).toBe(false);

    // The question takes the focus; what was allowed is typed where it was meant to be.
    const session = JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8'));
    const field = page.getByRole('textbox').first();
    await field.click();
    // Not awaited yet: the answer comes after the press on Approve, so waiting here would never
    // end.
    const typed = daemonClient(session).post('/v1/tool/keyboardType', { text: 'Sell cakes' });
    const hud = await app.window('/approval-hud');
    await hud.getByRole('button', { name: 'Approve' }).click();
    // `Sell cakes` has ten characters, with the space.
    expect((await typed).body).toEqual({ data: { success: true, length: 10 } });
    await expect
      .poll(() => field.evaluate((at) => (at as HTMLInputElement).value || at.textContent))
      .toBe('Sell cakes');

    // After a no, too, the window of the question is gone, and what is allowed next is typed in the field.
    const refused = daemonClient(session).post('/v1/tool/keyboardType', { text: 'nothing' });
    await hud.getByRole('button', { name: 'Deny' }).click();
    expect((await refused).status).toBe(423);
    const titles = async () =>
      (await tool('listWindows')).data.windows.map(({ title }: { title: string }) => title);
    // The list holds the main window alone once the question is gone. Its closing takes a moment,
    // so this is polled.
    await expect.poll(titles).toEqual([await page.title()]);
    // The leading space and the full text expected below show that this is added after the first
    // words, and that nothing of the refused call got in.
    const again = daemonClient(session).post('/v1/tool/keyboardType', { text: ' now' });
    await hud.getByRole('button', { name: 'Approve' }).click();
    expect((await again).status).toBe(200);
    await expect
      .poll(() => field.evaluate((at) => (at as HTMLInputElement).value || at.textContent))
      .toBe('Sell cakes now');
    await app.quit();
  },
);
