// @vitest-environment jsdom
import { historyField, undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import { render, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { KeepsState } from '@/src/components/common/kept-state';
import { Editor } from './editor';
import { editorLanguage } from './languages.pure';
import { resolveImport } from './resolve-import.pure';

// The test's page lays nothing out.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList;

test('Names tell the language', () => {
  // Case is ignored and only the last ending counts: `archive.tar.gz` is looked up as `gz`, which
  // has no language. `.env.production` is told by its start, since `production` is no known
  // ending.
  const names = ['MAKEFILE', 'app.Dockerfile', '.env.production', 'README', 'archive.tar.gz', 'Main.KT'];
  expect(names.map(editorLanguage)).toEqual([
    'makefile',
    'dockerfile',
    'ini',
    'plaintext',
    'plaintext',
    'kotlin',
  ]);
});

test('An import leads to the file that it means', () => {
  // Endings are tried before index files, so `@/lib/other` finds `other.tsx` although
  // `other/index.ts` is there too. Steps up stop at the top: the last case becomes `etc/passwd`,
  // which isn't in this list.
  const files = ['src/lib/util/index.ts', 'src/lib/other.tsx', 'src/lib/other/index.ts', 'src/app/page.tsx'];
  const cases: [line: string, file: string | undefined][] = [
    ["import { a } from '../lib/util';", 'src/lib/util/index.ts'],
    ['const b = await import("@/lib/other");', 'src/lib/other.tsx'],
    ["require('./page.tsx')", 'src/app/page.tsx'],
    ["import react from 'react';", undefined],
    ["import x from '../../../../etc/passwd';", undefined],
  ];
  for (const [line, file] of cases) expect(resolveImport(line, 'src/app/page.tsx', files)).toBe(file);
});

test('Each line of a text runs as its letters do, and code from the left', async () => {
  const show = (filename: string) => <Editor filename={filename} value={'الفصل الأول\nHoofdstuk 1'} />;
  const { container, rerender } = render(show('الفصل.txt'));
  const own = () => container.querySelectorAll('.cm-line[dir=auto]').length;
  await waitFor(() => expect(own()).toBe(2));
  rerender(show('words.json'));
  await waitFor(() => expect(own()).toBe(0));
  rerender(show('README.md'));
  await waitFor(() => expect(own()).toBe(2));
});

test('Text keeps its line ends, and undoing never brings back another file', () => {
  const onChange = vi.fn();
  const show = (value: string) => <Editor value={value} onChange={onChange} />;
  const { container, rerender } = render(show('one\ntwo\n'));
  const editor = EditorView.findFromDOM(container.querySelector<HTMLElement>('.cm-editor')!)!;
  // Without `keptAs` the new text comes in by `setState`, which runs no update listener:
  // `onChange` stays silent and the history starts empty.
  rerender(show('first\r\nsecond\r\n'));
  expect(onChange).not.toHaveBeenCalled();
  editor.dispatch({ changes: { from: 0, insert: 'new\n' } });
  expect(onChange).toHaveBeenLastCalledWith('new\r\nfirst\r\nsecond\r\n');

  // The first takes back `new`, the second finds nothing. Had the history outlived the new value,
  // it would lead back to `one` and `two`.
  undo(editor);
  undo(editor);
  expect(onChange).toHaveBeenLastCalledWith('first\r\nsecond\r\n');

  // The return stays in the text as a letter of its first line, and joining with `\n` gives both
  // ends back.
  rerender(show('mixed\r\nends\n'));
  editor.dispatch({ changes: { from: 0, insert: '>' } });
  expect(onChange).toHaveBeenLastCalledWith('>mixed\r\nends\n');
});

test('Whoever looks at another file can still undo in the first, also what somebody else wrote there', () => {
  const onChange = vi.fn();
  // The `key` mounts a new editor for each name, while `KeepsState` around it stays. So `editor`
  // below has to look the view up anew each time.
  const show = (name: string, value: string) => (
    <KeepsState>
      <Editor key={name} keptAs={name} value={value} onChange={onChange} />
    </KeepsState>
  );
  const { container, rerender } = render(show('a', 'one\r\n'));
  const editor = () => EditorView.findFromDOM(container.querySelector<HTMLElement>('.cm-editor')!)!;
  editor().dispatch({ changes: { from: 0, insert: 'new ' } });
  rerender(show('b', 'other'));
  expect(undo(editor())).toBe(false);
  rerender(show('a', 'new one\r\n'));
  expect(undo(editor())).toBe(true);
  expect(onChange).toHaveBeenLastCalledWith('one\r\n');

  // Written over while it is shown, and while it isn't.
  rerender(show('a', 'theirs\r\n'));
  rerender(show('b', 'other'));
  rerender(show('a', 'theirs, longer\r\n'));
  expect(editor().state.doc.toString()).toBe('theirs, longer\n');
  // Each overwriting is a step of its own in the history, so two undos pass through `theirs`
  // before they reach `one`.
  for (const text of ['theirs\r\n', 'one\r\n']) {
    undo(editor());
    expect(onChange).toHaveBeenLastCalledWith(text);
    rerender(show('a', text));
  }
  // Agents often end their lines another way, or leave none.
  for (const [theirs, own] of [
    ['theirs', 'one\r\n'],
    ['theirs\n', 'one\n'],
  ] as const) {
    // Undoing brings back letters, not line ends: those follow the text written last. `theirs` has
    // none and keeps the earlier `\r\n`, while `theirs\n` sets `\n`.
    rerender(show('a', theirs));
    undo(editor());
    expect(onChange).toHaveBeenLastCalledWith(own);
    rerender(show('a', own));
  }

  // A log may grow every second: of each time only what is new is kept.
  const log = 'A line\n'.repeat(10_000);
  rerender(show('log', log));
  rerender(show('log', `${log}Another\n`));
  // The log has 70,000 characters, but the start that both texts share is cut off, so the history
  // only notes where the 8 new ones stand.
  expect(JSON.stringify(editor().state.toJSON({ past: historyField }).past).length).toBeLessThan(500);
  undo(editor());
  expect(onChange).toHaveBeenLastCalledWith(log);

  // A formatter made its mixed line ends the same meanwhile, which leaves no place for the cursor at its old end.
  for (const end of ['\r\n', '\n']) {
    rerender(show(`mixed${end}`, 'one\r\ntwo\n'));
    // With its return counted the text is 9 long, and 8 once the ends are the same, so this cursor
    // would lie outside. The kept state is dropped for that, and its history with it.
    editor().dispatch({ selection: { anchor: editor().state.doc.length } });
    rerender(show('b', 'other'));
    rerender(show(`mixed${end}`, `one${end}two${end}`));
    expect(editor().state.doc.toString()).toBe('one\ntwo\n');
    expect(undo(editor())).toBe(false);
  }
});
