import { getBridgeClient } from '@/bridge/bridge-ipc';
import type { BridgeState } from '@/common/bridge/bridge-types';
import type { ChatWindowRequests } from '@/common/channels/shell';
import type { BrowserWindow } from '@/desktop/runtime';
import { Menu, nativeImage, Tray } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import type { AutoUpdater } from './auto-updater';
import type { ChatWindows } from './chat-windows';
import { type CommandDeck, QUICK_PANEL_ENABLED } from './command-deck';
import type { MainWindow } from './main-window';
import { publicFile } from './public-files';
import { type TrayActions, trayMenu } from './tray-menu.pure';

const ICON_SIZE = 18;

/** What the menu shows and leads to. */
interface TraySurroundings {
  main: MainWindow;
  chats: ChatWindows;
  deck: CommandDeck;
  updater: AutoUpdater;
}

/** The app's second way in. Its menu is built anew with every change it tells of. */
export class TrayIcon {
  private tray: Tray | undefined;
  private menu: Menu | undefined;
  private release: (() => void)[] = [];

  constructor(private readonly desktop: TraySurroundings) {}

  createTray(): Tray {
    this.destroyTray();
    const drawing = nativeImage.createFromPath(publicFile('assets/brimlet-no-bg.png'));
    const drawn = (size: number) => drawing.resize({ width: size, height: size });
    const icon = drawn(ICON_SIZE);
    // For screens that have more pixels than they count.
    icon.addRepresentation({ scaleFactor: 2, buffer: drawn(2 * ICON_SIZE).toPNG() });
    const created = new Tray(icon);
    this.tray = created;
    created.setToolTip('Brimlet');

    const { chats, updater, deck } = this.desktop;
    const rebuild = () => this.rebuildTrayMenu();
    const bridge = getBridgeClient();
    const onState = (state: BridgeState) => {
      created.setToolTip(`Brimlet - Bridge: ${state}`);
      rebuild();
    };
    bridge?.on('stateChange', onState);
    // The sign-in goes a moment after the connection.
    bridge?.on('loggedOut', rebuild);
    this.release = [
      () => bridge?.off('stateChange', onState).off('loggedOut', rebuild),
      deck.onCommandDeckSeenOrHidden(rebuild),
      answerPages<ChatWindowRequests>({
        'minimize-chat-window': ({ pageId }) => chats.changeChatWindow(pageId, { hidden: true }),
        'set-chat-title': ({ pageId }, title) => chats.changeChatWindow(pageId, { title: String(title) }),
      }),
    ];
    // On Linux no click is told before the menu opens, so it has to be right at any time.
    chats.onChatWindowsChanged(rebuild);
    updater.onUpdateStateChange(rebuild);

    const popUp = () => {
      rebuild();
      created.popUpContextMenu(this.menu);
    };
    created.on('click', popUp);
    created.on('right-click', popUp);
    rebuild();
    return created;
  }

  /** No chat window outlives the icon that lists it. */
  destroyTray(): void {
    if (!this.tray) return;
    for (const undo of this.release) undo();
    this.release = [];
    const gone = this.tray;
    this.tray = undefined;
    this.desktop.chats.closeChatWindows();
    gone.destroy();
  }

  positionWindowBelowTray(window: BrowserWindow): void {
    if (this.tray) this.desktop.chats.placeBelow(this.tray.getBounds(), window);
  }

  private rebuildTrayMenu(): void {
    const { chats, deck, updater } = this.desktop;
    const visible = deck.isCommandDeckVisible();
    const items = trayMenu(
      {
        bridge: getBridgeClient()?.getStatus(),
        chats: chats.listChatWindows(),
        // With the panel switched off the entry only takes a card away that is on screen.
        deck: QUICK_PANEL_ENABLED || visible ? { visible } : undefined,
        update: updater.getUpdateState(),
      },
      this.actions(),
    );
    this.menu = Menu.buildFromTemplate(items);
    // A menu that is set opens by itself there and no click is told, so elsewhere none is set: it would be stale.
    if (process.platform === 'linux') this.tray?.setContextMenu(this.menu);
  }

  private actions(): TrayActions {
    const { main, chats, deck, updater } = this.desktop;
    return {
      // Who wants it connected wants it on: its switch on the pages says so, too.
      connect: async () => {
        await getBridgeClient()?.setEnabled(true);
        getBridgeClient()?.connect();
      },
      disconnect: () => getBridgeClient()?.disconnect(),
      openRoute: (path) => main.openInMainWindow(path),
      showChat: (id) => chats.showChatWindow(id),
      closeChats: () => chats.closeChatWindows(),
      openMain: () => main.showMainWindow(),
      toggleDeck: async () => {
        if (deck.isCommandDeckVisible()) deck.hideCommandDeck();
        else await deck.openCommandDeck();
        this.rebuildTrayMenu();
      },
      downloadUpdate: () => {
        void updater.downloadUpdate();
        this.rebuildTrayMenu();
      },
      installUpdate: () => updater.quitAndInstall(),
    };
  }
}
