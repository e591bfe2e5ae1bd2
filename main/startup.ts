import { join } from 'node:path';
import { BridgeApprovals } from '@/bridge/bridge-approvals';
import { cleanupBridgeIPC, getBridgeClient, setupBridgeIPC } from '@/bridge/bridge-ipc';
import { initializeCapabilities } from '@/bridge/capabilities/availability';
import { pageInUse } from '@/bridge/capabilities/browser/extension-road';
import { removeAbandonedProfiles } from '@/bridge/capabilities/browser/profiles';
import { forgetRestartConsent } from '@/bridge/capabilities/browser/relaunch';
import { CapabilityRouter } from '@/bridge/capabilities/capability-router';
import { capabilities } from '@/bridge/capabilities/capability-table';
import { keepFocus } from '@/bridge/capabilities/platform/kept-focus';
import { registerConfigurationChannels } from '@/bridge/configuration-ipc';
import { ConfigurationStore } from '@/bridge/configuration-store';
import { registerAttachmentIpc } from '@/collab/attachments';
import { cleanupCollabIPC, setupCollabIPC } from '@/collab/collab-ipc';
import { cleanupTerminalIPC, setupTerminalIPC } from '@/collab/terminal-ipc';
import { app, globalShortcut } from '@/desktop/runtime';
import { stopAllPreviews } from '@/quarn/creative/preview-servers';
import { recordBridgeActivity } from '@/quarn/daemon/runs/terminal-capture';
import { AppDaemon } from '@/quarn/host/app-daemon';
import { registerQuarnIpc } from '@/quarn/host/channels';
import { pageChannels } from '@/system/page-channels';
import { startOnSchedule, untilOwnTurn } from '@/workflow/scheduled-start';
import { setupWorkflowTriggers, stopWorkflowTriggers } from '@/workflow/workflow-trigger-ipc';
import { cleanupWorkspaceIPC, setupWorkspaceIPC } from '@/workspace/workspace-ipc';
import { registerBrowserChannels } from './channels/browsers';
import { ExtensionBridge } from './channels/extension-bridge';
import { registerScreenContextChannels } from './channels/screen-context';
import { registerPermissionChannels } from './channels/system-permissions';
import { registerVoiceDesktopChannels } from './channels/voice-desktop';
import { type CommandDeck, QUICK_PANEL_ENABLED } from './command-deck';
import { DesktopAuth } from './desktop-auth';
import { type DesktopParts, desktopParts, type FirstParts } from './desktop-parts';
import { registerDialogChannels } from './native-dialogs';
import { registerNativeServiceChannels } from './native-services';
import { offerToMove } from './offer-to-move';
import { pageWindows } from './page-windows';
import type { QuitStep } from './quit';
import { HeldTalks } from './voice-talks';

const DECK_SHORTCUT = 'CommandOrControl+Shift+W';
const VOICE_SHORTCUT = 'CommandOrControl+Alt+T';

/** What the card says when the news has no words of its own. */
const NEWS = {
  approval: 'Your team needs you',
  ask: 'Your team has a question',
  handover: 'Finished work is handed over',
} as const;

/** All that stands behind the pages. */
export class Services {
  private readonly desktop: DesktopParts;
  private readonly daemon: AppDaemon;
  private readonly extensions = new ExtensionBridge(inUserData('browser-extensions.json'));
  private talks: HeldTalks | undefined;

  constructor(first: FirstParts) {
    this.desktop = desktopParts(first);
    const { quit, config, notices, deck, approvalHud } = this.desktop;
    this.daemon = new AppDaemon(
      {
        approvals: approvalHud,
        announce({ kind, title = NEWS[kind], body, href, projectId }) {
          // It shows over whatever application has the focus.
          if (quit.isQuitting()) return;
          void deck.revealCommandDeck({ reason: 'attention', title, body, href, projectId });
        },
        refused: (reason) => notices.createNotificationWindow('Some work wasn’t saved', reason),
      },
      { signIn: () => config.cached?.bridge, openPageWindow: pageWindows() },
    );
  }

  /**
   * Brings them up, and answers as soon as the pages can ask them. Each step stands alone: one that fails is logged, and
   * the app still comes up.
   */
  async start(): Promise<void> {
    const { daemon, extensions } = this;
    const { quit, main, config, deck, updater, tray, voiceHud } = this.desktop;
    const { outbox } = daemon.parts;
    const approvals = new BridgeApprovals(daemon.parts.approvals);
    await step('Own channels', () => this.registerOwnChannels(approvals));
    await step('Talks with the voice agent', () => {
      this.talks = new HeldTalks(daemon.ask, voiceHud);
    });
    await step('Configuration', () => config.loadConfig());
    await step('Cloud bridge', () => this.startBridge(approvals));
    void step('Copies of browser profiles', removeAbandonedProfiles);
    void step('Browser extension', () => extensions.startExtensionBridge());
    await step('Daemon channels', () => registerQuarnIpc(daemon));
    await step('Attachment channels', registerAttachmentIpc);
    await step('File channels', setupCollabIPC);
    await step('Terminal channels', () => setupTerminalIPC(outbox));
    void step('Workspace channels', () =>
      setupWorkspaceIPC({
        signIn: async () => (await config.getConfig()).bridge,
        daemon: daemon.ask,
      }),
    );
    void step('Scheduled workflows', () =>
      setupWorkflowTriggers({
        bridgeToken: async () => (await config.getConfig()).bridge.authToken,
        account: () => {
          const { authToken, userId } = config.cached?.bridge ?? {};
          return authToken && userId;
        },
        turn: () => untilOwnTurn(daemon.parts.upstream, config.cached?.bridge),
        start: async (due) => {
          await daemon.whenKnown();
          return startOnSchedule(outbox, due, config.cached?.bridge);
        },
      }),
    );
    await step('Quick Panel', () => deck.setupCommandDeckIPC());

    main.onMainWindowOpened((window) => {
      tray.createTray();
      window.once('closed', () => tray.destroyTray());
    });
    if (quit.isQuitting()) return;
    void step('Daemon', () => daemon.startQuarn()).then(() => {
      // It only tells the log what agents can use here.
      void step('Capabilities', initializeCapabilities);
    });
    void step('Updater', () => updater.initAutoUpdater());
    void step('Place of the app', () => offerToMove(inUserData('offered-to-move')));
    await step('Shortcuts', () => {
      takeDeckShortcut(deck, () => shortcut(DECK_SHORTCUT, () => void deck.toggleCommandDeck()));
      // Without a voice service, other applications keep these keys.
      if (!process.env.ELEVENLABS_API_KEY) return;
      shortcut(VOICE_SHORTCUT, () => pageChannels().broadcast('voice:toggle', undefined));
    });
  }

  /** What is taken down again, in this order. */
  quitSteps(): QuitStep[] {
    const { daemon, extensions } = this;
    const { deck, updater } = this.desktop;
    return [
      { name: 'Shortcuts', run: () => globalShortcut.unregisterAll() },
      { name: 'Scheduled workflows', run: stopWorkflowTriggers },
      { name: 'Standing work', run: cleanupWorkspaceIPC },
      { name: 'Quick Panel channels', run: () => deck.teardownCommandDeckIPC() },
      { name: 'Quick Panel', run: () => deck.closeCommandDeck() },
      { name: 'Previews of workspaces', run: stopAllPreviews },
      { name: 'Talks with the voice agent', run: () => this.talks?.end() },
      // One that is still starting would come up behind our back.
      { name: 'Start of the daemon', run: () => daemon.started },
      { name: 'Daemon', run: () => daemon.stopQuarn() },
      { name: 'Browser extension', run: () => extensions.stopExtensionBridge() },
      { name: 'Cloud bridge', run: () => getBridgeClient()?.destroy() },
      { name: 'Updater', run: () => updater.cleanupAutoUpdater() },
      { name: 'Bridge channels', run: cleanupBridgeIPC },
      { name: 'File channels', run: cleanupCollabIPC },
      { name: 'Terminals', run: cleanupTerminalIPC },
    ];
  }

  /** The process's own channels. They are registered once for its life. */
  private registerOwnChannels(approvals: BridgeApprovals): void {
    const { main, notices, voiceHud, approvalHud } = this.desktop;
    registerDialogChannels(main);
    registerNativeServiceChannels(notices);
    registerPermissionChannels();
    registerScreenContextChannels();
    registerBrowserChannels();
    registerVoiceDesktopChannels(approvals);
    new DesktopAuth().registerDesktopAuthChannels();
    voiceHud.registerVoiceHudChannels();
    approvalHud.registerApprovalHudChannels();
  }

  /** Opens this computer to the cloud's agents, as its owner lets them. */
  private async startBridge(approvals: BridgeApprovals): Promise<void> {
    const { daemon, extensions } = this;
    const { config, voiceHud } = this.desktop;
    const { outbox, openProject } = daemon.parts;
    const settings = config.cached!.bridge;
    const configurations = await ConfigurationStore.open(inUserData('desktop-configurations.json'));
    const bridge = setupBridgeIPC(settings, {
      configurations,
      configManager: config,
      logPath: inUserData(activityLogName()),
      capabilities: new CapabilityRouter(capabilities((content) => voiceHud.updateVoiceHudContent(content))),
      approvals,
      keepFocus,
      pageInUse,
      endWorkOfOwner() {
        forgetRestartConsent();
        return Promise.allSettled([extensions.forgetExtensions(), daemon.endWorkOfOwner()]);
      },
      onWork: (entry) => recordBridgeActivity(outbox, entry),
      openProject,
    });
    registerConfigurationChannels(configurations, () => bridge.getSecurity());
    if (settings.enabled && settings.autoConnect) bridge.connect();
  }
}

const inUserData = (name: string) => join(app.getPath('userData'), name);

async function step(name: string, start: () => unknown): Promise<void> {
  try {
    await start();
  } catch (error) {
    console.error(`[Brimlet] ${name} did not start:`, error);
  }
}

function shortcut(keys: string, press: () => void): void {
  if (!globalShortcut.register(keys, press)) {
    console.warn(`[Brimlet] ${keys} belongs to another application and does nothing here.`);
  }
}

/** Without the panel the keys only put a card away, so other applications keep them until one shows. */
function takeDeckShortcut(deck: CommandDeck, take: () => void): void {
  if (QUICK_PANEL_ENABLED) {
    take();
    return;
  }
  let taken = false;
  deck.onCommandDeckSeenOrHidden(() => {
    const visible = deck.isCommandDeckVisible();
    if (visible === taken) return;
    taken = visible;
    if (visible) take();
    else globalShortcut.unregister(DECK_SHORTCUT);
  });
}

function activityLogName(): string {
  return process.env.NODE_ENV === 'development' ? 'bridge-activity.development.json' : 'bridge-activity.json';
}
