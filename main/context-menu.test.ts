/*
 * Sends made-up `context-menu` events through a fake window and checks which items the menu would
 * show. The fake `Menu` records a list of items in `shown` only when `popup` is called, so an
 * expected `undefined` means that no menu appeared at all.
 */
import { expect, test, vi } from 'vitest';
import type { BrowserWindow, MenuItemConstructorOptions } from '@/desktop/runtime';
import { FakeWindow } from './testing/fake-window';

const shown: MenuItemConstructorOptions[][] = [];
const buildFromTemplate = (items: MenuItemConstructorOptions[]) => ({ popup: () => shown.push(items) });
vi.mock('@/desktop/runtime', () => ({ clipboard: {}, Menu: { buildFromTemplate } }));
/**
 * Imported only now because the mock's factory reads `buildFromTemplate`, which a static import
 * would reach before it is set.
 */
const { offerContextMenu } = await import('./context-menu');

const EDITS = ['Cut', 'Copy', 'Paste', 'SelectAll'];

test.each<[string, object, string[] | undefined]>([
  ['a field', { isEditable: true }, ['cut', 'copy', 'paste', '—', 'selectAll']],
  [
    'a misspelt word',
    { isEditable: true, misspelledWord: 'Brimet', dictionarySuggestions: ['Brimlet'] },
    ['Brimlet', 'Add to Dictionary', '—', 'cut', 'copy', 'paste', '—', 'selectAll'],
  ],
  ['selected words', { selectionText: 'Done' }, ['copy']],
  ['a link', { linkURL: 'https://shop.example/' }, ['Copy Link']],
  ['a link to a page of the app', { linkURL: 'http://localhost:51733/home' }, undefined],
  ['a picture', { hasImageContents: true }, ['Copy Image']],
  ['anything else', {}, undefined],
])('a right click on %s', (_, clicked, offered) => {
  // The list outlives a case; a leftover entry would be read as this one's menu.
  shown.length = 0;
  const window = new FakeWindow();
  const replaceMisspelling = vi.fn();
  // Only origins are compared: `/home` shares scheme, host and port with this page, so no link
  // item is offered for it.
  Object.assign(window.webContents, { replaceMisspelling, getURL: () => 'http://localhost:51733/projects' });
  offerContextMenu(window as unknown as BrowserWindow);
  const editFlags = Object.fromEntries(EDITS.map((name) => [`can${name}`, true]));
  window.webContents.emit('context-menu', {}, { selectionText: '', linkURL: '', editFlags, ...clicked });
  // A separator has neither label nor role and shows up as a dash.
  expect(shown[0]?.map(({ label, role }) => label ?? role ?? '—')).toEqual(offered);
  if (!('misspelledWord' in clicked)) return;
  shown[0]![0]!.click!({} as never, undefined, {} as never);
  expect(replaceMisspelling).toHaveBeenCalledWith('Brimlet');
});
