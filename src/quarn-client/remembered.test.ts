// @vitest-environment jsdom
import { afterEach, expect, it, vi } from 'vitest';
import { anyRecord, texts } from '@/common/records/schema';
import { recallApps, rememberLastApps } from './last-apps';
import { jsonOf, keepInBrowser, recall, rememberedText, yesOrNo } from './remembered';
import { belongTo, whenPersonLeaves } from './remembered-person';

// Spies sit on `Storage.prototype`, which the tests share, so one left in place would refuse the
// next test's writes. Clearing takes the stored owner away, but `remembered-person` goes on
// holding the last one in memory until it reads the storage again.
afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

it.each([
  ['a text that looks like a number', '007', rememberedText, '007', ''],
  ['a choice', 'true', yesOrNo, true, false],
  ['a list', '["a","b"]', jsonOf(texts()), ['a', 'b'], []],
  ['a record', '{"p":{"x":1}}', jsonOf(anyRecord()), { p: { x: 1 } }, null],
])(
  '%s is kept in the form it always had, and has its default where there is none',
  (_, stored, read, value, otherwise) => {
    const recalled = () => recall<unknown>('key', read);
    expect(recalled()).toEqual(otherwise);
    keepInBrowser('key', value);
    expect([localStorage.getItem('key'), recalled()]).toEqual([stored, value]);
    keepInBrowser('key', null);
    expect(localStorage).toHaveLength(0);
  },
);

it('a page goes on where its storage is closed, full, or holds what nobody can read', () => {
  // `JSON.parse` throws on this, and `recall` then reads null instead, which gives the schema's
  // default.
  localStorage.setItem('key', '{half');
  expect(recall('key', jsonOf(texts()))).toEqual([]);
  const refuse = () => {
    throw new DOMException('No.', 'SecurityError');
  };
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(refuse);
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(refuse);
  keepInBrowser('key', 'x');
  expect(recall('key', yesOrNo)).toBe(false);
});

it('apps that an older version kept are read as those of today', () => {
  localStorage.setItem(
    'brimlet-apps',
    '{"p":[{"id":"a","type":"python"},{"name":"Without an id"}],"q":"none"}',
  );
  expect(recallApps('p')).toMatchObject([{ id: 'a', type: 'api', name: 'Untitled app' }]);
  expect(recallApps('q')).toBe(null);
  rememberLastApps('q', recallApps('p')!);
  expect(recallApps('q')).toEqual(recallApps('p'));
});

it('keeps what somebody wrote for them while another is signed in', () => {
  localStorage.clear();
  // The draft's key ends in “panel”, but its colon, spaces and slashes keep it from matching as a
  // look, so it moves with its owner. The pane's key does match and stays for everybody.
  const [draft, look] = ['brimlet-draft:collab p /home/ada/control-panel', 'brimlet-home-pane'];
  const folder = 'quarn.projectDir';
  // No owner is stored yet, so `belongTo` puts nothing apart and the draft simply becomes Ada's.
  keepInBrowser(draft, 'from an earlier version');
  belongTo('ada');
  expect(recall(draft, rememberedText)).toBe('from an earlier version');
  keepInBrowser(draft, 'Words of Ada');
  keepInBrowser(look, '0.4');
  keepInBrowser(folder, '/home/ada/shop');
  belongTo(null);
  expect([draft, folder, look].map((key) => recall(key, rememberedText))).toEqual(['', '', '0.4']);
  belongTo('bob');
  expect(recall(draft, rememberedText)).toBe('');
  keepInBrowser(draft, 'Words of Bob');
  belongTo('ada');
  expect([draft, folder].map((key) => recall(key, rememberedText))).toEqual([
    'Words of Ada',
    '/home/ada/shop',
  ]);
  belongTo('bob');
  expect(recall(draft, rememberedText)).toBe('Words of Bob');

  // Also where there is no room for all of it, least of all for what can be read again.
  const written = 'brimlet-document:d:1';
  keepInBrowser(written, 'x'.repeat(700));
  keepInBrowser('brimlet:mention-items:v1:p', 'x'.repeat(600));
  keepInBrowser('brimlet-draft:long', 'x'.repeat(2_000));
  const { setItem } = Storage.prototype;
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    if (value.length > 1_000) throw new DOMException('No room.', 'QuotaExceededError');
    setItem.call(this, key, value);
  });
  // Bob's texts have 12, 700 and 2,000 characters. Together they are refused, the longest is
  // dropped, and the rest fits into 1,000. Had the 600 of the mention items counted, the 700 would
  // have had to go as well.
  belongTo(null);
  belongTo('bob');
  expect([draft, written].map((key) => recall(key, rememberedText).length)).toEqual([12, 700]);
});

it('lets go of what a window holds of somebody who signs out in another one', () => {
  belongTo('ada');
  const forget = vi.fn();
  whenPersonLeaves(forget);
  // The other window has written it, and this one hears.
  keepInBrowser('brimlet-owner', '');
  // A browser sends this event only to other windows, so the test sends it itself.
  window.dispatchEvent(new Event('storage'));
  expect(forget).toHaveBeenCalledOnce();
  // The stored owner is already nobody, so this returns early and tells no one again.
  belongTo(null);
  expect(forget).toHaveBeenCalledOnce();
  // Its own session may tell before the storage does.
  keepInBrowser('brimlet-owner', 'bob');
  // `belongTo` looks at the storage first: from '' to 'bob' is a change, so followers hear of it
  // even though the owner already matches and nothing is moved.
  belongTo('bob');
  expect(forget).toHaveBeenCalledTimes(2);
});
