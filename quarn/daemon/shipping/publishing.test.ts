/*
 * Checks publishing from the budget that admits it to the poller that reports how it ended. Times
 * are passed in or faked, so no test waits on a real clock, and the cloud is replaced by functions
 * that answer from prepared data. The records and the restore points work on real temporary
 * folders. The budget lives in its module and is reset before each of its tests; the poller's
 * state isn't, so each of those tests uses deployment ids of its own.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PublishRecord } from '@/common/records/deployment';
import { listCommandActivities } from '@/quarn/daemon/server/command-center-activity';
import { setPageChannels } from '@/system/page-channels';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import { begin, finish, forgetShipped, isAlreadyDeployed, resetDeployBudget } from './deploy-budget';
import { followUnfinished, getProgressStatus, startDeployPoller } from './deploy-poller';
import { emitDeployPhase } from './progress';
import { markPublishStatus, readPublishRecord, writePublishRecord } from './publish-record';
import { resolveShipState, type ShipInputs } from './ship-state.pure';
import { shipStatus } from './ship-status';
import { markRestorePoint } from './undo';

describe('how often an app may be published', () => {
  const shop = { webAppId: 'shop', prod: false, tree: 'one' };
  const at = (time: number) => ({ now: () => time });
  // Begins and ends at the same moment, so that nothing stays in flight for the next call. The
  // answer is what `begin` said.
  const publish = (webAppId: string, time: number) => {
    const verdict = begin({ webAppId, prod: false }, at(time));
    finish({ webAppId, prod: false }, { ok: true }, at(time));
    return verdict;
  };
  // The budget outlasts a test: without this, publishes counted in one would use up the next one's
  // allowance.
  beforeEach(resetDeployBudget);

  test('one publish at a time, a minute apart; a failed one can be repeated at once', () => {
    expect(begin(shop, at(0)).allow).toBe(true);
    expect(begin(shop, at(100))).toMatchObject({ code: 'in_flight' });
    finish(shop, { ok: false }, at(200));
    expect(isAlreadyDeployed(shop).deployed).toBe(false);
    // Only 100 ms after the failure: a failed publish starts no waiting time.
    expect(begin(shop, at(300)).allow).toBe(true);
    finish(shop, { ok: true, deploymentId: 'd1' }, at(1_000));
    // The wait runs from the end at 1,000 to 61,000, so at 6,000 there are 55 seconds left. Asking
    // for production doesn't get round it: both environments of an app share the wait.
    expect(begin({ ...shop, prod: true }, at(6_000))).toMatchObject({
      code: 'too_soon',
      retryAfterSeconds: 55,
    });
    expect(begin({ ...shop, webAppId: 'blog' }, at(6_000)).allow).toBe(true);
    // Exactly 60 seconds after the end is already enough. That `blog` is still in flight here
    // doesn't matter to `shop`.
    expect(begin(shop, at(61_000)).allow).toBe(true);
  });

  test('what was published is known by environment and content, until it would become something else', () => {
    finish(shop, { ok: true, deploymentId: 'd1' });
    expect(isAlreadyDeployed(shop)).toEqual({ deployed: true, deploymentId: 'd1' });
    // Each entry changes one thing about what was published. A tree that is undefined must not
    // match either: content that isn't known can't be called deployed.
    for (const other of [{ tree: 'two' }, { prod: true }, { tree: undefined }, { webAppId: 'blog' }]) {
      expect(isAlreadyDeployed({ ...shop, ...other }).deployed).toBe(false);
    }
    forgetShipped();
    expect(isAlreadyDeployed(shop).deployed).toBe(false);
  });

  test('forty times a day for an app; the whole computer is only warned', () => {
    // One step is two minutes, longer than the wait between publishes, so that only the daily
    // limit can refuse.
    const minutes = (count: number) => count * 120_000;
    const all = Array.from({ length: 40 }, (_, i) => publish('shop', minutes(i)));
    expect(all.every((verdict) => verdict.allow)).toBe(true);
    // The forty publishes took place from minute 0 to minute 78; this one, at minute 80, is the
    // forty-first.
    expect(begin(shop, at(minutes(40)))).toMatchObject({ code: 'daily_cap' });
    // Each of these apps publishes once, so none meets its own limit, but together with the forty
    // of `shop` the computer has 150. The next app is still let through, with a warning.
    for (let i = 0; i < 110; i++) publish(`app ${i}`, minutes(41));
    expect(publish('blog', minutes(42))).toMatchObject({ allow: true, warn: expect.any(String) });
    // Exactly 24 hours after its first publish, `shop` may publish again, and the verdict carries
    // no warning.
    expect(publish('shop', 24 * 3_600_000)).toEqual({ allow: true });
  });
});

describe('what this checkout has published', () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'published-'));
    // An empty `.git` is enough here: the records are a plain file inside it, and these tests run
    // no git.
    mkdirSync(join(folder, '.git'));
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  test('each app and environment keeps its own record, which only its own deployment settles', async () => {
    await writePublishRecord(folder, 'a', 'preview', {
      localRef: 'one',
      deploymentId: 'd1',
      url: 'http://one',
    });
    await writePublishRecord(folder, 'a', 'production', { localRef: 'two' });
    await writePublishRecord(folder, 'b', 'preview', { localRef: 'three' });
    // The record names `d1`, so news of `d0` must leave it alone. Otherwise a late answer about an
    // earlier deployment would settle a newer publish.
    await markPublishStatus(folder, 'a', 'preview', 'd0', { status: 'ready' });
    expect(await readPublishRecord(folder, 'a', 'preview')).not.toHaveProperty('status');
    await markPublishStatus(folder, 'a', 'preview', 'd1', { status: 'ready' });
    const settled = { localRef: 'one', status: 'ready', url: 'http://one', at: expect.any(String) };
    expect(await readPublishRecord(folder, 'a', 'preview')).toMatchObject(settled);
    expect(await readPublishRecord(folder, 'a', 'production')).toMatchObject({ localRef: 'two' });
    // The records lie within `.git`, so publishing adds no file to the user's app.
    expect(readdirSync(folder)).toEqual(['.git']);
  });

  test('a file that is broken or a folder without git keeps nobody from publishing', async () => {
    writeFileSync(join(folder, '.git/brimlet-publish.json'), 'oops');
    expect(await readPublishRecord(folder, 'a', 'preview')).toBeNull();
    // Writing over the broken file replaces it, so one bad file doesn't lose the records that come
    // after it.
    await writePublishRecord(folder, 'a', 'preview', { localRef: 'one' });
    expect(await readPublishRecord(folder, 'a', 'preview')).toMatchObject({ localRef: 'one' });

    rmSync(join(folder, '.git'), { recursive: true });
    await writePublishRecord(folder, 'a', 'preview', { localRef: 'one' });
    // Writing must not create `.git` by itself, or the folder would look like a repository without
    // being one.
    expect(existsSync(join(folder, '.git'))).toBe(false);
    // A linked worktree.
    writeFileSync(join(folder, '.git'), 'gitdir: elsewhere');
    await writePublishRecord(folder, 'a', 'preview', { localRef: 'one' });
    // `.git` is a file here and can't hold the record. The write still resolves, and reading finds
    // nothing.
    expect(await readPublishRecord(folder, 'a', 'preview')).toBeNull();
  });
});

describe('whether the work is online', () => {
  const record = (status?: string, localRef = 'head') => ({ localRef, status, at: '' }) as PublishRecord;
  // The sha is made from the version, so 7 and '7' give the same one. The row that is to be live
  // by version alone therefore sets another sha for production.
  const cloud = (version?: number | string) => ({ sha: `cloud-${version}`, version, inLocalHistory: false });
  const here = { linked: true, head: 'head', dirty: false };

  // Each row has a name, what differs from the defaults, the records of publishes from here, and
  // the state expected. Where both records are ready, they outweigh the cloud: versions 8 and 7
  // are still live, as both records name `head`.
  test.each<[string, Partial<ShipInputs>, Partial<ShipInputs['published']>, string]>([
    ['never committed', { local: { linked: true } }, {}, 'unknown'],
    ['never published', {}, {}, 'not_previewed'],
    ['on the test site', { preview: cloud(1) }, { preview: record('READY') }, 'live'],
    ['published, though the cloud lists nothing', {}, { preview: record('ready') }, 'live'],
    ['still being built', { preview: cloud(1) }, { preview: record('building') }, 'not_previewed'],
    [
      'changed since',
      { local: { ...here, dirty: true }, preview: cloud(1) },
      { preview: record('ready') },
      'not_previewed',
    ],
    ['committed since', { preview: cloud(1) }, { preview: record('ready', 'old') }, 'not_previewed'],
    ['published by another computer', { preview: cloud(1) }, {}, 'unknown'],
    [
      'live, by its version',
      { preview: cloud(7), production: { ...cloud('7'), sha: 'merged' } },
      { preview: record('ready') },
      'live',
    ],
    [
      'newer on the test site',
      { preview: cloud(8), production: cloud(7) },
      { preview: record('ready') },
      'not_published',
    ],
    [
      'live, by what was sent',
      { preview: cloud(8), production: cloud(7) },
      { preview: record('ready'), production: record('live') },
      'live',
    ],
    ['an old deployment', { preview: { sha: 'head', inLocalHistory: true } }, {}, 'live'],
  ])('%s', (_, inputs, published, state) => {
    // `local` is replaced as a whole, so a row that gives only `linked` has no head. The published
    // records are merged, so a row names just the environment it is about.
    const nothing = { preview: null, production: null };
    const all = { local: here, ...nothing, ...inputs, published: { ...nothing, ...published } };
    expect(resolveShipState(all)).toBe(state);
  });

  test('neither what a new version of Brimlet renews beside the code nor a place on the design board is a change of the app', async () => {
    const cwd = mkdtempSync(join(tmpdir(), 'online-'));
    const put = (path: string, text: string) => {
      mkdirSync(join(cwd, path, '..'), { recursive: true });
      writeFileSync(join(cwd, path), text);
    };
    put('.brimlet-app', '{"appId":"a"}');
    put('AGENTS.md', 'old');
    put('page.txt', 'one');
    // The folder has no repository yet; the first restore point makes it, and its commit is what
    // counts as published.
    const { ref: localRef } = (await markRestorePoint(cwd, 'Publish'))!;
    await writePublishRecord(cwd, 'a', 'preview', { localRef, status: 'ready' });
    // An empty list means that nothing is deployed, while no list at all would make the state
    // unknown. So the record on disk decides here.
    const upstream = answeringCloud(() => ({ ok: true, status: 200, data: { deployments: [] } }));
    const now = async () => {
      const { state, localAhead } = await shipStatus(upstream, { projectId: 'p', webAppId: 'a', cwd });
      return [state, localAhead];
    };
    put('AGENTS.md', 'new');
    put('.claude/skills/qel/SKILL.md', 'new');
    put('design/pages.json', '[]');
    const renewed = await now();
    // Now these files are committed as well. The head is another commit than the published one,
    // but its code is the same, so it stays live and counts as no step ahead.
    await markRestorePoint(cwd, 'What time is it?');
    expect([renewed, await now()]).toEqual([
      ['live', 0],
      ['live', 0],
    ]);
    put('page.txt', 'two');
    // A change that isn't committed makes the state differ, but only commits are counted as ahead.
    expect(await now()).toEqual(['not_previewed', 0]);
    await markRestorePoint(cwd, 'Again');
    // Two commits have followed the publish, but only this one touches the app's code, hence 1.
    expect(await now()).toEqual(['not_previewed', 1]);
    rmSync(cwd, { recursive: true });
  });
});

describe('following a deployment', () => {
  const pushes: [string, Record<string, unknown>][] = [];
  const told = (channel: string) => pushes.filter(([name]) => name === channel).map(([, event]) => event);
  beforeEach(() => {
    // Must come before a poller starts, so that the timers it sets are the ones the tests move
    // forward.
    vi.useFakeTimers();
    pushes.length = 0;
    const broadcast = (name: string, event: unknown) => pushes.push([name, event as Record<string, unknown>]);
    setPageChannels({ handle: () => () => {}, sendTo: () => {}, broadcast });
  });
  afterEach(() => {
    vi.useRealTimers();
    setPageChannels(undefined);
  });

  /** A cloud whose deployments pass through these states, one with each look. */
  function cloudWith(states: Record<string, (string | undefined)[]>) {
    const filed: unknown[] = [];
    let line = 0;
    const call = vi.fn(async ({ path, method, query, body }) => {
      const answer = (data: unknown) => ({ ok: true, status: 200, data });
      // `push` answers with the new length, so the first incident filed is `t1`.
      if (method === 'POST') return answer({ id: `t${filed.push(body)}` });
      if (path.endsWith('/logs')) {
        // The cursor rises with each read, and each entry names the cursor it was read after.
        // Reading from the same place twice would thus show as a repeated message.
        const cursor = String(++line);
        return answer({ entries: [{ message: `after ${query.after ?? 'nothing'}` }], cursor });
      }
      if (path.startsWith('/apps/')) return answer({ name: 'Shop' });
      const left = states[path.split('/').at(-1)!]!;
      // Each look uses up one state, and the last one stays for good. An undefined state is a look
      // that fails.
      const status = left.length > 1 ? left.shift() : left[0];
      return status
        ? answer({ status, message: status === 'error' ? 'No such module' : null })
        : { ok: false };
    });
    return { daemon: partsWith({ call } as never), filed };
  }
  const shop = { projectId: 'p1', webAppId: 'shop' };

  test('every window hears each change once, in one row of the command center', async () => {
    const { daemon } = cloudWith({ d1: ['building', undefined, 'building', 'building', 'ready'] });
    // Sent before the cloud has given the deployment an id, hence the empty `deployId` below. The
    // row in the command center keeps this `taskId`, although the poller is never told of it.
    emitDeployPhase({ ...shop, taskId: 't1', phase: 'uploading', detail: '18 MB' });
    const follow = () => startDeployPoller(daemon, { ...shop, deployId: 'd1', environment: 'preview' });
    follow();
    // Following the same deployment again joins the poller that is there.
    follow();
    expect(getProgressStatus()).toEqual({ deployPollers: 1, logTails: 1 });
    await vi.advanceTimersByTimeAsync(60_000);
    // An array has to match in length too: five looks bring only two events, as neither the failed
    // look nor the repeated `building` is a change.
    expect(told('quarn:deploy:progress')).toMatchObject([
      { phase: 'uploading', message: 'Uploading to Brimlet… (18 MB)', deployId: '' },
      { status: 'building', deployId: 'd1', terminal: false },
      { status: 'ready', deployId: 'd1', terminal: true },
    ]);
    expect(listCommandActivities('p1', [])).toMatchObject([{ status: 'succeeded', taskId: 't1' }]);
    expect(getProgressStatus()).toEqual({ deployPollers: 0, logTails: 0 });
    // A list that was read before the end is no news.
    const old = { id: 'd1', web_app_id: 'shop', environment: 'preview', status: 'queued' };
    followUnfinished(daemon, 'p1', { deployments: [old] });
    expect(getProgressStatus().deployPollers).toBe(0);

    // The log goes on from the last line read, also for the next build.
    const lines = told('quarn:logs:progress').length;
    // Makes sure that there were several reads, or the comparison below would prove little.
    expect(lines).toBeGreaterThan(3);
    // Unlike a row in a list, an explicit start follows a deployment that has already ended, and
    // opens a second row in the command center.
    startDeployPoller(daemon, { ...shop, deployId: 'd1', environment: 'preview' });
    await vi.advanceTimersByTimeAsync(10_000);
    const messages = told('quarn:logs:progress').map(
      ({ entries }) => (entries as { message: string }[])[0]!.message,
    );
    expect(new Set(messages).size).toBe(messages.length);
    expect(listCommandActivities('p1', [])).toHaveLength(2);
  });

  test('what another computer began is followed once it is seen, and given up once', async () => {
    const { daemon } = cloudWith({ elsewhere: ['building', 'ready'], stuck: ['queued'] });
    const row = { web_app_id: 'blog', environment: 'preview' };
    const deployments = [
      { ...row, id: 'stuck', status: 'queued' },
      { ...row, id: 'elsewhere', status: 'queued' },
      { ...row, id: 'done', status: 'ready' },
    ];
    const see = () => followUnfinished(daemon, 'p1', { deployments });
    see();
    see();
    // `done` needs no poller. The other two belong to the same app and environment and share one
    // log tail.
    expect(getProgressStatus()).toEqual({ deployPollers: 2, logTails: 1 });
    // By then `stuck` has been given up, though the cloud still calls it queued. The same old list
    // must not start it again.
    await vi.advanceTimersByTimeAsync(11 * 60_000);
    expect(told('quarn:deploy:progress')).toContainEqual(
      expect.objectContaining({ deployId: 'elsewhere', status: 'ready', terminal: true }),
    );
    see();
    expect(getProgressStatus().deployPollers).toBe(0);
  });

  test('a live site that can’t be built is one incident until a build succeeds', async () => {
    const { daemon, filed } = cloudWith({
      bad: ['error'],
      worse: ['error'],
      good: ['ready'],
      preview: ['error'],
    });
    // Answers how many incidents have been filed in total so far, not how many this run added.
    const run = async (deployId: string, environment: 'preview' | 'production' = 'production') => {
      startDeployPoller(daemon, { ...shop, deployId, environment });
      await vi.advanceTimersByTimeAsync(5_000);
      return filed.length;
    };
    expect(await run('preview', 'preview')).toBe(0);
    // The runs go one after the other: `bad` files an incident, `worse` falls under the same one,
    // `good` ends it, and so the next failure files a second.
    expect([await run('bad'), await run('worse'), await run('good'), await run('bad')]).toEqual([1, 1, 1, 2]);
    expect(filed[0]).toMatchObject({ title: 'Shop could not be updated' });
    expect(told('quarn:deploy:progress')[1]).toMatchObject({ status: 'error', message: 'No such module' });
  });
});
