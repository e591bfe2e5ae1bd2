/*
 * Checks that long conversations stay readable, first in a task and then in a channel. Both tests
 * fill the history through computer before they open the page, then find their way by role and
 * text in the log. The first reads the newest answer, opens its folded parts and follows its
 * links, and after that scrolls up to load older messages while it measures that the row in view
 * doesn't move. The second jumps from a search result to a message far up.
 */
import { expect, test } from 'vitest';
import { type DrivenApp, launchApp } from '@/test/launch-app';

const card = (json: object) => `\`\`\`brimlet-card\n${JSON.stringify(json)}\n\`\`\``;

/**
 * Takes four pictures, two widths in two themes, and leaves the window at 1600 by 900 in the dark
 * theme. Whatever is measured afterwards is measured at that size.
 */
async function photograph(app: DrivenApp, name: string) {
  for (const width of [1280, 1600]) {
    await app.resize(width, 900);
    for (const theme of ['light', 'dark']) {
      await app.page.evaluate((value) => {
        document.documentElement.dataset.theme = value;
      }, theme);
      await app.page.waitForTimeout(300);
      await app.screenshot(`${name}-${width}-${theme}`);
    }
  }
}

test('a task’s conversation can be read: what was said, done and made, also long ago', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project, computer } = await app.signUp();
  const task = await computer('POST /quarn/project-tasks', { projectId: project, title: 'Opening hours' });
  const talk = `/quarn/conversations/${task.conversation_id}`;
  // The default stands for the whole second argument, not for single fields: whoever passes more
  // must bring a role along, as agent does.
  const say = (content: string, more: object = { role: 'user' }) =>
    computer(`POST ${talk}/messages`, { content, ...more });
  const agent = { role: 'assistant', sender: 'claude_code', agentType: 'claude_code', agentRole: 'web' };
  // What is in more is spread last, so it can replace the status: the failed test run below relies
  // on that.
  const step = (type: string, title: string, input: object, more: object = {}) =>
    computer(`POST ${talk}/steps`, { type, title, input, status: 'completed', ...more });

  // The steps of a plan that ran long ago stand above all that can be read at once.
  for (const title of ['Ask around', 'Write them down', 'Check them']) {
    const part = await computer('POST /quarn/project-tasks', { title, role: 'web', parentTaskId: task.id });
    for (const status of ['working', 'ready'])
      await computer(`POST /quarn/project-tasks/${part.id}/move`, { status });
  }
  for (let index = 1; index <= 70; index++) {
    // The 70 rounds make 140 messages, and three more follow, 143 in all. Answer 22 is the 44th,
    // so the last hundred begin with it and Question 22 falls outside. Adding or removing a
    // message here shifts that edge, and the row that is looked for after scrolling up has to
    // change with it.
    await say(`Question ${index}`);
    await say(`Answer ${index}`, agent);
  }
  // With it, what is read first begins between a question and its answer.
  await say('That was all.', agent);
  await say('Put the opening hours on the start page.');
  await step('tool_call', 'Read hours.csv', { tool: 'Read', file_path: 'hours.csv' });
  await step('file_edit', 'Edit footer.tsx', {
    file_path: 'footer.tsx',
    old_string: 'Soon',
    new_string: 'Open',
  });
  await step(
    'command',
    'Run the tests',
    { command: 'npm test' },
    { status: 'failed', output: { stdout: '1 failed' } },
  );
  await step('command', 'Run the tests again', { command: 'npm test' }, { output: { stdout: '12 passed' } });
  await computer(`POST ${talk}/artifacts`, {
    kind: 'pdf',
    location: 'local',
    title: 'Hours.pdf',
    localPath: '/x/hours.pdf',
  });
  // Each of the three snippets would set the page's title to its own number if it ran, so the
  // title tells whether one did. The last link is harmless and has to stay usable.
  const hostile =
    '<img src="/x" onerror="document.title=1"><script>document.title=2</script>[odd](javascript:document.title=3) [file](src/hours.ts:3)';
  // The comma after the title makes the request's JSON invalid, while the card before it is well
  // formed.
  await say(
    `The hours are on the start page.\n\n${hostile}\n\n${card({ kind: 'result', verdict: 'done', title: 'Hours are shown', changes: ['Footer', 'Start page'] })}\n\`\`\`brimlet-ask\n{"kind":"choice","title":"Which days?",}\n\`\`\`\nNEXT: Add holidays`,
    agent,
  );

  await page.goto(new URL(`/projects/${project}/tasks?task=${task.id}`, page.url()).href);
  const log = page.getByRole('log');
  const answer = log.getByRole('article').last();
  await answer.getByText('The hours are on the start page.').waitFor();
  // A question with a slip in it was announced, and is found by the words of its notice.
  await answer.getByRole('region', { name: 'The team has a request' }).waitFor();
  await photograph(app, 'reading');

  await answer.getByRole('button', { name: /looked at 1 thing/i }).click();
  await answer.getByRole('button', { name: 'Run the tests Failed' }).click();
  await answer.getByText('1 failed').waitFor();
  await answer.getByRole('button', { name: /What changed 2/ }).click();
  await photograph(app, 'reading-open');

  const title = await page.title();
  await answer.getByText('odd', { exact: true }).click();
  expect(await page.title()).toBe(title);
  await answer.getByRole('link', { name: 'file' }).click();
  await page
    .getByRole('dialog', { name: 'Open hours.ts' })
    .getByRole('button', { name: 'Open in desktop app' })
    .waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('tab', { name: 'Delivered' }).click();
  await page.getByRole('tabpanel', { name: 'Delivered' }).getByText('Hours.pdf').waitFor();

  // Older messages come in above; what is being read stays where it is.
  const scrollUp = () =>
    log.evaluate((element) => {
      // Without a wheel it would be a movement of the page's own, which may be taken back.
      element.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
      element.scrollTo(0, 0);
    });
  await scrollUp();
  await log.getByText('Answer 22', { exact: true }).waitFor();
  const place = async () => (await log.getByText('Answer 22', { exact: true }).boundingBox())?.y ?? 0;
  // Waits 50 milliseconds and then for the next animation frame, so that a layout change under way
  // has had a chance to reach the screen.
  const drawn = () => page.evaluate(() => new Promise((done) => setTimeout(requestAnimationFrame, 50, done)));
  // Pressed as soon as the view is drawn, while rows further down have yet to find their height.
  let before = await place();
  // NaN equals nothing, so the loop runs at least once. It ends when two readings in a row agree,
  // for example 212, 180, 180, and before then holds the settled position to compare with.
  for (let last = Number.NaN; last !== before; before = await place()) {
    last = before;
    await drawn();
  }
  await log.getByRole('region', { name: 'Ask around' }).waitFor();
  await log.getByRole('button', { name: 'Load earlier messages' }).click();
  // The log stood at the top, so a large scrollTop means that rows came in above and the view was
  // moved down by their height. The position is compared after that, with less than 3 pixels of
  // tolerance.
  await expect.poll(() => log.evaluate((element) => element.scrollTop)).toBeGreaterThan(1000);
  await drawn();
  await expect.poll(async () => Math.abs((await place()) - before)).toBeLessThan(3);
  await scrollUp();
  await log.getByText('Question 1', { exact: true }).waitFor();
  // The button goes as it is pressed. That doesn't stop the way to the end.
  await log.getByRole('button', { name: 'Latest' }).click();
  await log.getByText('Hours are shown').waitFor();
  await app.quit();
});

test('what is found in a channel is gone to, however long ago it was said', async () => {
  const app = await launchApp();
  const { page } = app;
  const { project, computer } = await app.signUp();
  const [channel] = await computer(`GET /quarn/project-channels?project=${project}`);
  for (let index = 1; index <= 120; index++) {
    await computer(`POST /quarn/project-channels/${channel.id}/messages`, { content: `Question ${index}.` });
  }
  await page.goto(new URL(`/projects/${project}/channel/${channel.id}`, page.url()).href);
  const log = page.getByRole('log');
  await log.getByText('Question 120.').waitFor();
  await page.getByRole('button', { name: 'Search this channel' }).click();
  // The full stop belongs to the search: without it the text would also match Question 30 to
  // Question 39, and the locators below would find several rows.
  await page.keyboard.type('Question 3.');
  await page.getByRole('dialog').getByRole('button', { name: 'Question 3.' }).click();
  // The short timeout makes a missing row fail quickly, and the catch below turns that into -1, so
  // polling goes on until the row is there and below the window's top edge.
  const place = async () => (await log.getByText('Question 3.').boundingBox({ timeout: 100 }))?.y;
  await expect.poll(() => place().catch(() => -1)).toBeGreaterThan(0);
  await app.quit();
});
