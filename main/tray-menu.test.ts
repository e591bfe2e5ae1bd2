/*
 * Compares whole tray menus, entry by entry and in order, for a handful of states. Each template
 * is flattened to strings first, with a dash for a separator and '(off)' for a disabled entry;
 * what a click does isn't tested here.
 */
import { expect, test, vi } from 'vitest';
import { type TrayActions, type TrayState, trayMenu } from './tray-menu.pure';

/**
 * Answers every property with a new spy, so no action has to be listed by name.
 */
const actions = new Proxy({} as TrayActions, { get: () => vi.fn() });
/**
 * Fills in no chats and an idle update, so a case names only what differs.
 */
const labels = (state: Partial<TrayState>) =>
  trayMenu({ chats: [], update: { status: 'idle' }, ...state }, actions).map(({ label, type, enabled }) =>
    type === 'separator' ? '—' : `${label}${enabled === false ? ' (off)' : ''}`,
  );
/**
 * The entries that remain with nothing to tell. The update case takes the first three and puts its
 * own before 'Quit'; the chat case writes its list out because 'Close All Tasks' is enabled there.
 */
const rest = ['Open Brimlet', '—', 'Close All Tasks (off)', 'Quit'];

test.each<[string, Partial<TrayState>, string[]]>([
  ['nothing to tell', {}, rest],
  [
    'signed in, not connected',
    { bridge: { state: 'disconnected', isLoggedIn: true } },
    ['Bridge: Disconnected (off)', 'Connect Bridge', 'Activity Log', '—', ...rest],
  ],
  [
    'connecting',
    { bridge: { state: 'connecting', isLoggedIn: true } },
    ['Bridge: Connecting... (off)', 'Activity Log', '—', ...rest],
  ],
  [
    'signed out',
    { bridge: { state: 'disconnected', isLoggedIn: false } },
    ['Bridge: Disconnected (off)', 'Log in...', 'Activity Log', '—', ...rest],
  ],
  [
    'a card on screen and chats',
    {
      deck: { visible: true },
      chats: [
        { id: 4, title: '', hidden: false },
        { id: 7, title: 'Invoices', hidden: true },
      ],
    },
    ['Chat 4', '(hidden) Invoices', '—', 'Open Brimlet', 'Hide Quick Panel', '—', 'Close All Tasks', 'Quit'],
  ],
  [
    'an update on its way',
    {
      update: {
        status: 'downloading',
        progress: { percent: 42.6, bytesPerSecond: 1, total: 1, transferred: 1 },
      },
    },
    [...rest.slice(0, 3), 'Downloading Update (43%) (off)', '—', 'Quit'],
  ],
])('the menu with %s', (_name, state, expected) => {
  expect(labels(state)).toEqual(expected);
});
