import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeAgents, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

test('a folder is opened, its files are written, a command runs in it and an agent hears of it', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  agents.turn('claude', [say('It holds one **recipe**.\n\nNEXT: Write a README')], {
    when: 'What is in here?',
  });
  agents.turn('claude', [write('README.md', 'All about cakes.'), say('Written.')], {
    when: 'Write a README',
  });
  agents.turn('claude', [write('README.md', 'Cakes.'), say('Shortened.')], { when: 'Shorter' });
  const app = await launchApp({ path: [agents.bin], env: { SHELL: '/bin/sh' } });
  const { page } = app;
  await app.signUp();
  const folder = join(app.home, 'Documents/kitchen');
  const recipe = join(folder, 'recipes/cake.ts');
  mkdirSync(join(folder, 'recipes'), { recursive: true });
  writeFileSync(recipe, 'export const eggs = 2;\n');
  writeFileSync(
    join(folder, 'notes.md'),
    '# Kitchen\n\nAll about **cakes**.\n\n![A cake](recipes/cake.svg)\n',
  );
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><circle r="9"/></svg>';
  writeFileSync(join(folder, 'recipes/cake.svg'), drawing);
  await page.getByRole('button', { name: 'Skip for now' }).click();

  await page.getByRole('link', { name: 'Collab' }).click();
  const message = page.getByRole('main', { name: 'Collab' }).getByRole('textbox', { name: 'Message' });
  await message.fill('Begun without a folder');
  await page.getByRole('toolbar').getByRole('button', { name: 'Open folder' }).click();
  await app.desktop.answerDialog({ paths: [folder] });
  await page.getByRole('treeitem', { name: 'notes.md' }).waitFor();
  await message.getByText('Begun without a folder').waitFor();

  await page.keyboard.press('Control+p');
  await page.getByRole('combobox', { name: 'Search files' }).fill('cake');
  await page.keyboard.press('Enter');
  const editor = page.locator('.cm-content');
  await editor.getByText('eggs').click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('// Mine\n');
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(recipe, 'utf8')).toBe('// Mine\nexport const eggs = 2;\n');

  // Nobody's words are lost when two write at once.
  await page.keyboard.type('// More\n');
  writeFileSync(recipe, 'export const eggs = 3;\n');
  await page.keyboard.press('Control+s');
  await page.getByText('changed on disk since you opened it').waitFor();
  expect(readFileSync(recipe, 'utf8')).toBe('export const eggs = 3;\n');
  await page.getByRole('button', { name: 'Keep mine' }).click();
  await expect.poll(() => readFileSync(recipe, 'utf8')).toContain('// More\n');

  await page.keyboard.press('Control+`');
  await page.locator('.xterm').click();
  await page.keyboard.type('ls recipes > ');
  // On Windows the usual keys paste.
  await page.evaluate(() => {
    Object.defineProperty(navigator, 'platform', { value: 'Win32', configurable: true });
    return navigator.clipboard.writeText('made-here.txt');
  });
  for (const key of ['Control+v', 'Enter']) await page.keyboard.press(key);
  await page.evaluate(() => Reflect.deleteProperty(navigator, 'platform'));
  // What appears in the folder appears in its tree.
  await page.getByRole('treeitem', { name: 'made-here.txt' }).waitFor();
  await page.getByRole('tree', { name: 'Files' }).focus();
  // From the open file to its folder, which is folded up, and on to the next row.
  for (const key of ['ArrowLeft', 'ArrowLeft', 'ArrowDown']) await page.keyboard.press(key);
  await page.getByRole('treeitem', { name: 'made-here.txt' }).and(page.locator(':focus')).press('Enter');
  await editor.getByText('cake.ts').waitFor();
  await app.screenshot('collab');

  const rename = async (name: string) => {
    await page.getByRole('treeitem', { name: 'made-here.txt' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await page.getByRole('textbox', { name: 'Rename...' }).and(page.locator(':focus')).fill(name);
    await page.keyboard.press('Enter');
  };
  await rename('notes.md');
  // The file that has this name already is left alone, and isn't opened either.
  await page.getByRole('treeitem', { name: 'made-here.txt' }).and(page.locator(':focus')).waitFor();
  await editor.getByText('cake.ts').waitFor();
  await rename('list.txt');
  // The keyboard goes on from what it has named.
  const list = page.getByRole('treeitem', { name: 'list.txt' }).and(page.locator(':focus'));
  await list.waitFor();
  // Also from what was thought better of.
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter');
  await page.getByRole('button', { name: 'Cancel' }).press('Escape');
  await list.waitFor();
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'New Folder' }).press('Enter');
  await page
    .getByRole('textbox', { name: 'New folder name...' })
    .and(page.locator(':focus'))
    .fill('old/cakes');
  await page.keyboard.press('Enter');
  await page.getByRole('treeitem', { name: 'old' }).and(page.locator(':focus')).waitFor();

  // An agent reads what lies on the disk, and is asked about what is seen here.
  await editor.getByText('cake.ts').click();
  await page.keyboard.type('Sugar');
  await message.fill('What is in here?');
  await page.getByText('Saved when you send this: “list.txt”').waitFor();
  await page.getByRole('button', { name: 'Submit' }).click();
  await expect.poll(() => readFileSync(join(folder, 'list.txt'), 'utf8')).toContain('Sugar');
  const log = page.getByRole('log', { name: 'What happened' });
  await log.getByText('It holds one recipe.').waitFor();
  await log.getByRole('button', { name: 'Write a README' }).click();
  await page.getByRole('button', { name: 'Send it' }).click();
  await page.getByRole('treeitem', { name: 'README.md' }).waitFor();
  await message.fill('Shorter');
  await page.getByRole('button', { name: 'Submit' }).click();
  await log.getByText('Shortened.').waitFor();
  await app.screenshot('collab-thread');
  expect(readFileSync(join(folder, 'README.md'), 'utf8')).toBe('Cakes.');

  await page.getByRole('treeitem', { name: 'notes.md' }).click();
  const cake = page.getByRole('img', { name: 'A cake' });
  await cake.waitFor();
  // Whoever reads below a picture keeps the place when an agent writes on: it never leaves.
  const drawn = await cake.elementHandle();
  appendFileSync(join(folder, 'notes.md'), '\nAnd pies.\n');
  await page.getByText('And pies.').waitFor();
  expect(await drawn?.evaluate((picture) => picture.isConnected)).toBe(true);

  // Text that isn't saved waits on other pages, and holds the app until its owner lets it go.
  await page.getByRole('link', { name: 'Work', exact: true }).click();
  await editor.waitFor({ state: 'detached' });
  await page.getByRole('link', { name: 'Collab' }).click();
  await page.getByRole('navigation', { name: 'Open files' }).getByText('cake.ts').click();
  await editor.click();
  await page.keyboard.type('// Later');
  await page.getByRole('button', { name: 'Close cake.ts, which has unsaved changes' }).waitFor();
  await app.desktop.quit();
  // Saved before the question, it would let the app go.
  await expect.poll(async () => (await app.desktop.dialogs()).at(-1)?.kind).toBe('message');
  await app.desktop.answerDialog({ button: 'Cancel' });
  await page.keyboard.press('Control+s');
  await page.getByRole('button', { name: 'Close cake.ts', exact: true }).waitFor();
  expect(readFileSync(recipe, 'utf8')).toContain('// Later');
  // Left to the system, the key closes the window.
  await page.keyboard.press('Control+w');
  await page.getByRole('button', { name: 'Close cake.ts' }).waitFor({ state: 'detached' });
  await app.quit();
  agents.remove();
});
