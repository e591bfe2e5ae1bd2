/*
 * Follows designs from the agent that makes them to the people who change, share and choose them.
 * The first test keeps one page file at its centre: it is edited by request, by hand and from
 * outside, and each time the file on disk is compared with its first content. The second feeds the
 * examples of the command line's own help to an agent and checks that the app can show them. Both
 * need an app folder prepared before the agent runs, as the files are looked for there.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { PNG } from 'pngjs';
import { expect, onTestFinished, test } from 'vitest';
import { design } from '@/cli/commands/design';
import { groupHelp } from '@/cli/help';
import type { BoardRead, EditReport, PublishResult } from '@/common/design/design-records';
import { fakeAgents, run, say, write } from '@/test/fake-agents';
import { figFile } from '@/test/fig-file';
import { launchApp } from '@/test/launch-app';
import { processesOf } from '@/test/processes';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('what an agent draws stands on the design board, is changed there and shown to others', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const app = await launchApp({ path: [agents.bin] });
  const { project: projectId, computer } = await app.signUp();
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('button', { name: 'Open command center' }).waitFor();
  const brand = { business_name: 'Cakes', brand_colors: { background: '#1E7F4C' } };
  // Must be saved before the agent's turn, whose picture is checked for this colour.
  await computer(`PUT /quarn/projects/${projectId}/business-settings`, brand);
  // Sends the project in the query when there is no body; with a body, the caller puts it in there
  // if it's needed. An answer that isn't ok is thrown with its whole content, so a failure shows
  // at the call and not later as missing data.
  const call = async <T>(path: string, body?: object, method?: string): Promise<T> => {
    const sent = { path, body, method, query: body ? undefined : { projectId } };
    const answer = await app.page.evaluate((request) => quarnApi.fetch(request as never), sent);
    if (!answer.ok) throw new Error(JSON.stringify(answer));
    return answer.data as T;
  };
  const { id: appId } = await computer('POST /quarn/apps', { projectId, type: 'web', name: 'Shop' });
  const { localPath: cwd } = await call<{ localPath: string }>('app-folders/prepare', {
    projectId,
    webAppId: appId,
    appName: 'Shop',
  });

  agents.turn('claude', [
    // The agent is asked again when something is to be improved.
    run('brimlet design sync && brimlet design show && { ls design/pages || brimlet design create Cart; }'),
    run('brimlet design shot design/pages/cart.html --width 600 --height 400'),
    say('The cart is drawn.'),
  ]);
  const { id } = await call<{ id: string }>('conversations', { projectId });
  await call(`conversations/${id}/turn`, { prompt: 'Draw the cart', projectId, cwd });
  const picture = join(cwd, 'design/pages/cart.png');
  await expect.poll(() => existsSync(picture)).toBe(true);
  // In the colour of the brand, whose stylesheet the page names from the root of its app.
  const { width, height, data } = PNG.sync.read(readFileSync(picture));
  // The data holds four bytes for each pixel, starting at the top left, so the first three are
  // red, green and blue of that corner. The colour #1E7F4C is 0x1e, 0x7f, 0x4c. Width and height
  // are those given to the shot command.
  expect([width, height, ...data.subarray(0, 3)]).toEqual([600, 400, 0x1e, 0x7f, 0x4c]);

  const { pages } = await call<BoardRead>('design-pages');
  expect(pages).toMatchObject([{ title: 'Cart', syncs: true }]);
  const [{ file, path }] = pages as [BoardRead['pages'][0]];
  // Stays the first version for the whole test; each later state of the file is worked out from
  // it.
  const before = readFileSync(path, 'utf8');
  const edits = [{ nodeId: '1.0.0', tag: 'h1', originalText: 'Cart', text: 'Basket' }];
  const { reports } = await call<{ reports: EditReport[] }>('design-pages/edit', {
    projectId,
    files: [{ file, edits }],
  });
  expect(reports).toEqual([{ file, applied: 1, refused: [], changed: true }]);
  // Compares the whole file, so a change anywhere but in the heading would fail. The tag is part
  // of the search text because replace takes the first match, and "Cart" alone could hit an
  // earlier place.
  expect(readFileSync(path, 'utf8')).toBe(before.replace('<h1>Cart', '<h1>Basket'));

  // By hand: another heading and a note, which agents read.
  await app.page.goto(new URL(`/projects/${projectId}/home`, app.page.url()).href);
  await app.page.getByRole('link', { name: 'Design', exact: true }).click();
  const board = app.page.getByRole('region', { name: 'Design board' });
  await board.getByRole('button', { name: 'Cart', exact: true }).press('Enter');
  await board.press('n');
  await board.press('Enter');
  // Makes thirteen lines, more than the card can show. Typing a line break presses Enter, so the
  // note is finished with Control+Enter instead.
  await app.page.keyboard.type(`Show the sum${'\nand what it is made of'.repeat(12)}`);
  await app.page.keyboard.press('Control+Enter');
  // Its card holds less than that: all of it is there for who points at it.
  const note = board.getByRole('button', { name: /^Note: Show the sum/ });
  // The height of the text that is cut off, in pixels: 0 once all of it is visible.
  const hidden = () => note.locator('p').evaluate((text) => text.scrollHeight - text.clientHeight);
  expect(await hidden()).toBeGreaterThan(0);
  await note.hover();
  await expect.poll(hidden).toBe(0);
  await board.press('e');
  await app.page.getByRole('treeitem', { name: 'main main' }).press('ArrowRight');
  // Entries in the tree are named by their text and tag, so the name to look for changes with each
  // edit: "Basket h1" here, "Your basket h1" after saving.
  await app.page.getByRole('treeitem', { name: 'Basket h1' }).press('Enter');
  await app.page.getByLabel('Text of the element').fill('Your basket');
  await app.page.keyboard.press('Control+s');
  await app.page.getByText('Saved 1 change to 1 file.').waitFor();
  expect(readFileSync(path, 'utf8')).toBe(before.replace('<h1>Cart', '<h1>Your basket'));

  // Somebody else writes the same words meanwhile: whoever gives way to them goes on from there.
  await app.page.getByRole('treeitem', { name: 'Your basket h1' }).press('Enter');
  await app.page.getByLabel('Text of the element').fill('My basket');
  // Written between the edit and the save. The editor still starts from "Your basket" while the
  // file now says "Our basket", so the change no longer fits and has to be reported, not written
  // over the other text.
  writeFileSync(path, before.replace('<h1>Cart', '<h1>Our basket'));
  await app.page.keyboard.press('Control+s');
  await app.page.getByText('not all of your changes fit it any more').waitFor();
  await app.page.getByText('Your basket (h1), which you changed to: My basket').waitFor();
  await app.page.getByRole('treeitem', { name: 'main main' }).press('ArrowRight');
  await app.page.getByRole('treeitem', { name: 'Our basket h1' }).press('Enter');
  await app.page.getByLabel('Text of the element').fill('Your basket');
  // Others are shown what stands on the board, saved or not.
  await app.page.getByRole('button', { name: 'Share', exact: true }).click();
  await app.page.getByText('These are: Cart.').waitFor();
  await app.page.getByRole('button', { name: 'Save and share' }).click();
  await app.page.getByText('Saved 1 change to 1 file.').waitFor();
  expect(readFileSync(path, 'utf8')).toBe(before.replace('<h1>Cart', '<h1>Your basket'));
  const notes = async () => (await call<BoardRead>('design-pages')).annotations.notes;
  await expect.poll(notes).toMatchObject([{ text: expect.stringMatching(/^Show the sum/) }]);

  await app.page.getByText('The board is shared').waitFor();
  await app.page.keyboard.press('Escape');
  // Publishing again with nothing changed uploads no page and reuses the one from before. This
  // must wait for the message that the board is shared, or this call could be the one that
  // uploads.
  const shared = await call<PublishResult>('design-pages/publish', { projectId });
  expect(shared).toMatchObject({ boards: 1, uploaded: 0, reused: 1, skipped: [] });
  // Fetched from the test itself and not through the window, so the shared page has to open
  // without the app's session.
  const page = await (await fetch(`${app.cloud.url}/share/${shared.shareId}`)).text();
  expect(page).toContain('Cart');

  const filePath = join(app.home, 'brand.fig');
  writeFileSync(filePath, figFile());
  expect(await call(`projects/${projectId}/design/import`, { filePath })).toMatchObject({
    colors: [{ role: 'primary' }, { role: null }],
    fonts: ['Inter'],
  });

  // Whoever goes back in the middle of a text keeps it, and whoever quits in the middle of a note.
  await app.page.getByLabel('Text of the element').fill('My basket');
  await app.back();
  await app.page.getByRole('link', { name: 'Design', exact: true }).click();
  await app.page.getByText('1 unsaved change').waitFor();
  await board.focus();
  await board.press('n');
  await board.press('Enter');
  // The note is not finished with Control+Enter, so quitting has to save it. The file lies beside
  // the app's folder, in its parent, and is read only when the app has quit.
  await app.page.keyboard.type('Fewer colours');
  await app.quit();
  expect(readFileSync(join(dirname(cwd), 'design/canvas.json'), 'utf8')).toContain('Fewer colours');
});

test('an agent that follows the guide gives its owner variants to choose from, and a proposal laid out', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  // What lies in a temporary folder isn't kept as a result.
  const app = await launchApp({ path: [agents.bin], env: { BRIMLET_TEMPORARY: '/nowhere' } });
  // The app is stopped before the agents are removed, so that their folder doesn't vanish under a
  // running app.
  onTestFinished(async () => {
    await app.stop();
    agents.remove();
  });
  const { page } = app;
  const { project, computer } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const { id: appId } = await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' });
  const prepare = { projectId: project, webAppId: appId, appName: 'Shop' };
  const prepared = await page.evaluate(
    (body) => quarnApi.fetch({ path: 'app-folders/prepare', body }),
    prepare,
  );
  const { localPath: folder } = prepared.data as { localPath: string };
  const task = await computer('POST /quarn/project-tasks', { title: 'Menu' });
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });

  // Finds each example in the help text: a line that ends in .json, then everything from a line
  // with just an opening brace to the first closing brace that stands alone at the start of a
  // line. Inner braces are indented and don't end the match. The help is thus the test's data, and
  // an example the app can't show fails here.
  const examples = [...groupHelp(design).matchAll(/^(\S+\.json)\n(\{\n.*?\n\})$/gms)];
  // Files of the proposal keep their relative path and land where the agent works. The others go
  // into the app's folder: design/options.json becomes that path below it, where the studio's
  // choice is read back at the end.
  const files = examples.map(([, file = '', example = '']) =>
    write(file.startsWith('proposal/') ? file : join(folder, file), example),
  );
  const pages = ['menu', 'order'].map((name) => write(`proposal/${name}.html`, `<h1>${name}</h1>`));
  // The files have to be written before the loop runs, because the shell looks up the names in the
  // folder at that moment.
  agents.turn('claude', [
    ...files,
    ...pages,
    run('for file in proposal/*; do brimlet artifact add "$file"; done'),
    say('There are two variants, and a proposal.'),
  ]);
  await page.goto(new URL(`/projects/${project}/tasks?task=${task.id}`, page.url()).href);
  await page.getByRole('textbox', { name: 'Message' }).fill('Propose a menu');
  await page.keyboard.press('Enter');
  await page.getByText('There are two variants, and a proposal.').waitFor();
  await page.getByRole('button', { name: 'Open something else' }).click();
  await page.getByRole('menuitem', { name: 'Design' }).click();
  await page.getByRole('tab', { name: 'Proposal' }).click();
  await page.getByRole('region', { name: 'Flow' }).getByText('Add more').waitFor();
  await page.getByRole('region', { name: 'Screens' }).getByText('People pay when they collect.').waitFor();
  await page.getByText('What there is today, and what it costs.').waitFor();
  await app.screenshot('proposal');

  await page.goto(new URL(`/quarn/studio?project=${project}&webApp=${appId}&panel=options`, page.url()).href);
  await page.getByText('Warm and simple').waitFor();
  // There is a button for each variant. The first belongs to the one stored as "warm", which the
  // file must then name as chosen.
  await page.getByRole('button', { name: 'Pick this one' }).first().click();
  await page.getByRole('button', { name: 'Picked' }).waitFor();
  expect(readFileSync(join(folder, 'design/options.json'), 'utf8')).toContain('"chosen": "warm"');
  // The studio sets the app up, which is another journey's concern.
  await expect.poll(() => processesOf(app.home).join()).not.toContain('npm install');
  await app.quit();
});
