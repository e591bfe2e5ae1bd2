/*
 * Tests the small windows that float beside the main one: approvals, the command deck, notices and
 * the voice bar. A call to the daemon or an event in the app makes a window appear, shown reads
 * its state from the desktop, and app.window gives the page inside it to click and type in. Much
 * of this is about time and place: which window has the focus, where a waiting card is shown, and
 * when it goes. Windows come and go on their own schedule, so their state is mostly polled for.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { daemonClient } from '@/test/daemon-client';
import { hear } from '@/test/heard';
import { type DrivenApp, launchApp } from '@/test/launch-app';
import { processesOf } from '@/test/processes';

/**
 * The daemon's session file appears some time after launch, so it is waited for. Its content is
 * what the client needs to connect.
 */
async function daemonOf(app: DrivenApp) {
  const file = join(app.home, '.brimlet/session.json');
  await expect.poll(() => existsSync(file)).toBe(true);
  return daemonClient(JSON.parse(readFileSync(file, 'utf8')));
}

/**
 * Finds a visible window whose address contains the path. A hidden window and one that doesn't
 * exist both give undefined, so polling for undefined means out of sight, not closed.
 */
const shown = async (app: DrivenApp, path: string) =>
  (await app.desktop.windows()).find(({ url, visible }) => visible && url.includes(path));

async function photograph(app: DrivenApp, name: string, page: Page) {
  for (const theme of ['light', 'dark']) {
    await page.evaluate((value) => {
      document.documentElement.dataset.theme = value;
    }, theme);
    await app.screenshot(`${name}-${theme}`, page);
  }
}

test('a question of an agent is asked over everything, and its answer lets the waiting call go on', async () => {
  const app = await launchApp();
  const daemon = await daemonOf(app);
  const remove = () => daemon.remove('/v1/projects/p1/neon-storage/buckets/invoices');

  // Deliberately not awaited: the daemon holds the call until somebody answers the card, so
  // waiting here would block the very steps that answer it. The second call and the held ones
  // below work the same way.
  const first = remove();
  const hud = await app.window('/approval-hud');
  await hud.getByRole('heading', { name: 'Neon bucket delete' }).waitFor();
  await expect
    .poll(() => shown(app, '/approval-hud'))
    .toMatchObject({ focused: true, onTop: 'screen-saver' });
  // Measured while a single card is shown, so that the growth with the second one can be told.
  const single = (await shown(app, '/approval-hud'))!.bounds.height;

  const second = remove();
  await expect.poll(() => hud.getByRole('alertdialog').count()).toBe(2);
  await expect.poll(async () => (await shown(app, '/approval-hud'))!.bounds.height).toBeGreaterThan(single);
  await photograph(app, 'approval-hud', hud);

  // Whoever presses twice has answered one question, not the next one that comes to its place.
  await hud.getByRole('button', { name: 'Approve' }).first().dblclick();
  // Approved means that the call went on, not that it succeeded: the reply still has to carry an
  // error, just not the one for a missing approval.
  expect((await first).body.error.code).not.toBe('awaiting_approval');

  // Keys that were meant for another window answer nothing; the next one counts.
  await expect.poll(() => hud.getByRole('alertdialog').count()).toBe(1);
  await Promise.all(['a', 'Escape'].map((key) => hud.keyboard.press(key)));
  // The pause outlasts the moment in which keys are ignored after a card has moved up. The same
  // Escape that did nothing before it denies the card after it, and the call returns 423.
  await hud.waitForTimeout(1_100);
  expect(await hud.getByRole('alertdialog').count()).toBe(1);
  await hud.keyboard.press('Escape');
  expect((await second).status).toBe(423);
  await expect.poll(() => shown(app, '/approval-hud')).toBeUndefined();

  // The owner reads all that they allow: the statement, and what would be typed with its Enter.
  const { project } = await app.signUp();
  // The project was made by the sign-up, and the daemon hears of it later. The query below names
  // it, so the daemon must know it first.
  await expect.poll(async () => (await daemon.get(`/v1/projects/${project}`)).status).toBe(200);
  const held = [
    daemon.post(`/v1/projects/${project}/db/query`, { query: 'drop table cakes' }),
    daemon.post('/v1/tool/keyboardType', { text: 'rm -rf ~\n' }),
  ];
  const cards = hud.getByRole('alertdialog');
  // Both filters narrow the same card: the statement and the name of its project must stand
  // together, not on two different cards.
  await cards.filter({ hasText: 'drop table cakes' }).filter({ hasText: 'My first project' }).waitFor();
  await cards.filter({ hasText: 'rm -rf ~⏎' }).waitFor();
  await photograph(app, 'approval-hud-whole', hud);

  // Wherever the owner wants to be asked meanwhile, what waits stays in sight.
  const { page } = app;
  await page.goto(new URL('/settings/general', page.url()).href);
  const inApp = page.getByRole('region', { name: 'Approvals waiting for you' }).getByRole('alertdialog');
  // Listening starts before the cards move into the page, or their first announcement would be
  // missed and the counts below would come out as 0.
  const heard = await hear(page);
  const surface = (name: string) => page.getByRole('radio', { name }).press('Enter');
  await surface('In the app');
  await expect.poll(() => inApp.count()).toBe(2);
  await expect.poll(() => shown(app, '/approval-hud')).toBeUndefined();
  await surface('Floating window');
  // A fixed wait, because nothing is expected to happen: polling would be content with the first
  // look, before a wrong move of the cards had time to show.
  await page.waitForTimeout(1_500);
  expect([await inApp.count(), await shown(app, '/approval-hud')]).toEqual([2, undefined]);
  await app.screenshot('approvals-in-app');
  // A dialog keeps keyboard and mouse from the page, and stays open while a question is answered.
  await page.keyboard.press('Control+k');
  const dialog = page.getByRole('dialog', { name: 'Search Brimlet' });
  await expect.poll(() => dialog.getByRole('alertdialog').count()).toBe(2);
  // Each was read aloud whole as it came, and no second time as it moved.
  const times = (text: string) => heard.filter((told) => told.includes(text)).length;
  expect(['drop table cakes', 'rm -rf ~⏎'].map(times)).toEqual([1, 1]);
  // Two cards wait in the app. Denying one lets the other move to the floating window chosen
  // earlier, so the count in the app falls from 2 to 0 after a single answer.
  await inApp.first().getByRole('button', { name: 'Deny' }).click();
  await expect.poll(() => shown(app, '/approval-hud')).toBeDefined();
  await expect.poll(() => inApp.count()).toBe(0);
  await dialog.waitFor();
  await hud.getByRole('button', { name: 'Deny' }).click();
  expect((await Promise.all(held)).map(({ status }) => status)).toEqual([423, 423]);
  await app.quit();
});

test('news for the owner show over other applications and lead into the command center', async () => {
  const app = await launchApp();
  const account = await app.signUp();
  // What waits at the first look is no news.
  await app.page.evaluate(
    () => new Promise((read) => void quarnApi.console.subscribe((event) => event.data && read(null))),
  );
  const task = await account.computer('POST /quarn/project-tasks', { title: 'Sell gift cards' });
  // A task with a part under it is what the card calls a plan. The refresh makes the console look
  // again, and as its first look is over, the plan counts as news.
  await account.computer('POST /quarn/project-tasks', { title: 'Draw one', parentTaskId: task.id });
  await app.page.evaluate(() => quarnApi.console.refresh());

  await expect
    .poll(() => shown(app, '/command-deck'))
    .toMatchObject({
      focused: false,
      losesFirstPress: false,
    });
  const deck = await app.window('/command-deck');
  const card = deck.getByRole('status', { name: 'Brimlet notification' });
  // It stays while somebody points at it.
  await card.hover();
  expect(await card.innerText()).toMatch(/My first project\s+A plan waits for your approval/);
  await photograph(app, 'command-deck', deck);
  const offered = async () => (await app.desktop.tray()).menu.map(({ label }) => label);
  expect(await offered()).toContain('Hide Quick Panel');
  const shortcut = () => app.shortcut('CommandOrControl+Shift+W');
  await shortcut();
  await expect.poll(() => shown(app, '/command-deck')).toBeUndefined();
  // The panel is for builds that ask for it. In the others these keys belong to the owner's own programs.
  await expect(shortcut()).rejects.toThrow('Nothing listens');

  // The shortcut has put the deck out of sight, so a second plan is made to bring it back.
  // Hovering waits for the card and then holds it while the main window changes projects.
  const next = await account.computer('POST /quarn/project-tasks', { title: 'Send letters' });
  await account.computer('POST /quarn/project-tasks', { title: 'Write one', parentTaskId: next.id });
  await app.page.evaluate(() => quarnApi.console.refresh());
  await card.hover();
  // It leads to the project that it is about, wherever its owner has gone meanwhile.
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('button', { name: 'My first project', exact: true }).press('Enter');
  await app.page.getByRole('menuitem', { name: 'New project' }).press('Enter');
  await app.page.getByRole('textbox', { name: 'Project name' }).fill('Cookbook');
  await app.page.keyboard.press('Enter');
  await app.page.getByRole('heading', { name: 'Cookbook', level: 1 }).waitFor();
  await card.getByRole('button', { name: 'Review update' }).click();
  const center = app.page.getByRole('dialog', { name: 'Command center' });
  await center.getByText('Sell gift cards').first().waitFor();
  await expect.poll(() => shown(app, '/command-deck')).toBeUndefined();
  expect((await app.desktop.windows()).filter(({ hidesDock }) => hidesDock)).toEqual([]);
  await app.quit();
});

test('notices and the voice bar come and go without taking the focus', async () => {
  const app = await launchApp();
  await app.page.evaluate(async () => {
    await desktopApi.sendNotification('First', 'replaced at once');
    await desktopApi.sendNotification(
      'Your build is ready',
      'Shop "Blumen & Söhne" is online at its address.',
    );
  });
  // The notice closes by itself, so its address is kept from the first time it is seen; later
  // looks that find no window leave it alone. The main page opens that address afterwards.
  let address = '';
  const notice = async () => {
    const window = await shown(app, '/notification?title=Your');
    address ||= window?.url ?? '';
    return window;
  };
  await expect.poll(notice).toMatchObject({ focused: false });
  await expect.poll(() => shown(app, '/notification')).toBeUndefined();
  // It is read where it stays for longer than its few seconds.
  await app.page.setViewportSize({ width: 380, height: 132 });
  await app.page.goto(address);
  await app.page.getByRole('status').getByText('Shop "Blumen & Söhne" is online').waitFor();
  await photograph(app, 'notification', app.page);

  await app.page.evaluate(async () => {
    await desktopApi.voiceHudOpen();
  });
  const hud = await app.window('/voice-hud');
  await hud.getByRole('button', { name: 'Hide' }).waitFor();
  // The clear comes first, so the list holds just what follows: one message and one progress
  // entry, which makes the 2 counted below.
  await app.page.evaluate(async () => {
    await desktopApi.voiceHudContent({ type: 'clear' });
    await desktopApi.voiceHudContent({ type: 'message', text: 'Find my last invoice', source: 'user' });
    await desktopApi.voiceHudContent({
      type: 'task_progress',
      taskName: 'Find the invoice',
      currentStep: 1,
      totalSteps: 3,
      stepDescription: 'Looking through Downloads',
      status: 'in_progress',
    });
  });
  await expect.poll(() => hud.getByRole('listitem').count()).toBe(2);

  // On a laptop the main window opens with all of it on the screen.
  const main = async () => (await app.desktop.windows()).find(({ onTop }) => !onTop);
  // The display is changed before the window is closed and opened again, since the size is checked
  // on the new one. Its top lies at 25 and its height is 695, which together fill the 720 of the
  // screen exactly.
  await app.desktop.plugDisplays([{ x: 0, y: 0, width: 1280, height: 720 }]);
  await app.desktop.closeWindow((await main())!.id);
  await expect.poll(main).toBeUndefined();
  await app.menu('Help', 'Contact us');
  await expect.poll(main).toMatchObject({ bounds: { x: 0, y: 25, width: 1280, height: 695 }, visible: true });

  await hud.getByRole('button', { name: 'Hide' }).dispatchEvent('click');
  await expect.poll(() => shown(app, '/voice-hud')).toBeUndefined();

  // A bar that is only hidden doesn't keep the app alive without its main window.
  await app.desktop.closeWindow((await main())!.id);
  // Polls until no process of this app's home is left, so the test needs no quit of its own.
  await expect.poll(() => processesOf(app.home)).toEqual([]);
});

/**
 * These are types without a value, which is why they may stand below their use. The objects exist
 * in the page, where the functions given to evaluate run; in the test process itself they would be
 * undefined.
 */
declare const quarnApi: import('@/common/channels/window-api').QuarnApi;
declare const desktopApi: import('@/common/channels/window-api').DesktopApi;
