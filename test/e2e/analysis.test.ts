/*
 * Drives the launched app through its own window, as an owner would. In the first test a scripted
 * agent writes two Python scripts, and the owner feeds one of them a CSV file and a SQLite table,
 * then adds the other, which fails on purpose. The unsaved workflow has to survive leaving the
 * page and a reload before it gets its name. In the second test a goal and a job each run once,
 * the app is killed, and a second launch on the same home must find one run of each and no more.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fakeAgents, run, say, write } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';

/**
 * Python itself tells where its executable is, so the symlink below leads to the real program. The
 * output ends in a line break, which would spoil the path if it weren't trimmed.
 */
const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], {
  encoding: 'utf8',
}).trim();

/**
 * The braces have no dollar sign before them, so they reach Python's f-strings untouched. CSV
 * cells are text, hence int(). With 5 Sacher at 5 and 3 Linzer at 4 the sales are 25 and 12: bars
 * 225 and 108 wide at y 0 and 30, and a total of 37. The name sum is the loop's own only inside
 * the generator expression, so the last line still calls the built-in.
 */
const CHART = `import csv, os, sqlite3
given = os.environ.get
if not given('BRIMLET_INPUT_INPUT_1'):
    raise SystemExit('No orders were chosen')
prices = dict(sqlite3.connect(given('BRIMLET_INPUT_INPUT_2')).execute('select name, price from cakes'))
sales = [int(row['sold']) * prices[row['cake']] for row in csv.DictReader(open(given('BRIMLET_INPUT_INPUT_1')))]
bars = ''.join(f'<rect y="{i * 30}" width="{sum * 9}" height="24" fill="#36f"/>' for i, sum in enumerate(sales))
with open(given('BRIMLET_OUTPUT_DIR') + '/sales.svg', 'w') as chart:
    chart.write(f'<svg xmlns="http://www.w3.org/2000/svg" width="300" height="90">{bars}</svg>')
print('Total', sum(sales))
`;
/**
 * Holds single quotes only, because it is pasted between triple double quotes in a line of Python
 * further down.
 */
const SHOP = `create table cakes (name, price); insert into cakes values ('Sacher', 5), ('Linzer', 4)`;

/**
 * Calls the API from within the page, through what the window offers there. A missing quarnApi
 * gives undefined, which fails the check just as a refusal does.
 */
const ask = async (app: DrivenApp, path: string, body?: object) => {
  const reply = await app.page.evaluate((wish) => window.quarnApi?.fetch(wish), { path, body });
  expect(reply).toMatchObject({ ok: true });
  return (reply as { data: Record<string, string> }).data;
};

test('an owner has files and a table analysed, sees the chart, and what went wrong', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  onTestFinished(agents.remove);
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project: projectId } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const { id } = await ask(app, '/apps', { name: 'Cake sales', type: 'python-script-flow', projectId });
  const place = { projectId, webAppId: id, appName: 'Cake sales' };
  const { localPath: folder = '' } = await ask(app, '/app-folders/prepare', place);
  // Puts an interpreter where a virtual environment would have one, without installing anything.
  // That is enough because the scripts import only from the standard library.
  mkdirSync(join(folder, '.venv/bin'), { recursive: true });
  symlinkSync(PYTHON, join(folder, '.venv/bin/python3'));
  // The order counts: the first file has to become input 1, which the chart reads as CSV, and the
  // second input 2, which it opens as a database.
  const files = [join(app.home, 'orders of May.csv'), join(app.home, 'shop.db')];
  writeFileSync(files[0]!, 'cake,sold\nSacher,5\nLinzer,3\n');
  // Two statements at once need executescript, since execute takes a single one.
  execFileSync(PYTHON, ['-c', `import sqlite3; sqlite3.connect('${files[1]}').executescript("""${SHOP}""")`]);

  await page.goto(new URL(`/quarn/studio?project=${projectId}&webApp=${id}`, page.url()).href);
  // Set before the message is sent, so that the agent has its turn ready. The semicolon before
  // echo writes the exit status to the file whether or not the analysis succeeded. The broken
  // script looks up a key in an empty dict, which raises the KeyError awaited later.
  agents.turn('claude', [
    write('scripts/sales_chart.py', CHART),
    write('scripts/broken.py', "{}['total']"),
    run('brimlet analysis run scripts/sales_chart.py > tried.txt; echo $? >> tried.txt'),
    run('cat tried.txt'),
    say('The chart is ready.'),
  ]);
  // Its agent begins once the app's first code is there.
  await page.getByRole('button', { name: 'Add input' }).waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('Chart my sales');
  await page.keyboard.press('Enter');
  await page.getByText('The chart is ready.').waitFor();

  const panel = page.getByRole('region', { name: 'Preview' });
  const add = async (script: string) => {
    await panel.getByRole('combobox', { name: 'Script to add' }).click();
    await page.getByRole('option', { name: script }).click();
    await panel.getByRole('button', { name: 'Add step' }).click();
  };
  // Locators look anew at each use, so this one also works after the reload below. Without exact,
  // the name would match any button with "run" in it.
  const start = panel.getByRole('button', { name: 'Run', exact: true });
  // Each input gets its file before the next is added, so only one button ends in "Choose file" at
  // a time. The dialog's answer is arranged before the click that needs it.
  for (const file of files) {
    await panel.getByRole('button', { name: 'Add input' }).click();
    await app.desktop.answerDialog({ paths: [file] });
    await panel.getByRole('button', { name: /Choose file$/ }).click();
    await panel.getByRole('button', { name: /Choose file$/ }).waitFor({ state: 'detached' });
  }
  await add('scripts/sales_chart.py');
  await start.click();
  await panel.getByRole('img', { name: 'sales.svg' }).waitFor();
  await panel.getByText('Sales chart').click();
  // 5 × 5 + 3 × 4, so both files were read, and in the right order.
  await panel.getByText('Total 37').waitFor();

  // What isn't saved yet is still there after a look elsewhere, and when the app was closed.
  await page.getByRole('link', { name: 'Automations' }).click();
  await page.getByRole('heading', { name: 'Workflow' }).waitFor();
  // The page can stand before its address does, and going back would then leave the one before it.
  await page.waitForURL('**/quarn/workflow');
  await app.back();
  await panel.getByRole('group', { name: 'Step 1' }).waitFor();
  await page.reload();
  await panel.getByRole('group', { name: 'Step 1' }).waitFor();
  await add('scripts/broken.py');
  await start.click();
  await panel.getByRole('alert').getByText("KeyError: 'total'").waitFor();
  await panel.getByRole('tab', { name: 'Run' }).click();
  await panel.getByRole('button', { name: 'Save', exact: true }).click();
  // These keys go to whatever has the focus, so it relies on Save having put it in a field for the
  // name.
  await page.keyboard.type('Monthly sales');
  await page.keyboard.press('Enter');
  await panel.getByRole('button', { name: 'Saved' }).waitFor();
  await panel.getByRole('tab', { name: 'History' }).click();
  // Both runs began before the workflow had a name, so both are listed as untitled. A count
  // doesn't wait by itself, hence the poll.
  await expect.poll(() => panel.getByRole('button', { name: /Untitled workflow/ }).count()).toBe(2);
  await app.quit();
});

test('a goal is followed up and a job begins once, also when the app was killed in between', async () => {
  const first = await launchApp();
  const { project, page: cloud } = await first.signUp();
  // Whichever agents the computer has: only one in the cloud is followed up at once.
  await cloud(`PATCH /projects/${project}`, { default_model: 'moonshotai/kimi-k2.5' });
  await first.page.getByRole('button', { name: 'Skip for now' }).click();
  await first.page.goto(new URL('/workspace/goals', first.page.url()).href);
  const { page } = first;
  await page.getByRole('button', { name: 'Initialize Workspace' }).click();
  await page.getByRole('button', { name: 'New goal' }).click();
  await page.getByLabel('Name').fill('More readers');
  await page.getByLabel('Instructions').fill('Write a newsletter.');
  await page.getByRole('button', { name: 'Create goal' }).click();
  // The goal's first follow-up has to be on record before the crash, or there would be nothing to
  // tell a second one from.
  await page.getByText('1 heartbeat ·').waitFor();
  await page.getByRole('tab', { name: 'Scheduled jobs' }).click();
  await page.getByRole('button', { name: 'New job' }).click();
  await page.getByLabel('Name').fill('Sort my downloads');
  await page.getByLabel('Instructions').fill('Put each file where it belongs.');
  // An hourly job would begin once more at a full hour.
  await page.getByLabel('Every').fill('7');
  await page.getByRole('button', { name: 'Create job' }).click();
  await page.getByRole('button', { name: 'Run now' }).click();
  await page.getByText('Last run just now').waitFor();

  await first.crash();
  // The same home makes this the same owner's app, with whatever outlived the crash.
  const again = await launchApp({ home: first.home });
  const status = () => again.page.evaluate(() => window.desktopApi?.workspaceGetCronStatus());
  // One goal and one job make two. Reading the histories before both are scheduled could miss a
  // run that the new start sets off.
  await expect.poll(status).toMatchObject({ jobCount: 2 });
  // The function runs in the page, where this test's variables don't exist, so the project is
  // handed over as an argument.
  const [goals, jobs] = await again.page.evaluate(
    (id) =>
      Promise.all([window.desktopApi?.workspaceListGoals(id), window.desktopApi?.workspaceListCronJobs(id)]),
    project,
  );
  expect([goals?.[0]?.history.length, jobs?.[0]?.runHistory.length]).toEqual([1, 1]);
  await again.quit();
});
