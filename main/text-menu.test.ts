/*
 * Right-clicks on a fake window and compares the menu that pops up with the expected entries,
 * written as labels, roles or a dash for a separator. The runtime's menu is replaced by one that
 * records its template in a shared list.
 */
import { expect, test, vi } from 'vitest';
import type { BrowserWindow, MenuItemConstructorOptions } from '@/desktop/runtime';
import { FakeWindow } from './testing/fake-window';

const shown: MenuItemConstructorOptions[][] = [];
const buildFromTemplate = (items: MenuItemConstructorOptions[]) => ({ popup: () => shown.push(items) });
vi.mock('@/desktop/runtime', () => ({ Menu: { buildFromTemplate } }));
/**
 * Imported only here because loading the module runs the mock's factory, which reads
 * buildFromTemplate: a static import would come before that constant is set.
 */
const { offerTextMenu } = await import('./text-menu');

const EDITS = ['Cut', 'Copy', 'Paste', 'SelectAll'];

test.each<[string, object, string[] | undefined]>([
  ['a field', { isEditable: true }, ['cut', 'copy', 'paste', '—', 'selectAll']],
  [
    'a misspelt word',
    { isEditable: true, misspelledWord: 'Brimet', dictionarySuggestions: ['Brimlet'] },
    ['Brimlet', 'Add to Dictionary', '—', 'cut', 'copy', 'paste', '—', 'selectAll'],
  ],
  ['selected words', { selectionText: 'Done' }, ['copy']],
  ['anything else', {}, undefined],
])('a right click on %s', (_, clicked, offered) => {
  // Emptied for each case, so that a click that offers nothing leaves shown[0] undefined.
  shown.length = 0;
  const window = new FakeWindow();
  const replaceMisspelling = vi.fn();
  Object.assign(window.webContents, { replaceMisspelling });
  offerTextMenu(window as unknown as BrowserWindow);
  const editFlags = Object.fromEntries(EDITS.map((name) => [`can${name}`, true]));
  window.webContents.emit('context-menu', {}, { selectionText: '', editFlags, ...clicked });
  expect(shown[0]?.map(({ label, role }) => label ?? role ?? '—')).toEqual(offered);
  if (!('misspelledWord' in clicked)) return;
  // The suggestion comes first in the menu, so this click has to replace the word.
  shown[0]![0]!.click!({} as never, undefined, {} as never);
  expect(replaceMisspelling).toHaveBeenCalledWith('Brimlet');
});
