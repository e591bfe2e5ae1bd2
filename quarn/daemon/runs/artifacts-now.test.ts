/*
 * Plays whole agent turns in a temporary home with two apps, keeps the artifacts they hand over,
 * and then asks artifactsNow where those files lie after renames, removals, undoing and moves. The
 * records in `made` stay as they were written, so each difference in a listing comes from the
 * lookup. Turns add to `made` and to the count of prompts, and a test may point `folder`
 * elsewhere, so both helpers work on whatever these hold when they are called.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Restored } from '@/common/apps/restore-point';
import type { RunArtifact } from '@/common/steps/run-records';
import { rememberApps } from '@/quarn/daemon/server/known-apps';
import { listRestorePoints, undoTo } from '@/quarn/daemon/shipping/undo';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import { type FakeAgents, type FakeStep, fakeAgents, run, write } from '@/test/fake-agents';
import { artifactsNow } from './artifacts-now';
import { runStructuredTurn } from './structured-turn';

let home: string;
let folder: string;
let shop: string;
let agents: FakeAgents;
let made: RunArtifact[];
let turns: number;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'brimlet-made-'));
  vi.stubEnv('HOME', home);
  // The home itself lies in the system's temporary folder. Without this, its files would count as
  // disposable and no path to them would be granted.
  vi.stubEnv('BRIMLET_TEMPORARY', join(home, 'scratch'));
  folder = join(home, 'Brimlet/apps/studio');
  shop = join(home, 'Brimlet/apps/shop');
  for (const app of [folder, shop]) {
    mkdirSync(app, { recursive: true });
    writeFileSync(join(app, '.brimlet-app'), '{"appId":"a1"}');
  }
  agents = fakeAgents();
  made = [];
  turns = 0;
});
afterEach(() => {
  agents.remove();
  vi.unstubAllEnvs();
});

async function turn(...steps: FakeStep[]) {
  // The number ties the fake steps to their prompt, and gives the restore point the label by which
  // a test finds it, such as "Turn 2".
  const prompt = `Turn ${++turns}`;
  agents.turn('claude', steps, { when: prompt });
  const sink = {
    createMessage: async () => {},
    createStep: async () => null,
    patchStep: async () => {},
    createArtifact: async (artifact: RunArtifact) => {
      made.push(artifact);
      // A mark in the home, outside the app, tells a running shell step that the artifact has
      // arrived. The first test waits for "has draft.html" before it renames that file.
      writeFileSync(join(home, `has ${artifact.title}`), '');
    },
    setSession: async () => {},
  };
  const cloud = answeringCloud(() => ({ ok: true, status: 200, data: { id: 'row' } }));
  const otherFolders = [{ folder: shop }];
  const opts = {
    conversationId: 'c',
    agentType: 'claude_code',
    prompt,
    cwd: folder,
    otherFolders,
    sink,
  } as const;
  // A turn that failed would otherwise show up later as a puzzling list of files.
  expect((await runStructuredTurn(partsWith(cloud), opts, {}))?.outcome).toBe('completed');
}

/** The files that were handed over, as pages are told of them. */
async function listed() {
  const files = made.filter(({ localPath }) => localPath);
  const rows = files.map(({ title, localPath }) => ({ title, local_path: localPath, data: { localPath } }));
  const now = (await artifactsNow(rows)) as typeof rows;
  // A record holds its path twice, and both must follow the file.
  for (const { local_path, data } of now) expect(data.localPath).toBe(local_path);
  return now.map(({ title, local_path }) => [title, relative(folder, local_path!)]);
}

/**
 * The title is the last part of the path, so 'letters/thanks.md' gives ['thanks.md',
 * 'letters/thanks.md']. It also proves that a title which was the old file name changes along with
 * it.
 */
const same = (...names: string[]) => names.map((name) => [name.split('/').at(-1), name]);
/**
 * Ten lines, so that a file which is renamed and gets one more line in the same command still has
 * nearly all of its content.
 */
const page = (title: string) => `<h1>${title}</h1>\n${'<p>Eight hours, two photographers.</p>\n'.repeat(9)}`;

it('offers what agents made as it lies now, and nothing that they have taken away', async () => {
  await turn(
    write('prices.html', page('Prices')),
    write('contract.md', 'We agree\n'),
    write('mails/thanks.md', 'Thank you\n'),
    // Renamed or gone within the turn, though not before they were handed over: agents think in between.
    write('try.md', 'x'),
    write('draft.html', page('Gallery')),
    run(`until [ -e "${home}/has draft.html" ]; do sleep 0.05; done`),
    run('rm try.md; mv draft.html gallery.html; echo "<p>Spring</p>" >> gallery.html'),
  );
  const first = same('prices.html', 'contract.md', 'mails/thanks.md', 'gallery.html');
  expect(await listed()).toEqual(first);

  await turn(run('mv prices.html price-list.html; echo "<p>2027</p>" >> price-list.html; rm contract.md'));
  await turn(run('mv price-list.html prices-2027.html; mv mails letters; mv gallery.html ../shop'));
  // The page of prices is followed through two turns, from prices.html over price-list.html to
  // prices-2027.html. The contract was removed within a turn and drops out.
  expect(await listed()).toEqual(same('prices-2027.html', 'letters/thanks.md', '../shop/gallery.html'));

  // Undone, everything is there again; so is what was made since not.
  const back = (await listRestorePoints(folder)).find(({ label }) => label === 'Turn 2');
  await turn(write('offer.html', page('Offer')));
  const undone = await undoTo(folder, back!.ref);
  expect(await listed()).toEqual(first);
  // Undoing saves the state that it replaces, and `savedAs` names it. Going back there brings the
  // later names again, and the offer with them.
  await undoTo(folder, (undone as Restored).savedAs!);
  const last = ['prices-2027.html', 'letters/thanks.md', '../shop/gallery.html', 'offer.html'];
  expect(await listed()).toEqual(same(...last));
});

it('finds what was made in an app’s folder that its owner has moved since', async () => {
  await turn(
    write('prices.html', page('Prices')),
    write('contract.md', 'We agree\n'),
    write('offer.md', 'x'),
  );
  await turn(run('mv contract.md terms.md'));
  const know = (place: string) => rememberApps(new Map([['a1', { folder: place }]]));
  await know(folder);
  // While it couldn't be found, the app used a copy.
  mkdirSync(join(home, 'copy'));
  // A file of the same name lies in the copy, so a lookup that stopped there would answer
  // '../copy/terms.md'.
  writeFileSync(join(home, 'copy/terms.md'), '');
  for (const place of ['bakery', 'photos']) {
    const moved = join(home, place);
    renameSync(folder, moved);
    folder = moved;
    await know(join(home, 'copy'));
    await know(folder);
  }
  expect(await listed()).toEqual(same('prices.html', 'terms.md', 'offer.md'));
  // This turn runs in the folder's third place, while the records still name the first: a move and
  // a rename have to be followed together.
  await turn(run('mv prices.html price-list.html; rm offer.md'));
  expect(await listed()).toEqual(same('price-list.html', 'terms.md'));
});

it('finds what was made on another computer in the copy that the app has here', async () => {
  await turn(
    write('prices.html', page('Prices')),
    write('mails/thanks.md', 'Thank you\n'),
    write('offer.md', 'x'),
  );
  await turn(run('mv prices.html price-list.html; rm offer.md'));
  await rememberApps(new Map([['5ab29bc7-86ca-4002-ba13-15bdcf2dee77', { folder }]]));
  writeFileSync(join(home, 'Brimlet/apps/keys.md'), '');
  writeFileSync(join(folder, '.env.local'), 'KEY=here');
  // The folder there ends in 5ab29bc7, which is how the app's id above begins.
  const there = '/Users/another/brimlet/acme/bakery-cd153435/studio-5ab29bc7';
  // What was renamed or kept here is found here, and what was removed here drops out. The last
  // three keep their path: one has no counterpart, one climbs out of the app, and one is an
  // environment file, though the latter two do exist here.
  const places = {
    'prices.html': join(folder, 'price-list.html'),
    'mails/thanks.md': join(folder, 'mails/thanks.md'),
    'offer.md': undefined,
    'only-there.md': `${there}/only-there.md`,
    '../keys.md': `${there}/../keys.md`,
    '.env.local': `${there}/.env.local`,
  };
  const find = async (name: string, created_at: string) => {
    const rows = await artifactsNow([{ local_path: `${there}/${name}`, created_at }]);
    return (rows as { local_path: string }[])[0]?.local_path;
  };
  for (const [name, here] of Object.entries(places)) {
    expect(await find(name, '2026-05-01 10:00:00'), name).toBe(here);
  }
  // What is here has been changed there since, and hasn't come yet.
  const later = new Date(Date.now() + 60_000).toISOString();
  // A record one minute ahead of the clock is newer than the rename here, so it keeps its own
  // path.
  expect(await find('prices.html', later)).toBe(`${there}/prices.html`);
});

it('goes on naming what can’t be found for another reason', async () => {
  await turn(write('prices.html', page('Prices')), write('contract.md', 'We agree\n'));
  const all = same('prices.html', 'contract.md');
  // Its owner has moved it, and may want to know.
  rmSync(join(folder, 'contract.md'));
  // The file vanished between turns and not by an agent's hand, so its record stays.
  expect(await listed()).toEqual(all);
  renameSync(folder, `${folder} away`);
  expect(await listed()).toEqual(all);
  // An unknown folder of another computer, a file that isn't there, one that the web has too, and
  // a record without a path: all come back untouched.
  const elsewhere = [
    { title: 'A', local_path: '/Users/another/studio/prices.html' },
    { title: 'B', local_path: join(home, 'Documents/none.html') },
    { title: 'C', cloud_url: 'https://files.example.com/c.pdf', local_path: join(folder, 'c.pdf') },
    { title: 'D', data: { documentId: 'd1' } },
  ];
  expect(await artifactsNow(elsewhere)).toEqual(elsewhere);
});
