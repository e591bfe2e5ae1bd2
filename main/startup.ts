import { join } from 'node:path';
import { BridgeApprovals } from '@/bridge/bridge-approvals';
import { cleanupBridgeIPC, getBridgeClient, setupBridgeIPC } from '@/bridge/bridge-ipc';
import { initializeCapabilities } from '@/bridge/capabilities/availability';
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
import { app, BrowserWindow, globalShortcut } from '@/desktop/runtime';
import { stopAllPreviews } from '@/quarn/creative/preview-servers';
import { recordBridgeActivity } from '@/quarn/daemon/runs/terminal-capture';
import { AppDaemon } from '@/quarn/host/app-daemon';
import { registerQuarnIpc } from '@/quarn/host/channels';
import { startOnSchedule } from '@/workflow/scheduled-start';
import { setupWorkflowTriggers, stopWorkflowTriggers } from '@/workflow/workflow-trigger-ipc';
import { cleanupWorkspaceIPC, setupWorkspaceIPC } from '@/workspace/workspace-ipc';
import { approvalPresenter, registerApprovalHudChannels } from './approval-hud';
import { cleanupAutoUpdater, initAutoUpdater } from './auto-updater';
import { registerBrowserChannels } from './channels/browsers';
import { forgetExtensions, startExtensionBridge, stopExtensionBridge } from './channels/extension-bridge';
import { push } from './channels/register';
import { registerScreenContextChannels } from './channels/screen-context';
import { registerPermissionChannels } from './channels/system-permissions';
import { registerVoiceDesktopChannels } from './channels/voice-desktop';
import {
  closeCommandDeck,
  revealCommandDeck,
  setupCommandDeckIPC,
  teardownCommandDeckIPC,
  toggleCommandDeck,
} from './command-deck';
import { configManager } from './config-manager';
import { registerDesktopAuthChannels } from './desktop-auth';
import { onMainWindowOpened } from './main-window';
import { registerDialogChannels } from './native-dialogs';
import { registerNativeServiceChannels } from './native-services';
import { createNotificationWindow } from './notification-window';
import { openPageWindow } from './page-windows';
import { isQuitting, type QuitStep } from './quit';
import { createTray, destroyTray } from './tray';
import { registerVoiceHudChannels, updateVoiceHudContent } from './voice-hud';
import { HeldTalks } from './voice-talks';

const DECK_SHORTCUT = 'CommandOrControl+Shift+W';
const VOICE_SHORTCUT = 'CommandOrControl+Alt+T';

/** What the card says when the news has no words of its own. */
const NEWS = {
  approval: 'Your team needs you',
  ask: 'Your team has a question',
  handover: 'Finished work is handed over',
} as const;

/** The process's own channels. They are registered once for its life. */
function registerOwnChannels(localhostUrl: string, approvals: BridgeApprovals): void {
  registerDialogChannels();
  registerNativeServiceChannels(localhostUrl);
  registerPermissionChannels();
  registerScreenContextChannels();
  registerBrowserChannels();
  registerVoiceDesktopChannels(approvals);
  registerDesktopAuthChannels();
  registerVoiceHudChannels(localhostUrl);
  registerApprovalHudChannels();
}

let daemon: AppDaemon | undefined;
let talks: HeldTalks | undefined;

/**
 * Brings up what stands behind the pages, and answers as soon as they can ask it. Each step stands alone: one that fails
 * is logged, and the app still comes up.
 */
export async function startServices(localhostUrl: string): Promise<void> {
  const own = new AppDaemon(
    {
      approvals: approvalPresenter(localhostUrl),
      announce({ kind, title = NEWS[kind], body, href }) {
        // It shows over whatever application has the focus.
        if (!isQuitting()) void revealCommandDeck(localhostUrl, { reason: 'attention', title, body, href });
      },
      refused: (reason) => createNotificationWindow(localhostUrl, 'Some work wasn’t saved', reason),
    },
    { signIn: () => configManager.cached?.bridge, openPageWindow },
  );
  daemon = own;
  const { outbox, openProject } = own.parts;
  const approvals = new BridgeApprovals(own.parts.approvals);
  await step('Own channels', () => registerOwnChannels(localhostUrl, approvals));
  await step('Talks with the voice agent', () => {
    talks = new HeldTalks(own.ask);
  });
  await step('Configuration', () => configManager.loadConfig());
  await step('Cloud bridge', async () => {
    const settings = configManager.cached!.bridge;
    const configurations = await ConfigurationStore.open(
      join(app.getPath('userData'), 'desktop-configurations.json'),
    );
    const bridge = setupBridgeIPC(settings, {
      configurations,
      configManager,
      logPath: join(app.getPath('userData'), activityLogName()),
      capabilities: new CapabilityRouter(
        capabilities((content) => updateVoiceHudContent(localhostUrl, content)),
      ),
      approvals,
      keepFocus,
      endWorkOfOwner() {
        forgetRestartConsent();
        return Promise.allSettled([forgetExtensions(), own.endWorkOfOwner()]);
      },
      onWork: (entry) => recordBridgeActivity(outbox, entry),
      openProject,
    });
    registerConfigurationChannels(configurations, () => bridge.getSecurity());
    if (settings.enabled && settings.autoConnect) bridge.connect();
  });
  void step('Copies of browser profiles', removeAbandonedProfiles);
  void step('Browser extension', () =>
    startExtensionBridge(join(app.getPath('userData'), 'browser-extensions.json')),
  );
  await step('Daemon channels', () => registerQuarnIpc(own));
  await step('Attachment channels', registerAttachmentIpc);
  await step('File channels', setupCollabIPC);
  await step('Terminal channels', () => setupTerminalIPC(outbox));
  void step('Workspace channels', () =>
    setupWorkspaceIPC({
      signIn: async () => (await configManager.getConfig()).bridge,
      daemon: own.ask,
    }),
  );
  void step('Scheduled workflows', () =>
    setupWorkflowTriggers({
      bridgeToken: async () => (await configManager.getConfig()).bridge.authToken,
      account: () => {
        const { authToken, userId } = configManager.cached?.bridge ?? {};
        return authToken && userId;
      },
      start: async (due) => {
        await own.whenKnown();
        await startOnSchedule(outbox, due);
      },
    }),
  );
  await step('Quick Panel', () => setupCommandDeckIPC(localhostUrl));

  onMainWindowOpened((window) => {
    createTray(localhostUrl);
    window.once('closed', destroyTray);
  });
  if (isQuitting()) return;
  void step('Daemon', () => own.startQuarn()).then(() => {
    // It only tells the log what agents can use here.
    void step('Capabilities', initializeCapabilities);
  });
  void step('Updater', () => initAutoUpdater());
  await step('Shortcuts', () => {
    shortcut(DECK_SHORTCUT, () => void toggleCommandDeck(localhostUrl));
    // Without a voice service, other applications keep these keys.
    if (!process.env.ELEVENLABS_API_KEY) return;
    shortcut(VOICE_SHORTCUT, () => {
      for (const window of BrowserWindow.getAllWindows()) push(window, 'voice:toggle', undefined);
    });
  });
}

/** What is taken down again, in this order. */
export function quitSteps(): QuitStep[] {
  return [
    { name: 'Shortcuts', run: () => globalShortcut.unregisterAll() },
    { name: 'Scheduled workflows', run: stopWorkflowTriggers },
    { name: 'Standing work', run: cleanupWorkspaceIPC },
    { name: 'Quick Panel channels', run: teardownCommandDeckIPC },
    { name: 'Quick Panel', run: closeCommandDeck },
    { name: 'Previews of workspaces', run: stopAllPreviews },
    { name: 'Talks with the voice agent', run: () => talks?.end() },
    // One that is still starting would come up behind our back.
    { name: 'Start of the daemon', run: () => daemon?.started },
    { name: 'Daemon', run: () => daemon?.stopQuarn() },
    { name: 'Browser extension', run: stopExtensionBridge },
    { name: 'Cloud bridge', run: () => getBridgeClient()?.destroy() },
    { name: 'Updater', run: cleanupAutoUpdater },
    { name: 'Bridge channels', run: cleanupBridgeIPC },
    { name: 'File channels', run: cleanupCollabIPC },
    { name: 'Terminals', run: cleanupTerminalIPC },
  ];
}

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

function activityLogName(): string {
  return process.env.NODE_ENV === 'development' ? 'bridge-activity.development.json' : 'bridge-activity.json';
}
