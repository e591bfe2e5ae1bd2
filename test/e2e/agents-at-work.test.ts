/*
 * Follows agents' turns through stopping, a change of account, a closed app, a crash and a lost
 * cloud, and checks what is left of them. Fake agents are given their answers beforehand, matched
 * by words in the prompt, so a turn can be held open at a known point. The tests mostly start
 * turns through the daemon, as the pages do, and read back its messages, steps and jobs. Those
 * about a restart launch a second app on the home of the first, which is how the state on disk is
 * carried over.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { sender, type TestAccount } from '@/stand-ins/cloud/test-account';
import type { DrivenApp } from '@/test/app-driver';
import { fakeAgents, hang, pause, run, say } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';
import { processesOf } from '@/test/processes';

declare const desktopApi: import('@/common/channels/window-api').DesktopApi;

/**
 * Only what is called here of the object that the app puts on its window.
 */
interface WindowApis {
  quarnApi: { fetch(request: ApiFetchRequest): Promise<ApiFetchResult> };
}

/** Calls the daemon as the pages do. */
const daemonOf =
  ({ page }: DrivenApp) =>
  (request: ApiFetchRequest) =>
    page.evaluate((sent) => (window as unknown as WindowApis).quarnApi.fetch(sent), request);

/**
 * An empty conversation gives undefined, so polls for a closing message simply go on until there
 * is one.
 */
async function lastWord(call: ReturnType<typeof daemonOf>, conversationId: string) {
  const { data } = await call({ path: `conversations/${conversationId}/messages` });
  return (data as { content: string }[]).at(-1)?.content;
}

test('the command strip shows a turn as soon as it runs, and ends it', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const app = await launchApp({ path: [agents.bin] });
  const account = await app.signUp();
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('button', { name: 'Open command center' }).waitFor();
  await app.screenshot('strip-idle');

  const folder = join(app.home, 'shop');
  mkdirSync(folder);
  // Never ends by itself, so the strip has a running turn to show and the stop button one to end.
  // It must be set before the turn is posted.
  agents.turn('claude', [hang()]);
  const call = daemonOf(app);
  const { id } = (await call({ path: 'conversations', body: { projectId: account.project } })).data as {
    id: string;
  };
  const body = { prompt: 'Make the page blue', projectId: account.project, cwd: folder };
  // The answer says that the turn has started and doesn't wait for its end, which would not come
  // here.
  expect(await call({ path: `conversations/${id}/turn`, body })).toMatchObject({ data: { started: true } });
  const strip = app.page.getByRole('button', { name: 'Open command center' });
  await expect.poll(() => strip.textContent()).toContain('Make the page blue');
  await strip.click();
  await app.screenshot('strip-running');
  await app.page.getByRole('button', { name: /^stop/i }).first().click();
  await expect.poll(() => strip.textContent()).not.toContain('Make the page blue');
  await app.screenshot('strip-stopped');
  // Stopping also leaves a message in the conversation. It may arrive after the strip has changed.
  await expect.poll(() => lastWord(call, id)).toMatch(/^Stopped/);
  await app.quit();
});

test('who signs in next finds none of the first owner’s agents at work, and nothing that they allowed', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  onTestFinished(agents.remove);
  const app = await launchApp({ path: [agents.bin] });
  const { page, desktop } = app;
  const ada = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const call = daemonOf(app);
  const bridge = () => page.evaluate(() => desktopApi.bridgeGetStatus());
  // Waits until the bridge is connected for this very user before reading the device id. Right
  // after a change of account it could still show the state of the one before.
  const command = async ({ user, page: cloud }: TestAccount) => {
    await expect.poll(bridge).toMatchObject({ state: 'connected', userId: user });
    const asked = { capability: 'tool', action: 'runCommand', params: { command: 'whoami' } };
    return cloud(`POST /bridge/devices/${(await bridge())!.deviceId}/commands`, asked);
  };
  const allowed = command(ada);
  // The widest consent there is here, and so the one to look for when the next owner is signed in.
  await desktop.answerDialog({ button: 'Allow Always' });
  expect(await allowed).toMatchObject({ status: 'success' });
  agents.turn('claude', [hang()]);
  const { id } = (await call({ path: 'conversations', body: {} })).data as { id: string };
  await call({ path: `conversations/${id}/turn`, body: { prompt: 'Bake bread', cwd: app.home } });
  // Counts the runs that the daemon knows of: 1 while the turn hangs, and 0 is expected after the
  // change of account.
  const atWork = async () => ((await call({ path: 'activity' })).data as { runs: object[] }).runs.length;
  await expect.poll(atWork).toBe(1);

  await page.getByRole('button', { name: 'Account', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Log out' }).click();
  await expect.poll(bridge).toMatchObject({ isLoggedIn: false });
  // The same command that Ada allowed for good. Had her consent outlived her session, it would run
  // without a question and succeed, and not be denied.
  const refused = command(await app.signUp('grace@example.com'));
  await desktop.answerDialog({ button: 'Deny' });
  expect(await refused).toMatchObject({ status: 'denied' });
  expect(await atWork()).toBe(0);
  // The conversation is Ada's, so how it was closed is read after she is back.
  await app.signIn('ada@example.com');
  await expect.poll(bridge).toMatchObject({ state: 'connected', userId: ada.user });
  await expect.poll(() => lastWord(call, id)).toMatch(/^Stopped/);
  await app.quit();
});

test('a plan goes on by itself, also after the app was closed in the middle of it', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const first = await launchApp({ path: [agents.bin] });
  const account = await first.signUp();
  await first.page.getByRole('button', { name: 'Skip for now' }).click();
  const { computer, project } = account;
  const task = await computer('POST /quarn/project-tasks', { title: 'Online shop' });
  // Filed one after the other, as the results are compared in this order at the end.
  for (const [title, role] of [
    ['Build the page', 'web'],
    ['Try the page', 'qa'],
  ])
    await computer('POST /quarn/project-tasks', { title, role, parentTaskId: task.id });
  await computer(`POST /quarn/project-tasks/${task.id}/approval`, { decision: 'approved' });

  // Two answers for the same step, used in turn: the first hangs, so the app is closed in the
  // middle of it, and the second finishes the step after the restart.
  agents.turn('claude', [say('Building.'), hang()], { when: 'Build the page' });
  agents.turn('claude', [say('The page is there.')], { when: 'Build the page' });
  agents.turn('claude', [say('It works.')], { when: 'Try the page' });
  const call = (request: ApiFetchRequest) =>
    first.page.evaluate((sent) => (window as unknown as WindowApis).quarnApi.fetch(sent), request);
  const folder = (await call({ path: 'app-folders/project', query: { projectId: project } })).data as {
    path: string;
  };
  const body = { conversationId: task.conversation_id, cwd: folder.path };
  // One run for two steps: the second has to wait for the first.
  expect(await call({ path: `project-tasks/${task.id}/dispatch`, body })).toMatchObject({
    data: { started: [expect.any(String)] },
  });
  const strip = first.page.getByRole('button', { name: 'Open command center' });
  await expect.poll(() => strip.textContent()).toContain('Build the page');
  // Calls without input are left out, so this counts turns and not other starts of the tool. The
  // app may be closed only when the agent is really at work.
  await expect.poll(() => agents.calls('claude').filter(({ input }) => input).length).toBe(1);
  await first.screenshot('plan-running');
  await first.quit();

  // The same home and nothing else: no one signs in or presses a button in this app, so what
  // follows is its own doing.
  const second = await launchApp({ path: [agents.bin], home: first.home });
  // Asks the cloud of the second launch with the token from the first, without going through the
  // app.
  const again = sender(second.cloud.url, account.bridgeToken);
  const read = () => again(`GET /quarn/project-tasks/${task.id}`);
  // The task itself becomes ready only after its steps, so their results can be read right after.
  await expect.poll(async () => (await read()).status).toBe('ready');
  expect((await read()).subtasks).toMatchObject([
    { status: 'ready', result_summary: 'The page is there.' },
    { status: 'ready', result_summary: 'It works.' },
  ]);
  await second.quit();
});

test('after a crash nothing runs on, every turn is closed, paid and can be gone on with', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('OPENROUTER_API_KEY', 'sk-or-lent-to-turns'); // The cloud's own.
  const options = { path: [agents.bin], env: { BRIMLET_OPENCODE: join(agents.bin, 'opencode') } };
  const app = await launchApp(options);
  const { project } = await app.signUp();
  await app.page.getByRole('button', { name: 'Skip for now' }).click();
  await app.page.getByRole('button', { name: 'Open command center' }).waitFor();

  // One sleep in the background and one in front, so that a process the shell doesn't wait for has
  // to be found as well.
  agents.turn('claude', [say('Working.'), run('sleep 300 & sleep 300')]);
  // The cost is reported while the turn is still open. It comes back below as the 0.25 that is
  // settled after the crash.
  const part = { type: 'step-finish', reason: 'tool-calls', cost: 0.25 };
  agents.script('opencode', [{ type: 'step_finish', sessionID: '{{session}}', part }, hang()]);
  const before = daemonOf(app);
  const ids: string[] = [];
  for (const agentType of ['claude_code', 'brimlet_code']) {
    const { id } = (await before({ path: 'conversations', body: { projectId: project } })).data as {
      id: string;
    };
    const body = { prompt: 'Make the page blue', projectId: project, cwd: app.home, agentType };
    await before({ path: `conversations/${id}/turn`, body });
    ids.push(id);
  }
  // The steps of the first conversation only, the one that runs claude.
  const statuses = async (call: typeof before) => {
    const { data } = (await call({ path: `conversations/${ids[0]}/steps` })).data as {
      data: { status: string }[];
    };
    return data.map(({ status }) => status);
  };
  await expect.poll(() => statuses(before)).toEqual(['in_progress']);
  const debts = join(app.home, '.brimlet/pending-settlements.json');
  // The cost has to be on disk before the crash, or the next app would have nothing to settle.
  await expect.poll(() => existsSync(debts)).toBe(true);
  // The step is told before its command runs.
  await expect.poll(() => processesOf(app.home).join()).toContain('sleep 300');
  await app.crash();
  // The processes outlive the app. Without this check, their absence further down would not prove
  // that the new app ended them.
  expect(processesOf(app.home).join()).toContain('sleep 300');

  const again = await launchApp({ ...options, home: app.home });
  const after = daemonOf(again);
  await expect.poll(async () => (await after({ path: 'jobs' })).ok).toBe(true);
  // The new app also asks the tools for their versions.
  await expect.poll(() => processesOf(app.home).join()).not.toMatch(/sleep 300|fake-agent/);
  expect((await after({ path: 'jobs' })).data).toMatchObject({
    jobs: [{ status: 'interrupted' }, { status: 'interrupted' }],
  });
  // The open step is closed like a finished one; that the turn was cut short is told by the job
  // and by the last message.
  expect(await statuses(after)).toEqual(['completed']);
  for (const id of ids) expect(await lastWord(after, id)).toMatch(/^Interrupted.* ask again/);
  await expect
    .poll(() => again.cloud.requests.list({ path: 'settle' }))
    .toMatchObject([{ body: { costUsd: 0.25 }, status: 200 }]);

  agents.turn('claude', [say('Done.')]);
  await after({ path: `conversations/${ids[0]}/turn`, body: { prompt: 'Go on', cwd: app.home } });
  const sessions = () =>
    agents.calls('claude').flatMap(({ args }) => {
      // Takes the flag with the id that follows it, such as `--session-id abc`. Calls with neither
      // flag give -1 and are dropped.
      const at = args.findIndex((arg) => arg === '--session-id' || arg === '--resume');
      return at < 0 ? [] : [`${args[at]} ${args[at + 1]}`];
    });
  await expect.poll(() => sessions().length).toBe(2);
  // The second turn must name the same session: after `--session-id abc` comes `--resume abc`. A
  // new id would mean that the agent starts without what was said before.
  expect(sessions()[1]).toBe(sessions()[0]?.replace('--session-id', '--resume'));
  await again.quit();
});

// Both ways to end the app must lead to the same result. One turn has finished by then and the
// other still hangs, so the jobs have to tell them apart.
test.each(['crash', 'quit'] as const)(
  'what the cloud could not take before a %s is there afterwards, and no finished turn counts as interrupted',
  async (end) => {
    const agents = fakeAgents();
    onTestFinished(agents.remove);
    const app = await launchApp({ path: [agents.bin] });
    const { project } = await app.signUp();
    await app.page.getByRole('button', { name: 'Skip for now' }).click();
    await app.page.getByRole('button', { name: 'Open command center' }).waitFor();
    const words = Array.from({ length: 10 }, (_, i) => `Word ${i + 1}`);
    // The short sleep leaves time to open both conversations and set the faults before the agents
    // speak.
    agents.turn('claude', [run('sleep 1'), ...words.map(say)], { when: 'Say it' });
    agents.turn('claude', [run('sleep 1'), say('Half of it.'), hang()], { when: 'Take long' });
    const before = daemonOf(app);
    const open = async (prompt: string) => {
      const { id } = (await before({ path: 'conversations', body: { projectId: project } })).data as {
        id: string;
      };
      const body = { prompt, projectId: project, cwd: app.home, verify: false };
      await before({ path: `conversations/${id}/turn`, body });
      return id;
    };
    const [finished, broken] = [await open('Say it'), await open('Take long')];
    // The cloud has the first words, loses an answer, and is gone.
    app.cloud.faults.add({ method: 'POST', path: '*/messages', drop: true, carriesOut: true, times: 1 });
    // From here on nothing reaches the cloud, so what the agents still say has to be kept on this
    // computer.
    app.cloud.faults.add({ path: '*', drop: true });
    await expect
      .poll(async () => (await before({ path: `conversations/${finished}/turn` })).data)
      .toMatchObject({ active: false });
    // What waits for the cloud lies here as files, which is why it can outlast even a crash.
    const waiting = join(app.home, '.brimlet/outbox');
    const kept = () => readdirSync(waiting).map((file) => readFileSync(join(waiting, file), 'utf8'));
    // The crash may come only after these words are written down; earlier they would be lost with
    // the process.
    await expect.poll(() => kept().join()).toContain('Half of it.');
    // The name of the case is the name of the method, `crash` or `quit`.
    await app[end]();

    const again = await launchApp({ path: [agents.bin], home: app.home });
    const after = daemonOf(again);
    const said = async (id: string) => {
      const { data } = await after({ path: `conversations/${id}/messages` });
      return (data as { content: string }[] | undefined)?.map(({ content }) => content);
    };
    // The whole list is compared, so a word sent twice shows up. That could happen to the message
    // which the cloud took but whose answer was lost. Ten words also reveal a wrong order: sorted
    // as text, `Word 10` would come before `Word 2`.
    await expect.poll(() => said(finished)).toEqual(['Say it', ...words]);
    const cut = ['Take long', 'Half of it.', expect.stringMatching(/^Interrupted: Brimlet was closed/)];
    await expect.poll(() => said(broken)).toEqual(cut);
    // A job's key is the id of its conversation, so the order of the list doesn't matter.
    const { jobs } = (await after({ path: 'jobs' })).data as { jobs: { runKey: string; status: string }[] };
    expect(Object.fromEntries(jobs.map(({ runKey, status }) => [runKey, status]))).toEqual({
      [finished]: 'completed',
      [broken]: 'interrupted',
    });
    await again.quit();
  },
);
// Builds three tasks on which nobody works, each for another reason: a question is open, a plan
// has stopped, a problem was reported. Then it gathers the text of several pages and looks in it
// for words that claim work.
test('where nobody works, nothing says that somebody does or that a plan waits', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  agents.turn('claude', [say('What may a card cost at most?')], { when: 'Gift cards' });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { computer, project } = await app.signUp();
  const file = (title: string, more: object = {}) =>
    computer('POST /quarn/project-tasks', { title, ...more });
  await file('Shop is down', { category: 'incident', createdByKind: 'system', summary: 'It answers 500.' });
  const blog = await file('Blog');
  const post = await file('Write a post', { parentTaskId: blog.id, role: 'web' });
  await computer(`POST /quarn/project-tasks/${blog.id}/approval`, { decision: 'approved' });
  // The order makes the stopped plan: it is approved, its step and the task become ready, and then
  // the step is opened again with nobody on it.
  await computer(`POST /quarn/project-tasks/${post.id}/move`, { status: 'ready' });
  await computer(`POST /quarn/project-tasks/${blog.id}/move`, { status: 'ready' });
  await computer(`POST /quarn/project-subtasks/${post.id}/reopen`, { reason: 'Too long' });

  const go = (path: string) => page.goto(new URL(`/projects/${project}/${path}`, page.url()).href);
  const main = page.getByRole('main');
  await go('boards');
  await page.getByRole('button', { name: 'New task' }).first().click();
  await page.getByRole('textbox', { name: 'What should change?' }).fill('Gift cards');
  await page.keyboard.press('Enter');
  await main.getByText('Waiting for your answer.').waitFor();
  await app.screenshot('idle-board');

  await go('tasks');
  for (const [title, says] of Object.entries({
    'Gift cards': 'Waiting for your answer',
    Blog: 'Stopped',
    'Shop is down': 'Open problem · nobody is on it',
  })) {
    await main.getByRole('link', { name: title }).getByText(says, { exact: true }).waitFor();
  }
  const pages: [string, string][] = [];
  // Waits for known words first, as the text of a page that is still loading would contain no
  // claims and pass. It keeps the whole body, so claims outside the main part count too.
  const look = async (name: string, said: string) => {
    await main.getByText(said).first().waitFor();
    await app.screenshot(`idle-${name}`);
    pages.push([name, await page.locator('body').innerText()]);
  };
  await look('tasks', 'Gift cards');
  await go('home');
  await look('home', 'Open problem');
  await page.getByRole('button', { name: 'Open command center' }).click();
  await look('command-center', 'Shop is down');
  for (const [title, says] of Object.entries({
    'Gift cards': 'Waiting for your answer',
    Blog: 'Stopped at “Write a post”',
    'Shop is down': 'Open problem · nobody is on it',
  })) {
    await go('tasks');
    await main.getByRole('link', { name: title }).click();
    // The list says the same of it.
    await page.getByRole('heading', { name: title, level: 1 }).waitFor();
    await look(title, says);
  }
  // Whole words in either case: `Working on` is found, `networking` is not. Without the g flag the
  // pattern keeps no position between calls, so `test` and `exec` can share it.
  const claims = /\b(?:working|preparing the plan|planning the work|plan waits|review the plan)\b/i;
  expect(
    pages.filter(([, text]) => claims.test(text)).map(([name, text]) => [name, claims.exec(text)?.[0]]),
  ).toEqual([]);

  // One press puts the team on it.
  agents.turn(
    'claude',
    [
      run('brimlet task subtask add "Mend it" --task MFP-1 --role web --detail "Look at the log"'),
      run('brimlet task start MFP-1'),
    ],
    { when: 'Plan the task MFP-1' },
  );
  // The turn before adds this step and starts the task; this one hangs, so that the page can be
  // seen while somebody works.
  agents.turn('claude', [say('Looking.'), hang()], { when: 'Mend it' });
  // The last page of the loop above is still open, that of the reported problem, which was filed
  // first.
  await page.getByRole('status').getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('status').getByText('Working on “Mend it”').waitFor();
  await app.screenshot('idle-no-more');
  await app.quit();
});

// The agent writes its plan with the installed command and is held between the two steps. The
// first try of `Draw it` then fails and the second hangs, so each state stays long enough to be
// seen. The second half takes a plan that waits for approval, and one that is approved but can't
// start.
test('a plan starts by itself only once it is written, says why it can’t start, and which step is tried again', async () => {
  const agents = fakeAgents();
  onTestFinished(agents.remove);
  const add = (title: string, detail: string) =>
    run(`brimlet task subtask add "${title}" --task MFP-1 --role web --detail "${detail}"`);
  const [draw, print] = [add('Draw it', 'With a pencil'), add('Print it', 'On paper')];
  // The pause lasts until `goOn`. Up to then the plan has one step of two.
  const plans = [run('brimlet task create "Menu"'), draw, pause(), print, say('Planned.')];
  agents.turn('claude', plans, { when: 'We need a menu' });
  // Exit code 1 fails the first try; the next answer for the same words is kept for the retry.
  agents.script('claude', ['No.'], { when: 'With a pencil', exitCode: 1 });
  agents.turn('claude', [say('Drawing.'), hang()], { when: 'With a pencil' });
  agents.turn('claude', [run('brimlet task done "Printed."')], { when: 'On paper' });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { computer, project } = await app.signUp();
  // Plans of this project may start without being approved. It is set before the plan is asked
  // for, and the next page is loaded with it.
  await page.evaluate((id) => localStorage.setItem(`brimlet-plan-autonomy:${id}`, 'auto'), project);
  const go = (path: string) => page.goto(new URL(`/projects/${project}/${path}`, page.url()).href);
  await go('home');
  await page.getByRole('textbox', { name: 'Message' }).fill('We need a menu');
  await page.keyboard.press('Enter');
  const state = page.getByRole('main').getByRole('status');
  await page.getByRole('link', { name: 'Menu' }).first().click();
  await state.getByText('Planning the work').waitFor();
  await page.getByText('Draw it').first().waitFor();
  await app.screenshot('plan-being-written');
  // Although plans start by themselves here and a step is there already, the task still awaits
  // approval, because the agent hasn't finished writing.
  expect((await computer('GET /quarn/project-tasks'))[0]).toMatchObject({ approval_state: 'awaiting' });
  agents.goOn();
  await page.getByText("Didn't finish").first().waitFor();
  await app.screenshot('plan-failed');
  await page.getByRole('button', { name: 'Try "Draw it" again' }).click();
  await page.getByText('Trying again').waitFor();
  await app.screenshot('plan-retried');

  const blog = await computer('POST /quarn/project-tasks', { title: 'Blog' });
  await computer('POST /quarn/project-tasks', { title: 'Write', parentTaskId: blog.id });
  // Whoever reads a plan that waits has not approved it, whatever they want of the next ones.
  await go(`tasks?task=${blog.id}`);
  await page.getByRole('region', { name: 'The plan' }).waitFor();
  // What must not happen can't be polled for, so an approval by mistake is given a second to
  // arrive.
  await page.waitForTimeout(1_000);
  expect(await computer(`GET /quarn/project-tasks/${blog.id}`)).toMatchObject({ approval_state: 'awaiting' });
  await go('home');
  // Only reading this one task fails. The approval is a request of its own and goes through, which
  // gives the state in between that the message describes.
  app.cloud.faults.add({ method: 'GET', path: `*/project-tasks/${blog.id}`, status: 500 });
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.getByText('The plan is approved, but nothing has started').waitFor();
  await app.screenshot('plan-not-started');
  // Removed before the task is opened, as its page has to read the same address.
  app.cloud.faults.remove();
  await page.getByRole('button', { name: 'Open the task' }).click();
  await page.getByRole('heading', { name: 'Blog', level: 1 }).waitFor();
  await app.quit();
});
