/*
 * Walks through the app's outer frame: signing up, in and out, then the palette, channels,
 * projects, settings and the desktop menu, mostly by keyboard. Many steps type without choosing a
 * field first, so they also test where the focus goes. Page and desktop are compared along the
 * way, through the connection status, the active project and the tray menu. Some screens are
 * photographed as they are reached.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type DrivenApp, launchApp } from '@/test/launch-app';

/** The same page as customers have it: two sizes, light and dark. */
async function photograph(app: DrivenApp, name: string, page: Page = app.page) {
  // Takes four pictures for each name, such as "home-1280-light" and "home-1600-dark". The app is
  // left 1600 wide and dark afterwards, and the steps that follow run in that state.
  for (const width of [1280, 1600]) {
    await app.resize(width, 800);
    for (const theme of ['light', 'dark'] as const) {
      await page.emulateMedia({ colorScheme: theme });
      // Waits until the theme is set and the switch is over, so that no picture shows a mixture of
      // both.
      await page.locator(`html[data-theme=${theme}]:not([data-switching])`).waitFor();
      await app.screenshot(`${name}-${width}-${theme}`, page);
    }
  }
}

test('a new person signs up by keyboard alone, out and in again, and the computer is connected', async () => {
  const app = await launchApp();
  const { page } = app;
  // One key after the other, since each may move the focus that the next one relies on.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.getByRole('tab', { name: 'Sign In' }).focus();
  await press('ArrowRight');
  // The other form has such a field, too, and goes in this moment.
  await page.getByRole('tabpanel', { name: 'Sign Up' }).getByLabel('Email').fill('grace@example.com');
  await press('Enter');
  await page.getByLabel('Full Name').fill('Grace Miller');
  // Tab has to lead from the name to the password and on to its repetition; the order of the
  // fields is part of what is tested.
  await press('Tab');
  await page.keyboard.type('secret-2');
  await press('Tab');
  await page.keyboard.type('secret-2');
  await app.screenshot('sign-up');
  await press('Enter');
  // The new account's address is known, so only its password is asked for.
  await page.getByText('Please verify your email before signing in.').waitFor();
  await page.getByRole('tab', { name: 'Sign In', selected: true }).waitFor();
  await app.screenshot('signed-up');
  // Typed with no field chosen, so the focus must already be in the password.
  await page.keyboard.type('secret-2');
  await press('Enter');
  await page.getByRole('dialog', { name: 'What do you do?' }).waitFor();
  await page.getByText('Please verify your email').waitFor({ state: 'detached' });

  const bridge = () => page.evaluate(() => window.desktopApi?.bridgeGetStatus());
  // Asked again until it fits, because the connection may come up a little after the page. The
  // project is read just once, after that.
  await expect.poll(bridge).toMatchObject({ isLoggedIn: true, state: 'connected' });
  const scope = await page.evaluate(() => window.quarnApi?.getActiveScope());
  expect(scope).toMatchObject({ projectName: 'My first project' });
  await photograph(app, 'first-questions');
  await press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('heading', { name: 'Welcome, Grace' }).waitFor();
  await photograph(app, 'home');

  await page.getByRole('button', { name: 'Account' }).click();
  await page.getByRole('menuitem', { name: 'Log out' }).click();
  await page.getByRole('heading', { name: 'Welcome to Brimlet' }).waitFor();
  // Not repeated, unlike the tray below: by the time the welcome page shows, the desktop must
  // already be logged out.
  expect(await bridge()).toMatchObject({ isLoggedIn: false });
  const offered = async () => (await app.desktop.tray()).menu.map(({ label }) => label);
  await expect.poll(offered).toContain('Log in...');
  await photograph(app, 'sign-in');

  // Somebody who forgot that they have an account is led to the other form, and back to its first step.
  await page.getByRole('button', { name: 'Sign up', exact: true }).click();
  await page.getByLabel('Email').fill('grace@example.com');
  await press('Enter');
  await page.getByLabel('Password', { exact: true }).fill('forgotten');
  await page.getByLabel('Confirm Password').fill('forgotten');
  await press('Enter');
  await page.getByText('An account with this email already exists.').waitFor();
  await page
    .getByRole('region', { name: /Notifications/ })
    .getByRole('button', { name: 'Sign in' })
    .click();
  await page.getByRole('button', { name: '←' }).click();
  // Enter without filling anything in: the address from the other form has to be there still.
  await page.getByLabel('Email').press('Enter');
  await page.getByLabel('Password').fill('wrong-one');
  await press('Enter');
  await page.getByRole('alert').getByText('Invalid login credentials').waitFor();
  // Replaces the wrong password in the same form, so a failed attempt must leave the form usable.
  await page.getByLabel('Password').fill('secret-2');
  await press('Enter');
  await page.getByRole('heading', { name: 'Welcome, Grace' }).waitFor();

  // A session that was ended elsewhere ends here too, and says so.
  const refused = app.cloud.faults.add({ path: '*', status: 401, body: {} });
  await page.getByRole('link', { name: 'Projects' }).press('Enter');
  await page.getByText('Your session has ended.').waitFor();
  await page.getByRole('heading', { name: 'Welcome to Brimlet' }).waitFor();
  await expect.poll(bridge).toMatchObject({ isLoggedIn: false });
  app.cloud.faults.remove(refused.id);
  await app.quit();
});

test('projects, channels and settings are found, made and changed by keyboard alone', async () => {
  const app = await launchApp();
  const { page } = app;
  await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  // The palette finds the first channel as one types.
  await page.keyboard.press('Control+k');
  await page.getByRole('option', { name: /general/ }).waitFor();
  await photograph(app, 'palette');
  await page.keyboard.type('gener');
  // Enter takes the selected entry, so it must wait until the list has caught up with the typing.
  await page.getByRole('option', { name: /general/, selected: true }).waitFor();
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/projects\/[^/]+\/channel\//);

  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  await sidebar.getByRole('button', { name: 'New channel' }).press('Enter');
  await page.keyboard.type('launch');
  await page.keyboard.press('Enter');
  await sidebar.getByRole('link', { name: 'launch' }).waitFor();
  // The new channel opens, and its field takes the focus.
  await page.locator('main :focus').waitFor();
  await sidebar.getByRole('button', { name: 'Options for launch' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Rename' }).press('Enter');
  await page.getByRole('dialog', { name: 'Rename channel' }).waitFor();
  // Selects the old name, so that typing replaces it and doesn't give "launchopening day".
  await page.keyboard.press('Control+a');
  await page.keyboard.type('opening day');
  await page.keyboard.press('Enter');
  await sidebar.getByRole('link', { name: 'opening day' }).waitFor();
  // Sooner, it would be the second half of the same press.
  await page.waitForTimeout(300);
  await sidebar.getByRole('button', { name: 'Options for opening day' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter');
  await page.getByRole('button', { name: 'Delete channel' }).press('Enter');
  await sidebar.getByRole('link', { name: 'opening day' }).waitFor({ state: 'detached' });
  // Until it is gone, the dialog takes the focus back from whatever opens.
  await page.locator('[role=dialog], [role=alertdialog]').waitFor({ state: 'detached' });
  // The channel was open: the project's home takes its place, and its field the focus.
  await page.waitForURL(/\/projects\/[^/]+\/home/);
  await page.locator('main :focus').waitFor();

  await page.getByRole('button', { name: 'My first project' }).press('Enter');
  await page.getByRole('menuitem', { name: 'New project' }).press('Enter');
  await page.getByRole('dialog', { name: 'Create New Project' }).waitFor();
  await page.keyboard.type('Bakery');
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/projects\/[^/]+\/home/);
  // The address had the same form for the project before, so the name on this button is what tells
  // that the new one is open.
  await page.getByRole('button', { name: 'Bakery' }).waitFor();
  const scope = () => page.evaluate(() => window.quarnApi?.getActiveScope());
  await expect.poll(scope).toMatchObject({ projectName: 'Bakery' });
  // The desktop's connection to the cloud follows the project.
  const bridge = () => page.evaluate(() => window.desktopApi?.bridgeGetStatus());
  await expect.poll(bridge).toMatchObject({ projectName: 'Bakery' });

  await page.keyboard.press('Control+,');
  await page.getByRole('heading', { name: 'General' }).waitFor();
  await photograph(app, 'settings');
  // Chosen from the application's own menu, outside the page, which has to follow to the right
  // screen.
  await app.menu('Daemon', 'Open Daemon Monitor');
  await page.getByRole('heading', { name: 'Daemon Monitor' }).waitFor();
  await photograph(app, 'daemon-monitor');
  await app.quit();
});
