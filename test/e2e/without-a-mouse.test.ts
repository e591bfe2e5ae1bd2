/*
 * Takes one account by key presses from sign-up through an agent's question, two command
 * approvals, a planned shop, a published app and a workflow, once at a pace of 150 and once at 0.
 * `heard` collects what is announced; `hears` waits for a text and enters it in `news`, which is
 * checked again at the end. Scripted `claude` turns play the agent, and two of them wait for the
 * test, one at `pause` and one for a file. The steps build on each other: each begins where the
 * one before left the page and its focus.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { QUESTIONNAIRE } from '@/src/components/onboarding/questionnaire-steps';
import { daemonClient } from '@/test/daemon-client';
import { fakeAgents, pause, run, say } from '@/test/fake-agents';
import { hear } from '@/test/heard';
import { keyboardOf } from '@/test/keyboard';
import { launchApp } from '@/test/launch-app';

test.each([
  ['at a person’s pace', 150],
  ['as fast as keys can follow each other', 0],
])('from the first sign-up to a published app with the keyboard alone, %s, and by ear', async (_, pace) => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  // Registered before the first step, so it also runs when a step fails. The app is stopped before
  // its fake tools are removed.
  onTestFinished(async () => {
    await app.stop();
    agents.remove();
  });
  const { page } = app;
  const heard = await hear(page);
  const { press, type, goTo, use } = keyboardOf(page, pace);
  const button = (name: string | RegExp) => page.getByRole('button', { name });
  const link = (name: string | RegExp) => page.getByRole('link', { name });
  const message = page.getByRole('textbox', { name: 'Message' });
  const news: string[] = [];
  const times = (text: string) => heard.filter((one) => one === text).length;
  // Waits until the text was heard exactly once. A second time makes it fail, here or at the end,
  // so one text can't be expected twice on this journey.
  const hears = (text: string) => {
    news.push(text);
    return expect.poll(() => times(text), { message: `heard “${text}”` }).toBe(1);
  };

  await use(page.getByRole('button', { name: 'Sign up', exact: true }));
  // Keys go wherever the focus is, so the test waits until the field has it by itself before it
  // types. The same `:focus` condition guards the later fields that are typed into without `goTo`.
  await page.getByLabel('Email').and(page.locator(':focus')).waitFor();
  await type('grace@example.com');
  await press('Enter');
  await goTo(page.getByLabel('Full Name'));
  await type('Grace');
  // Both fields after the name get the same password, and the sign-in below types it once more, so
  // the three must agree.
  for (let field = 0; field < 2; field++) {
    await press('Tab');
    await type('secret-2');
  }
  await press('Enter');
  await page.getByText('Please verify your email').waitFor();
  await page.getByLabel('Password').and(page.locator(':focus')).waitFor();
  await type('secret-2');
  await press('Enter');
  // Each question has to put the focus on one of its buttons, which Enter then takes. Finding the
  // group by its question keeps a fast Enter from going to the one before.
  for (const { question } of QUESTIONNAIRE) {
    await page.getByRole('group', { name: question }).locator('button:focus').waitFor();
    await press('Enter');
  }
  await page
    .getByRole('textbox', { name: 'Anything else we should know?' })
    .and(page.locator(':focus'))
    .waitFor();
  await use(button('Save answers'));
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.locator('main:focus, main :focus').first().waitFor();

  // The question comes while one is somewhere else, and is told there.
  agents.turn(
    'claude',
    [
      pause(),
      run('brimlet ask "**Which size?**" --type input > ~/size.txt'),
      say('The cake is in the oven.'),
    ],
    { when: 'Bake a cake' },
  );
  // The turn above stops at its `pause()` as soon as the message is sent, which leaves time to go
  // to another page before the question is asked.
  await press('Control+n');
  await page.waitForURL(/\/projects\/[^/]+\/home/);
  await message.and(page.locator(':focus')).waitFor();
  await type('Bake a cake');
  await press('Enter');
  await page.waitForURL(/\/channel\//);
  await use(link('Team'), 'Shift+Tab');
  await hears('Team – Brimlet');
  // Called after the other page was announced. The turn now goes on to `brimlet ask`, and its
  // closing words come only after that command has ended.
  agents.goOn();
  // The question was asked as `**Which size?**`; what is heard has no asterisks.
  await hears('Claude Code has a question: Which size?');
  await use(link(/^general/), 'Shift+Tab');
  await page.getByText('Enter answers it').waitFor();
  await goTo(message);
  await type('Large');
  await press('Enter');

  await page.getByRole('log').getByText('The cake is in the oven.').waitFor();
  // The output of `ask` went into this file, so the typed answer did reach the command that waited
  // for it.
  expect(readFileSync(join(app.home, 'size.txt'), 'utf8')).toBe('Large\n');

  // Whoever goes on to "Deny" denies, however quickly. A key that may have been meant for another window answers nothing.
  const agent = daemonClient(JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8')));
  const wants = (name: string) => agent.post('/v1/tool/runCommand', { command: `echo ${name}` });
  // The request is left unawaited, because its reply comes with the decision. Awaiting it here
  // would stop the test before it could reach the window in which to decide.
  const [denied, hud] = [wants('denied'), await app.window('/approval-hud')];
  const hudKeys = keyboardOf(hud, pace);
  const card = hud.getByRole('alertdialog');
  await card.filter({ hasText: 'echo denied' }).waitFor();
  // Reads the text that `aria-describedby` points to, so the command has to be part of the card's
  // description and not just visible somewhere on it.
  const description = card.evaluate(
    (one) => document.getElementById(one.getAttribute('aria-describedby')!)?.textContent,
  );
  expect(await description).toContain('echo denied');
  await hudKeys.press('Tab', 'Tab');
  // Both keys are sent without a pause right after the Tabs, and the card must still be there.
  // After 1,100 ms the same Enter decides, so that wait has to outlast the time in which the card
  // ignores keys.
  await Promise.all(['a', 'Enter'].map((key) => hud.keyboard.press(key)));
  expect(await card.count()).toBe(1);
  await hud.waitForTimeout(1_100);
  await hudKeys.press('Enter');
  // Two Tabs led to the button that denies, and the request ends with 423. One Tab below leads to
  // the button that approves, and that request ends with 200.
  expect((await denied).status).toBe(423);
  const approved = wants('approved');
  await card.filter({ hasText: 'echo approved' }).waitFor();
  await hudKeys.press('Tab');
  await hud.waitForTimeout(1_100);
  await hudKeys.press('Enter');
  expect((await approved).status).toBe(200);

  agents.turn(
    'claude',
    [
      run('brimlet task create "Online shop" --detail "A page that sells cakes"'),
      run('brimlet task subtask add "Build the page" --task MFP-1 --role web --detail "One page"'),
      say('I planned the shop.'),
    ],
    { when: 'Sell my cakes' },
  );
  // The work is finished in the moment in which its page is left.
  const left = join(app.home, 'left');
  // The shell looks for the file every 0.02 seconds and ends the task once it is there, so the
  // test itself picks the moment.
  const sold = run(`until [ -e '${left}' ]; do sleep 0.02; done; brimlet task done "It sells cakes."`);
  agents.turn('claude', [sold], { when: 'Build the page' });
  await goTo(message);
  await type('Sell my cakes');
  await press('Enter');
  await use(page.getByRole('region', { name: 'Online shop' }).getByRole('link'), 'Shift+Tab');
  await use(page.getByRole('region', { name: 'The plan' }).getByRole('button', { name: 'Approve' }));
  await hears('“Online shop” is approved.');
  await goTo(link('Home'), 'Shift+Tab');
  // Written when the focus is already on the link and before Enter follows it, so that the end of
  // the work and the change of page fall together.
  writeFileSync(left, '');
  await press('Enter');
  await hears('Finished work waits for you: Online shop');
  await use(link('Open: Online shop'));
  await use(button('Accept'));
  await page.getByRole('status').getByText('Completed').waitFor();
  await hears('“Online shop” is accepted.');

  // What the new app begins with needs packages from elsewhere.
  const shows = run('ls -A | grep -v "^\\.\\|^AGENTS" | xargs rm -rf && echo "<h1>Cakes</h1>" > index.html');
  // The command above empties the folder but for dot files and names that begin with AGENTS, then
  // writes a single page that needs no packages.
  agents.turn('claude', [shows, say('The page shows your cakes.')], { when: 'Show my cakes' });
  await use(button('New app'), 'Shift+Tab');
  await use(button(/^Web app/));
  await type('Cake shop');
  await press('Enter');
  await page.waitForURL(/\/quarn\/studio\?/);
  await message.and(page.locator(':focus')).waitFor();
  await type('Show my cakes');
  await press('Enter');
  await page.getByText('The page shows your cakes.').first().waitFor();
  await use(button('Publish to the test site').first());
  await page.getByRole('status').filter({ hasText: 'On the test site' }).first().waitFor();

  await use(link('Automations'), 'Shift+Tab');
  await use(button('New workflow'));
  await page.getByRole('dialog').getByLabel('Name').and(page.locator(':focus')).waitFor();
  await type('Double it');
  await press('Enter');
  // The search box has to take the focus by itself. The button is matched by how its name begins,
  // since more text may follow the kind.
  const add = async (kind: string) => {
    await page.getByRole('searchbox', { name: 'Search nodes' }).and(page.locator(':focus')).waitFor();
    await type(kind);
    await use(page.getByRole('dialog').getByRole('button', { name: new RegExp(`^${kind}`) }));
  };
  await use(button('Add the first node'));
  await add('JavaScript');
  const editor = page.locator('.cm-content');
  await editor.and(page.locator(':focus')).waitFor();
  await type('return 2;');
  // In CodeMirror, Escape lets the next Tab move the focus on instead of being taken by the
  // editor. The count of 0 below shows that the keyboard got out.
  await press('Escape', 'Tab');
  expect(await editor.and(page.locator(':focus')).count()).toBe(0);
  await use(button('Add node'), 'Shift+Tab');
  await add('Mapping');
  // The name of a node tells where it leads. It is "JavaScript" alone after the disconnect and
  // names Mapping again after the connect, so both changes can be followed without seeing the
  // lines.
  await use(page.getByRole('group', { name: /^JavaScript.* leads to Mapping/ }), 'Shift+Tab');
  await editor.and(page.locator(':focus')).waitFor();
  await press('Escape');
  await use(button('Disconnect Mapping'));
  await page.getByRole('group', { name: /^JavaScript$/ }).waitFor();
  await use(button('Connect to a node'));
  await page.getByRole('menuitem', { name: 'Mapping' }).and(page.locator(':focus')).waitFor();
  await press('Enter');
  await page.getByRole('group', { name: /^JavaScript.* leads to Mapping/ }).waitFor();

  // `hears` looked at one moment only; this finds a text that was repeated later.
  expect(news.filter((text) => times(text) !== 1)).toEqual([]);
  // Nothing heard may be a bare number or time, such as "12s" or "3:05", or hold the beginning of
  // a UUID.
  expect(heard.filter((text) => /^\W*\d[\d\W]*(?:s|min|h)?$|[\da-f]{8}-[\da-f]{4}-/i.test(text))).toEqual([]);
});
