/*
 * Listens for right clicks in a window's page and pops up a menu made from what was clicked.
 * Editable text gets the editing commands, with spelling corrections in front for a misspelt word;
 * other text gets a copy entry if something is selected.
 */
import {
  type BrowserWindow,
  type ContextMenuParams,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
} from '@/desktop/runtime';

/** What a right click on a text offers in every program: the runtime itself shows nothing. */
export function offerTextMenu(window: BrowserWindow): void {
  const { webContents } = window;
  webContents.on('context-menu', (_event, clicked) => {
    const items = textMenu(clicked, webContents);
    if (items.length > 0) Menu.buildFromTemplate(items).popup({ window });
  });
}

function textMenu(clicked: ContextMenuParams, page: WebContents): MenuItemConstructorOptions[] {
  const { isEditable, editFlags, selectionText } = clicked;
  // A selection of nothing but blanks counts as none, and the empty list keeps the menu from
  // opening.
  if (!isEditable) return selectionText.trim() ? [{ role: 'copy' }] : [];
  return [
    ...corrections(clicked, page),
    { role: 'cut', enabled: editFlags.canCut },
    { role: 'copy', enabled: editFlags.canCopy },
    { role: 'paste', enabled: editFlags.canPaste },
    { type: 'separator' },
    { role: 'selectAll', enabled: editFlags.canSelectAll },
  ];
}

function corrections(
  { misspelledWord, dictionarySuggestions }: ContextMenuParams,
  page: WebContents,
): MenuItemConstructorOptions[] {
  // The separator belongs to the corrections, so without a misspelt word the menu doesn't start
  // with a line. A word without suggestions can still be added to the dictionary.
  if (!misspelledWord) return [];
  return [
    ...dictionarySuggestions.map((label) => ({ label, click: () => page.replaceMisspelling(label) })),
    {
      label: 'Add to Dictionary',
      click: () => page.session.addWordToSpellCheckerDictionary(misspelledWord),
    },
    { type: 'separator' },
  ];
}
