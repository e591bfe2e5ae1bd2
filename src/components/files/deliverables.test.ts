/*
 * Checks the way from a recorded row to what people see and open. Rows built from one small base
 * go through `toDeliverable`, which settles address, title, note and chips, while other cases
 * cover duplicates, order and the grouping of a turn. The last tests carry a card on through
 * `openArtifactRow` and give the tab it asks for to `focusTab`, so they check the tab that results
 * and not just the argument of a callback. No component is rendered.
 */
import { expect, it, vi } from 'vitest';
import type { ConversationArtifact } from '@/common/records/conversation';
import { FIRST_TABS, focusTab, offeredTabs } from '@/src/components/common/panel-tabs.pure';
import { groupArtifacts } from './artifact-groups.pure';
import { openArtifactRow } from './artifact-open';
import { dedupeArtifacts, orderDeliverables, toDeliverable } from './deliverables.pure';

/**
 * The base has no title, date or address, so each test shows just the fields that its result
 * depends on.
 */
const row = (more: Partial<ConversationArtifact>): ConversationArtifact => ({
  id: 'a',
  kind: 'file',
  ...more,
});

it('says where a thing is, its web address first', () => {
  // The later cases cover fallbacks: a lone percent sign that can't be decoded is kept as it is,
  // and a blank `cloud_url` together with a `url` that is a number gives way to the path in
  // `data`.
  const places: [
    more: Partial<ConversationArtifact>,
    href: string | null,
    local: boolean,
    action: string | null,
  ][] = [
    [{ cloud_url: 'https://a.example/x', local_path: '/x' }, 'https://a.example/x', false, 'open'],
    [{ cloud_url: 'file:///a%20b.png' }, '/a b.png', true, 'download'],
    [{ cloud_url: 'file:///100%.png' }, '/100%.png', true, 'download'],
    [{ cloud_url: ' ', data: { path: 'out/a.md', url: 5 } }, 'out/a.md', true, 'download'],
    [{}, null, false, null],
  ];
  for (const [more, href, local, action] of places) {
    expect(toDeliverable(row(more))).toMatchObject({ href, local, action });
  }
});

it('names it and tells its facts', () => {
  // The blank title makes each case fall back to the default of its kind.
  const told = (kind: string, data: Record<string, unknown>) => {
    const { title, chips } = toDeliverable(row({ kind, data, title: ' ' }));
    return [title, ...chips];
  };
  // A score of 0 still counts, so 0 of 5 is told, while a score without a total is not.
  // `files_changed` isn't a key that is read, "soon" is no time, and frames are told only of a
  // walkthrough, so these leave no chip. "constructor" has to come out as its own name and not as
  // something inherited from the table of titles.
  expect([
    told('image', { filesChanged: 1 }),
    told('change_summary', { files_changed: '3', pagesChanged: 2, deployedAt: 'soon' }),
    told('checks', { passed: 0, total: 5, frames: 2 }),
    told('checks', { passed: 1 }),
    told('before_after', { shots: [1, 2], nextRun: 'Monday' }),
    told('constructor', {}),
  ]).toEqual([
    ['Screenshot', '1 file changed'],
    ['change summary', '2 pages changed'],
    ['Checks', '0/5'],
    ['Checks'],
    ['Before and after', '2 versions', 'next run Monday'],
    ['constructor'],
  ]);
  // A blank promoted note must not hide the description behind it.
  const words = { description: 'What it is', promoted_note: ' ' };
  expect(toDeliverable(row(words)).note).toBe('What it is');
});

it('keeps the newest of what was recorded twice, and puts the app before its checks', () => {
  // The pairs share a place, the path `a` and the document `d`, even where their titles differ.
  // `b` and `c` have neither place nor title, so their ids keep them apart.
  const rows = [
    row({ id: 'old', data: { path: 'a' }, created_at: '2026-01-01' }),
    row({ id: 'b' }),
    row({ id: 'new', data: { path: 'a' }, created_at: '2026-01-02' }),
    row({ id: 'c' }),
    row({ id: 'draft', title: 'Draft', data: { documentId: 'd' }, created_at: '2026-01-01' }),
    row({ id: 'renamed', title: 'Invitation', data: { documentId: 'd' }, created_at: '2026-01-02' }),
  ];
  // The kept rows stay in the order they were given: `new` comes after `b` because that is where
  // its own row stood, not where `old` was.
  expect(dedupeArtifacts(rows).map(({ id }) => id)).toEqual(['b', 'new', 'c', 'renamed']);
  // A kind without a rank goes last. No row has a date here, so rank alone decides.
  const kinds = ['poem', 'checks', 'web_app'].map((kind) => toDeliverable(row({ kind })));
  expect(orderDeliverables(kinds).map(({ kind }) => kind)).toEqual(['web_app', 'checks', 'poem']);
});

it('tells pictures, links and files of a turn apart', () => {
  // Two rows name `/hours.html` and only the later, titled one remains. `typed` is a picture by
  // its MIME type although its kind says document, the PDF counts as a file despite its web
  // address, and `nowhere` has no place to open, so it appears in no list.
  const { images, links, files } = groupArtifacts([
    row({ id: 'changed', local_path: '/hours.html' }),
    row({ id: 'shot', local_path: '/a.PNG' }),
    row({ id: 'handed over', local_path: '/hours.html', title: 'Opening hours' }),
    row({ id: 'typed', kind: 'document', mime_type: 'image/webp' }),
    row({ id: 'site', kind: 'deployment', cloud_url: 'https://a.example' }),
    row({ id: 'published', kind: 'app', cloud_url: 'https://shop.example/' }),
    row({ id: 'report', kind: 'pdf', cloud_url: 'https://a.example/r.pdf' }),
    row({ id: 'nowhere', kind: 'document', data: { whatChanged: '1 file' } }),
  ]);
  expect([images, links, files].map((list) => list.map(({ id }) => id))).toEqual([
    ['shot', 'typed'],
    ['site', 'published'],
    ['handed over', 'report'],
  ]);
});

// Relative paths are resolved against the `/bakery` folder and a closing slash is dropped. A file
// in a subfolder opens that subfolder, while one directly in the working folder opens the general
// files tab.
it.each([
  ['folder', 'out/site/', 'folder:/bakery/out/site'],
  ['file', '/bakery/out/site.zip', 'folder:/bakery/out'],
  ['file', '/bakery/site.zip', 'files'],
  ['file', 'site.zip', 'files'],
])('opens a %s at %s in the tab %s', (kind, local_path, id) => {
  let state = FIRST_TABS;
  // Applies the request to real tab state. The check below reads that state right after the call,
  // so the tab has to be asked for before `openArtifactRow` returns.
  const onOpenTab = (tab: string) => {
    state = focusTab(state, tab, offeredTabs([]));
  };
  const place = { where: 'tab', tab: 'files' } as const;
  const card = toDeliverable(row({ kind, local_path }));
  openArtifactRow(card, 'file', place, { id: '1', cwd: '/bakery', onOpenTab, onDialog: () => {} });
  expect(state.active).toBe(id);
});

it('opens the design board at the page that was pressed', () => {
  const onOpenTab = vi.fn();
  const card = toDeliverable(row({ kind: 'design', local_path: 'flyer.png' }));
  const place = { where: 'tab', tab: 'design' } as const;
  openArtifactRow(card, 'image', place, { id: '1', cwd: '/bakery', onOpenTab, onDialog: () => {} });
  // Replays the requested tab from the starting tabs; the relative `flyer.png` must arrive as a
  // full path in the tab's `record`.
  const { tabs } = focusTab(FIRST_TABS, onOpenTab.mock.lastCall![0], offeredTabs([]));
  expect(tabs.at(-1)).toMatchObject({ id: 'design', record: '/bakery/flyer.png' });
});
