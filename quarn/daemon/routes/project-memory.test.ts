import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { markdownToBlocks } from '@/quarn/daemon/memory/markdown-blocks';
import { latestDecisionForConversation } from '@/quarn/daemon/memory/memory-store';
import { reviseBlocks } from '@/quarn/daemon/memory/revise-blocks';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { startComputer } from '@/test/computer';

/** A project with a folder on this computer, and one without. */
const { home, account, daemon, cloud } = await startComputer();
const folder = join(home, 'brimlet', 'acme', 'shop');
let own: string;
let other: string;

// The folder gets linked to the account's own project alone. Documents of `other` therefore have
// no file, and their `filePath` is null.
beforeAll(async () => {
  const next = await account.page('POST /projects', { name: 'Next', organization_id: account.organization });
  own = `/v1/projects/${account.project}`;
  other = `/v1/projects/${next.id}`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, '.brimlet-project'), JSON.stringify({ projectId: account.project }));
});

const mirror = (path: string) => readFileSync(join(folder, path), 'utf8');

test('a document written as markdown opens in the editor and lies in the project folder', async () => {
  expect((await daemon.post(`${own}/documents`, { title: ' ' })).body.error.message).toBe(
    '`title` is required.',
  );
  const markdown = '# Plan\n\n* [ ] Ship it';
  // Brings its own noise: the title is trimmed to 'Plan', and the 3 drops out of the labels
  // because it isn't text.
  const sent = { title: ' Plan ', markdown, kind: 'plan', labels: ['web', 3] };
  const { status, body } = await daemon.post(`${own}/documents`, sent);
  const { id } = body.data;
  const filePath = `.brimlet/docs/${id}.md`;
  expect([status, body.data]).toMatchObject([
    201,
    { title: 'Plan', docKind: 'plan', labels: ['web'], filePath },
  ]);
  expect(JSON.parse(body.data.contentJson).map(({ type }: { type: string }) => type)).toEqual([
    'heading',
    'checkListItem',
  ]);
  // The file holds the text exactly as sent, with `*` as its bullet. Markdown made from the blocks
  // again might be spelled differently.
  expect(mirror(filePath)).toBe(markdown);

  const at = `${own}/documents/${id}`;
  expect((await daemon.get(`${at}?markdown=1`)).body.data.markdown).toBe(markdown);
  // Older ones, whose blocks don't know of their sub-items, of a list's first number, or of dates and stars.
  const list = '- Cakes\n  - Lemon\n\nAnd:\n\n1. Bake\n\nThen:\n\n2. Sell';
  // Takes the first number out of freshly made blocks, which gives the older form: the list that
  // begins with "2. Sell" no longer says where it starts.
  const unnumbered = JSON.stringify(reviseBlocks([], list)).replace(',"start":2', '');
  // Builds a numbered item as older blocks had it. The second piece of text is italic: '12*20*3'
  // was once read as 12, an italic 20, and 3, which lost both stars.
  const item = (...words: string[]) => ({
    type: 'numberedListItem',
    props: {},
    content: words.map((text, at) => ({ type: 'text', text, styles: at === 1 ? { italic: true } : {} })),
    children: [],
  });
  // As plain text these are dates. In the older blocks below, the numbers 17 and 3 are gone, so
  // just the stored text can still tell them.
  const dates = '17. May at 12*20*3\n3. June';
  for (const [text, contentJson] of [
    [list, JSON.stringify(markdownToBlocks(list))],
    [list, unnumbered],
    [dates, JSON.stringify([item('May at 12', '20', '3'), item('June')])],
  ]) {
    const { id: old } = (await daemon.post(`${own}/documents`, { title: 'Old', markdown: text, contentJson }))
      .body.data;
    const read = async () => (await daemon.get(`${own}/documents/${old}?markdown=1`)).body.data.markdown;
    // Text and blocks were sent together and disagree. As long as the blocks are merely an older
    // reading of the text, the text wins.
    expect(await read()).toBe(text);
    const shown = (await daemon.get(`${own}/documents/${old}`)).body.data.contentJson;
    // The editor is shown blocks made anew from the text, not the outdated ones that were stored.
    expect(JSON.parse(shown)).toEqual(reviseBlocks([], text!));
    // Whoever joins what they wrote with it compares it with what they were shown.
    const late = await daemon.patch(`${own}/documents/${old}`, { title: 'Late', basedOn: 'before' });
    // 'before' matches no state of the document, so the change is refused. The document that comes
    // with the refusal must carry the same renewed blocks as a normal read.
    expect(late.body.error.details.document.contentJson).toBe(shown);
    const longer = `${text}\n\nBuns.`;
    await daemon.patch(`${own}/documents/${old}`, { markdown: longer });
    expect(await read()).toBe(longer);
    // Changed on another computer, the file says what no longer holds.
    await daemon.patch(`${own}/documents/${old}`, { contentJson: JSON.stringify([item('July')]) });
    // Here the blocks really say something new, so the older text gives way to them. An item
    // without a first number counts from 1.
    expect(await read()).toBe('1. July');
  }
  // What the request doesn't name stays; a kind nobody knows clears it; broken blocks wipe nothing.
  const change = { labels: ['api'], kind: 'plna', contentJson: '[{' };
  // Three fields, three outcomes: the labels are replaced, 'plna' turns the kind into null, and
  // '[{' can't be parsed, so the blocks from before stay.
  expect((await daemon.patch(at, change)).body.data).toMatchObject({
    title: 'Plan',
    labels: ['api'],
    docKind: null,
    filePath,
    contentJson: body.data.contentJson,
  });
  expect((await daemon.patch(at, { markdown: 'Shipped' })).body.data.contentJson).toContain('Shipped');
  // Agents read the file: it never says more than the document.
  cloud.faults.add({ method: 'PATCH', path: `*/documents/${id}`, status: 503, times: 1 });
  // The fault strikes once. The cloud has to accept a change before the file is touched; in the
  // other order the file would now say 'Lost'.
  expect((await daemon.patch(at, { markdown: 'Lost' })).status).toBe(503);
  expect(mirror(filePath)).toBe('Shipped');

  for (const call of [daemon.get, daemon.patch, daemon.remove]) {
    const foreign = await call(`${other}/documents/${id}`);
    expect([foreign.status, foreign.body.error.message]).toEqual([404, `No document with id "${id}".`]);
  }
  expect((await daemon.remove(at)).body.data).toEqual({ deleted: true, id });
  expect(existsSync(join(folder, filePath))).toBe(false);
  // The second removal finds nothing and says so, instead of reporting success again.
  expect((await daemon.remove(at)).status).toBe(404);
});

test('what somebody wrote into a file by hand is still there after the record changed', async () => {
  const { id, filePath } = (await daemon.post(`${own}/documents`, { title: 'Notes', markdown: 'one' })).body
    .data;
  const at = `${own}/documents/${id}`;
  await daemon.patch(at, { markdown: 'two' });
  // From here on the file differs from what the daemon last wrote into it, which is how a change
  // by hand can be told.
  writeFileSync(join(folder, filePath), 'two, by hand');
  await daemon.patch(at, { markdown: 'three' });
  await daemon.patch(at, { markdown: 'four' });
  // The file set aside begins with the document's id too, so this finds both. 'three' is missing
  // from the result: nobody had edited that file, so 'four' could simply replace it.
  const files = readdirSync(join(folder, '.brimlet/docs')).filter((name) => name.startsWith(id));
  expect(files.map((name) => mirror(`.brimlet/docs/${name}`)).sort()).toEqual(['four', 'two, by hand']);
});

test('who writes on the state they read never writes over a newer one', async () => {
  const { id, updatedAt } = (await daemon.post(`${own}/documents`, { title: 'Ours' })).body.data;
  // Both writers name the same `updatedAt`. The first write to land changes it, which makes the
  // other's basis outdated.
  const write = (title: string) => daemon.patch(`${own}/documents/${id}`, { title, basedOn: updatedAt });
  const answers = await Promise.all(['One', 'Two'].map(write));
  const [written, refused] = answers.sort((a, b) => a.status - b.status);
  expect([written!.status, refused!.status]).toEqual([200, 409]);
  // Whoever is refused gets the document as the winner left it, and can go on from there without
  // another request.
  expect(refused!.body.error.details.document).toEqual(written!.body.data);
});

test('an agent rewrites a document only as long as it is what the agent read', async () => {
  const { id } = (await daemon.post(`${own}/documents`, { title: 'Menu', markdown: 'Soup' })).body.data;
  const at = `${own}/documents/${id}`;
  // The entry carries just the fields these requests need, hence the cast. It stays in the map
  // after the test, so every test takes a run id of its own.
  activeRuns.set('writer', { projectId: account.project, cwd: home, startedAt: 0 } as ActiveRun);
  const agent = daemon.as({ runId: 'writer' });
  // This read is what later writes of the run are measured against. The owner's change after it
  // makes that knowledge outdated.
  await agent.get(`${at}?markdown=1`);
  await daemon.patch(at, { markdown: 'Soup and bread' });
  const refused = await agent.patch(at, { markdown: 'Fish' });
  expect([refused.status, refused.body.error.message]).toEqual([409, expect.stringMatching(/Read it again/)]);
  await agent.get(`${at}?markdown=1`);
  // One read is enough for several changes: what the agent wrote itself counts as known to it, and
  // a change of kind in between doesn't disturb that.
  for (const change of [{ markdown: 'Fish and bread' }, { kind: 'note' }, { markdown: 'Bread' }]) {
    expect((await agent.patch(at, change)).status).toBe(200);
  }
});

test('what an agent and its owner write in different places of a document both stays, however often', async () => {
  const text = (...lines: string[]) => lines.join('\n\n');
  const sent = { title: 'Shared', markdown: text('Intro', 'Middle', 'End') };
  const { id } = (await daemon.post(`${own}/documents`, sent)).body.data;
  const at = `${own}/documents/${id}`;
  activeRuns.set('slow', { projectId: account.project, cwd: home, startedAt: 0 } as ActiveRun);
  const agent = daemon.as({ runId: 'slow' });
  const read = async () => (await agent.get(`${at}?markdown=1`)).body.data.markdown;
  // Fixes the common starting point, Intro / Middle / End, from which both sides now move away.
  await read();
  await daemon.patch(at, { markdown: text('Intro', 'Middle, by hand', 'End') });
  // It goes on from its own text, which says nothing of that.
  for (const end of ['Better end', 'Best end'])
    expect((await agent.patch(at, { markdown: text('Intro', 'Middle', end) })).status).toBe(200);
  // The agent changed the third paragraph and the owner the second, so both changes fit together.
  // The agent's second text still said plain 'Middle', and even that didn't undo the owner's
  // words.
  expect(await read()).toBe(text('Intro', 'Middle, by hand', 'Best end'));
  // The read just before showed the agent the owner's words. Leaving them out now is a decision,
  // so the new text replaces everything.
  expect((await agent.patch(at, { markdown: 'All new' })).status).toBe(200);
  expect(await read()).toBe('All new');
});

test('documents are listed for the project that is asked about, not for the one that is open', async () => {
  await daemon.post(`${other}/documents`, { title: 'Theirs' });
  // A limit that is no number and a search for a blank are passed over, not refused. The list is
  // complete with one entry, so nothing from the first project slips in.
  const [theirs, ...rest] = (await daemon.get(`${other}/documents?limit=abc&q=%20`)).body.data;
  expect([theirs.title, theirs.filePath, rest]).toEqual(['Theirs', null, []]);
  // `withTotal` turns the bare list into a page with its count. A limit of 0 is raised to 1.
  const page = (await daemon.get(`${other}/documents?withTotal=1&limit=0`)).body.data;
  expect(page).toMatchObject({ items: [{ title: 'Theirs' }], total: 1, limit: 1, offset: 0 });
  // The document was created without a card, yet it isn't found: `none` is no way to ask for
  // documents that have no card.
  expect((await daemon.get(`${other}/documents?workItemId=none`)).body.data).toEqual([]);
});

test('a decision keeps its text and is filed anew; its file comes back when it is missed', async () => {
  const at = `${own}/architecture-decisions`;
  expect((await daemon.post(at, { title: 'Use SQLite' })).body.error.message).toBe('`context` is required.');
  const run = {
    projectId: account.project,
    conversationId: 'talk',
    cwd: home,
    startedAt: 0,
    autonomy: 'auto',
  };
  // The request below names no conversation; the decision must take 'talk' from this run.
  activeRuns.set('run', run as ActiveRun);
  const sent = {
    title: 'Use "SQLite"',
    context: 'One machine',
    decision: 'SQLite',
    consequences: 'No replicas',
  };
  const decision = (await daemon.as({ runId: 'run' }).post(at, sent)).body.data;
  const { id, createdAt, filePath } = decision;
  expect(decision).toMatchObject({ ...sent, status: 'accepted', conversationId: 'talk' });
  expect((await latestDecisionForConversation(daemon.daemon.parts.upstream, 'talk'))?.id).toBe(id);
  // The whole file, character by character. The quotes in the title are escaped, because the
  // values at the top are written as quoted strings.
  const text = `---
id: "${id}"
title: "Use \\"SQLite\\""
status: "accepted"
createdAt: "${createdAt}"
---

## Context

One machine

## Decision

SQLite

## Consequences

No replicas
`;
  expect([filePath, mirror(filePath)]).toEqual([`.brimlet/memory/decisions/${id}.md`, text]);

  const changed = await daemon.patch(`${at}/${id}`, { title: 'Other', status: 'superseded' });
  // The new title is passed over without an error, while the status is taken: a decision's words
  // stay as they were made.
  expect(changed.body.data).toMatchObject({ title: sent.title, status: 'superseded' });
  rmSync(join(folder, filePath));
  expect((await daemon.get(`${at}?withTotal=1`)).body.data.total).toBe(1);
  // The list asked for with a total doesn't write the missing file back; the plain list that
  // follows does.
  expect(existsSync(join(folder, filePath))).toBe(false);
  await daemon.get(at);
  // The file is made from the record as it is now, so it returns with the new status. `replace`
  // changes the first match, which is the status line.
  expect(mirror(filePath)).toBe(text.replace('accepted', 'superseded'));
  expect((await daemon.remove(`${other}/architecture-decisions/${id}`)).status).toBe(404);
  expect((await daemon.remove(`${at}/${id}`)).body.data).toEqual({ deleted: true, id });
  expect(existsSync(join(folder, filePath))).toBe(false);
});

test('a requirement moves on, and its file with it', async () => {
  const at = `${own}/requirements`;
  const { id, status, filePath } = (await daemon.post(at, { title: 'Pay', body: 'By card' })).body.data;
  expect(status).toBe('draft');
  expect((await daemon.patch(`${at}/${id}`, { status: 'done' })).body.data).toMatchObject({ status: 'done' });
  // The pattern leaves room for exactly one line between the status and the closing dashes, and
  // the body must be unchanged.
  expect(mirror(filePath)).toMatch(/status: "done"\n.*\n---\n\nBy card\n$/);
  // Requirements have no route for removal, so the answer speaks of the route and not of a missing
  // record.
  expect((await daemon.remove(`${at}/${id}`)).body.error.message).toMatch(/^Unknown route/);
});

test('no file is written, removed or taken for a mirror outside the project folder', async () => {
  const outside = join(home, 'outside');
  mkdirSync(outside);
  rmSync(join(folder, '.brimlet/docs'), { recursive: true, force: true });
  // The path of the documents still lies in the project by name, but leads out of it. Comparing
  // path texts wouldn't notice; the link has to be followed.
  symlinkSync(outside, join(folder, '.brimlet/docs'));
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const { id, filePath } = (await daemon.post(`${own}/documents`, { title: 'Out', markdown: 'x' })).body.data;
  // The document itself is created all the same. Its `filePath` is null, nothing arrived outside,
  // and the failed mirroring was logged once.
  expect([filePath, readdirSync(outside), log.mock.calls.length]).toEqual([null, [], 1]);
  log.mockRestore();
  // A path on the record, set from elsewhere, makes nobody lose a file.
  for (const path of ['package.json', `../../../outside/${id}.md`]) {
    writeFileSync(join(folder, path), 'mine');
    const doomed = (await daemon.post(`${own}/documents`, { title: 'Out' })).body.data.id;
    // Goes to the cloud directly, past the daemon, to set a path that the daemon would not have
    // chosen. Three steps up from the project folder is `home`, so the second path ends in
    // `outside`.
    await account.computer(`PATCH /quarn/documents/${doomed}`, { filePath: path });
    expect((await daemon.remove(`${own}/documents/${doomed}`)).status).toBe(200);
    // Removing the document succeeds, but the file at the odd path isn't taken for its mirror and
    // is left alone.
    expect(mirror(path)).toBe('mine');
  }
});

test('memory notes are kept, found and forgotten', async () => {
  const at = `${own}/memory`;
  const { id } = (await daemon.post(at, { content: 'The owner prefers blue' })).body.data;
  const found = await daemon.get(`${at}/search?q=blue&threshold=0`);
  expect(JSON.stringify(found.body.data)).toContain(id);
  expect((await daemon.post(`${at}/${id}/forget`)).status).toBeLessThan(300);
  // Forgetting must reach the search as well: the same word no longer brings up the note.
  expect(JSON.stringify((await daemon.get(`${at}/search?q=blue`)).body.data)).not.toContain(id);
});

test('a note that can’t be written for the team is refused', async () => {
  const note = { cwd: folder, taskId: 't', text: 'The API is on :4000' };
  const board = join(folder, '.brimlet/team-notes');
  // Something else lies where the notes belong.
  writeFileSync(board, '');
  const refused = await daemon.post('/v1/team-notes', note);
  expect([refused.status, refused.body.error.message]).toEqual([
    500,
    expect.stringMatching(/^The note couldn’t/),
  ]);
  rmSync(board);
  // The same note is accepted once the way is clear. The list has exactly one entry, so the
  // refused attempt left nothing behind.
  expect((await daemon.post('/v1/team-notes', note)).body.data.notes).toMatchObject([{ text: note.text }]);
});

test('an agent that knows a text from an earlier turn reads what its owner added before it writes it anew', async () => {
  const document = (await daemon.post(`${own}/documents`, { title: 'Menu', markdown: 'Soup' })).body.data;
  const page = `${own}/documents/${document.id}`;
  const paragraph = (id: string, text: string) => ({
    id,
    type: 'paragraph',
    content: [{ type: 'text', text }],
  });
  // The owner adds 'Salt!' in the editor, as blocks. The run below starts after that and hasn't
  // read any of it.
  await daemon.patch(page, {
    contentJson: JSON.stringify([paragraph('a', 'Soup'), paragraph('b', 'Salt!')]),
  });
  const note = (await daemon.post(`${own}/work-items`, { title: 'Oven', description: 'Ring 8.43' })).body
    .data;
  activeRuns.set('later', { projectId: account.project, cwd: home, startedAt: 0 } as ActiveRun);
  const agent = daemon.as({ runId: 'later' });
  // The rule holds for the text of a document and for the description of a card alike. Both
  // changes would drop something the agent never saw: 'Salt!' and the number 8.43.
  for (const [at, change] of [
    [page, { markdown: 'Stew' }],
    [`${own}/work-items/${note.id}`, { description: 'Ring' }],
  ] as const) {
    // Neither shows an agent the text.
    await agent.get(`${own}/work-items`);
    // A read for the labels alone doesn't count as having seen the text, and neither does the list
    // of cards. If they did, the change below would go through.
    await agent.get(`${at}?for=labels`);
    const refused = await agent.patch(at, change);
    expect([refused.status, refused.body.error.message]).toEqual([
      409,
      expect.stringMatching(/Read it again/),
    ]);
    // A new title overwrites no text, so it needs no reading first.
    expect((await agent.patch(at, { title: 'Today' })).status).toBe(200);
    // A plain read is enough, also without `markdown=1`. The very change that was refused now
    // passes.
    await agent.get(at);
    expect((await agent.patch(at, change)).status).toBe(200);
  }
});
