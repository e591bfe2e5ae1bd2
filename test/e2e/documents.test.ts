/*
 * Drives the document editor in two windows of one running app, with cloud faults switched on and
 * off in between. The first window makes a document and fills it from the keyboard. The second
 * opens the same address and adds to a line, and then the first types on while its saves are
 * dropped. The helpers wait for something visible, and the later steps depend on those waits for
 * their order. At the end the stored JSON is read as well, so the test covers what reached the
 * cloud and not just the screen.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { TestAccount } from '@/stand-ins/cloud/test-account';
import { type DrivenApp, launchApp } from '@/test/launch-app';

/**
 * Returns once the editor is in the page, so a caller can go straight to the text. The exact name
 * keeps a longer title that contains this one from matching.
 */
const opened = async (page: Page, title: string) => {
  await page.getByRole('tab', { name: 'Documents' }).click();
  await page.getByRole('button', { name: title, exact: true }).click();
  await page.locator('.bn-editor').waitFor();
};
const saved = (page: Page) => page.getByText('Saved', { exact: true }).waitFor();

/** News for the owner open one; the page in it can be any. */
async function secondWindow(app: DrivenApp, { computer }: TestAccount): Promise<Page> {
  // Ends at the first console event that carries data; events without it are passed over. Both
  // tasks are therefore posted after the console has delivered once.
  await app.page.evaluate(
    () => new Promise((read) => void quarnApi.console.subscribe((event) => event.data && read(null))),
  );
  const task = await computer('POST /quarn/project-tasks', { title: 'Sell gift cards' });
  // Needs the id of the task above, so the two calls can't run side by side.
  await computer('POST /quarn/project-tasks', { title: 'Draw one', parentTaskId: task.id });
  await app.page.evaluate(() => quarnApi.console.refresh());
  const deck = await app.window('/command-deck');
  await deck.setViewportSize({ width: 1000, height: 800 });
  return deck;
}

test('a document keeps what two windows write in it, also while the cloud can’t be reached', async () => {
  const app = await launchApp();
  const { page, cloud } = app;
  const account = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  // Kept as a full address because the second window goes there too, and the first loads it again
  // later.
  const memory = new URL(`/projects/${account.project}/memory`, page.url()).href;
  await page.goto(memory);
  await page.getByRole('tab', { name: 'Documents' }).click();
  await page.getByRole('button', { name: 'New document' }).click();
  // A new one begins with its name.
  await page.locator('input[aria-label=Title]:focus').waitFor();
  await page.keyboard.type('Menu for June');
  await page.keyboard.press('Enter');
  // The first line can't be moved in, and one stays in it.
  await page.keyboard.press('Tab');
  await page.keyboard.type('# Starters');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.keyboard.type('Soup');
  await page.keyboard.press('Enter');
  // Where nothing goes by that name, Enter ends the line.
  await page.keyboard.type('/tmp');
  await page.getByText('No items found').waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.type('/image');
  await page.getByRole('option', { name: /^Image/ }).click();
  await page.getByRole('button', { name: 'Upload image' }).waitFor();
  // The keyboard gets there, too.
  await page.keyboard.press('Tab');
  await page.locator('.bn-panel :focus').waitFor();
  const drawn = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
  const picture = { name: 'soup.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(drawn) };
  const upload = async () => {
    // The wait for the chooser has to start before the click, or the event could pass before
    // anyone listens.
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.getByRole('button', { name: 'Upload image' }).click(),
    ]);
    await chooser.setFiles(picture);
  };
  // Without a count this fault stays until it is removed by its id, so the removal must come
  // before the next attempt.
  const noUpload = cloud.faults.add({ method: 'POST', path: '*/storage/upload', drop: true });
  await upload();
  await page.getByText('soup.svg couldn’t be added.').waitFor();
  cloud.faults.remove(noUpload.id);
  // Its place takes another.
  await page.getByText('Add image').click();
  // Holds back just one upload for a second, which leaves time to type while the picture is still
  // pending.
  cloud.faults.add({ method: 'POST', path: '*/storage/upload', delayMs: 1_000, times: 1 });
  await upload();
  // One writes on below the picture while it is on its way.
  await page.locator('.bn-editor:focus').waitFor();
  // What is typed on goes into the code.
  await page.keyboard.type('```js 2 ** 3 * x');
  await page.locator('[data-content-type=codeBlock]').getByText('2 ** 3 * x').waitFor();
  await page.getByRole('img', { name: 'soup.svg' }).waitFor();
  // A double click selects the word, and the link button belongs to that selection.
  await page.getByText('Starters').dblclick();
  await page.getByRole('button', { name: 'Create link' }).waitFor();
  // Elsewhere this key searches.
  await page.keyboard.press('Control+k');
  await page.locator('input[placeholder="Edit URL"]:focus').fill('https://example.com');
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Starters' }).waitFor();
  await saved(page);
  // The page follows its address.
  await page.getByRole('link', { name: 'Memory' }).click();
  await page.getByRole('heading', { name: 'Decisions' }).waitFor();
  await app.back();
  await page.getByText('Soup').waitFor();

  const other = await secondWindow(app, account);
  await other.goto(memory);
  await opened(other, 'Menu for June');
  await other.getByText('Starters').click();
  await other.keyboard.press('End');
  // The asterisks are meant literally: the first window later looks for "5 * 3 * 2" with both
  // still in it.
  await other.keyboard.type(' and salads at 5 * 3 * 2');
  await saved(other);

  // Drops the writes alone, so documents can still be read while saving fails.
  const fault = cloud.faults.add({ method: 'PATCH', path: '*/documents/*', drop: true });
  await page.getByText('Soup').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' of the day');
  await page.getByText('Couldn’t save').waitFor();
  // Whoever leaves now finds it all again.
  await page.goto(memory);
  cloud.faults.remove(fault.id);
  await opened(page, 'Menu for June');
  await page.getByText('Soup of the day').waitFor();
  await page.getByText('Starters and salads at 5 * 3 * 2').waitFor();
  // A line begins on the side of its own letters.
  await page.getByText('Soup of the day').click();
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await page.keyboard.type('شوربة اليوم');
  const leftOf = (text: string) =>
    page.getByText(text).evaluate((line) => {
      // Measures the letters and not their block, since a block can fill the whole width and then
      // has the same left edge for either direction.
      const letters = document.createRange();
      letters.selectNodeContents(line);
      return letters.getBoundingClientRect().left;
    });
  expect(await leftOf('شوربة')).toBeGreaterThan(await leftOf('Soup of the day'));
  await saved(page);
  const { computer } = account;
  const [document] = await computer(`GET /quarn/documents?project=${account.project}`);
  // One pattern for both windows' words also checks their order. The gaps allow for the JSON
  // between them, as the linked word and the text after it need not be one string.
  expect(JSON.stringify(document.content_json)).toMatch(/Starters.* and salads.*Soup of the day/);
  await app.quit();
});

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;
