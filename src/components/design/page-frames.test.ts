// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { LayerNode } from '@/common/design/frame-messages';
import { layerRows } from './layers.pure';
import { changesWithoutPage, editsFrom, withLoaded, withLost, withSaved } from './page-edits.pure';
import { NOTHING_TO_SAVE } from './save-status.pure';
import { usePageFrames } from './use-page-frames';

// Runs the hook against a real iframe in jsdom: `post` answers whether a change was passed on, and
// that answer has to follow what the frame has reported about itself.
test('a page is asked for no change before the board knows its elements', () => {
  // Missing where tests run.
  vi.stubGlobal('CSS', { escape: (text: string) => text });
  const board = document.body.appendChild(document.createElement('div'));
  board.innerHTML = '<iframe data-bm-artboard="n1"></iframe>';
  // The iframe has to hang in the document before this, because a detached one has no
  // contentWindow, and the message below names that window as its source.
  const { contentWindow: source } = board.querySelector('iframe')!;
  const heard: string[] = [];
  const artboards = { nonceOf: () => 'n1', pageOf: () => 'page' };
  const { result } = renderHook(() =>
    usePageFrames({ current: board }, artboards, (_, { type }) => heard.push(type)),
  );
  // Calling this both tries the change and gives the answer that is checked.
  const change = () => result.current.post('page', { type: 'bm-inspect:patch', nodeId: '1.0', text: 'Hi' });
  const load = () =>
    window.dispatchEvent(
      new MessageEvent('message', { source, data: { type: 'bm-inspect:ready', nonce: 'n1', outline: [] } }),
    );
  expect(change()).toBe(false);
  load();
  // `heard` shows that the ready message reached the listener once, and the same change that was
  // refused before is now taken.
  expect([heard, change()]).toEqual([['ready'], true]);
  // A reload takes the page back to the state before its first message, so it has to report itself
  // again before it takes changes.
  result.current.reload('page');
  expect(change()).toBe(false);
});

test('changes that no longer fit their page are told, whatever the save after them says', () => {
  const shop = { id: 'shop', title: 'Shop' };
  const lost = (label: string) => [{ tag: 'p', label, after: { text: 'New' } }];
  // The second loss builds on the status that the first one left, so the reasons add up in order:
  // Milk, then Tea.
  const edits = withLost(withLost(editsFrom({}, {}), shop, lost('Milk')), shop, lost('Tea'));
  // Nothing landed and no outlines are new, so whatever differs afterwards comes from joining the
  // two statuses.
  const after = (message: string, tone: 'ok' | 'warn') =>
    withSaved(edits, [], {}, { tone, message, reasons: [] }).status;
  const names = ['Milk (p), which you changed to: New', 'Tea (p), which you changed to: New'];
  // A save with nothing to do leaves the loss as it was. Any other message takes the lead, with
  // the earlier message and its reasons below it, and the tone stays 'warn' although the save was
  // 'ok'.
  expect(after(NOTHING_TO_SAVE, 'warn')).toEqual(edits.status);
  expect(edits.status?.reasons).toEqual(names);
  expect(after('Saved 1 change to 1 file.', 'ok')).toEqual({
    tone: 'warn',
    message: 'Saved 1 change to 1 file.',
    reasons: [edits.status?.message, ...names],
  });
});

test('a page that is loaded anew lists its elements by the words that were changed and not saved yet', () => {
  // The same outline serves as the old and the new one, so the heading keeps the address 0.0 and
  // only its words are at stake.
  const outline = ['0 html - -', '1 body - -', '2 h1 - bread'];
  const heading = { tag: 'h1', label: 'Bread', before: { text: 'Bread' }, after: { text: 'Cake' } };
  const layer = (id: string, label: string, ...children: LayerNode[]) => ({
    id,
    tag: 'x',
    label,
    leaf: false,
    children,
  });
  // The loaded tree still says Bread, as the file does. The unsaved change at 0.0 is what turns
  // that label into Cake.
  const { edits } = withLoaded(
    editsFrom({ shop: { '0.0': heading } }, { shop: outline }),
    { id: 'shop', title: 'Shop' },
    { tree: layer('', 'html', layer('0', 'body', layer('0.0', 'Bread'))), truncated: false, outline },
  );
  expect(layerRows(edits.trees.shop!.tree!, new Set(['', '0'])).map((row) => row.layer.label)).toEqual([
    'html',
    'body',
    'Cake',
  ]);
});

test('changes of a page that was moved or deleted elsewhere are told until it is there again', () => {
  const heading = { tag: 'h1', label: 'Bread', before: {}, after: { text: 'Cake' } };
  const unsaved = { shop: { '1.0': heading }, about: { '1.0': heading } };
  const reasons = ['Bread (h1), which you changed to: Cake'];
  // Both pages hold the same change, and only the one missing from the list of pages is told.
  expect(changesWithoutPage(unsaved, [{ id: 'about' }])).toEqual([{ pageId: 'shop', reasons }]);
  expect(changesWithoutPage(unsaved, [{ id: 'about' }, { id: 'shop' }])).toEqual([]);
});
