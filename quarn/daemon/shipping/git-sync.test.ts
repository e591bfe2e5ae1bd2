import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { type RunningCloud, startCloud } from '@/stand-ins/cloud';
import { signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import { uploadLocalGitSource } from './git-bundle';
import { seedAppFolder } from './git-seed';
import { localStatus, switchBranch, syncBoth, syncChanges, syncPull, syncPush } from './git-sync';
import { listRestorePoints, markRestorePoint, undoTo } from './undo';

const root = mkdtempSync(join(tmpdir(), 'git-sync-'));
let cloud: RunningCloud;
let account: TestAccount;
let upstream: UpstreamClient;

beforeAll(async () => {
  // Port 0 lets the system choose a free one, so the address has to be taken from cloud.url
  // afterwards.
  cloud = await startCloud({ port: 0, dataFolder: join(root, 'cloud'), testing: true, env: {} });
  account = await signUpComputer(cloud.url, 'ada@example.com');
  upstream = new UpstreamClient({
    getBridgeJwt: () => account.bridgeToken,
    getCoreApiUrl: () => cloud.url,
  });
});
afterAll(async () => {
  // The cloud keeps its data below root, so it is closed before that folder is removed.
  await cloud.close();
  rmSync(root, { recursive: true, force: true });
});

const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' }).trim();

const AS_ADA = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com'];

/** The folder of an app on one of its owner's computers, as setting it up leaves it. */
function folderOf(webAppId: string, computer: string) {
  // Computer and app are both part of the path, so one app has a separate folder on each computer
  // and two apps never share one.
  const cwd = join(root, computer, webAppId);
  const write = (name: string, text: string) => {
    mkdirSync(dirname(join(cwd, name)), { recursive: true });
    writeFileSync(join(cwd, name), text);
  };
  // The marker and the notes don't count as code: a folder with nothing more is still seeded from
  // the cloud.
  write('.brimlet-app', JSON.stringify({ appId: webAppId }));
  write('AGENTS.md', 'Notes');
  const request = { upstream, projectId: account.project, cwd, target: webAppId };
  return {
    cwd,
    write,
    read: (name: string) => readFileSync(join(cwd, name), 'utf8'),
    // seedAppFolder sets a target of its own from webAppId, which replaces the one that comes
    // along in the request.
    seed: () => seedAppFolder({ ...request, webAppId }),
    pull: () => syncPull(request),
    push: () => syncPush(request),
    sendChanges: () => syncChanges(request),
    sync: () => syncBoth(request),
    publish: () => uploadLocalGitSource(cwd, upstream, account.project, webAppId),
    switchTo: (branch: string) => switchBranch({ ...request, branch }),
  };
}

async function newApp(): Promise<string> {
  const wanted = { projectId: account.project, type: 'web', name: 'Shop' };
  const { id } = await account.computer('POST /quarn/apps', wanted);
  const source = `GET /quarn/projects/${account.project}/source?webAppId=${id}`;
  // The repository is filled some time after the app was created. waitFor repeats the question
  // until it no longer fails, so that tests begin with an app that has its first code.
  await vi.waitFor(() => account.computer(source));
  return id;
}

/** An app with its first code on both computers. */
async function onTwoComputers() {
  const app = await newApp();
  const [laptop, desktop] = [folderOf(app, 'laptop'), folderOf(app, 'desktop')];
  // Both start from the same first code, so whatever differs later was changed by the test.
  await Promise.all([laptop.seed(), desktop.seed()]);
  return { laptop, desktop };
}

test('an app’s code goes from one computer to the next, without the secrets of either', async () => {
  const app = await newApp();
  const laptop = folderOf(app, 'laptop');
  laptop.write('.env.local', 'KEY=laptop');
  expect(await laptop.seed()).toMatchObject({ ok: true, seeded: true, ready: true });
  expect(laptop.read('package.json')).toContain('next');
  // The second call finds code in the folder and returns before it asks the cloud.
  expect(await laptop.seed()).toMatchObject({ seeded: false, ready: true });

  laptop.write('app/cart.tsx', 'one');
  laptop.write('api/.env', 'KEY=deeper');
  // Forced in and committed by hand, the secret is now part of the laptop's own history and not
  // just a file lying there.
  git(laptop.cwd, 'add', '-f', 'api/.env');
  git(laptop.cwd, ...AS_ADA, 'commit', '-qm', 'Everything');
  // As a tool leaves its code that makes a repository of it.
  laptop.write('mail/send.ts', 'new');
  // Git would record a folder with its own .git as a mere pointer to a commit, and the other
  // computer would get no files from it.
  git(join(laptop.cwd, 'mail'), 'init', '-q');
  await laptop.sendChanges();
  const desktop = folderOf(app, 'desktop');
  desktop.write('.env.local', 'KEY=desktop');
  await desktop.seed();
  expect(desktop.read('app/cart.tsx')).toBe('one');
  expect(desktop.read('mail/send.ts')).toBe('new');
  // Looks through all the history that arrived, not only its last state: a secret removed in a
  // later commit would still show up here.
  expect(git(desktop.cwd, 'log', '--all', '--format=%h', '--', 'api/.env')).toBe('');

  // What is unfinished here stays so while other files arrive.
  desktop.write('app/cart.tsx', 'two');
  await desktop.sendChanges();
  laptop.write('app/page.tsx', 'unfinished');
  // The two edits touch different files, so the pull can bring in cart.tsx without committing or
  // setting aside page.tsx.
  expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
  expect([laptop.read('app/cart.tsx'), laptop.read('app/page.tsx')]).toEqual(['two', 'unfinished']);
  expect([laptop.read('.env.local'), desktop.read('.env.local')]).toEqual(['KEY=laptop', 'KEY=desktop']);
  expect(await localStatus(laptop.cwd)).toMatchObject({ linked: true, branch: 'dev', dirty: true });
});

test('a folder that nobody touched is not sent, nor taken for a version of its own', async () => {
  const { laptop, desktop } = await onTwoComputers();
  await laptop.push();
  expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
  laptop.write('a.txt', 'laptop');
  await laptop.sendChanges();
  // The desktop is behind but has changed nothing itself. undefined means that nothing was sent.
  expect(await desktop.sendChanges()).toBeUndefined();
  // Git creates this file while it writes its index and refuses to write while it exists. The pull
  // thus gets as far as fetching but can't bring the result in.
  desktop.write('.git/index.lock', '');
  expect(await desktop.pull()).toMatchObject({ ok: false, state: 'error' });
  rmSync(join(desktop.cwd, '.git/index.lock'));
  // What was fetched and couldn't be brought in is not this computer's to replace.
  await expect(desktop.push()).rejects.toThrow(/changes that this folder doesn't know/);

  // Commits without a change, and the same change on both sides, leave nothing to settle.
  git(desktop.cwd, 'commit', '-q', '--allow-empty', '-m', 'Nothing');
  expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
  expect(desktop.read('a.txt')).toBe('laptop');
  laptop.write('AGENTS.md', 'Renewed');
  await laptop.push();
  // The same text is written on both sides separately, so there are two changes but no difference
  // to settle.
  desktop.write('AGENTS.md', 'Renewed');
  expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
});

test('work on two computers at once: neither is overwritten, and either can be taken', async () => {
  const { laptop, desktop } = await onTwoComputers();
  laptop.write('a.txt', 'laptop');
  desktop.write('a.txt', 'desktop');
  await laptop.push();
  // The cloud holds the laptop's a.txt, which the desktop has not fetched; a push that went
  // through would replace it unseen.
  await expect(desktop.push()).rejects.toThrow(/changes that this folder doesn't know/);

  expect(await desktop.pull()).toMatchObject({ ok: false, state: 'diverged' });
  expect(desktop.read('a.txt')).toBe('desktop');
  // Unlike push, sync goes through: the desktop's version becomes the one in the cloud, and the
  // state still tells that the two had parted. That is why the laptop's next pull finds a version
  // it doesn't know.
  expect(await desktop.sync()).toMatchObject({ ok: true, state: 'diverged' });
  expect(await laptop.pull()).toMatchObject({ ok: false, state: 'diverged' });
  expect(laptop.read('a.txt')).toBe('laptop');

  // Work that was only asked about is nothing new.
  expect(await laptop.sendChanges()).toBeUndefined();

  // The pull that found the two versions apart has kept the other one as a restore point. Going
  // back to it is how the laptop takes the desktop's version, after which sync has nothing left to
  // settle.
  const [other] = await listRestorePoints(laptop.cwd);
  await undoTo(laptop.cwd, other!.ref);
  expect(laptop.read('a.txt')).toBe('desktop');
  expect(await laptop.sync()).toEqual({ ok: true, state: 'synced' });
  expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
});

test('what two computers change at the same time is sent together, unless it is the same file', async () => {
  const { laptop, desktop } = await onTwoComputers();
  // What both know is kept before an agent begins.
  for (const { cwd, write } of [laptop, desktop]) {
    write('AGENTS.md', 'Renewed');
    git(cwd, 'add', '-A');
    // Each computer makes its own commit of the same text, so the histories part although the
    // files are equal. That alone must not count as a conflict.
    git(cwd, ...AS_ADA, 'commit', '-qm', 'Before');
  }
  const notes = '.brimlet/memory/project.json';
  // The same path gets a different text on each computer, which in an ordinary file would be a
  // conflict. Here each computer keeps its own text and the sending goes on.
  for (const computer of [laptop, desktop]) computer.write(notes, computer.cwd);
  laptop.write('menu.txt', 'laptop');
  desktop.write('hours.txt', 'desktop');
  await laptop.sendChanges();
  await desktop.sendChanges();
  // menu.txt has reached the desktop without a pull: sendChanges brings in what the other side
  // sent before it sends its own.
  expect([desktop.read('menu.txt'), desktop.read(notes)]).toEqual(['laptop', desktop.cwd]);
  expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
  expect(laptop.read('hours.txt')).toBe('desktop');
  expect(await laptop.sendChanges()).toBeUndefined();

  laptop.write('menu.txt', 'Monday');
  desktop.write('menu.txt', 'Tuesday');
  await laptop.sendChanges();
  // However often it is tried.
  for (const _ of [1, 2])
    await expect(desktop.sendChanges()).rejects.toThrow(/changes that this folder doesn't know/);
  // Nothing of the desktop's refused version got into the cloud, so the laptop finds no news.
  expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
  expect([laptop.read('menu.txt'), desktop.read('menu.txt')]).toEqual(['Monday', 'Tuesday']);
});

test('two versions that an agent has brought together stay together', async () => {
  const { laptop, desktop } = await onTwoComputers();
  laptop.write('a.txt', 'laptop');
  laptop.write('b.txt', 'laptop');
  desktop.write('a.txt', 'desktop');
  await desktop.push();
  await markRestorePoint(laptop.cwd, 'Bring them together');
  expect(await laptop.pull()).toMatchObject({ state: 'diverged' });
  const points = await listRestorePoints(laptop.cwd);
  // The pull has added the desktop's version to the list, and its label is what tells it from the
  // point marked above.
  const other = points.find(({ label }) => label !== 'Bring them together');
  // Git ends with an error when a merge stops at a conflict, hence the throw. It leaves a.txt with
  // both sides in it and the merge open.
  expect(() => git(laptop.cwd, ...AS_ADA, 'merge', '-q', other!.ref)).toThrow();
  // The agent was stopped halfway: its next turn goes on from there, and nobody else gets a file with both sides in it.
  await expect(laptop.push()).rejects.toThrow(/a\.txt isn't settled yet/);
  // A restore point can be made in the middle of a merge, and it holds the file as it lies there,
  // conflict marks included.
  const halfway = await markRestorePoint(laptop.cwd, 'Go on');
  expect(git(laptop.cwd, 'show', `${halfway!.ref}:a.txt`)).toContain('<<<<<<<');
  laptop.write('a.txt', 'both');
  // Nobody has run git add: a file without conflict marks is enough for sync to take the merge as
  // settled and finish it.
  expect(await laptop.sync()).toEqual({ ok: true, state: 'synced' });
  expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
  // b.txt was only on the laptop, so its arrival shows that the merge joined both versions instead
  // of choosing one.
  expect([desktop.read('a.txt'), desktop.read('b.txt')]).toEqual(['both', 'laptop']);
});

test('code that was brought along in the middle of a merge is sent once that is settled, and secrets never are', async () => {
  const app = await newApp();
  const laptop = folderOf(app, 'laptop');
  laptop.write('package.json', '{}');
  laptop.write('a.txt', 'old');
  git(laptop.cwd, 'init', '-q', '-b', 'main');
  // Called three times, it gives main and sale a different a.txt on top of the common "old", so
  // merging them must stop at a conflict.
  const commit = (text: string) => {
    laptop.write('a.txt', text);
    git(laptop.cwd, 'add', 'package.json', 'a.txt');
    git(laptop.cwd, ...AS_ADA, 'commit', '-qm', text);
  };
  commit('old');
  git(laptop.cwd, 'checkout', '-q', '-b', 'sale');
  commit('sale');
  git(laptop.cwd, 'checkout', '-q', 'main');
  commit('new');
  expect(() => git(laptop.cwd, ...AS_ADA, 'merge', '-q', 'sale')).toThrow();
  // While the merge is open, sync refuses to send, as a.txt still has both sides in it.
  expect(await laptop.sync()).toMatchObject({ ok: false, state: 'error' });

  // Its owner settles it as everywhere else, with all that lies there.
  laptop.write('.env.local', 'KEY=secret');
  laptop.write('a.txt', 'both');
  git(laptop.cwd, 'add', '-A');
  // The test writes no ignore rule itself, so a plain git add -A can only pass over the secret
  // because the sync before, though refused, has put one in place.
  expect(git(laptop.cwd, 'ls-files', '.env.local')).toBe('');
  await laptop.sendChanges();
  const desktop = folderOf(app, 'desktop');
  await desktop.seed();
  expect(desktop.read('a.txt')).toBe('both');
});

test('code that was brought along replaces what a new app begins with, which is no state to go back to', async () => {
  const labels = async (cwd: string) => (await listRestorePoints(cwd)).map(({ label }) => label);
  for (const state of ['committed', 'without git'] as const) {
    // Each pass takes a new app, as the code that a new app begins with can be replaced only once.
    const [laptop, desktop] = await newApp().then((app) => [
      folderOf(app, 'laptop'),
      folderOf(app, 'desktop'),
    ]);
    for (const { cwd, write } of [laptop!, desktop!]) {
      // The text is the folder's own path, so reading a.txt later tells whose version it is.
      write('a.txt', cwd);
      if (state === 'without git') continue;
      git(cwd, 'init', '-q');
      git(cwd, 'add', 'a.txt');
      git(cwd, ...AS_ADA, 'commit', '-qm', 'Mine');
    }
    expect(await laptop!.sync()).toMatchObject({ ok: true, state: 'diverged' });
    // The version replaced here is only what the cloud gave the new app, so no restore point is
    // made of it.
    expect(await labels(laptop!.cwd)).toEqual([]);
    // What another computer has sent is somebody's work, also where nothing came before it.
    await desktop!.sync();
    // The desktop's sync has replaced the laptop's code in the cloud, and this point is what keeps
    // that code within reach.
    const [point] = await listRestorePoints(desktop!.cwd);
    const undone = await undoTo(desktop!.cwd, point!.ref);
    expect(desktop!.read('a.txt')).toBe(laptop!.cwd);
    // Undoing saves what was there before and returns it as savedAs, so the undo can itself be
    // undone.
    await undoTo(desktop!.cwd, undone.ok ? undone.savedAs : '');
    expect(desktop!.read('a.txt')).toBe(desktop!.cwd);
  }
});

test('a file that one computer keeps to itself is not replaced by another’s', async () => {
  const { laptop, desktop } = await onTwoComputers();
  laptop.write('.gitignore', 'orders.db');
  await laptop.push();
  await desktop.pull();
  // The laptop ignores this file, so git knows nothing of it there. A plain git merge overwrites
  // ignored files without a word, which would lose the laptop's data.
  laptop.write('orders.db', 'laptop');
  // With the rule gone, orders.db counts as code on the desktop and is sent to the laptop.
  desktop.write('.gitignore', '');
  desktop.write('orders.db', 'desktop');
  await desktop.push();
  expect(await laptop.pull()).toMatchObject({ state: 'diverged' });
  expect(laptop.read('orders.db')).toBe('laptop');
});

test('what one computer takes out of the code to keep it for itself stays on the other one', async () => {
  const { laptop, desktop } = await onTwoComputers();
  // Git reads brackets in a path as a pattern: "[old].txt" would mean o.txt, l.txt or d.txt. The
  // name checks that paths are taken literally.
  for (const name of ['orders.db', '[old].txt', 'gone.db']) laptop.write(name, 'both');
  await laptop.push();
  await desktop.pull();
  // The desktop has already deleted this one itself, so keeping files that the laptop stops
  // sharing must not bring it back.
  rmSync(join(desktop.cwd, 'gone.db'));
  laptop.write('.gitignore', '*.db');
  // With --cached the files leave the code but stay on the laptop's disk. To the desktop this
  // arrives as a deletion, just like that of [old].txt below.
  git(laptop.cwd, 'rm', '-q', '--cached', 'orders.db', 'gone.db');
  // The pattern [[] stands for a single opening bracket, so this removes exactly "[old].txt", from
  // the code and from the disk.
  git(laptop.cwd, 'rm', '-q', '[[]old].txt');
  await laptop.push();
  expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
  expect(desktop.read('orders.db')).toBe('both');
  // [old].txt was really deleted on the laptop, and gone.db was deleted here before the pull.
  for (const name of ['[old].txt', 'gone.db']) expect(existsSync(join(desktop.cwd, name))).toBe(false);
});

test('what isn’t committed stays with the branch it was made on', async () => {
  const { laptop, desktop } = await onTwoComputers();
  expect(await laptop.switchTo('idea')).toMatchObject({
    ok: false,
    message: expect.stringMatching(/no branch "idea"/),
  });
  // The branch starts before .env is committed on dev. Switching to it would normally make git
  // delete the file, as dev has it and idea doesn't.
  git(laptop.cwd, 'branch', 'idea');
  laptop.write('.env', 'KEY=1');
  git(laptop.cwd, 'add', '-f', '.env');
  git(laptop.cwd, ...AS_ADA, 'commit', '-qm', 'Everything');
  laptop.write('a.txt', 'dev');
  expect(await laptop.switchTo('idea')).toMatchObject({ ok: true });
  // The unfinished a.txt has been kept on dev, where it is found again after switching back.
  expect(existsSync(join(laptop.cwd, 'a.txt'))).toBe(false);
  expect(laptop.read('.env')).toBe('KEY=1');
  laptop.write('idea.txt', '');
  await laptop.push();
  await desktop.pull();
  // The push sent the branch idea, while the desktop is still on dev and must not get its files.
  expect(existsSync(join(desktop.cwd, 'idea.txt'))).toBe(false);
  // The desktop never made this branch itself; it knows it only from the cloud.
  expect(await desktop.switchTo('idea')).toMatchObject({ ok: true });
  expect(existsSync(join(desktop.cwd, 'idea.txt'))).toBe(true);
  await laptop.switchTo('dev');
  expect([laptop.read('a.txt'), laptop.read('.env')]).toEqual(['dev', 'KEY=1']);
  // Nor does it go along where it can't be committed, as on a full disk.
  laptop.write('b.txt', 'newer');
  // Git takes this lock to move the branch dev. As it is already there, the commit that should
  // keep b.txt fails, and the switch has to be called off.
  writeFileSync(join(laptop.cwd, '.git/refs/heads/dev.lock'), '');
  expect(await laptop.switchTo('idea')).toMatchObject({
    ok: false,
    message: expect.stringMatching(/stays on its branch/),
  });
  expect([git(laptop.cwd, 'branch', '--show-current'), laptop.read('b.txt')]).toEqual(['dev', 'newer']);
});

test('what its owner throws out with git, or leaves on another branch, does not come back', async () => {
  const { laptop, desktop } = await onTwoComputers();
  const has = (name: string) => existsSync(join(laptop.cwd, name));
  for (const name of ['good.txt', 'bad.txt']) {
    laptop.write(name, '');
    // Pushing after each file gives each a commit of its own, so going back by one commit below
    // drops bad.txt and leaves good.txt.
    await laptop.push();
  }
  git(laptop.cwd, 'reset', '-q', '--hard', 'HEAD~1');
  // The cloud still has bad.txt, but the laptop sent it there itself, so it is no news that the
  // pull should bring in.
  expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
  expect([has('good.txt'), has('bad.txt')]).toEqual([true, false]);
  // The folder without bad.txt now replaces the one in the cloud, and the deletion reaches the
  // desktop.
  await laptop.sendChanges();
  await desktop.pull();
  expect(existsSync(join(desktop.cwd, 'bad.txt'))).toBe(false);

  git(laptop.cwd, 'checkout', '-q', '-b', 'idea');
  laptop.write('idea.txt', '');
  await laptop.push();
  git(laptop.cwd, 'checkout', '-q', 'dev');
  // The last push came from idea. The pull on dev must not take that work for something that dev
  // is missing.
  expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
  laptop.write('dev.txt', '');
  await laptop.push();
  expect(has('idea.txt')).toBe(false);
  git(laptop.cwd, 'checkout', '-q', 'idea');
  expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
  expect([has('idea.txt'), has('dev.txt')]).toEqual([true, false]);
  // Only what no branch holds any more needs another way back.
  const points = await listRestorePoints(laptop.cwd);
  // The one point holds bad.txt, which the reset took off dev. idea.txt and dev.txt are still on
  // their branches and need none.
  expect(points).toHaveLength(1);

  // Work from elsewhere still arrives.
  await desktop.pull();
  desktop.write('news.txt', '');
  await desktop.push();
  git(laptop.cwd, 'checkout', '-q', 'dev');
  await laptop.pull();
  expect(has('news.txt')).toBe(true);
  await undoTo(laptop.cwd, points[0]!.ref);
  expect(has('bad.txt')).toBe(true);
});

test('an app that can only be sent without its history stays one app on both computers', async () => {
  vi.stubEnv('BRIMLET_MAX_BUNDLE_BYTES', '20000');
  const { laptop, desktop } = await onTwoComputers();
  // 30,000 random bytes stay well above the limit of 20,000 however git packs them. The file is
  // committed and then deleted, so only the history is too big, not the code.
  laptop.write('film', randomBytes(30_000).toString('base64'));
  git(laptop.cwd, 'add', 'film');
  git(laptop.cwd, ...AS_ADA, 'commit', '-qm', 'Too much');
  rmSync(join(laptop.cwd, 'film'));
  for (const [text, send] of [
    ['one', laptop.push],
    ['two', laptop.push],
    ['three', laptop.publish],
  ] as const) {
    laptop.write('a.txt', text);
    await send();
    // What was sent lacks the laptop's history, so the cloud's commit is not the laptop's own. The
    // laptop must still recognise it as its work, and not report two versions.
    expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
    expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
    expect(desktop.read('a.txt')).toBe(text);
  }
  // What its owner throws out again is no news here either.
  for (const send of [laptop.push, laptop.publish]) {
    const before = git(laptop.cwd, 'rev-parse', 'HEAD');
    laptop.write('bad.txt', '');
    await send();
    // Takes back the sent commit on the laptop only; the cloud still has bad.txt in a version
    // without history.
    git(laptop.cwd, 'reset', '-q', '--hard', before);
    expect(await laptop.pull()).toEqual({ ok: true, state: 'synced' });
    expect(existsSync(join(laptop.cwd, 'bad.txt'))).toBe(false);
    // In the second pass a.txt already reads "four", so the missing bad.txt is the only change
    // left to send.
    laptop.write('a.txt', 'four');
    await laptop.sendChanges();
    expect(await desktop.pull()).toEqual({ ok: true, state: 'synced' });
    expect([desktop.read('a.txt'), existsSync(join(desktop.cwd, 'bad.txt'))]).toEqual(['four', false]);
  }
  vi.unstubAllEnvs();
});
