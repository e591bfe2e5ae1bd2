/*
 * Drives the pages of one project: home, board, team, memory and videos. Each test starts its own
 * app with fake agents and a new account, prepares part of its data straight through the API and
 * then looks at it or changes it as the owner would. Where a page could show a change before it is
 * stored, the cloud is asked as well. Some requests are refused or lose their answer on purpose,
 * and others are counted to see that nothing is read too early.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type FakeAgents, fakeAgents, hang, run, say } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';

/**
 * Starts an app that finds the given fake agents, signs up and leaves the first dialog. The caller
 * makes the agents and sees to their removal.
 */
async function open(agents: FakeAgents) {
  const app = await launchApp({ path: [agents.bin] });
  const account = await app.signUp();
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  // Loads the page anew, so whatever was held in its memory alone is gone afterwards.
  const go = (surface: string) =>
    app.page.goto(new URL(`/projects/${account.project}/${surface}`, app.page.url()).href);
  return { app, account, go, page: app.page };
}

/**
 * Without exact, a name would also match regions that merely contain it.
 */
const column = ({ page }: DrivenApp, name: string) => page.getByRole('region', { name, exact: true });

test('a request goes from the project’s home to its team, and tasks move over the board', async () => {
  const agents = fakeAgents();
  // Registered before the app starts, so the fakes are removed even when the test fails halfway.
  onTestFinished(agents.remove);
  const { app, account, go, page } = await open(agents);
  agents.turn('claude', [say('I plan a checkout.')]);
  await go('home');
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.fill('We need a checkout');
  // What wasn't sent waits where it was written.
  await go('boards');
  await go('home');
  // The text may be put back a moment after the page has loaded, so it is polled.
  await expect.poll(() => message.textContent()).toBe('We need a checkout');
  await message.press('Enter');
  await page.waitForURL(/\/channel\//);
  await page.getByText('I plan a checkout.').waitFor();

  await go('boards');
  await page.getByRole('button', { name: 'New task' }).click();
  const add = 'brimlet task subtask add "Ask the shop" --role web';
  // The words "Plan the task" are not typed by the test: they have to come from the prompt that
  // the app writes for a new task.
  agents.turn('claude', [run(add), say('Planned.')], { when: 'Plan the task' });
  await page.getByRole('textbox', { name: 'What should change?' }).fill('Show the opening hours');
  await page.keyboard.press('Enter');
  const filed = column(app, 'Awaiting approval').filter({ hasText: 'Show the opening hours' });
  await filed.getByText('1 subtask proposed. Nothing running.').waitFor();

  const { computer } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Paint it blue' });
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });
  await go('boards');
  // The task filed above still awaits approval, so the approved one is the single card in this
  // column.
  const card = column(app, 'To do').getByRole('article');
  const target = (await column(app, 'Working').boundingBox())!;
  await card.hover();
  await page.mouse.down();
  // The pointer travels in eight moves, as a drag is recognised by movement. With the column at
  // 600, 200 it ends at 610, 280, inside the column.
  await page.mouse.move(target.x + 10, target.y + 80, { steps: 8 });
  // The card is let go after the board has named the column; sooner, it could fall where it came
  // from.
  await page.getByText('Over Working.').waitFor();
  await page.mouse.up();
  await column(app, 'Working').getByText('Paint it blue').waitFor();

  // Lifts the card with the keyboard and returns when the board is ready for arrows. The card has
  // to stand in the column that is passed.
  const pickUp = async (from: string) => {
    await column(app, from).getByRole('link', { name: 'Paint it blue' }).focus();
    await page.keyboard.press('Space');
    await page.getByText(`Over ${from}.`).waitFor();
    // The board listens for arrows one turn after it has picked a card up: sooner than any hand, not than a test.
    await page.evaluate(() => new Promise((turn) => setTimeout(turn, 20)));
  };
  await pickUp('Working');
  await page.keyboard.press('ArrowLeft');
  await page.getByText('Over To do.').waitFor();
  await page.keyboard.press('Space');
  await column(app, 'To do').getByText('Paint it blue').waitFor();
  const status = async () => (await computer(`GET /quarn/project-tasks/${task.id}`)).status;
  // The card may show in its column before the cloud knows. Waiting for the stored status also
  // makes sure that this move is over before the fault below is set, which would otherwise hit it.
  await expect.poll(status).toBe('todo');

  // A move that the cloud refuses is taken back.
  app.cloud.faults.add({
    path: `/quarn/project-tasks/${task.id}/move`,
    status: 409,
    body: { message: 'No.' },
  });
  await pickUp('To do');
  await page.keyboard.press('ArrowRight');
  await page.getByText('Over Working.').waitFor();
  await page.keyboard.press('Space');
  // The message is awaited first, because the card stood in "To do" before the move as well and
  // finding it there would prove nothing alone.
  await page.getByText('No.', { exact: true }).waitFor();
  await column(app, 'To do').getByText('Paint it blue').waitFor();
  await app.quit();
});

test('the owner approves a plan, sees who works on it, and answers what they ask', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const { app, account, go, page } = await open(agents);
  const { computer, project } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Checkout' });
  await computer('POST /quarn/project-tasks', { title: 'Take payments', role: 'web', parentTaskId: task.id });
  // After its question the agent hangs, so it is still running when the answer has been given and
  // ends when it is stopped below.
  agents.turn('claude', [run('brimlet ask "Which provider?" --option Stripe --option PayPal'), hang()]);

  await go('home');
  // Only the answer gets lost.
  app.cloud.faults.add({ method: 'POST', path: '*/approval', drop: true, carriesOut: true, times: 1 });
  // The approval is carried out although its answer is lost, so the board has to show the task at
  // work all the same.
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.getByRole('link', { name: 'Board', exact: true }).click();
  await column(app, 'Working').getByText('Waiting for your answer').waitFor();
  await page.getByRole('link', { name: 'Command center', exact: true }).click();
  const panel = page.getByRole('complementary', { name: 'The agent you watch' });
  await panel.getByRole('button', { name: 'PayPal' }).click();
  await panel.getByText('Agent is asking').waitFor({ state: 'detached' });
  // The answered agent still counts as running, which tells an answer from an end.
  await page.getByRole('region', { name: 'The plan' }).getByText('1 running').waitFor();
  await panel.getByRole('button', { name: 'Stop this agent' }).click();
  await panel.waitFor({ state: 'detached' });

  // What the owner sets up is what later runs are given.
  await go('team');
  await page.getByRole('switch', { name: 'Remove Data Analyst' }).click();
  // It waits to be saved while they look at something else.
  await page.getByRole('link', { name: 'Board', exact: true }).click();
  await page.getByRole('heading', { name: 'Board' }).waitFor();
  await page.getByRole('link', { name: 'Team', exact: true }).click();
  await page.getByRole('button', { name: 'Web Engineer', exact: true }).click();
  await page.getByRole('textbox', { name: 'Briefing' }).fill('Our customers are bakeries.');
  await page.getByRole('button', { name: 'Add a reference' }).click();
  await page.getByRole('menuitem', { name: 'Web page' }).click();
  // The address is typed to whatever has the focus, so the new input must have it first.
  await page.locator('input:focus').waitFor();
  await page.keyboard.type('https://bakery.example');
  await page.getByRole('button', { name: 'Done' }).click();
  // One save has to store both changes: the analyst that was switched off before the visit to the
  // board, and the briefing with its reference.
  await page.getByRole('button', { name: 'Save team' }).click();
  // Before the first save there may be no roles, and the empty list lets the poll go on instead of
  // failing.
  const team = async () => (await computer(`GET /quarn/agent-config?projectId=${project}`)).roles ?? [];
  // Two roles were changed but fourteen are stored, so a save holds the untouched ones too.
  await expect.poll(async () => (await team()).length).toBe(14);
  expect(await team()).toEqual(
    expect.arrayContaining([
      expect.objectContaining({
        role: 'web',
        instructions: 'Our customers are bakeries.',
        references: [expect.objectContaining({ kind: 'url', value: 'https://bakery.example' })],
      }),
      expect.objectContaining({ role: 'analyst', enabled: false }),
    ]),
  );
  await app.quit();
});

test('what the team made shows under its task and beside the talk about the goal, read only where it is open', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const { app, account, go, page } = await open(agents);
  const { computer, project } = account;
  const [channel] = await computer(`GET /projects/${project}/channels`);
  const goal = await computer('POST /quarn/project-goals', {
    title: 'Open the shop',
    status: 'working',
    channel_id: channel.id,
    phases: [{ name: 'Pages', criteria: ['It works on phones'] }],
  });
  // The phase is given by its name, the same as in the goal above.
  const fields = { title: 'Show the cart', goalId: goal.id, phase: 'Pages' };
  const task = await computer('POST /quarn/project-tasks', fields);
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });
  const step = await computer('POST /quarn/project-tasks', { title: 'Draw it', parentTaskId: task.id });
  // Hides the imported helper of the same name for the rest of this test.
  const run = await computer(`POST /quarn/project-subtasks/${step.id}/runs`, { agentType: 'codex' });
  const report = { kind: 'link', title: 'The preview', cloudUrl: 'https://example.com/', promote: true };
  // Done again, a step hands the same over again. It is shown once.
  for (let time = 0; time < 2; time++)
    await computer(`POST /quarn/project-subtasks/runs/${run.id}/artifacts`, { ...report, location: 'cloud' });
  // The work is recorded through the API from start to end, and no agent runs for it.
  await computer(`PATCH /quarn/project-subtasks/runs/${run.id}`, {
    status: 'passed',
    resultSummary: 'Drawn',
  });
  await computer(`POST /quarn/project-tasks/${task.id}/move`, { status: 'working' });
  // Counts the requests to a path since the start. The artifacts above were posted under the run's
  // path, so they don't count as reads of the task's.
  const reads = (path: string) => app.cloud.requests.list({ after: 0, path }).length;

  await go('home');
  const outputs = page.getByRole('button', { name: 'Outputs' });
  await outputs.waitFor();
  // The button is awaited first: before the page stands, a count of zero would say nothing.
  expect(reads(`${task.id}/artifacts`)).toBe(0);
  await outputs.click();
  // Waiting fails if two buttons match, so this also checks that the link handed over twice shows
  // once.
  await page.getByRole('button', { name: 'The preview' }).waitFor();
  expect(reads(`${task.id}/artifacts`)).toBeGreaterThan(0);

  await go(`channel/${channel.id}`);
  await page.getByText('Pages — 0 of 1 done.').waitFor();
  // The progress of the phase shows in the channel without the evidence having been read; that
  // happens when the goal is opened at home.
  expect(reads(`${goal.id}/evidence`)).toBe(0);
  await go('home');
  await page.getByRole('button', { name: 'Open the shop' }).click();
  const card = page.getByRole('region', { name: 'Open the shop' });
  await card.getByText('The preview').waitFor();
  // It was moved to the working column, and nobody works on it.
  await card.getByText('Stopped').waitFor();
  await app.screenshot('goal-card');
  expect(reads(`${goal.id}/evidence`)).toBeGreaterThan(0);
  await card.getByRole('button', { name: 'Show the cart' }).click();
  await page.getByRole('heading', { name: 'Show the cart', level: 1 }).waitFor();
  await app.quit();
});

test('decisions are found again, also after looking for others; videos have their place', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const { app, account, go, page } = await open(agents);
  for (let index = 1; index <= 55; index++) {
    const fields = { title: `Decision ${index}`, context: 'Why', decision: 'What' };
    // Awaited one by one, so the decisions are made in the order of their numbers.
    await account.computer('POST /quarn/architecture-decisions', fields);
  }
  await go('memory');
  const search = page.getByRole('searchbox');
  // Of 55 decisions 50 show at first, which leaves 5 for the button.
  await page.getByRole('button', { name: 'Load 5 more' }).click();
  // Exact, because "Decision 1" is also the beginning of "Decision 10" to "Decision 19".
  await page.getByRole('button', { name: 'Decision 1', exact: true }).waitFor();
  await search.fill('decision 42');
  // The search is done when a decision that doesn't match has left the list. Emptying the field
  // has to bring it back.
  await page.getByRole('button', { name: 'Decision 55', exact: true }).waitFor({ state: 'detached' });
  await search.fill('');
  await page.getByRole('button', { name: 'Decision 55', exact: true }).waitFor();

  await page.getByRole('button', { name: 'Record', exact: true }).click();
  await page.getByRole('textbox', { name: 'Title' }).fill('Prices in cents');
  await page.getByRole('textbox', { name: /^Context/ }).fill('Sums were off.');
  await page.getByRole('textbox', { name: /^Decision/ }).fill('Amounts are whole cents.');
  // Looked for inside the form, as the button that opened it has the same name.
  await page.getByRole('form').getByRole('button', { name: 'Record' }).click();
  await page.getByRole('button', { name: 'Prices in cents', exact: true }).click();
  // The file is for people and agents who work in the project's folder.
  await page.getByRole('button', { name: /\.brimlet\/memory\/decisions\// }).waitFor();

  // Whoever makes a video for the project learns where, and the owner watches it there.
  agents.script('npx', ['No composition found'], { exitCode: 1 });
  await page.getByRole('link', { name: 'Videos' }).click();
  await page.getByRole('button', { name: 'Use this folder' }).click();
  // The npx that the app finds answers "No composition found" with exit code 1, and the page
  // should take that for an empty folder.
  await page.getByText('No video yet').waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('Film our cakes');
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/channel\//);
  const folder = join(app.home, 'brimlet/desktop/creative/video-editings');
  const prompts = () => agents.calls('claude').map(({ prompt }) => prompt);
  // The channel opens before the agent has necessarily been called, so its prompts are polled
  // until one names the folder.
  await expect.poll(prompts).toContainEqual(expect.stringContaining(`- ${folder} (folder)`));
  await app.quit();
});
