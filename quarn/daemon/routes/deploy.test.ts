/*
 * Runs the publishing and domain routes against a started test computer and its account, and
 * catches progress events and recorded steps in two arrays. The tests share one project, one clock
 * offset and those arrays, so events are looked up by deployment or app and steps are partly
 * counted from the end. Each test makes its own apps, publishes over HTTP and waits for a terminal
 * event before it judges how a build ended. Questions to the owner are answered straight in the
 * daemon's approvals while the request that raised them is still open.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DeployProgressEvent } from '@/common/channels/quarn';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { syncPull, syncPush } from '@/quarn/daemon/shipping/git-sync';
import { setPageChannels } from '@/system/page-channels';
import { startComputer } from '@/test/computer';
import type { DaemonClient } from '@/test/daemon-client';

const { home, account, daemon } = await startComputer();
const { approvals } = daemon.daemon.parts;
/** What the windows were told of publishing. */
const pushes: DeployProgressEvent[] = [];
const steps: object[] = [];

const MINUTE = 60_000;
/** How far the app's clock is ahead. */
let later = 0;

beforeAll(async () => {
  // The real function is taken before the spy replaces it, since calling `Date.now` inside the
  // mock would call the mock again. The offset is added on each call, so raising `later` in the
  // middle of a test counts at once.
  const clock = Date.now;
  vi.spyOn(Date, 'now').mockImplementation(() => clock() + later);
  // The pause between two looks at a deployment.
  const wait = globalThis.setTimeout;
  // Only a delay of exactly 2500 ms is shortened, to 100 ms; every other delay is passed on as it
  // is. If the pause in the poller changes, this number has to follow, or the tests wait in real
  // time.
  vi.stubGlobal('setTimeout', (run: () => void, ms?: number, ...rest: []) =>
    wait(run, ms === 2_500 ? 100 : ms, ...rest),
  );
  const { project: projectId } = account;
  const sink = {
    // `push` gives the new length, so the first step gets the id "1" and `patchStep` finds it at
    // index 0.
    createStep: async (step: object) => String(steps.push(step)),
    patchStep: async (id: string, patch: object) => void Object.assign(steps[Number(id) - 1]!, patch),
  };
  // A client made with `daemon.as({ runId: 'run' })` acts for this run. The cast is needed because
  // only the three fields used here are filled in.
  activeRuns.set('run', { projectId, autonomy: 'auto', sink } as unknown as ActiveRun);
  setPageChannels({
    handle: () => () => {},
    sendTo: () => {},
    broadcast: (channel, event) => {
      if (channel === 'quarn:deploy:progress') pushes.push(event as DeployProgressEvent);
    },
  });
});
afterAll(async () => {
  setPageChannels(undefined);
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

async function newApp(name: string, files: Record<string, string>): Promise<{ id: string; cwd: string }> {
  const projectId = account.project;
  const { id } = (await daemon.post('/v1/apps', { projectId, name, type: 'web' })).body.data;
  // The cloud lays its first code a moment after the app is made.
  await vi.waitFor(() => account.computer(`GET /quarn/projects/${projectId}/source?webAppId=${id}`));
  const prepared = await daemon.post('/v1/app-folders/prepare', { projectId, webAppId: id });
  const cwd = prepared.body.data.localPath;
  // Written after the folder is prepared, so that the folder exists and these files replace any of
  // the same name in the app's first code.
  for (const [file, text] of Object.entries(files)) writeFileSync(join(cwd, file), text);
  return { id, cwd };
}

const deploy = (body: object, caller: DaemonClient = daemon) =>
  caller.post(`/v1/projects/${account.project}/deploy`, body);
const status = async (webAppId: string, cwd: string) => {
  const query = new URLSearchParams({ webAppId, cwd });
  return (await daemon.get(`/v1/projects/${account.project}/git/ship-status?${query}`)).body.data;
};
const deployments = async (webAppId: string) =>
  (await daemon.get(`/v1/projects/${account.project}/deployments?webAppId=${webAppId}`)).body.data
    .deployments;

/** The last word on a deployment, as the windows hear it. */
const outcome = (deployId: string) =>
  vi.waitFor(() => {
    // The newest event counts, because a skipped publish reports again under the id of the earlier
    // deployment. While that event isn't terminal the `expect` throws, which makes `waitFor` look
    // again.
    const last = pushes.findLast((event) => event.deployId === deployId);
    expect(last?.terminal).toBe(true);
    return last!;
  });

/** Answers the next question to the owner. */
async function decide(allow: boolean): Promise<string> {
  // Takes the first open question, so a test should have just one open. The request that raises it
  // must be sent without awaiting it, or the test would wait for an answer that it gives only
  // afterwards.
  const question = await vi.waitFor(() => {
    const [open] = approvals.listPendingApprovals();
    expect(open).toBeDefined();
    return open!;
  });
  approvals.resolveApproval(question.id, allow);
  return question.summary;
}

test('an app goes to the test site from its folder, then live once the owner allows it', async () => {
  const { id, cwd } = await newApp('Shop', { 'index.html': '<h1>Shop</h1>' });
  const sent = (await deploy({ webAppId: id })).body.data;
  expect(sent).toMatchObject({ environment: 'preview', version: 1 });
  // Nothing else has been published yet, so the array holds this app's events alone; events
  // without a phase drop out through the empty array. There is no waiting here: the four phases
  // must have been told by the time the request is answered.
  expect(pushes.flatMap(({ phase }) => phase ?? []).join(' ')).toBe(
    'committing packaging uploading starting',
  );
  const { url } = await outcome(sent.id);
  expect(await (await fetch(url!)).text()).toContain('Shop');
  expect(await status(id, cwd)).toMatchObject({ state: 'live', localAhead: 0, production: null });

  // An agent that may do everything else by itself still asks, and is held to its answer.
  later += MINUTE;
  const agent = daemon.as({ runId: 'run' });
  const refused = deploy({ prod: true, webAppId: id }, agent);
  // Makes sure that the agent's question is open before the owner publishes, otherwise the next
  // line might run too early to prove anything.
  await vi.waitFor(() => expect(approvals.listPendingApprovals()).toHaveLength(1));
  // Meanwhile nothing is being published, so the owner can do it themselves.
  expect((await deploy({ webAppId: id })).status).toBe(200);
  expect(await decide(false)).toBe('Make Shop live for customers?');
  expect(await refused).toMatchObject({ status: 423, body: { error: { code: 'awaiting_approval' } } });
  // Still one deployment: the owner sent the same code as version 1, and the refused request made
  // none.
  expect(await deployments(id)).toHaveLength(1);
  const allowed = deploy({ prod: true, webAppId: id }, agent);
  await decide(true);
  expect(await outcome((await allowed).body.data.id)).toMatchObject({ status: 'ready' });
  // Only the allowed attempt left a step. The refused one ended before recording, and the owner's
  // own publishes belong to no run.
  expect(steps).toMatchObject([{ type: 'deployment', title: 'Start publishing Shop to the live site' }]);
  expect((await status(id, cwd)).state).toBe('live');

  writeFileSync(join(cwd, 'index.html'), '<h1>New shop</h1>');
  expect(await status(id, cwd)).toMatchObject({ state: 'not_previewed', local: { dirty: true } });
  // The clock hasn't been moved since the last publish, so this one comes too soon. Real time goes
  // on as well, which is why the seconds left can be any number.
  expect(await deploy({ webAppId: id })).toMatchObject({
    status: 429,
    body: { error: { code: 'too_soon', details: { retryAfterSeconds: expect.any(Number) } } },
  });
  later += MINUTE;
  await outcome((await deploy({ webAppId: id })).body.data.id);
  // The test site now has the new page while customers still see the old one, hence neither `live`
  // nor `not_previewed`.
  expect((await status(id, cwd)).state).toBe('not_published');

  // The owner's own press of the button is the answer.
  later += MINUTE;
  approvals.preApprove('deploy.prod', account.project);
  const path = `/v1/projects/${account.project}/deploy`;
  // No `decide` follows, so the approval given beforehand has to let this request through; if it
  // asked again, the test would hang here.
  const pressed = await daemon.daemon.requestSelf({
    path,
    method: 'POST',
    body: { prod: true, webAppId: id },
  });
  await outcome(JSON.parse(pressed.text).data.id);
  expect((await status(id, cwd)).state).toBe('live');
});

test('the same code is published again only when that would change something', async () => {
  const { id, cwd } = await newApp('Blog', { 'index.html': 'Blog' });
  const again = async () => {
    // Without the extra minute the second publish would be answered with `too_soon` instead of
    // showing whether it is skipped.
    later += MINUTE;
    return (await deploy({ webAppId: id })).body.data;
  };
  const first = await again();
  await outcome(first.id);
  expect(await again()).toMatchObject({ id: first.id, skipped: true });
  expect(await outcome(first.id)).toMatchObject({ message: 'This version is online already.' });
  // The skipped publish made a commit of the same content.
  expect((await status(id, cwd)).state).toBe('live');

  await daemon.post(`/v1/projects/${account.project}/env`, { webAppId: id, key: 'TITLE', value: 'Hi' });
  const second = await again();
  // The files are the same as before, but the new variable would change the result, so this
  // publish isn't skipped.
  expect(second.skipped).toBeUndefined();
  await outcome(second.id);

  // Both computers have changed the same page. This one's goes online, and its owner hears of the other.
  const laptop = {
    upstream: daemon.daemon.parts.upstream,
    projectId: account.project,
    target: id,
    cwd: join(dirname(cwd), 'laptop'),
  };
  // The laptop pulls first, so its change builds on what the cloud has. Its push then puts the
  // cloud ahead of the first folder, where the same file gets a different text.
  await syncPull(laptop);
  writeFileSync(join(laptop.cwd, 'index.html'), 'Theirs');
  await syncPush(laptop);
  writeFileSync(join(cwd, 'index.html'), 'Ours');
  const { warn } = await again();
  expect(warn).toMatch(/^Blog: This app was changed on this computer and also elsewhere\./);

  // Another computer publishes something else.
  await account.computer(`POST /quarn/projects/${account.project}/deploy`, { webAppId: id });
  // The folder here is unchanged since the last publish, but the newest deployment is now one that
  // this computer didn't send, so the same code goes out again.
  expect((await again()).skipped).toBeUndefined();
});

test('a build that fails says why, and the same code can be tried again', async () => {
  const slow = join(home, 'build-may-end');
  // The build loops until the file `slow` exists, so the test decides when it ends. That
  // guarantees that the second request meets an unfinished build, whatever the speed of the
  // machine.
  const build = `until [ -e '${slow}' ]; do sleep 0.1; done; echo "No such module: ./cart" >&2 && exit 1`;
  const scripts = { build };
  const { id, cwd } = await newApp('Broken', { 'package.json': JSON.stringify({ scripts }) });
  const agent = daemon.as({ runId: 'run' });
  const sent = (await deploy({ webAppId: id }, agent)).body.data;
  // It takes so long that the agent asks for it once more.
  later += MINUTE;
  expect((await deploy({ webAppId: id }, agent)).body.data).toMatchObject({ id: sent.id, skipped: true });
  writeFileSync(slow, '');
  const { status: end, message } = await outcome(sent.id);
  expect([end, message]).toEqual(['error', expect.stringContaining('No such module: ./cart')]);
  // Whoever reads what the agent did isn't told that it is published.
  const failed = { type: 'deployment', status: 'failed', error: message };
  // The agent asked twice for one deployment, so two steps were recorded and both turn to failed.
  // Counting from the end leaves out the step of the first test.
  expect(steps.slice(-2)).toMatchObject([failed, failed]);
  const log = await daemon.get(`/v1/projects/${account.project}/deployments/${sent.id}/logs`);
  expect(JSON.stringify(log.body.data.events)).toContain('./cart');
  expect((await status(id, cwd)).state).toBe('not_previewed');
  later += MINUTE;
  const again = (await deploy({ webAppId: id })).body.data;
  // A failed deployment doesn't count as the code being online, so the retry gets an id of its own
  // instead of `skipped`.
  expect(again.id).not.toBe(sent.id);
  await outcome(again.id);

  // The cloud tries it by itself with a changed setting, and no page looks.
  const setting = { webAppId: id, key: 'TITLE', value: 'Hi', is_redeploy_latest_version: true };
  await daemon.post(`/v1/projects/${account.project}/env`, setting);
  await vi.waitFor(() => {
    // Events of the two earlier deployments are in the array already, so the newest one for this
    // app must carry a third id before its status says anything.
    const { deployId, status: last } = pushes.findLast(({ webAppId }) => webAppId === id)!;
    expect([sent.id, again.id]).not.toContain(deployId);
    expect(last).toBe('error');
  });
});

test('only an app’s own folder is ever published, and only within its project', async () => {
  const shop = await newApp('Store', { 'index.html': 'Store' });
  const empty = await newApp('Empty', {});
  const inside = join(shop.cwd, 'images');
  mkdirSync(inside);
  const project = dirname(shop.cwd);
  // Gives undefined when the publish was accepted, which is what the check of the inner folder
  // relies on.
  const answers = async (body: object) => (await deploy(body)).body.error?.message;
  expect(await answers({ cwd: project })).toMatch(/^Couldn't tell which app to publish\./);
  // The folder given here is that of another app. It must not stand in for the empty one, or the
  // shop's code would go online under the wrong app.
  expect(await answers({ webAppId: empty.id, cwd: shop.cwd })).toMatch(/^This app has no source code yet\./);
  expect(await answers({ cwd: inside })).toBeUndefined();
  // A folder inside the app leads to the app itself; a repository in `images` would mean that the
  // subfolder had been taken for the app.
  expect(existsSync(join(inside, '.git'))).toBe(false);

  const { organization: organization_id } = account;
  // Both projects are in the same organization, so it is the mismatch between app and project that
  // is refused, not a lack of access.
  const other = await account.page('POST /projects', { name: 'Next door', organization_id });
  const foreign = await daemon.post(`/v1/projects/${other.id}/deploy`, { webAppId: shop.id });
  expect(foreign.body.error.code).toBe('out_of_scope');
});

test('where customers find an app changes only once the owner allows it', async () => {
  const { id } = await newApp('Bakery', {});
  const path = `/v1/projects/${account.project}/web-apps/${id}`;
  const domains = async () => (await daemon.get(`${path}/domains`)).body.data;
  // These are awaited without `decide`, so a name that can't be used has to be refused before the
  // owner is asked.
  for (const domain of ['bad domain!!', 'cakes', 'cakes.test/menu', '-a.test', '127.0.0.1'])
    expect((await daemon.post(`${path}/domains`, { domain })).body.error.message).toContain(domain);
  const hostname = 'Süße Kuchen';
  const unusable = await daemon.post(`${path}/deployments/publish`, { environment: 'production', hostname });
  expect(unusable.body.error.message).toContain(hostname);
  const refused = daemon.post(`${path}/domains`, { domain: 'cakes.test' });
  expect(await decide(false)).toBe('Use cakes.test for this app');
  expect((await refused).status).toBe(423);
  expect(await domains()).toEqual([]);

  // The argument is a request already under way, since it is evaluated before this function runs;
  // its question is therefore open or about to be.
  const allowed = async (request: Promise<unknown>) => {
    await decide(true);
    await request;
  };
  await allowed(daemon.post(`${path}/domains`, { domain: 'cakes.test' }));
  // Looking again changes nothing, so nobody is asked.
  expect((await daemon.post(`${path}/domains/cakes.test/check`, {})).body.data.status).toBe('active');
  await allowed(daemon.post(`${path}/domains/cakes.test/primary`, {}));
  expect(await domains()).toMatchObject([{ domain: 'cakes.test', is_primary: true }]);
  await allowed(daemon.post(`${path}/deployments/publish`, { environment: 'production', hostname: 'cakes' }));
  expect((await daemon.get(`${path}/web-info`)).body.data.hostname).toBe('cakes');
  await allowed(daemon.remove(`${path}/domains/cakes.test`));
  expect(await domains()).toEqual([]);
  // The internet knows such names by other letters.
  await allowed(daemon.post(`${path}/domains`, { domain: 'bäckerei.test' }));
  expect(await domains()).toMatchObject([{ domain: 'xn--bckerei-5wa.test' }]);
  // What one buys there has three parts.
  await allowed(daemon.post(`${path}/domains`, { domain: 'bakery.com.gh' }));
  // Index 1, because the bakery's other domain is still there. `com.gh` is itself an ending, so
  // `bakery.com.gh` is the bare domain and gets an A record at `@`; counting the dots would take
  // it for a subdomain.
  expect((await domains())[1].required_records).toMatchObject([{ type: 'A', name: '@' }]);
});
