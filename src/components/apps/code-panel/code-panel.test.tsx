// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { FolderSearchResult } from '@/common/channels/files';
import type { DesktopApi } from '@/common/channels/window-api';
import { keepCodeDraft, moveDrafts, useCodeDrafts } from './code-drafts';
import { FileEditor } from './file-editor';
import { FindInFolder } from './find-in-folder';

// Tests the editor with its drafts, and the folder search, against a fake desktop API that each
// test puts on window. The first test uses a plain object as the disk and takes one draft through
// typing, unmounting, a conflict and saving. The second holds the answers back to give them in the
// wrong order. Cleanup unmounts what was rendered, but the draft store belongs to its module and
// keeps its content between tests.
afterEach(cleanup);

// Vitest hoists this above the imports, so the editor gets the plain textarea although it is
// imported earlier.
vi.mock('@/src/components/common/code-editor', () => ({
  CodeEditor: ({ value, onChange }: { value: string; onChange: (text: string) => void }) => (
    <textarea value={value} onChange={({ target }) => onChange(target.value)} />
  ),
}));

it('keeps what is written until it is saved, and never over what an agent wrote meanwhile', async () => {
  const disk: Record<string, string> = { '/app/a.ts': 'one' };
  // Collects each report in order, so the test also notices one that is repeated or missing.
  const unsaved: unknown[] = [];
  window.desktopApi = {
    collabReadFile: async (path) => disk[path],
    collabWriteFile: async (path, text) => {
      disk[path] = text;
      return { success: true };
    },
    setUnsaved: async (is) => void unsaved.push(is),
    onLeaving: () => () => {},
  } as Partial<DesktopApi> as DesktopApi;
  const editor = <FileEditor folder="/app" relativePath="a.ts" onOpen={() => {}} onClose={() => {}} />;
  const { unmount } = render(editor);
  // Looked up anew each time, since the first textarea is gone after the unmount.
  const field = async () => (await screen.findByRole('textbox')) as HTMLTextAreaElement;
  fireEvent.change(await field(), { target: { value: 'mine' } });
  unmount();
  render(editor);
  expect((await field()).value).toBe('mine');
  expect(unsaved).toEqual([['files']]);

  // The draft was begun from "one", so Save now has to end in a question and not in a write.
  disk['/app/a.ts'] = 'theirs';
  fireEvent.click(screen.getByRole('button', { name: 'Save' }));
  fireEvent.click(await screen.findByRole('button', { name: 'Keep mine' }));
  await waitFor(() => expect(disk['/app/a.ts']).toBe('mine'));
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Save' })).toBeNull());
  expect(unsaved).toEqual([['files'], []]);

  // The rest "/b.ts" is put behind the new folder. The path of a.ts is missing from the keys
  // because saving ended its draft.
  keepCodeDraft('/app/src/b.ts', 'new', 'old');
  moveDrafts('/app/src', '/app/lib');
  expect(Object.keys(useCodeDrafts.getState())).toEqual(['/app/lib/b.ts']);
});

it('shows what the newest search found, whichever answers last', async () => {
  // Holds the resolve function of each search by its query, so the test decides when each one
  // answers.
  const answers = new Map<string, (found: FolderSearchResult) => void>();
  window.desktopApi = {
    collabSearchInDirectory: (_folder, query) => new Promise((done) => answers.set(query, done)),
  } as Partial<DesktopApi> as DesktopApi;
  const onOpenHit = vi.fn();
  render(<FindInFolder folder="/app" onOpenHit={onOpenHit} onClose={() => {}} />);
  const look = async (query: string) => {
    fireEvent.change(screen.getByLabelText('Find in folder'), { target: { value: query } });
    await waitFor(() => expect(answers.has(query)).toBe(true));
  };
  const found = (text: string): FolderSearchResult => ({
    truncated: false,
    scanned: 1,
    results: [{ relativePath: 'src/a.ts', line: 3, column: 5, text }],
  });
  await look('ca');
  await look('cake');
  await act(async () => answers.get('cake')!(found('cake = 1')));
  // The older search answers last, and its result must not replace the newer one.
  await act(async () => answers.get('ca')!(found('cat = 2')));
  expect(screen.getByRole('status').textContent).toBe('1 result in 1 file');
  fireEvent.click(screen.getByRole('button', { name: /cake = 1/ }));
  expect(onOpenHit).toHaveBeenCalledWith('src/a.ts', { line: 3, column: 5 });
});
