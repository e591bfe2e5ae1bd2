// @vitest-environment jsdom
import { BlockNoteEditor, type PartialBlock } from '@blocknote/core';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import type { DocumentRow } from '@/common/records/project-memory';
import { saveHeld } from '@/src/quarn-client/unsaved';
import {
  isEmojiName,
  numberLists,
  opensBlockMenu,
  opensEmojiMenu,
  showBlocks,
  textOfRow,
} from './document-blocks';
import { insertFiles, keepFile } from './document-files';
import {
  copiesText,
  keepPastedLines,
  MARKS_ALL,
  NAMES_PASTED,
  pasteIntoDocument,
  prepareKey,
  readablePage,
  TEXT_RULES,
} from './document-input';
import { finishLinks } from './document-links';
import { createDocumentSaver, recoverDrafts } from './document-saver';
import { type DocumentText, mergeTexts } from './document-text.pure';

/**
 * Builds a document with one paragraph per string. The blocks carry no ids and their content is a
 * bare string, which is enough both for merging and as initial content of an editor.
 */
const text = (...lines: string[]): DocumentText => ({
  title: 'Plan',
  kind: null,
  labels: [],
  blocks: lines.map((content) => ({ type: 'paragraph', content })),
});
/**
 * Blocks are compared as Markdown, so ids and default props play no part. The split works on blank
 * lines: one block without a blank line in it gives one entry.
 */
const linesOf = ({ blocks }: Pick<DocumentText, 'blocks'>) => blocksToMarkdown(blocks).split('\n\n');

// The columns after the name are base, mine, theirs and the joined result; a word between spaces
// is one block. Where both rewrote the same block, theirs comes first: from "a b c", "a mine c"
// and "a theirs c" comes "a theirs mine c". A block that one side removed and the other rewrote
// stays, as nothing written may get lost.
test.each([
  ['each changed another block', 'a b c', 'A b c', 'a b C', 'A b C'],
  ['next to each other', 'a b', 'A b', 'a B', 'A B'],
  ['both changed the same one', 'a b c', 'a mine c', 'a theirs c', 'a theirs mine c'],
  ['one wrote on where the other changed', 'a', 'A', 'a b', 'A b'],
  ['one wrote before what the other changed', 'a b', 'a new b', 'a B', 'a new B'],
  ['one wrote between what the other changed', 'a b c', 'A B c', 'a new b c', 'A new B c'],
  [
    'one wrote before what the other changed beside a removed one',
    'a buy.bread',
    'a new buy.bread',
    'buy.cake',
    'new buy.cake',
  ],
  [
    'one split what the other wrote behind',
    'buy.more.bread',
    'buy.more bread',
    'buy.more.bread a',
    'buy.more bread a',
  ],
  [
    'one wrote before what the other split',
    'buy.more.bread',
    'a buy.more.bread',
    'buy more.bread',
    'a buy more.bread',
  ],
  ['one removed what the other left alone', 'a b c', 'a c', 'a b c d', 'a c d'],
  ['one removed what the other rewrote', 'a b c', 'a c', 'a B c', 'a B c'],
  ['both wrote the same', 'a', 'a b', 'a b', 'a b'],
  ['nothing was there', '', 'mine', 'theirs', 'theirs mine'],
])('joins two versions of a document: %s', (_, base, mine, theirs, joined) => {
  // Splitting an empty string gives one empty word, which would become an empty paragraph. The
  // filter turns it into a document without blocks, which the last row needs.
  const of = (words: string) => text(...words.split(' ').filter(Boolean));
  expect(linesOf(mergeTexts(of(base), of(mine), of(theirs))).join(' ')).toBe(joined);
});

/** A daemon with one document, which can be gone. */
function daemon(...lines: string[]) {
  // The row is replaced on each write and never changed in place. A row that a caller fetched
  // earlier thus stays a true picture of that moment, and can be handed to a saver later as an
  // outdated one.
  let stored: DocumentRow = {
    id: 'd',
    projectId: 'p',
    title: 'Plan',
    filePath: null,
    createdAt: '',
    updatedAt: '0',
    workItemId: null,
    labels: [],
    webAppId: null,
    infraRefs: [],
    docKind: null,
    contentJson: JSON.stringify(text(...lines).blocks),
  };
  // With "before" a request is lost without effect; with "after" it takes effect but the caller
  // hears that it failed. "deleted" refuses requests for the first document, and "slowMs" delays a
  // request before it takes effect, in fake time.
  const fault = { before: false, after: false, deleted: false, slowMs: 0 };
  const gone = { ok: false, status: 0, error: { code: 'not_connected', message: 'Gone.' } } as const;
  const fetch = async ({ path, method, body }: ApiFetchRequest): Promise<ApiFetchResult<DocumentRow>> => {
    if (fault.slowMs) await new Promise((done) => setTimeout(done, fault.slowMs));
    if (fault.before) return gone;
    // Creating is looked at before the deleted flag, so a document can be made anew while the old
    // one is gone. The id "new" is set nowhere else, so finding it in the row proves that a POST
    // came through.
    if (method === 'POST') stored = { ...stored, ...(body as object), id: 'new' };
    else if (fault.deleted && path.endsWith('/d')) {
      return { ok: false, status: 404, error: { code: 'bad_request', message: 'No document.' } };
    }
    if (method === 'PATCH') {
      // A write has to name the version that it started from. If the row has moved on, the answer
      // is 409 with the stored row in its details, so the caller can join both texts without
      // asking again. An accepted write counts the version up, from "0" to "1".
      const { basedOn, title, contentJson } = body as { basedOn: string; title: string; contentJson: string };
      const error = { code: 'bad_request', message: 'Changed.', details: { document: stored } } as const;
      if (basedOn !== stored.updatedAt) return { ok: false, status: 409, error };
      stored = { ...stored, title, contentJson, updatedAt: String(Number(stored.updatedAt) + 1) };
    }
    // This comes after the row was replaced: with "after" set, the text is stored although the
    // caller is told "not_connected".
    return fault.after ? gone : { ok: true, status: 200, data: stored };
  };
  // There is one such entry per page, so a later call of this function takes over the requests of
  // savers that were opened before it.
  window.quarnApi = { fetch } as never;
  return { fault, row: () => stored, lines: () => linesOf(textOfRow(stored)) };
}

/** A window in which the document is open. */
function open({ row }: ReturnType<typeof daemon>) {
  // Two texts matter here: what the daemon has, and what the editor starts with, which may hold
  // drafts that were never saved. The saver gets the first as "opened" and the keys of the drafts
  // as "recovered", while the editor shows the second.
  const opened = textOfRow(row());
  const { text: start, keys } = recoverDrafts('d', opened);
  const editor = BlockNoteEditor.create({ initialContent: start.blocks as PartialBlock[] });
  const onStatus = vi.fn();
  const saver = createDocumentSaver({
    document: row(),
    opened,
    recovered: keys,
    textOf: textOfRow,
    onStatus,
    // Title, kind and labels are those at opening; the blocks are read from the live editor at
    // each call. A change in these windows is therefore always a change of blocks.
    read: () => ({ ...opened, blocks: editor.document }),
    show: ({ blocks }) => showBlocks(editor, blocks),
  });
  // Changes the editor and doesn't tell the saver. A test has to call save, changed or leave
  // afterwards, and so decides by itself when saving begins.
  const write = (at: number, content: string) => editor.updateBlock(editor.document[at]!, { content });
  return { saver, write, onStatus, editor, lines: () => linesOf({ blocks: editor.document }) };
}

// Timers are fake, so waiting times of the saver pass only when a test moves the clock. Storage is
// emptied because a draft left by one test would be recovered by the next one that opens document
// "d". The returned function runs after each test.
beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  return () => vi.useRealTimers();
});

test('two windows that write in one document both keep what they wrote, and where they write', async () => {
  const cloud = daemon('a', 'b', 'c');
  // Both are opened before anything is saved, so both start from version "0". The save of the
  // second window then meets version "1" and has to join the texts.
  const [one, two] = [open(cloud), open(cloud)];
  const before = cloud.row();
  one.write(0, 'from one');
  await one.saver.save();
  two.write(2, 'from two');
  // The id of the block being written in has to outlive the save. If the joined text were put in
  // as new blocks, the words would be right but the cursor would lose its place.
  const place = two.editor.document[2]!.id;
  await two.saver.save();
  expect(cloud.lines()).toEqual(['from one', 'b', 'from two']);
  expect(two.lines()).toEqual(cloud.lines());
  expect(two.editor.document[2]!.id).toBe(place);
  one.write(1, 'being written');
  // The second block is not saved yet when the newer row comes in. It has to stay, while the third
  // block is taken over from the other window.
  await one.saver.take(cloud.row());
  expect(one.lines()).toEqual(['from one', 'being written', 'from two']);
  // This row still has version "0" and is older than what the window itself saved. Being handed it
  // must not bring back old lines: window and daemon have to agree afterwards.
  await one.saver.take(before);
  expect(one.lines()).toEqual(cloud.lines());
});

test('taking back what one did leaves what others wrote meanwhile', async () => {
  const cloud = daemon('a', 'b', 'c');
  const [person, agent] = [open(cloud), open(cloud)];
  person.editor.mount(document.createElement('div'));
  person.write(1, 'mine');
  await person.saver.save();
  agent.write(0, 'theirs');
  await agent.saver.save();
  await person.saver.take(cloud.row());
  // The line of the other writer came in after "mine", yet undo has to pass over it and take back
  // the person's own change.
  person.editor.undo();
  expect(person.lines()).toEqual(['theirs', 'b', 'c']);
  // The second undo has to find nothing. Had it taken back "theirs", the one redo after it would
  // bring back that line and not "mine".
  person.editor.undo();
  person.editor.redo();
  expect(person.lines()).toEqual(['theirs', 'mine', 'c']);
});

test('who comes back to a document finds what they wrote last, whatever is remembered of it', async () => {
  const cloud = daemon('a');
  // Kept from before the writing, as a cache might still hold it when the document is opened
  // again.
  const remembered = cloud.row();
  const left = open(cloud);
  left.write(0, 'written last');
  left.saver.leave();
  // Moving the clock by nothing still lets pending promises run, so the save that leaving started
  // can finish.
  await vi.advanceTimersByTimeAsync(0);
  const again = open(cloud);
  await again.saver.take(remembered);
  expect(again.lines()).toEqual(['written last']);
});

// The number is the index of the saver that goes first once the connection is back; the other one
// follows as 1 minus it.
test.each([
  ['the editor that was left', 0],
  ['the new one', 1],
])(
  'who comes back without a connection and writes on has one text later, also where %s saves first',
  async (_, first) => {
    const cloud = daemon('a', 'b');
    cloud.fault.before = true;
    const left = open(cloud);
    left.write(0, 'written');
    left.saver.leave();
    await vi.advanceTimersByTimeAsync(0);
    // The daemon still has "a", so the editor can start with "written" only from the draft. Two
    // savers now hold the same words. Joined as two separate rewrites of "a", "written" and
    // "written on" would both stay, which is what must not happen.
    const again = open(cloud);
    await again.saver.save();
    again.write(0, 'written on');
    cloud.fault.before = false;
    const savers = [left.saver, again.saver];
    await savers[first]!.save();
    await savers[1 - first]!.save();
    // A minute gives late retries of either saver the chance to do harm before the result is
    // looked at. An empty storage shows that no draft is left to be recovered a second time.
    await vi.advanceTimersByTimeAsync(60_000);
    expect([cloud.lines(), again.lines(), localStorage.length]).toEqual([
      ['written on', 'b'],
      ['written on', 'b'],
      0,
    ]);
  },
);

// A request takes 2,000 ms. After 0 ms the daemon still has "a" when the document is opened again;
// after 2,200 ms the first request with "written" has taken effect, but what was written behind it
// may still be on its way.
test.each([
  ['before it arrives', 0],
  ['after that', 2_200],
])('who leaves a document while a line is being saved, and comes back %s, has it once', async (_, ms) => {
  const cloud = daemon('a', 'b');
  cloud.fault.slowMs = 2_000;
  const left = open(cloud);
  left.write(0, 'written');
  // Not awaited on purpose: the request waits for the fake clock, which stands still until it is
  // moved below, so awaiting here would never end.
  void left.saver.save();
  left.write(0, 'written on');
  left.saver.leave();
  await vi.advanceTimersByTimeAsync(ms);
  const again = open(cloud);
  void again.saver.save();
  again.write(0, 'written on and on');
  again.saver.changed();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([cloud.lines(), again.lines(), localStorage.length]).toEqual([
    ['written on and on', 'b'],
    ['written on and on', 'b'],
    0,
  ]);
});

test('a picture that is still on its way when its document is left stands in it later', async () => {
  const cloud = daemon('a', 'b');
  const { saver, editor } = open(cloud);
  // Blocks are inserted before the given one by default, so the picture is block 0 and "b" moves
  // to index 2, where the other window writes.
  const [place] = editor.insertBlocks([{ type: 'image' }], editor.document[0]!);
  saver.leave();
  await vi.advanceTimersByTimeAsync(0);
  // Somebody else writes there meanwhile.
  const other = open(cloud);
  other.write(2, 'theirs');
  await other.saver.save();
  // The address arrives in an editor whose document was already left and which the other window
  // has changed since. The saver must still take the change and join it, with "theirs" kept.
  editor.updateBlock(place!, { props: { url: 'https://example.com/a.png' } });
  saver.changed();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(cloud.lines()).toEqual([expect.stringContaining('example.com/a.png'), 'a', 'theirs']);
});

// An empty list from saveHeld means that nothing stands against quitting. The first time this is
// so because the text was saved, the second time because it is kept as a draft, which
// recoverDrafts then finds.
test('whoever quits right after writing waits until that is saved, and isn’t asked where it can’t be', async () => {
  const cloud = daemon('a');
  const { saver, write } = open(cloud);
  write(0, 'last words');
  saver.changed();
  expect(await saveHeld()).toEqual([]);
  expect([cloud.lines(), localStorage.length]).toEqual([['last words'], 0]);
  cloud.fault.before = true;
  write(0, 'offline');
  saver.changed();
  expect(await saveHeld()).toEqual([]);
  expect(linesOf(recoverDrafts('d', textOfRow(cloud.row())).text)).toEqual(['offline']);
});

test('what is written while the daemon is gone arrives once it is back, and only once', async () => {
  const cloud = daemon('a');
  const { saver, write, onStatus } = open(cloud);
  cloud.fault.before = true;
  write(0, 'first');
  await saver.save();
  expect(onStatus).toHaveBeenLastCalledWith('error', 'Gone.');
  // It arrives, but nobody says so.
  Object.assign(cloud.fault, { before: false, after: true });
  // The daemon takes "first" and goes to version "1", but the saver hears of a failure and goes on
  // from "0". Its next write is answered with 409 and its own words as the stored text. These must
  // not be taken for somebody else's, or "first" would stand beside "first and second".
  await vi.advanceTimersByTimeAsync(2_000);
  write(0, 'first and second');
  cloud.fault.after = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(cloud.lines()).toEqual(['first and second']);
  expect(onStatus).toHaveBeenLastCalledWith('saved', undefined);
  expect(localStorage).toHaveLength(0);
});

test('who types on without a pause loses no more than the last few seconds', async () => {
  const cloud = daemon('a');
  const { saver, write, onStatus } = open(cloud);
  // Types 20 letters, one each 500 ms, which makes ten seconds without a longer pause. A saver
  // that only waits for a pause would save nothing in that time.
  const typeOn = async (letter: string) => {
    for (let typed = 1; typed <= 20; typed++) {
      write(0, letter.repeat(typed));
      saver.changed();
      await vi.advanceTimersByTimeAsync(500);
    }
  };
  await typeOn('x');
  // At least 10 of the 20 letters have to be stored at this point, so no more than about five
  // seconds of typing are at risk. Until the rest has arrived, the status may not say "saved".
  expect(cloud.lines()[0]).toMatch(/^x{10,}$/);
  expect(onStatus).not.toHaveBeenCalledWith('saved', undefined);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(cloud.lines()).toEqual(['x'.repeat(20)]);
  expect(onStatus).toHaveBeenLastCalledWith('saved', undefined);
  cloud.fault.before = true;
  await typeOn('y');
  // Without a connection the same bound holds for the draft in storage. The failure is reported
  // once and not again with further attempts while it lasts.
  expect(linesOf(recoverDrafts('d', textOfRow(cloud.row())).text)[0]).toMatch(/^y{10,}$/);
  expect(onStatus.mock.calls.filter(([status]) => status === 'error')).toHaveLength(1);
});

test('windows that were closed without a daemon leave their text to who opens the document next', async () => {
  const cloud = daemon('a', 'b');
  const windows = [open(cloud), open(cloud)];
  cloud.fault.before = true;
  windows.forEach(({ saver, write }, at) => {
    write(at, `from ${at}`);
    saver.leave();
  });
  // A closed window takes its timers along. Without this line the two old savers could still
  // deliver their text themselves, and the test would not show that the next window does it for
  // them.
  vi.clearAllTimers();
  cloud.fault.before = false;
  // Opening finds two drafts, both made from "a" and "b": one changed the first line, one the
  // second. Both changes have to end up in one text.
  const next = open(cloud);
  await next.saver.save();
  expect(cloud.lines()).toEqual(['from 0', 'from 1']);
  expect(localStorage).toHaveLength(0);
});

test('a document that is deleted under the hands of its writer is there again, not one that was left', async () => {
  const cloud = daemon('a');
  const [writer, other] = [open(cloud), open(cloud)];
  cloud.fault.deleted = true;
  other.write(0, 'too late');
  other.saver.leave();
  await vi.advanceTimersByTimeAsync(0);
  // The saver that was left got a 404 as well, but nobody has that document open any more. The id
  // is still "d", so it made no new one.
  expect(cloud.row().id).toBe('d');
  writer.write(0, 'still here');
  await writer.saver.save();
  // The second save has to go to the new document. If it were made anew again or sent to the old
  // address, the last words would be missing or a draft would stay behind.
  writer.write(0, 'still here, and more');
  await writer.saver.save();
  expect([cloud.row().id, cloud.lines(), localStorage.length]).toEqual(['new', ['still here, and more'], 0]);
});

test('a block that the editor doesn’t know is shown as its words', () => {
  // The rest of the row is borrowed from a fresh daemon; the content is what counts. "chart"
  // becomes a paragraph with its words, while "quote" is known and stays a quote.
  const row = {
    ...daemon().row(),
    contentJson: '[{"type":"chart","content":"Sales"},{"type":"quote","content":"x"}]',
  };
  expect(linesOf(textOfRow(row))).toEqual(['Sales', '> x']);
});

// A menu opens at the beginning of a line or behind a space. Right behind a letter or digit the
// sign belongs to the text, as in "3/4" or "and/or".
test.each([
  ['', true],
  ['Then ', true],
  ['3', false],
  ['and', false],
])('after “%s” a slash or a colon opens a menu: %s', (before, opens) => {
  const editor = BlockNoteEditor.create({ initialContent: [{ type: 'paragraph', content: before }] });
  editor.setTextCursorPosition(editor.document[0]!, 'end');
  expect(editor.transact(opensBlockMenu)).toBe(opens);
  expect(editor.transact(opensEmojiMenu)).toBe(opens);
});

// The left column is what follows the colon. A space may stand within a name, as in "thumbs up",
// but ") ", "D " and "-|" complete a smiley, and no menu may get in its way.
test.each([
  // Chosen from the menu of blocks, all are shown at first.
  ['', true],
  ['s', true],
  ['smile', true],
  ['thumbs up', true],
  ['+1', true],
  ['t-', true],
  [') ', false],
  ['D ', false],
  ['-|', false],
])('after a colon “%s” asks for an emoji: %s', (typed, asks) => {
  expect(isEmojiName(typed)).toBe(asks);
});

test('a pasted text keeps its lines, whatever marks are in it', () => {
  const editor = BlockNoteEditor.create();
  // The real paste is held back, so that the HTML made from the Markdown can be caught and read
  // below. It has to be replaced before keepPastedLines sets to work on the editor.
  const pasted = vi.spyOn(editor, 'pasteHTML').mockReturnValue();
  keepPastedLines(editor);
  // Mixes what counts as a mark with what only looks like one. Known tags such as b, br and hr
  // work, while "<name>" stays as words. "17. May" and "3. June" are dates and no list, and "--"
  // below a line doesn't make it a heading as it would in Markdown. A backslash at the end of a
  // line is a line break and vanishes.
  editor.pasteMarkdown(
    '<div>From Ada</div>\r\n\r\n<hr>Soon <!-- x -->\r\nDear <name>, <b>new</b>:<br>no `<br>` here\r\nAda *Byron*, 2*3*4\r\n17. May\r\n3. June\r\n--\r\nMain Street 5\\\r\nLondon\r\n- one\r\nmore\r\n\r\n```\r\ncode\r\n```',
  );
  const blocks = editor.tryParseHTMLToBlocks(pasted.mock.lastCall![0]);
  expect(blocksToMarkdown(blocks)).toBe(
    'From Ada\n\n---\n\nSoon\nDear <name>, new:\nno `<br>` here\nAda _Byron_, 2*3*4\n17. May\n3. June\n--\nMain Street 5\nLondon\n\n- one\nmore\n\n```\ncode\n```',
  );
});

test('boxes to tick of another document are boxes here', () => {
  // The state is in aria-checked; the picture is merely a drawing of the box. It has to go, or it
  // would come in as a picture of its own in front of the words.
  const box = (isTicked: boolean, words: string) =>
    `<li role="checkbox" aria-checked="${isTicked}"><img src="data:image/png;base64,iVBORw0K" alt=""><p>${words}</p></li>`;
  const html = `<ul>${box(false, 'Bread')}${box(true, 'Milk')}</ul>`;
  const page = new DOMParser().parseFromString(html, 'text/html');
  const blocks = BlockNoteEditor.create().tryParseHTMLToBlocks(readablePage(page));
  expect(blocksToMarkdown(blocks)).toBe('- [ ] Bread\n- [x] Milk');
});

test('a pasted page keeps numbers, lines and lists apart', () => {
  const read = (html: string) => {
    const editor = BlockNoteEditor.create();
    const page = new DOMParser().parseFromString(html, 'text/html');
    return blocksToMarkdown(editor.tryParseHTMLToBlocks(readablePage(page)));
  };
  // Word processors write list items as plain paragraphs: the depth is in the style ("level2") and
  // the sign is text in a span of its own. The sign tells the kind: "3." gives a numbered list
  // that begins with 3, a dot or "o" gives bullets. It must not stay in the words.
  const item = (style: string, sign: string, words: string) =>
    `<p class=MsoListParagraph style='mso-list:l0 ${style} lfo1'><![if !supportLists]><span style='mso-list:Ignore'>${sign}<span>&nbsp; </span></span><![endif]>${words}</p>`;
  // Raised and lowered digits become characters of their own, since "10" and "−6" would otherwise
  // run together to "10−6"; the "st" of "1st" stays plain. A table cell holds one line of text, so
  // its paragraphs and list items are joined with spaces.
  expect(
    read(
      `<p>10<sup>−6</sup> m<sup><a href="https://x.test">2</a></sup>, H<span style="font-size:0.6em;vertical-align:sub;">2</span>O, the 1<sup>st</sup></p>
      ${item('level1', '·', 'one <b>bold</b>')}
      ${item('level2', 'o', 'inner')}
      ${item('level1', '·', 'two')}
      <p>Then</p>
      ${item('level1', '3.', 'three')}
      ${item('level1', '4.', 'four')}
      ${item('level2', '·', 'deep')}
      <table><tr><td><p>A</p><p>B</p></td><td><ul><li>x</li><li>y</li></ul></td></tr></table>`,
    ),
  ).toBe(
    `10⁻⁶ m[²](https://x.test), H₂O, the 1st

- one **bold**
  - inner
- two

Then

3. three
4. four
   - deep

| A B | x y |
| --- | --- |`,
  );
  // A list can't stay inside the quote here, so the quote ends before it and a new one begins
  // behind it, which also takes in the inner quote. The caption becomes a paragraph above the
  // table. The odd "${' '}" keeps a space at the end of a line visible.
  expect(
    read(
      `<blockquote><div>Kate wrote:<br></div><div><br></div> <div><div>Two offers</div>
      <ul><li>hall</li><li>tent</li></ul></div><blockquote><p>Is it free?</p> <p>In May</p></blockquote>Yes</blockquote>
      <table><caption>Prices</caption><tr><td>A<div>B</div></td><td>C<ul><li>x</li></ul></td></tr></table>`,
    ),
  ).toBe(
    `> Kate wrote:
>${' '}
> Two offers

- hall
- tent

> Is it free?
> In May
> Yes

Prices

| A B | C x |
| --- | --- |`,
  );
  // A link to a place within the page or to the origin of the app itself leads nowhere useful from
  // here, so just its words stay. The same kind of "#" behind another host is a real address and
  // is kept.
  expect(
    read(
      `<p>Old<a href="#_ftn1" name="_ftnref1">[1]</a>, <a href="${location.origin}/a.docx">new</a>,
      <a href="https://x.test/#note-1">[2]</a> <a href="mailto:kate@x.test">Kate</a></p>`,
    ),
  ).toBe('Old[1], new, [[2]](https://x.test/#note-1) [Kate](mailto:kate@x.test)');
  // An emoji drawn as a picture becomes the character in its alt text. This one consists of two
  // code points, thumb and skin tone, and stands twice, so neither half nor repetition may get
  // lost.
  const drawn = '<img src="https://x.test/1f44d.png" alt="👍🏽">';
  expect(read(`<p>Great ${drawn} until ${drawn}</p>`)).toBe('Great 👍🏽 until 👍🏽');
  const picture = (name: string) =>
    `<a href="https://x.test"><img src="https://x.test/${name}.png" alt="${name}"></a>`;
  // A cell can't hold a picture block. The outer table, which serves for layout, is dissolved, and
  // its pictures stand between the text. The inner one stays a table, with its logo moved above it
  // and an empty cell left. The picture of width 1 is dropped.
  expect(
    read(
      `<table><tr><td><p>See ${picture('hall')} here</p><img src="https://x.test/read" width="1"></td></tr>
      <tr><td><table><tr><td>${picture('logo')}</td><td>Hall</td></tr><tr><td>1</td><td>2</td></tr></table></td></tr></table>`,
    ),
  ).toBe(
    `See${' '}

![hall](https://x.test/hall.png)

 here

![logo](https://x.test/logo.png)

|  | Hall |
| --- | --- |
| 1 | 2 |`,
  );
});

test('files arrive together and in their order, but for one that can’t be kept', async () => {
  const uploadFile = async ({ name }: File) => {
    // One failure among three uploads must neither hold back the others nor leave an empty block
    // where the file would have been.
    if (name === 'b.pdf') throw new Error('Gone.');
    return `https://x.test/${name}`;
  };
  const editor = BlockNoteEditor.create({
    uploadFile,
    initialContent: [{ type: 'paragraph' }, { type: 'paragraph', content: 'End' }],
  });
  const files = [
    ['a.png', 'image/png'],
    ['b.pdf', 'application/pdf'],
    ['c.wav', 'audio/wav'],
  ].map(([name, type]) => new File(['x'], name!, { type }));
  insertFiles(editor, files, editor.document[0]!.id);
  // The uploads are not awaited by insertFiles, so the check is repeated until they are through.
  // The empty paragraph in which the files were put has to be gone by then.
  await vi.waitFor(() =>
    expect(linesOf({ blocks: editor.document })).toEqual([
      '![a.png](https://x.test/a.png)',
      '[c.wav](https://x.test/c.wav)',
      'End',
    ]),
  );
});

test('pictures in a pasted letter are kept as files; those that can’t be read from here leave no gap, and older ones stay', async () => {
  // jsdom has no ClipboardEvent, which the editor needs when it pastes HTML. A plain Event does,
  // as the data is handed over separately.
  vi.stubGlobal('ClipboardEvent', Event);
  vi.stubGlobal(
    'Image',
    class {
      onload = () => undefined;
      onerror = () => undefined;
      set src(type: string) {
        // jsdom loads no pictures, so this decides at once whether one can be shown. The handler
        // is picked when src is set, so it has to be assigned before; it then runs a moment later,
        // as with a real picture.
        queueMicrotask(type === 'image/tiff' ? this.onerror : this.onload);
      }
    },
  );
  // Hands out the type of the file in place of an address. That is how "image/tiff" gets to the
  // src of the picture above, which then reports an error.
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => (file as File).type);
  const editor: BlockNoteEditor = BlockNoteEditor.create({
    uploadFile: (file, id) => keepFile(editor, file, id, async ({ name }) => `https://x.test/${name}`),
    initialContent: [
      { type: 'image', props: { name: 'Plan', url: 'data:image/png;base64,eA==' } },
      { type: 'paragraph' },
    ],
  });
  editor.mount(document.createElement('div'));
  editor.setTextCursorPosition(editor.document[1]!);
  // Three pictures, three outcomes: the one on the disk of the sender can't be read and vanishes,
  // the PNG becomes a kept file with its alt text as the name, and the TIFF, which can't be shown,
  // becomes a file to open. The picture that was there before keeps its data address.
  const html = `<p>Dear Ruth <img src="file:///C:/clip_image002.jpg"></p>
    <p><img alt="Hall" src="data:image/png;base64,eA=="></p><p><img src="data:image/tiff;base64,eA=="></p><p>Ada</p>`;
  const clipboardData = { types: ['text/html'], files: [], getData: () => html };
  const event = { clipboardData } as unknown as ClipboardEvent;
  pasteIntoDocument({ event, editor, defaultPasteHandler: () => undefined });
  await vi.waitFor(() =>
    expect(linesOf({ blocks: editor.document })).toEqual([
      '![Plan](data:image/png;base64,eA==)',
      'Dear Ruth',
      '![Hall](https://x.test/picture.png)',
      '[picture.tiff](https://x.test/picture.tiff)',
      'Ada',
    ]),
  );
});

test('one writes on below a pasted table, and behind cells that were pasted into one', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create();
  editor.mount(document.createElement('div'));
  const paste = (html: string) => {
    const clipboardData = { types: ['text/html'], files: [], getData: () => html };
    const event = { clipboardData } as unknown as ClipboardEvent;
    pasteIntoDocument({ event, editor, defaultPasteHandler: () => undefined });
  };
  paste('<table><tr><td>Hut</td><td>Beds</td></tr></table>');
  editor.insertInlineContent('Below');
  editor.setTextCursorPosition(editor.document[0]!, 'start');
  // With the cursor in a cell, a pasted row fills the cells from there on and adds no second
  // table. The cursor has to end behind "32", in the last cell filled, for " free" to land there.
  paste('<table><tr><td>Lake</td><td>32</td></tr></table>');
  editor.insertInlineContent(' free');
  expect(linesOf({ blocks: editor.document })).toEqual([expect.stringMatching(/Lake +\| 32 free/), 'Below']);
  // Pasted into a cell, the words stay in it, but the picture has to go below the table, before
  // the line "Below".
  paste('<p> now<img src="https://example.com/lake.png"></p>');
  expect(linesOf({ blocks: editor.document })).toEqual([
    expect.stringMatching(/32 free *now/),
    expect.stringContaining('lake.png'),
    'Below',
  ]);
});

// The two numbers are editor positions. The text of "Prices" runs from 3 to 9, so 3 is its start,
// 4 is behind the "P" and 9, the default, is its end. Four closing and opening steps later "End"
// begins at 13, so 15 is before its "d". Replacing 4 to 15 leaves "P" and "d", hence "PicyBelowd".
test.each([
  ['<table><tr><td>Hut</td><td>32</td></tr></table>', 'Prices|table|Below|End'],
  ['<img src="https://example.com/hut.png">', 'Prices|image|Below|End'],
  ['<p>: </p><table><tr><td>Hut</td><td>32</td></tr></table>', 'Prices:|table|Below|End'],
  ['<img src="https://example.com/hut.png">', 'image|BelowPrices|End', 3, 3],
  ['<img src="https://example.com/hut.png"><p>Hut</p>', 'image|Hut|BelowPrices|End', 3, 3],
  ['<img src="https://example.com/hut.png">', 'P|image|Below|End', 4, 9],
  ['<p>icy</p>', 'PicyBelowd', 4, 15],
])(
  'a table or picture that is pasted into a line stands beside it, and one writes on behind: %s',
  (html, lines, from = 9, to = 9) => {
    vi.stubGlobal('ClipboardEvent', Event);
    const editor = BlockNoteEditor.create({
      _tiptapOptions: TEXT_RULES,
      initialContent: [{ content: 'Prices' }, { content: 'End' }],
    });
    editor.mount(document.createElement('div'));
    editor._tiptapEditor.commands.setTextSelection({ from, to });
    const clipboardData = { types: ['text/html'], files: [], getData: () => html };
    const event = { clipboardData } as unknown as ClipboardEvent;
    pasteIntoDocument({ event, editor, defaultPasteHandler: () => undefined });
    const target = editor.domElement!;
    // Inserting text from code sends no key event, so the key is announced by hand first. After a
    // paste the picture itself may be selected, and there has to be a line to write in before the
    // letter comes.
    prepareKey(editor, { target, key: 'B', shiftKey: false, ctrlKey: false, metaKey: false });
    editor.insertInlineContent('Below');
    const written = editor.document.map((block) =>
      block.type === 'paragraph' ? blocksToMarkdown([block]).trim() : block.type,
    );
    expect(written.filter(Boolean).join('|')).toBe(lines);
  },
);

// Only the place where the pasted text meets the line is in question. An empty heading at the end
// leaves "Text" a list item; a heading with words takes "Text" into its own line; mere words join
// the list item. The space behind "More" is dropped.
test.each([
  ['<h2>B</h2><p>More</p><h2></h2>', '## B|More|- Text'],
  ['<h2>B</h2><h3>More</h3>', '## B|### MoreText'],
  ['<b>More</b> ', '- **More**Text'],
])('what is pasted in front of a line keeps its kind: %s', (html, lines) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({
    _tiptapOptions: TEXT_RULES,
    initialContent: [{ type: 'bulletListItem', content: 'Text' }],
  });
  editor.mount(document.createElement('div'));
  editor.setTextCursorPosition(editor.document[0]!, 'start');
  editor.pasteHTML(html);
  expect(linesOf({ blocks: editor.document }).join('|')).toBe(lines);
});

test('pasted lines come in as one change, each with an id of its own', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ _tiptapOptions: TEXT_RULES, extensions: [NAMES_PASTED] });
  editor.mount(document.createElement('div'));
  let steps = 0;
  // Steps that extensions append to a transaction count too. With 100 pasted lines, ids given one
  // by one would take about a hundred steps; the limit below asks that they come in with the
  // paste.
  editor._tiptapEditor.on('transaction', ({ transaction, appendedTransactions }) => {
    for (const one of [transaction, ...appendedTransactions]) steps += one.steps.length;
  });
  editor.pasteText('Bread\n'.repeat(100));
  expect(new Set(editor.document.map(({ id }) => id)).size).toBeGreaterThan(99);
  expect(steps).toBeLessThan(5);
});

test('copied tables and lists keep their lines in a letter', () => {
  const table = '<table><tbody><tr><td><p>Hut</p></td><td><p>32</p></td></tr></tbody></table>';
  const list = '<ul><li><input type="checkbox"><p>Boots</p></li></ul>';
  // Plays the clipboard after the editor has put its own HTML there; setData writes into the same
  // map. So onCopy can read what is there, replace it and add the plain text.
  const copied = new Map([['text/html', table + list]]);
  const clipboardData = {
    types: ['blocknote/html'],
    getData: (type: string) => copied.get(type),
    setData: copied.set.bind(copied),
  } as unknown as DataTransfer;
  copiesText(BlockNoteEditor.create()).onCopy({ clipboardData });
  expect(copied.get('text/html')).toBe(
    '<table cellpadding="6"><tbody><tr><td>Hut</td><td>32</td></tr></tbody></table>' +
      '<ul><li><input type="checkbox">Boots</li></ul>',
  );
  expect(copied.get('text/plain')).toContain('- [ ] Boots');
});

test('of pasted colours those stay that a document shows', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ _tiptapOptions: TEXT_RULES });
  editor.mount(document.createElement('div'));
  // Light words on a dark ground, as copied from a dark page. In another document they could be
  // unreadable, so both colours are dropped at all levels, from heading to cell. Red and yellow
  // are colours that a document has itself, and stay.
  const dark = 'color: rgb(230, 230, 230); background-color: rgb(20, 20, 20)';
  editor.pasteHTML(
    `<h2 style="${dark}">Prices</h2><p style="${dark}">From <span style="${dark}">May</span> <b style="${dark}">on</b></p>
    <table><tr><td style="${dark}"><span style="${dark}">A</span></td><td>B</td></tr></table>
    <p style="color: red">Red <span style="background-color: yellow">yellow</span></p>`,
  );
  const pasted = JSON.stringify(editor.document);
  expect(pasted).not.toContain('rgb');
  expect(pasted).toContain('"textColor":"red"');
  expect(pasted).toContain('"backgroundColor":"yellow"');
  expect(linesOf({ blocks: editor.document }).slice(0, 2)).toEqual(['## Prices', 'From May **on**']);
});

/**
 * Types as a keyboard would: each letter is first offered to the input rules, and is inserted
 * plainly only if none of them took it. The selection is read anew for each letter, because a rule
 * may have changed the text and moved the cursor.
 */
function type(editor: BlockNoteEditor, text: string): void {
  const view = editor.prosemirrorView!;
  for (const letter of text) {
    const { from, to } = view.state.selection;
    const insert = () => view.state.tr.insertText(letter, from, to);
    if (!view.someProp('handleTextInput', (input) => input(view, from, to, letter, insert)))
      view.dispatch(insert());
  }
}

// Underscores of a form to fill in, signs of multiplication and asterisks for footnotes stay as
// typed. Underscores right around a word in quotes still make it bold.
test.each([
  ['on __.__.2027 at __:__, __/__/____, __,__ €, *.*', 'on __.__.2027 at __:__, __/__/____, __,__ €, *.*'],
  ['5 * 3 * 2, __"new"__ and **–**', '5 * 3 * 2, **"new"** and **–**'],
  ['A 35 €*, B 18 €*, sub**string** and **(new)**', 'A 35 €*, B 18 €*, sub**string** and **(new)**'],
])('“%s” is typed as “%s”', (typed, line) => {
  const editor = BlockNoteEditor.create({ _tiptapOptions: TEXT_RULES });
  editor.mount(document.createElement('div'));
  type(editor, typed);
  expect(linesOf({ blocks: editor.document })[0]).toBe(line);
});

// "|" parts lines, and "- " marks a numbered item whatever its number. "17." in an empty document
// would get 1, so it stays text, while "3. Jam" goes on behind two items even across a paragraph.
// A date below a single item shows that this was no list either, so it gets its "1." back as text;
// two items are a list and stay.
test.each([
  ['', '17. May', '17. May'],
  ['', '1. Bread', '- Bread'],
  ['17. May|', '3. June', '17. May|3. June'],
  ['- Bread|-', '2. Milk', '- Bread|- Milk'],
  ['- May: Opening|-', '9. May', '1. May: Opening|9. May'],
  ['- Bread|- Milk|-', '9. May', '- Bread|- Milk|- 9. May'],
  ['- Bread|- Milk|Then|', '3. Jam', '- Bread|- Milk|Then|- Jam'],
])('below “%s”, “%s” is an item only with the number that it gets', (above, typed, lines) => {
  const initialContent = above.split('|').map((line): PartialBlock => {
    const type = line.startsWith('-') ? 'numberedListItem' : 'paragraph';
    return { type, content: line.replace(/^- ?/, '') };
  });
  const editor = BlockNoteEditor.create({ _tiptapOptions: TEXT_RULES, initialContent });
  editor.mount(document.createElement('div'));
  editor.setTextCursorPosition(editor.document[initialContent.length - 1]!);
  type(editor, typed);
  // An item is written out as a paragraph with "- " in front, as Markdown would add a number that
  // couldn't be told from a typed one.
  const written = editor.document.map(
    (block) =>
      (block.type === 'numberedListItem' ? '- ' : '') + blocksToMarkdown([{ ...block, type: 'paragraph' }]),
  );
  expect(written.filter(Boolean).join('|')).toBe(lines);
});

test('Tab goes on from the last cell of a table in a new row, and only from there', () => {
  const rows = [{ cells: ['Hut', 'Beds'] }, { cells: ['Lake', '32'] }];
  const editor = BlockNoteEditor.create({
    initialContent: [{ type: 'table', content: { type: 'tableContent', rows } }, { type: 'paragraph' }],
  });
  editor.mount(document.createElement('div'));
  const press = (shiftKey = false) =>
    prepareKey(editor, { target: editor.domElement!, key: 'Tab', shiftKey, ctrlKey: false, metaKey: false });
  const [table, below] = editor.document;
  // Neither the first cell nor the paragraph below the table may give a new row, and nor may
  // Shift+Tab in the last cell. The three lines counted afterwards are the head, the rule under it
  // and the one row.
  for (const [block, place] of [
    [table, 'start'],
    [below, 'end'],
  ] as const) {
    editor.setTextCursorPosition(block!, place);
    press();
  }
  editor.setTextCursorPosition(table!, 'end');
  press(true);
  expect(linesOf({ blocks: editor.document })[0]!.split('\n')).toHaveLength(3);
  // The cursor still stands in the last cell, so the same key without Shift now adds an empty row.
  press();
  expect(linesOf({ blocks: editor.document })[0]!.split('\n').slice(2)).toEqual(['| Lake | 32 |', '|  |  |']);
});

test.each([
  ['https://ruth@example.com', 'mailto:ruth@example.com'],
  ['https://example.com/@ruth', 'https://example.com/@ruth'],
])('words that become a link to %s lead to %s, and one writes on behind them', (entered, address) => {
  const editor = BlockNoteEditor.create({ initialContent: [{ type: 'paragraph', content: 'Write' }] });
  editor.mount(document.createElement('div'));
  finishLinks(editor);
  // "Write" has five letters and its text begins at position 3, so 3 to 8 covers it.
  editor._tiptapEditor.commands.setTextSelection({ from: 3, to: 8 });
  editor.editLink(entered, 'Write', 3);
  // Text put in at the end of a link easily becomes part of it. " soon" has to stand outside the
  // brackets.
  editor._tiptapEditor.commands.insertContent(' soon');
  expect(linesOf({ blocks: editor.document })[0]).toBe(`[Write](${address}) soon`);
});

test('what is typed over a whole document that begins with a table takes the place of all', () => {
  const rows = [{ cells: ['Hut', 'Beds'] }];
  const editor = BlockNoteEditor.create({
    _tiptapOptions: TEXT_RULES,
    extensions: [MARKS_ALL],
    initialContent: [{ type: 'table', content: { type: 'tableContent', rows } }, { content: 'Below' }],
  });
  editor.mount(document.createElement('div'));
  const marking = new KeyboardEvent('keydown', { key: 'a', ctrlKey: true });
  // The key goes straight to the handlers of the editor, where MARKS_ALL can answer it before
  // anything else happens.
  editor.prosemirrorView!.someProp('handleKeyDown', (press) => press(editor.prosemirrorView!, marking));
  const press = (more: KeyboardEventInit) =>
    editor.domElement!.dispatchEvent(new KeyboardEvent('keypress', { key: 'n', bubbles: true, ...more }));
  // With Ctrl held, a key is a command and no text, so the marked document has to stay.
  press({ ctrlKey: true });
  expect(linesOf({ blocks: editor.document })).toContain('Below');
  // This press only clears the marked blocks, table included. The letters come from the next call,
  // which is why the "n" isn't in the result.
  press({});
  type(editor, 'New');
  expect(linesOf({ blocks: editor.document }).filter(Boolean)).toEqual(['New']);
});

test('a document that was only looked at stays as it was', async () => {
  const cloud = daemon('a');
  const { saver, editor } = open(cloud);
  editor.mount(document.createElement('div'));
  numberLists(editor);
  // The editor has added an empty line below "a", so its blocks differ from the stored ones.
  // Leaving must not take that for a change: a save would show as version "1" in the row.
  expect(editor.document).toHaveLength(2);
  saver.leave();
  await vi.advanceTimersByTimeAsync(0);
  expect(cloud.row()).toEqual(daemon('a').row());
});

test('a list that was opened begins with its own number, and nothing was changed that could be undone', () => {
  const editor = BlockNoteEditor.create({
    initialContent: [
      { type: 'numberedListItem', props: { start: 3 }, content: 'March: the boiler' },
      { type: 'numberedListItem', content: 'The stairs' },
    ],
  });
  const page = document.createElement('div');
  editor.mount(page);
  numberLists(editor);
  // The numbers are read from the page, where the editor puts them as an attribute; the second
  // follows from the first, which starts at 3. That undo answers false shows that the numbering
  // left no step in the history.
  const numbers = [...page.querySelectorAll<HTMLElement>('[data-index]')].map(({ dataset }) => dataset.index);
  expect([numbers, editor.undo()]).toEqual([['3', '4'], false]);
});
