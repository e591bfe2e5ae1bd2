import { getBridgeClient } from '@/bridge/bridge-ipc';
import type { BridgeState } from '@/common/bridge/bridge-types';
import type { ChatWindowRequests } from '@/common/channels/shell';
import type { BrowserWindow } from '@/desktop/runtime';
import { Menu, nativeImage, Tray } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import { downloadUpdate, getUpdateState, onUpdateStateChange, quitAndInstall } from './auto-updater';
import {
  changeChatWindow,
  closeChatWindows,
  listChatWindows,
  onChatWindowsChanged,
  placeBelow,
  showChatWindow,
} from './chat-windows';
import {
  hideCommandDeck,
  isCommandDeckVisible,
  onCommandDeckSeenOrHidden,
  openCommandDeck,
  QUICK_PANEL_ENABLED,
} from './command-deck';
import { openInMainWindow, showMainWindow } from './main-window';
import { publicFile } from './public-files';
import { type TrayActions, trayMenu } from './tray-menu.pure';

const ICON_SIZE = 18;

let tray: Tray | undefined;
let menu: Menu | undefined;
let storedLocalhostUrl = '';
let release: (() => void)[] = [];

/** The app's second way in. Its menu is built anew with every change it tells of. */
export function createTray(localhostUrl: string): Tray {
  destroyTray();
  storedLocalhostUrl = localhostUrl;
  const icon = nativeImage
    .createFromPath(publicFile('assets/brimlet-no-bg.png'))
    .resize({ width: ICON_SIZE, height: ICON_SIZE });
  const created = new Tray(icon);
  tray = created;
  created.setToolTip('Brimlet');

  const bridge = getBridgeClient();
  const onState = (state: BridgeState) => {
    created.setToolTip(`Brimlet - Bridge: ${state}`);
    rebuildTrayMenu();
  };
  bridge?.on('stateChange', onState);
  release = [
    () => bridge?.off('stateChange', onState),
    answerPages<ChatWindowRequests>({
      'minimize-chat-window': ({ pageId }) => changeChatWindow(pageId, { hidden: true }),
      'set-chat-title': ({ pageId }, title) => changeChatWindow(pageId, { title: String(title) }),
    }),
  ];
  // On Linux no click is told before the menu opens, so it has to be right at any time.
  onChatWindowsChanged(rebuildTrayMenu);
  onUpdateStateChange(rebuildTrayMenu);
  onCommandDeckSeenOrHidden(rebuildTrayMenu);

  const popUp = () => {
    rebuildTrayMenu();
    created.popUpContextMenu(menu);
  };
  created.on('click', popUp);
  created.on('right-click', popUp);
  rebuildTrayMenu();
  return created;
}

/** No chat window outlives the icon that lists it. */
export function destroyTray(): void {
  if (!tray) return;
  for (const undo of release) undo();
  release = [];
  const gone = tray;
  tray = undefined;
  closeChatWindows();
  gone.destroy();
}

export function positionWindowBelowTray(window: BrowserWindow): void {
  if (tray) placeBelow(tray.getBounds(), window);
}

function rebuildTrayMenu(): void {
  const visible = isCommandDeckVisible();
  const items = trayMenu(
    {
      bridge: getBridgeClient()?.getStatus(),
      chats: listChatWindows(),
      // With the panel switched off the entry only takes a card away that is on screen.
      deck: QUICK_PANEL_ENABLED || visible ? { visible } : undefined,
      update: getUpdateState(),
    },
    actions,
  );
  menu = Menu.buildFromTemplate(items);
  // A menu that is set opens by itself there and no click is told, so elsewhere none is set: it would be stale.
  if (process.platform === 'linux') tray?.setContextMenu(menu);
}

const actions: TrayActions = {
  connect: () => getBridgeClient()?.connect(),
  disconnect: () => getBridgeClient()?.disconnect(),
  openRoute: (path) => openInMainWindow(storedLocalhostUrl, path),
  showChat: showChatWindow,
  closeChats: closeChatWindows,
  openMain: showMainWindow,
  toggleDeck: async () => {
    if (isCommandDeckVisible()) hideCommandDeck();
    else await openCommandDeck(storedLocalhostUrl);
    rebuildTrayMenu();
  },
  downloadUpdate: () => {
    void downloadUpdate();
    rebuildTrayMenu();
  },
  installUpdate: quitAndInstall,
};
