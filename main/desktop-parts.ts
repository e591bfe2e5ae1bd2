import type { AppWindows } from './app-window';
import { ApprovalHudWindow } from './approval-hud';
import { AutoUpdater } from './auto-updater';
import { ChatWindows } from './chat-windows';
import { CommandDeck } from './command-deck';
import { configManager } from './config-manager';
import type { MainWindow } from './main-window';
import { Notices } from './notices';
import type { Quit } from './quit';
import { TrayIcon } from './tray';
import { VoiceHud } from './voice-hud';

/** What the first window needs, which waits for nothing else. */
export interface FirstParts {
  windows: AppWindows;
  quit: Quit;
  main: MainWindow;
}

/** What the desktop process consists of around its daemon. Each part is made once, here, and handed to whatever works with it. */
export function desktopParts({ windows, quit, main }: FirstParts) {
  const config = configManager;
  const notices = new Notices(windows);
  const chats = new ChatWindows(windows);
  const deck = new CommandDeck({ windows, main, chats, notices, config });
  const updater = new AutoUpdater(quit);
  return {
    windows,
    quit,
    main,
    config,
    notices,
    chats,
    deck,
    updater,
    tray: new TrayIcon({ main, chats, deck, updater }),
    voiceHud: new VoiceHud(windows, main),
    approvalHud: new ApprovalHudWindow(windows, config),
  };
}

export type DesktopParts = ReturnType<typeof desktopParts>;
