import {
  type BrowserWindow,
  type ContextMenuParams,
  clipboard,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
} from '@/desktop/runtime';
import { opensInBrowser } from './window-open.pure';

/** What a right click on a text, a link or a picture offers in every program: the runtime itself shows nothing. */
export function offerContextMenu(window: BrowserWindow): void {
  const { webContents } = window;
  webContents.on('context-menu', (_event, clicked) => {
    const items = clicked.isEditable ? editing(clicked, webContents) : copying(clicked, webContents);
    // Whoever asked for it with a key has the pointer elsewhere.
    const { x, y } = clicked;
    if (items.length > 0) Menu.buildFromTemplate(items).popup({ window, x, y });
  });
}

function editing(clicked: ContextMenuParams, page: WebContents): MenuItemConstructorOptions[] {
  const { editFlags } = clicked;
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

function copying(
  { selectionText, linkURL, hasImageContents, x, y }: ContextMenuParams,
  page: WebContents,
): MenuItemConstructorOptions[] {
  const items: MenuItemConstructorOptions[] = [];
  if (selectionText.trim()) items.push({ role: 'copy' });
  // The app's own addresses lead nowhere outside of it.
  if (opensInBrowser(linkURL) && new URL(linkURL).origin !== URL.parse(page.getURL())?.origin)
    items.push({ label: 'Copy Link', click: () => void clipboard.writeText(linkURL) });
  if (hasImageContents) items.push({ label: 'Copy Image', click: () => page.copyImageAt(x, y) });
  return items;
}
