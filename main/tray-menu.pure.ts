/*
 * Turns a snapshot of the app's state into the template of the tray menu, without keeping anything
 * or calling the runtime. Each part of the state becomes its own run of entries, which may be
 * empty, and clicks lead to the actions passed in. A template doesn't follow later changes, so the
 * caller has to build another one when the state changes.
 */
import type { BridgeStatus } from '@/common/bridge/bridge-types';
import type { UpdateState } from '@/common/channels/shell';
import type { MenuItemConstructorOptions } from '@/desktop/runtime';

export interface TrayState {
  /** Absent while there is no bridge. */
  bridge?: Pick<BridgeStatus, 'state' | 'isLoggedIn'>;
  chats: readonly { id: number; title: string; hidden: boolean }[];
  /** Absent while the Quick Panel isn't offered. */
  deck?: { visible: boolean };
  update: UpdateState;
}

export interface TrayActions {
  connect(): void;
  disconnect(): void;
  openRoute(path: string): void;
  showChat(id: number): void;
  closeChats(): void;
  openMain(): void;
  toggleDeck(): void;
  downloadUpdate(): void;
  installUpdate(): void;
}

const BRIDGE_LABEL: Readonly<Record<string, string>> = {
  disconnected: 'Disconnected',
  connecting: 'Connecting...',
  connected: 'Connected',
  error: 'Error',
};

/**
 * One object stands in several places of the same template, so changing it in one place would
 * change them all.
 */
const separator: MenuItemConstructorOptions = { type: 'separator' };

/**
 * The bridge and the chats each bring a separator only if they have entries, so no line is left
 * over at the top. Some actions are handed over bare as click handlers and get called without
 * their object: they must not rely on `this`.
 */
export function trayMenu(state: TrayState, actions: TrayActions): MenuItemConstructorOptions[] {
  const groups = [bridgeItems(state.bridge, actions), chatItems(state.chats, actions)];
  const { deck } = state;
  return [
    ...groups.filter((group) => group.length > 0).flatMap((group) => [...group, separator]),
    { label: 'Open Brimlet', click: actions.openMain },
    ...(deck
      ? [{ label: deck.visible ? 'Hide Quick Panel' : 'Open Quick Panel', click: actions.toggleDeck }]
      : []),
    separator,
    { label: 'Close All Tasks', enabled: state.chats.length > 0, click: actions.closeChats },
    ...updateItems(state.update, actions),
    { role: 'quit', label: 'Quit' },
  ];
}

/**
 * Connecting is offered only when signed in and disconnected; while connecting or after an error
 * there is neither switch. The sign-in entry depends on the login alone, so it can stand beside
 * 'Disconnect Bridge'.
 */
function bridgeItems(bridge: TrayState['bridge'], actions: TrayActions): MenuItemConstructorOptions[] {
  if (!bridge) return [];
  const items: MenuItemConstructorOptions[] = [
    { label: `Bridge: ${BRIDGE_LABEL[bridge.state] ?? 'Unknown'}`, enabled: false },
  ];
  if (bridge.state === 'connected') items.push({ label: 'Disconnect Bridge', click: actions.disconnect });
  else if (bridge.state === 'disconnected' && bridge.isLoggedIn) {
    items.push({ label: 'Connect Bridge', click: actions.connect });
  }
  if (!bridge.isLoggedIn) {
    items.push({ label: 'Log in...', click: () => actions.openRoute('/bridge?tab=login') });
  }
  items.push({ label: 'Activity Log', click: () => actions.openRoute('/bridge?tab=activity') });
  return items;
}

/**
 * A chat without a title goes by its number: id 4 with an empty title becomes 'Chat 4'.
 */
function chatItems(chats: TrayState['chats'], actions: TrayActions): MenuItemConstructorOptions[] {
  return chats.map(({ id, title, hidden }) => ({
    label: `${hidden ? '(hidden) ' : ''}${title || `Chat ${id}`}`,
    click: () => actions.showChat(id),
  }));
}

/**
 * These entries stand right before 'Quit' and bring their own separator after them; any other
 * status adds nothing.
 */
function updateItems(update: UpdateState, actions: TrayActions): MenuItemConstructorOptions[] {
  switch (update.status) {
    case 'available':
      return [
        { label: `Update Available (v${update.info.version})`, click: actions.downloadUpdate },
        separator,
      ];
    // A percentage that is missing or not a number shows as 0, and 42.6 shows as 43. The entry is
    // switched off, as it only informs.
    case 'downloading':
      return [
        { label: `Downloading Update (${Math.round(update.progress.percent || 0)}%)`, enabled: false },
        separator,
      ];
    case 'downloaded':
      return [{ label: 'Restart to Update', click: actions.installUpdate }, separator];
    default:
      return [];
  }
}
