// @vitest-environment jsdom
import { cleanup, fireEvent, render, renderHook, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopApi } from '@/common/channels/window-api';
import { openInlineMention } from '@/src/components/common/open-links';
import { cpuTime } from '@/test/cpu-time';
import { clearHighlights, drawSurface, highlightView, select, selectionIn } from './chip-surface';
import { highlightsOf } from './inline-highlight.pure';
import { filterMentions, type MentionItem, mentionItems, NO_SOURCES } from './mention-filter.pure';
import { useFolderFiles } from './mention-sources';
import { MentionTextarea } from './mention-textarea';
import { findTrigger, insertMention, insertMentionsAt, mentionOf } from './mention-trigger.pure';
import { deletedRange, TypingHistory } from './surface-edits.pure';
import { readSurface } from './surface-offsets.pure';

// Unmounts what render and renderHook have mounted. A surface that a test appends to the body by
// hand is beyond its reach.
afterEach(cleanup);

/**
 * The token is 30 characters long, and the offsets in the tests below count on that. The surface
 * shows it as one chip with the label alone.
 */
const FILE = '@[file:plan.md](/work/plan.md)';
const APP = '@[application:Slack](Slack||webruntime)';

test.each([
  ['@', 1, { at: 0, query: '' }],
  ['see @pla', 8, { at: 4, query: 'pla' }],
  ['見て ＠pla', 7, { at: 3, query: 'pla' }],
  ['サーバー@pla', 8, { at: 4, query: 'pla' }],
  ['ありがとう！＠', 7, { at: 6, query: '' }],
  ['see @plan now', 13, null],
  ['me@example.com', 14, null],
  ['a\n@b', 4, { at: 2, query: 'b' }],
  [`${FILE},`, FILE.length + 1, null],
  [`${FILE} @b`, FILE.length + 3, { at: FILE.length + 1, query: 'b' }],
])('the caret in %j opens %j', (text, caret, trigger) => {
  expect(findTrigger(text, caret)).toEqual(trigger);
});

test('a picked item takes the place of what was typed', () => {
  // Has both kinds of icon on purpose: for a browser tab itemIcon prefers the address to the
  // picture, so "PNG" must not turn up in the value.
  const tab: MentionItem = {
    id: 't',
    type: 'browser_tab',
    label: 'Docs',
    value: 'Docs | https://a.io',
    icon: 'PNG',
    iconUrl: 'https://a.io/i.png',
  };
  // The "@" at 4 and the two letters of the query go, so the rest begins at 7 with its own blank.
  // insertMention adds another behind the mention, which is why two stand there, with the caret
  // between them.
  const next = insertMention('see @do now', { at: 4, query: 'do' }, mentionOf(tab));
  expect(next.text).toBe('see @[browser_tab:Docs](Docs | https://a.io||url:https://a.io/i.png)  now');
  expect(next.text.slice(next.caret)).toBe(' now');
  // Without an icon, an item still gets the runtime marker if it is an application. The missing
  // icon is filtered out before joining, so no empty part trails behind.
  const slack: MentionItem = {
    id: 's',
    type: 'application',
    label: 'Slack',
    value: 'Slack',
    isWebRuntimeApp: true,
  };
  expect(mentionOf(slack).value).toBe('Slack||webruntime');
  // The caret is between two letters, so a blank goes on either side. The token has 15 characters:
  // 1 for "a", 1 for the blank and 15 make 17, and the caret stays in front of the second blank.
  expect(insertMentionsAt('ab', 1, [{ type: 'folder', label: 'x', value: '/x' }])).toEqual({
    text: 'a @[folder:x](/x) b',
    caret: 17,
  });
});

test('a sent mention opens what it names, and not the icon that it carries', () => {
  const localArtifactOpenInApp = vi.fn(async () => ({ success: true as const }));
  const openExternalUrl = vi.fn(async () => {});
  window.desktopApi = { localArtifactOpenInApp, openExternalUrl } as unknown as DesktopApi;
  // The parts behind the first "||" are the marker and the icon. Only "Slack" may reach the
  // desktop as the location.
  openInlineMention('application', 'Slack||webruntime||iVBORw0/x');
  // This value holds two addresses, the page's in front of "||" and the icon's behind it. The
  // page's is the one to open.
  openInlineMention('browser_tab', 'Docs | https://a.io||url:https://a.io/i.png');
  expect(localArtifactOpenInApp).toHaveBeenCalledWith({ location: 'Slack', action_type: 'open_application' });
  expect(openExternalUrl).toHaveBeenCalledWith('https://a.io');
  window.desktopApi = undefined;
});

test('what the prompt has in its context is not offered twice', () => {
  const item = (type: MentionItem['type'], value: string): MentionItem => ({
    id: value,
    type,
    label: value,
    value,
  });
  // Three things are to drop out here: the second "qa", the file among the agents, and the open
  // tab "Docs", since a context tag already stands for it. "Mail" has no such tag and stays.
  const items = mentionItems(
    {
      agents: [item('agent', 'qa'), item('agent', 'qa'), item('file', 'x')],
      contextTags: [{ type: 'browser_tab', label: 'Docs', value: 'Docs' }],
    },
    { ...NO_SOURCES, browserTabs: [item('browser_tab', 'Docs'), item('browser_tab', 'Mail')] },
  );
  expect(items.map(({ id }) => id)).toEqual([
    'qa',
    'ctx-browser_tab-Docs',
    'Mail',
    'browse-file',
    'browse-folder',
  ]);
});

test.each([
  ['', 0],
  ['plain *words*\nand more\n', 0],
  [`${FILE} and ${APP}`, 2],
  [`${FILE}${APP}`, 2],
  [`first\n${FILE}\n`, 1],
])('a surface reads back as the text it shows: %j', (text, chips) => {
  const surface = document.body.appendChild(document.createElement('div'));
  expect(drawSurface(surface, text)).toHaveLength(chips);
  expect(readSurface(surface)).toBe(text);
  // Both ends are tried because they may lie next to a chip or a break, where the place in the
  // surface is not simply an index into a text run.
  for (const offset of [0, text.length]) {
    select(surface, offset);
    expect(selectionIn(surface)?.[0]).toBe(offset);
  }
  // Drawn over what was there before.
  drawSurface(surface, `${APP} x`);
  drawSurface(surface, text);
  expect(readSurface(surface)).toBe(text);
  surface.remove();
});

test('names that begin with what was typed come first, and each kind stays under one heading', () => {
  const item = (type: 'agent' | 'file', label: string, description: string) =>
    ({ id: label, type, label, description, value: label }) as const;
  const items = [
    item('agent', 'Software Architect', 'Decides how it is built'),
    item('agent', 'Web Designer', 'Draws pages'),
    item('agent', 'Designer', 'Draws'),
    item('file', 'design.md', 'docs'),
    item('file', 'notes.md', 'designs'),
    item('file', 'architecture.md', 'docs'),
  ];
  const found = (query: string) => filterMentions(items, query).map(({ label }) => label);
  // "Software Architect" matches only through its description, where "Decides" has "des" in the
  // middle. It still precedes "design.md", whose name begins with the query, because agents stay
  // together ahead of files.
  expect(found('des')).toEqual(['Designer', 'Web Designer', 'Software Architect', 'design.md', 'notes.md']);
  expect(found('notes')).toEqual(['notes.md']);
  expect(found('arch')).toEqual(['Software Architect', 'architecture.md']);
  expect(found('d')[0]).toBe('Designer');
  expect(found('design.')).toEqual(['design.md']);
});

test('in a project the files of its apps are on offer, and not what an app has left behind', async () => {
  const listings: Record<string, string[]> = {
    '/b/shop': ['.brimlet-project', 'menu-1a2b3c4d/page.tsx', 'blog-5e6f7a8b/page.tsx', 'notes.md'],
    '/code/menu': ['.git/config', 'server.js', 'public/index.html'],
  };
  // Only the project's folder is approved at first. Listing "/code/menu" throws until
  // collabApproveDirectory has been called for it, so its files turn up only if approval comes
  // before listing.
  const approved = new Set(['/b/shop']);
  window.desktopApi = {
    workspaceListDirectoryFiles: () => Promise.reject(new Error('outside')),
    collabApproveDirectory: async (folder: string) => ({ success: approved.add(folder).has(folder) }),
    collabListDirectory: async (folder: string) => {
      if (!approved.has(folder) || !listings[folder]) throw new Error('denied');
      const named = (relativePath: string) => ({ relativePath, name: relativePath.split('/').at(-1)! });
      return listings[folder].map((path) => ({ ...named(path), isDirectory: false, size: 1 }));
    },
  } as unknown as DesktopApi;
  const app = (id: string, path: string) => ({ web_app_id: `${id}-0-0`, local_path: path, exists: true });
  // The first app lives outside the project, so "menu-1a2b3c4d" in the shop is what it left behind
  // and its page is not expected. The second lives in the shop itself, and its page is.
  const folders = [app('1a2b3c4d', '/code/menu'), app('5e6f7a8b', '/b/shop/blog-5e6f7a8b')];
  window.quarnApi = { fetch: async () => ({ ok: true, status: 200, data: folders }) } as never;
  const filesOf = async (folder: string) => {
    const { result } = renderHook(() => useFolderFiles([folder], 'p', true));
    await waitFor(() => expect(result.current.files).not.toEqual([]));
    // The fetch hands out this same array, so the folder pushed further down counts in later
    // calls. With that third app, which has no listing, the hook has to report something unread.
    expect(result.current.isUnread).toBe(folders.length > 2);
    return result.current.files.map(({ label, description }) => `${description}: ${label}`);
  };
  const all = [
    'shop/blog-5e6f7a8b: page.tsx',
    'shop: notes.md',
    'menu: server.js',
    'menu/public: index.html',
  ];
  expect(await filesOf('/b/shop')).toEqual(all);
  // Asked for by itself, the app's folder is the root, so its subfolder is called "public" and not
  // "menu/public".
  expect(await filesOf('/code/menu')).toEqual(['menu: server.js', 'public: index.html']);
  // One that can't be read takes nothing from the others.
  folders.push(app('9c0d1e2f', '/unplugged'));
  expect(await filesOf('/b/shop')).toEqual(all);
  window.desktopApi = undefined;
});

test('a place within a mention is behind its chip', () => {
  const surface = document.body.appendChild(document.createElement('div'));
  drawSurface(surface, `a ${FILE} b`);
  // The token spans 2 to 32, so 5 is in the middle of it. A chip has no place inside for the
  // caret, which therefore reads back as 32.
  select(surface, 5);
  expect(selectionIn(surface)?.[0]).toBe(2 + FILE.length);
});

// Mentions go whole whatever the unit. Blanks behind a word go with it: two blanks and "two" make
// 5, from 9 back to 4. The family is one character for the user but five code units. At the very
// start of a line there is nothing to take, so the break before it goes, from 4 to 3.
test.each([
  [`a ${FILE}`, 2 + FILE.length, 'character', true, [2, 2 + FILE.length]],
  [`${FILE} b`, 0, 'word', false, [0, FILE.length]],
  ['one two  ', 9, 'word', true, [4, 9]],
  ['👩‍👧', 5, 'character', true, [0, 5]],
  ['one\ntwo', 7, 'line', true, [4, 7]],
  ['one\n', 4, 'line', true, [3, 4]],
] as const)('deleting in %j at %i takes a %s', (text, caret, unit, backward, range) => {
  expect(deletedRange(text, caret, { unit, backward })).toEqual(range);
});

test.each(['word', 'line'] as const)('a %s is deleted at once from a text of any length', (unit) => {
  // Long runs of one kind, and many short words or lines, are what makes a pattern anchored at the
  // end start over again and again. The short tail keeps the deletion itself tiny, so the time
  // goes into reading the text.
  for (const piece of ['A', '*', ' ', 'a\n', 'a ']) {
    const text = `${piece.repeat(100_000 / piece.length)}x y\n`;
    expect(cpuTime(() => deletedRange(text, text.length, { unit, backward: true }))).toBeLessThan(100);
  }
});

test('typing without a pause is taken back in one step', () => {
  const history = new TypingHistory();
  // The second state comes 100 ms after the first and joins its step, so "a" is never kept. The
  // third is not typing and opens a step of its own, which leaves "" and "ab" to go back to.
  history.remember({ text: '', caret: 0 }, true, 0);
  history.remember({ text: 'a', caret: 1 }, true, 100);
  history.remember({ text: 'ab', caret: 2 }, false, 200);
  const now = { text: 'ab @x', caret: 5 };
  expect(history.step(now, 'undo')).toEqual({ text: 'ab', caret: 2 });
  expect(history.step({ text: 'ab', caret: 2 }, 'undo')).toEqual({ text: '', caret: 0 });
  expect(history.step({ text: '', caret: 0 }, 'redo')).toEqual({ text: 'ab', caret: 2 });
});

test('markdown is marked where it begins first, with its signs apart', () => {
  const text = 'see [docs](https://a.io) and `code *x*`';
  // The stars inside the code stay part of it and get no marks of their own.
  expect(highlightsOf(text).map(({ kind, from, to }) => `${kind} ${text.slice(from, to)}`)).toEqual([
    'syntax [',
    'link docs',
    'syntax ](https://a.io)',
    'syntax `',
    'code code *x*',
    'syntax `',
  ]);
});

test('in a long text only what can be seen is coloured, so that keys stay quick', () => {
  const line = 'at `run` **error** in _module_\n';
  // Three marked stretches in a line, each with an opening sign, its content and a closing sign.
  const marksOfALine = 9;
  const LINE_HEIGHT = 20;
  const surface = document.body.appendChild(document.createElement('div'));
  let scrolled = 0;
  const box = (top: number, height: number) => new DOMRect(0, top, 300, height);
  surface.getBoundingClientRect = () => box(0, 10 * LINE_HEIGHT);
  // jsdom lays nothing out, so the height of a range is worked out from its offset: 31 characters
  // make a line of 20 pixels. The offset counts within one text node, so this holds only while no
  // chip splits the text.
  Range.prototype.getBoundingClientRect = function (this: Range) {
    return box(Math.floor(this.startOffset / line.length) * LINE_HEIGHT - scrolled, LINE_HEIGHT);
  };
  vi.stubGlobal('Highlight', Set);
  vi.stubGlobal('CSS', { highlights: new Map<string, Set<Range>>() });
  const coloured = () => [...CSS.highlights.values()].flatMap((list) => [...(list as unknown as Set<Range>)]);
  const linesOf = (ranges: Range[]) => ranges.map((range) => Math.floor(range.startOffset / line.length));
  try {
    drawSurface(surface, line.repeat(30));
    // The view is ten lines high, yet a text this short is coloured throughout.
    expect(coloured()).toHaveLength(30 * marksOfALine);

    const log = line.repeat(6000);
    drawSurface(surface, log);
    expect(cpuTime(() => drawSurface(surface, `${log}x`))).toBeLessThan(200);
    expect(Math.max(...linesOf(coloured()))).toBe(19);

    scrolled = 3000 * LINE_HEIGHT;
    highlightView(surface);
    const lines = linesOf(coloured());
    expect([Math.min(...lines), Math.max(...lines)]).toEqual([2990, 3019]);
    expect(coloured()[0]?.toString()).toBe('`');
  } finally {
    clearHighlights(surface);
    vi.unstubAllGlobals();
    Reflect.deleteProperty(Range.prototype, 'getBoundingClientRect');
  }
});

/**
 * Plays the page that owns the text. Its buttons set the text directly, past the field's own
 * editing, so the field learns of it only through its value.
 */
function Field({ onChange }: { onChange: (text: string, caret: number) => void }) {
  const [text, setText] = useState(`${FILE} b`);
  return (
    <>
      <button type="button" onClick={() => setText(`${APP} ${text}`)}>
        Add
      </button>
      <button type="button" onClick={() => setText('')}>
        Send
      </button>
      <MentionTextarea
        aria-label="Message"
        value={text}
        onChange={({ target }) => {
          onChange(target.value, target.selectionStart);
          setText(target.value);
        }}
      />
    </>
  );
}

test('an edit reaches the page as a change of a text area, and comes back as chips', () => {
  const onChange = vi.fn();
  const { getByRole } = render(<Field onChange={onChange} />);
  const surface = getByRole('textbox', { name: 'Message' });
  expect(surface.querySelector('.mention-pill')?.textContent).toBe('plan.md');
  surface.focus();
  // jsdom doesn't edit an editable element by itself, so a key is played as the cancelable
  // beforeinput event that a browser sends ahead of an edit.
  const press = (inputType: string, data?: string) =>
    surface.dispatchEvent(
      new InputEvent('beforeinput', { inputType, data, cancelable: true, bubbles: true }),
    );
  select(surface, FILE.length);
  press('insertText', '!');
  expect(onChange).toHaveBeenLastCalledWith(`${FILE}! b`, FILE.length + 1);
  press('deleteContentBackward');
  // The first deletion took the "!", and this one takes the chip as a whole, which leaves the
  // caret at 0.
  press('deleteContentBackward');
  expect(onChange).toHaveBeenLastCalledWith(' b', 0);
  expect(surface.querySelector('.mention-pill')).toBeNull();

  // What the page put into the text can be taken back as well; what it sent doesn't return.
  // A Russian keyboard writes another letter there.
  const undo = () => fireEvent.keyDown(surface, { key: 'я', code: 'KeyZ', ctrlKey: true });
  fireEvent.click(getByRole('button', { name: 'Add' }));
  // Two blanks: one from the button, and one that was left in front of "b" when the chip was
  // deleted.
  expect(readSurface(surface)).toBe(`${APP}  b`);
  undo();
  expect(readSurface(surface)).toBe(' b');
  fireEvent.click(getByRole('button', { name: 'Send' }));
  undo();
  expect(readSurface(surface)).toBe('');
});

test('the text that was copied is pasted, and not the picture that an office program adds to it', () => {
  const [onFilesDropped, onChange] = [vi.fn(), vi.fn()];
  const { getByRole } = render(
    <MentionTextarea
      value=""
      onChange={({ target }) => onChange(target.value)}
      onFilesDropped={onFilesDropped}
    />,
  );
  const surface = getByRole('textbox');
  surface.focus();
  select(surface, 0);
  const files = [new File(['x'], 'image.png', { type: 'image/png' })];
  const paste = (data: Record<string, string>) =>
    fireEvent.paste(surface, {
      clipboardData: {
        files,
        types: [...Object.keys(data), 'Files'],
        getData: (type: string) => data[type] ?? '',
      },
    });
  // The clipboard holds a picture here as well, but the text comes with HTML, so the text is
  // pasted.
  paste({ 'text/html': '<td>1</td>', 'text/plain': '1' });
  expect(onChange).toHaveBeenCalledWith('1');
  expect(onFilesDropped).not.toHaveBeenCalled();
  // Now the only text is the file's own name and there is no HTML, so the file itself is handed
  // over.
  paste({ 'text/plain': 'image.png' });
  expect(onFilesDropped).toHaveBeenCalledWith(files);
});
