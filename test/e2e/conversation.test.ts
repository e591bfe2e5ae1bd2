/*
 * Plays whole conversations between an owner and scripted agents in the launched app, from the
 * first message to what is left when the work is done. Each test first lays down the agent's
 * turns, then starts the app with the agents' folder on its path, and then types, presses and
 * waits as a person would. A turn that pauses is let go by the test once the state in between has
 * been seen. Results are read from the window, from the prompts the agents got, from files they
 * wrote and from the account's own data.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { fakeAgents, hang, pause, run, say, write } from '@/test/fake-agents';
import { hear } from '@/test/heard';
import { launchApp } from '@/test/launch-app';

/**
 * Leaves the focus in the message field, which callers count on: they go on with bare key presses
 * that name no field. The dialog has to be gone before the shortcut is pressed, or the keys could
 * land in it.
 */
async function openChannel(page: Page) {
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+k');
  await page.getByRole('option', { name: /general/ }).click();
  await page.waitForURL(/\/channel\//);
  await page.getByRole('textbox', { name: 'Message' }).click();
}

/** Attaches files of this computer, which Playwright's own call hands over without the place where they lie. */
async function attach(page: Page, files: string[]) {
  // Node ids hold only within the session that handed them out, so the document, the search and
  // the setting of the files all go through this one.
  const browser = await page.context().newCDPSession(page);
  const { root } = await browser.send('DOM.getDocument');
  const field = { nodeId: root.nodeId, selector: 'input[aria-label="Attach files"]' };
  const { nodeId } = await browser.send('DOM.querySelector', field);
  await browser.send('DOM.setFileInputFiles', { nodeId, files });
}

/**
 * Builds a fenced block with the tag behind "brimlet-" and the fields as JSON on a single line.
 * Line breaks inside a value are escaped, so no value can end the fence early.
 */
const block = (tag: 'ask' | 'card', fields: object) =>
  `\`\`\`brimlet-${tag}\n${JSON.stringify(fields)}\n\`\`\``;

test('in a channel: a turn and its steps, questions by keyboard, a made file, a stop, and what waited for it', async () => {
  const agents = fakeAgents();
  // Registered at once, so the folder of the agents is also removed when a later expectation
  // fails.
  onTestFinished(agents.remove);
  const reply = [
    'The menu is written. Two things before I go on.',
    block('card', { kind: 'file', title: 'The menu', path: 'menu.md' }),
    block('ask', { kind: 'choice', title: 'When is the café open?', choices: ['On weekdays', 'Every day'] }),
    block('ask', { kind: 'question', title: 'What is the soup today?' }),
  ].join('\n\n');
  const doc = 'brimlet doc create "Before we open" --markdown "- [ ] Print the menu"';
  // The document is only created if the board command succeeded, so the records looked for later
  // stand for both commands.
  const note = run(`brimlet board create "Buy leeks" --description "Ten" && ${doc}`);
  agents.turn('claude', [write('menu.md', '# Menu'), note, pause(), say(reply)], { when: 'Write our menu' });
  // The inner command takes the first word of the document list as the id. That works while there
  // is one document; with two, both ids would end up in the same argument.
  const revised = run(
    'brimlet doc update "$(brimlet doc list | cut -d" " -f1)" --markdown "- [ ] Buy leeks"',
  );
  agents.turn('claude', [revised, say('Leek soup, every day.')], { when: 'Leek' });
  // So long that what stands above it goes out of view.
  const bread = '- Bread\n'.repeat(60);
  // The command prints the answer it was given, and the redirection keeps it in hours.txt, in the
  // folder the agent runs in. The test reads that file to see what the agent really received.
  const ask = run('brimlet ask "When do you open?" --type input > hours.txt');
  agents.turn('claude', [ask, say(`The bakery opens as you said.\n\n${bread}`)], { when: 'Open the bakery' });
  // The sleep keeps this turn busy, so that the next message has to wait and there is something to
  // stop.
  agents.turn('claude', [say('I start with the door.'), run('sleep 60')], { when: 'Paint it blue' });
  agents.turn('claude', [say('The windows are clean.')], { when: 'clean the windows' });

  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const account = await app.signUp();
  await openChannel(page);
  const log = page.getByRole('log');
  // Listening starts before the first message, because the count near the end covers the answers
  // of the whole test.
  const heard = await hear(page);

  // A file that is gone by now stops the message, which goes out without it.
  const [recipes = '', gone = ''] = ['recipes.txt', 'gone.txt'].map((name) => join(app.home, name));
  for (const file of [recipes, gone]) writeFileSync(file, 'Soup');
  await attach(page, [recipes, gone]);
  // The file must have been taken in before it is deleted, or this would test attaching a missing
  // file and not one that vanishes before sending.
  await page.getByRole('button', { name: 'Remove gone.txt' }).waitFor();
  rmSync(gone);
  await page.keyboard.type('Write our menu');
  await page.keyboard.press('Enter');
  const refusal = page.getByText('“gone.txt” can’t be read.');
  await refusal.waitFor();
  await page.getByRole('button', { name: 'Remove gone.txt' }).click();
  await refusal.waitFor({ state: 'detached' });
  // Pressed on the field and not on the page, since the click on the remove button may have taken
  // the focus away.
  await page.getByRole('textbox', { name: 'Message' }).press('Enter');
  await log.getByRole('button', { name: 'Stop' }).waitFor();
  await log.getByText('Update menu.md').waitFor();
  // The prompt lists an attached file as a line with a dash and its full path.
  expect(agents.calls('claude').find(({ prompt }) => prompt?.includes('Write our menu'))?.prompt).toContain(
    `- ${recipes}\n`,
  );
  // What comes in from now on is read aloud.
  const readAloud = page.locator('[role=log]:not([aria-live=off])');
  await readAloud.waitFor();
  agents.goOn();

  const form = page.getByRole('form', { name: '2 questions for you' });
  // Questions wait until the agent has finished its turn.
  const radio = form.getByRole('radio').first();
  await expect.poll(() => radio.isEnabled()).toBe(true);
  await radio.focus();
  // From the first radio button the arrow moves to the second and picks it, which is "Every day".
  // The prompt that the agent gets is searched for these words below.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await form.getByText('Question 2 of 2').waitFor();
  await page.keyboard.type('Leek');
  await page.keyboard.press('Enter');
  await log.getByText('Leek soup, every day.').waitFor();
  // Both answers go out together when the last question is answered. Had each been sent by itself,
  // or the form twice, the agent could have been asked more than once with these words.
  expect(agents.calls('claude').filter(({ prompt }) => prompt?.includes('Every day'))).toHaveLength(1);

  // As its turn ends the log moves, and a press can miss what it was meant for.
  await log.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await log.getByRole('button', { name: /^The menu/ }).click();
  await page
    .getByRole('dialog', { name: /^Open/ })
    .getByRole('button', { name: 'Open in desktop app' })
    .waitFor();
  await page.keyboard.press('Escape');

  // What an agent has written down, or revised, is read from beside its words.
  const records = log.getByRole('list', { name: 'Records' });
  await records.filter({ hasText: 'Wrote a document: Before we open' }).waitFor();
  await records
    .filter({ hasText: 'Updated document: Before we open' })
    .getByRole('button', { name: 'Open in Docs' })
    .click();
  const text = page.getByRole('textbox', { name: 'Text' });
  await text.getByText('Buy leeks').waitFor();
  await text.getByRole('checkbox').waitFor();
  await app.back();
  await records.getByRole('button', { name: 'Open the board' }).click();
  await page.getByRole('article').getByRole('button', { name: 'Buy leeks' }).waitFor();
  await app.back();
  // The log must be live again before the next message. An answer that came in earlier would go
  // unheard, and its count at the end would be 0 instead of 1.
  await readAloud.waitFor();

  // What is written while an agent waits for an answer is that answer, and waits for nobody.
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('Open the bakery');
  await page.keyboard.press('Enter');
  await page.getByText('Enter answers it').waitFor();
  await page.keyboard.type('At 8');
  await page.keyboard.press('Enter');
  await log.getByText('The bakery opens as you said.').waitFor();
  await log.getByText('At 8', { exact: true }).waitFor();
  // The call tells which folder the agent ran in, and that is where the redirection put the file.
  const { cwd } = agents.calls('claude').findLast(({ prompt }) => prompt.includes('Open the bakery'))!;
  expect(readFileSync(join(cwd, 'hours.txt'), 'utf8')).toBe('At 8\n');

  await page.keyboard.type('Paint it blue');
  await page.keyboard.press('Enter');
  await log.getByText('I start with the door.').waitFor();
  // A Playwright locator that fits two elements makes the wait fail, so this also checks that the
  // text stands there a single time.
  await log.getByText('Wait a moment').waitFor(); // Named once.
  await page.keyboard.type('Then clean the windows');
  await page.keyboard.press('Enter');
  const waiting = page.getByRole('list', { name: 'Waiting to be sent' });
  await waiting.getByText('Then clean the windows').waitFor();
  // Taking a message back moves its text into the field. Sending it again from there has to put it
  // back in the list, as the agent is still busy.
  await waiting.getByRole('button', { name: 'Take this message back' }).click();
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.getByText('Then clean the windows').waitFor();
  await field.press('Enter');
  await waiting.waitFor();
  await log.getByRole('button', { name: 'Stop' }).click();
  const answers = ['The menu is written.', 'Leek soup, every day.', 'The bakery opens as you said.'];
  // Each answer must have been read aloud exactly once: 0 would mean that it was missed, 2 that it
  // was repeated when the log was drawn again.
  expect(answers.map((answer) => heard.filter((text) => text.includes(answer)).length)).toEqual([1, 1, 1]);
  // What waits goes out once the agent is done, whichever page is open then.
  await page.getByRole('link', { name: 'Settings' }).click();
  const [channel] = await account.page(`GET /projects/${account.project}/channels`);
  // Asks the account for the messages, since the page with the log has been left by now.
  const said = async () => {
    const messages = `GET /projects/${account.project}/channels/${channel.id}/messages`;
    return (await account.page(messages)).data.map(({ content }: { content: string }) => content);
  };
  await expect.poll(said).toContain('The windows are clean.');
  await app.quit();
});

test('a plan is filed in a channel, approved with one press, stopped, resumed and accepted on its page', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  // The subtasks name their task as MFP-1, the number the first command is expected to get in a
  // fresh account. Another task created earlier in this test would take that number.
  agents.turn(
    'claude',
    [
      run('brimlet task create "Online shop" --detail "A page that sells cakes"'),
      run('brimlet task subtask add "Build the page" --task MFP-1 --role web --detail "One page"'),
      run('brimlet task subtask add "Try the page" --task MFP-1 --role qa --detail "Buy a cake"'),
      say('I planned the shop.'),
    ],
    { when: 'Sell my cakes' },
  );
  const builds = [
    write('index.html', '<h1>Cakes</h1>'),
    pause(),
    run('brimlet task done "It sells cakes."'),
    say(block('card', { kind: 'result', verdict: 'partial', title: 'Cakes can be ordered' })),
  ];
  // Two turns are laid down for the same words. The first speaks and then hangs until the owner
  // stops it; the second is the one that does the work after "Resume". Swapping them would leave
  // nothing to stop and a resumed turn that never ends.
  agents.turn('claude', [say('I bake a page.'), hang()], { when: 'Build the page' });
  agents.turn('claude', builds, { when: 'Build the page' });
  const tries = [
    run('brimlet doc create "How to order" --markdown "Press the cake."'),
    run('brimlet task done "A cake was bought."'),
  ];
  agents.turn('claude', tries, { when: 'Try the page' });

  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  await app.signUp();
  await openChannel(page);
  await page.keyboard.type('Sell my cakes online');
  await page.keyboard.press('Enter');

  const card = page.getByRole('region', { name: 'Online shop' });
  await card.getByText('Review the plan to start the work').waitFor();
  await card.getByRole('link').click();
  const plan = page.getByRole('region', { name: 'The plan' });
  await plan.getByText('Try the page').waitFor();
  // The words of the channel must be gone first, since the steps below search the whole page.
  await page.getByText('I planned the shop.').waitFor({ state: 'detached' });
  // Whoever puts it off can have it back.
  await plan.getByRole('button', { name: 'Not now' }).click();
  await page.getByRole('button', { name: 'Approve the plan' }).click();

  const state = page.getByRole('status');
  await page.getByRole('log').getByText('I bake a page.').waitFor();
  // What is wanted still stands above.
  await page.getByRole('log').getByText('A page that sells cakes').waitFor();
  await page.getByRole('button', { name: 'Stop this subtask' }).click();
  await page.getByText('Stopped by you', { exact: true }).waitFor();
  // Whoever comes back can go on, in one place.
  await page.reload();
  await page.getByRole('button', { name: 'Resume' }).click();
  await state.getByText('Working on “Build the page”').waitFor();
  // The pattern names each label under which going on could be offered, so a second button with
  // other words would be noticed as well.
  await page
    .getByRole('button', { name: /^(Continue|Resume|Start it again)$/ })
    .waitFor({ state: 'detached' });
  // Only now may the build go on: the state "Working on" had to be seen first, and it would pass
  // quickly if the turn didn't pause.
  agents.goOn();
  await state.getByText('Ready to review').waitFor();
  await page.getByRole('log').getByText('A cake was bought.').waitFor();
  await page.getByRole('log').getByText('Cakes can be ordered').waitFor();
  // Nobody of the team said it.
  const news = page.getByRole('article').filter({ hasText: 'Every step is done.' });
  await news.getByText('Brimlet', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Accept' }).click();
  await state.getByText('Completed').waitFor();

  // A text is as much of a result as a file is, and is read where documents are.
  await page.getByRole('tab', { name: 'Delivered' }).click();
  const delivered = page.getByRole('tabpanel', { name: 'Delivered' });
  await delivered.getByRole('button', { name: 'index.html' }).waitFor();
  await delivered.getByRole('button', { name: 'How to order' }).click();
  const text = page.getByRole('textbox', { name: 'Text' });
  await text.getByText('Press the cake.').waitFor();
  await page.getByRole('link', { name: 'Home', exact: true }).click();
  // The two items are the file of the first subtask, index.html, and the document of the second,
  // "How to order".
  await page.getByRole('button', { name: 'Online shop 2 items' }).click();
  await page.getByRole('button', { name: 'Open How to order' }).click();
  await text.getByText('Press the cake.').waitFor();
  await app.back();
  await app.back();

  // What the cloud refuses goes back to its writer, with the reason.
  const error = { code: 'bad_request', message: 'This message is too long. Shorten it.' };
  // One sending to a path that ends in /messages is refused with this reason. The same object
  // supplies the text that the window is expected to show.
  app.cloud.faults.add({ method: 'POST', path: '*/messages', status: 400, body: { error }, times: 1 });
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.fill('Bake a pie, too');
  await field.press('Enter');
  await page.getByText(error.message).waitFor();
  await field.getByText('Bake a pie, too').waitFor();
  await app.screenshot('refused-message');
  // The refused message is back in the field, so no agent may have been asked about it.
  expect(agents.calls('claude').some(({ prompt }) => prompt?.includes('Bake a pie'))).toBe(false);
  await app.quit();
});

test('nothing gets lost in a talk: requests from the home page, a key beside a new app, a sign-in', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const bakes = ['bread', 'cake', 'pie'];
  for (const [index, what] of bakes.entries()) {
    // Only the first request is held up. While the bread is in the oven, the cake and the pie have
    // to wait in line, which is the state the test wants to see.
    const work = index === 0 ? [say('I heat the oven.'), pause()] : [];
    agents.turn('claude', [...work, say(`The ${what} is done.`)], { when: `Bake a ${what}` });
  }
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { computer, project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const go = (path: string) => page.goto(new URL(`/projects/${project}/${path}`, page.url()).href);
  for (const what of bakes) {
    await go('home');
    await page.getByRole('textbox', { name: 'Message' }).fill(`Bake a ${what}`);
    await page.keyboard.press('Enter');
    // Waits until the app has moved to the channel, since loading the home page again too early
    // could cut off the sending.
    await page.waitForURL(/\/channel\//);
  }
  const log = page.getByRole('log');
  await page.getByRole('list', { name: 'Waiting to be sent' }).getByText('Bake a pie').waitFor();
  await app.screenshot('talk-waiting');
  agents.goOn();
  await log.getByText('The pie is done.').waitFor();
  const said = (await log.innerText()).match(/Bake a \w+|The \w+ is done\./g);
  expect(said).toEqual(bakes.flatMap((what) => [`Bake a ${what}`, `The ${what} is done.`]));

  const asks = [
    block('ask', { kind: 'create_app', title: 'Add the shop', appType: 'web', appName: 'Shop' }),
    block('ask', { kind: 'secret', key: 'PAY_KEY' }),
  ];
  // One turn leaves three things open at once: a sign-in to Gmail, an app to add and a key to
  // enter. The two turns after it are tied to words the agent gets when the app has been added and
  // when the key has been set.
  agents.turn('claude', [run('brimlet connection connect gmail'), say(asks.join('\n\n'))], {
    when: 'Sell it',
  });
  agents.turn('claude', [say('I go on.')], { when: 'is there now' });
  agents.turn('claude', [say('All is set.')], { when: 'PAY_KEY is set' });
  const task = await computer('POST /quarn/project-tasks', { title: 'Shop' });
  await go(`tasks?task=${task.id}`);
  await page.getByRole('textbox', { name: 'Message' }).fill('Sell it');
  await page.keyboard.press('Enter');
  // Nobody leaves before they see that it went out.
  await log.getByText('Sell it').waitFor();
  const other = await computer('POST /quarn/project-tasks', { title: 'Other' });
  await go(`tasks?task=${other.id}`);
  // The turn gets time to end while another task is open. Nothing on this page tells when that
  // happens, so the wait is a fixed one.
  await page.waitForTimeout(3_000);
  await go(`tasks?task=${task.id}`);
  await log.getByText('Finish connecting Gmail').waitFor();
  await app.screenshot('talk-asks');
  await log.getByRole('button', { name: 'Add the app' }).click();
  await log.getByText('I go on.').waitFor();
  await app.screenshot('talk-asks-left');
  await log.getByRole('textbox', { name: 'PAY_KEY' }).fill('sk_test');
  await app.screenshot('talk-asks-key');
  await log.getByRole('button', { name: 'Send answer' }).click();
  await log.getByText('All is set.').waitFor();
  // The key has to end up with the app that was added from the same message, although that app did
  // not exist yet when the key was asked for. Only the name of the key is compared, not its value.
  const [shop] = await computer(`GET /quarn/apps?project=${project}`);
  const online = await computer(`GET /quarn/projects/${project}/env?webAppId=${shop.id}`);
  expect(online).toContainEqual(expect.objectContaining({ key: 'PAY_KEY' }));
  await app.screenshot('talk-asks-none');
  await app.quit();
});

test('a message that finds no agent stays where it was written, and is answered once there is one', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  agents.turn('claude', [say('The bread is done.')]);
  const away = `${agents.bin}-away`;
  // The path given to the app names a folder that isn't there at launch. It gets its name back
  // further down, while the app is running.
  renameSync(agents.bin, away);
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.goto(new URL(`/projects/${project}/home`, page.url()).href);
  await page.getByRole('textbox', { name: 'Message' }).fill('Bake a bread');
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/channel\//);
  const unanswered = page.getByRole('list', { name: 'Without an answer' });
  await unanswered.getByText('Bake a bread').waitFor();
  await app.screenshot('talk-no-answer');
  renameSync(away, agents.bin);
  // What was found out a moment ago still holds.
  await page.waitForTimeout(5_000);
  await unanswered.getByRole('button', { name: 'Ask again' }).click();
  await page.getByRole('log').getByText('The bread is done.').waitFor();
  await unanswered.waitFor({ state: 'detached' });
  await app.quit();
});

test('whoever answers from the command center types into the answer, and stops nobody', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  agents.turn('claude', [run('brimlet ask "How many chairs?" --type input > chairs.txt'), say('Counted.')]);
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await openChannel(page);
  // Kept for the way back, and as the base for the address of the other page.
  const channel = page.url();
  await page.keyboard.type('Count the chairs');
  await page.keyboard.press('Enter');
  // The question can stand in more than one place, and a wait on several matches would fail
  // without picking one.
  await page.getByText('How many chairs?').first().waitFor();
  await page.goto(new URL(`/projects/${project}/memory`, channel).href);
  await page.getByRole('button', { name: 'Open command center' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Answer' }).click();
  // Waits until the answer field has the focus, as the bare key presses that follow go wherever
  // the focus is.
  await page.getByRole('textbox', { name: 'Your answer' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('3');
  await page.keyboard.press('Enter');
  await page.goto(channel);
  // The agent says this only after its question has returned, so the turn went on with the answer
  // and was not stopped by it.
  await page.getByText('Counted.').waitFor();
  await app.quit();
  agents.remove();
});
