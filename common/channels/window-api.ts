/*
 * Turns a table of channel names into the functions a page calls. `request` and `push` make the
 * table's leaves, `build` walks the table and binds each leaf to a `PageLink`, and `Built`
 * describes the result for the compiler by the same three cases. `buildWindowApi` then adds by
 * hand the members that need more than one channel call or an answer without a promise. The one
 * state held here is its set of updater listeners, separate for each call of `buildWindowApi`.
 */
import type { PagePushes, PushChannel, RequestAnswer, RequestArgs, RequestChannel } from './index';
import type { CaptureRect, ConsoleFeedEvent } from './quarn';

/**
 * The three objects through which a page reaches the desktop process, as one table.
 * A new member is one line here and one entry in the channel maps; the start-up script of every
 * window builds the objects from it, so no page ever holds the channel mechanism itself.
 */
interface RequestMember<C extends RequestChannel, A extends unknown[]> {
  /**
   * The key is also the mark by which `build` knows a request at run time. A nested group
   * therefore can't have a member named `request` or `push`: the whole group would be taken for a
   * leaf.
   */
  request: C;
  /** Turns the member's arguments into the channel's, where they differ. */
  send?: (...args: A) => RequestArgs<C>;
}
/**
 * Has no converter, unlike a request: the payload reaches the page's callback in the form in which
 * the link delivers it.
 */
interface PushMember<C extends PushChannel> {
  push: C;
}

/**
 * Without a converter the member takes the channel's own arguments, so `A` is simply
 * `RequestArgs<C>`.
 */
function request<C extends RequestChannel>(channel: C): RequestMember<C, RequestArgs<C>>;
/**
 * With a converter, `A` comes from the converter's parameters and its result must fit the channel.
 * In `ensureCli`, the page passes `force` as a plain boolean while the channel receives one object
 * that holds it.
 */
function request<C extends RequestChannel, A extends unknown[]>(
  channel: C,
  send: (...args: A) => RequestArgs<C>,
): RequestMember<C, A>;
/**
 * The parameter type `never[]` lets converters of any signature through; the two overloads above
 * do the real checking. `send` is left out when there is none, and `build` then passes the
 * arguments on as they came.
 */
function request(channel: RequestChannel, send?: (...args: never[]) => unknown[]) {
  return send ? { request: channel, send } : { request: channel };
}

/**
 * `C` keeps the exact channel name in the type, which `Built` needs to look up the payload in
 * `PagePushes`. Widened to a plain string, the callback's payload type would be lost.
 */
function push<C extends PushChannel>(channel: C): PushMember<C> {
  return { push: channel };
}

/**
 * The keys are the names that pages call, the strings the channels behind them; renaming a key
 * changes the page's side alone. A member without a converter forwards whatever arguments it is
 * given at run time, extra ones included. One with a converter sends just what the converter
 * returns: `respondApproval('a', true)` becomes `[{ id: 'a', allow: true }]`. Use a converter
 * wherever the arguments must be cut down or put into an object.
 */
const WINDOW_API = {
  versions: {
    ping: request('ping'),
    toggle: request('dark-mode:toggle'),
    system: request('dark-mode:system'),
  },

  quarnApi: {
    getStatus: request('quarn:getStatus'),
    getDiagnostics: request('quarn:getDiagnostics'),
    onNavigate: push('shell:navigate'),
    getSession: request('quarn:getSession'),
    console: {
      setExpanded: request('quarn:console:setExpanded'),
      refresh: request('quarn:console:refresh'),
    },
    getActiveScope: request('quarn:getActiveScope'),
    onScopeChanged: push('quarn:scope:changed'),
    setActiveProject: request('quarn:setActiveProject'),
    registerPreviewUrl: request('quarn:registerPreviewUrl'),
    inspectPreview: request('quarn:inspectPreview'),
    reloadPreview: request('quarn:reloadPreview'),
    findSource: request('quarn:findSource'),
    detectAgents: request('quarn:detectAgents'),
    connectAgent: request('quarn:connectAgent', (agent: string, projectDir?: string) => [
      { agent, projectDir },
    ]),
    agentInstallStatus: request('quarn:agentInstallStatus'),
    ensureCli: request('quarn:ensureCli', (force?: boolean) => [{ force }]),
    injectRoles: request('quarn:injectRoles', (projectDir?: string) => [{ projectDir }]),
    // Picked apart, so that nothing but these four ever leaves the page.
    fetch: request('quarn:apiFetch', ({ path, method, body, query }: RequestArgs<'quarn:apiFetch'>[0]) => [
      { path, method, body, query },
    ]),
    design: {
      captureRect: request('quarn:design:captureRect', (rect: CaptureRect) => [rect]),
    },
    respondApproval: request('quarn:approval:respond', (id: string, allow: boolean) => [{ id, allow }]),
    getPendingApprovals: request('quarn:approval:pending'),
    onApprovalRequest: push('quarn:approval:request'),
    onApprovalResolved: push('quarn:approval:resolved'),
    onDeployProgress: push('quarn:deploy:progress'),
    onLogProgress: push('quarn:logs:progress'),
    onTasksChanged: push('quarn:tasks:changed'),
    onChanged: push('quarn:changed'),
    announceChange: request('quarn:announceChange'),
  },

  desktopApi: {
    isFullScreen: request('window:is-full-screen'),
    isReadAloud: request('window:is-read-aloud'),
    onReadAloudChanged: push('window:read-aloud-changed'),
    getPageKey: request('window:page-key'),
    setUnsaved: request('window:set-unsaved'),
    onLeaving: push('window:leaving'),
    readyToLeave: request('window:ready-to-leave'),
    onFullScreenChanged: push('window:full-screen-changed'),
    openExternalUrl: request('shell:openExternal'),
    openLocalFolder: request('shell:openFolder'),
    openTerminalCommand: request('shell:openTerminalCommand'),

    desktopAuthStart: request('desktop-auth:start'),
    desktopAuthPoll: request('desktop-auth:poll'),
    desktopAuthConsume: request('desktop-auth:consume'),
    desktopAuthCancel: request('desktop-auth:cancel'),

    selectFile: request('dialog:select-file'),
    selectImage: request('dialog:select-image'),
    selectImages: request('dialog:select-images'),
    selectFolder: request('dialog:select-folder'),
    getNativeFileIcon: request('files:get-native-icon'),
    classifyPaths: request('fs:classifyPaths'),
    sendNotification: request('send-notification'),
    playNotificationSound: request('notification:play-sound'),
    showAiRequestDialog: request('show-ai-request-dialog'),
    requestMediaAccess: request('request-media-access'),
    getMediaAccessStatus: request('get-media-access-status'),

    updaterGetState: request('updater:getState'),
    updaterCheckForUpdates: request('updater:checkForUpdates'),
    updaterDownloadUpdate: request('updater:downloadUpdate'),
    updaterQuitAndInstall: request('updater:quitAndInstall'),

    deckReady: request('deck:ready'),
    deckResize: request('deck:resize'),
    deckSetMode: request('deck:setMode'),
    deckHide: request('deck:hide'),
    deckEngaged: request('deck:engaged'),
    deckToggle: request('deck:toggle'),
    deckGetConfig: request('deck:getConfig'),
    deckSetConfig: request('deck:setConfig'),
    deckSetLayout: request('deck:setLayout'),
    deckNavigate: request('deck:navigate'),
    onDeckState: push('deck:state'),

    minimizeChatWindow: request('minimize-chat-window'),
    setChatTitle: request('set-chat-title'),

    getApprovalSurface: request('approval:getSurface'),
    setApprovalSurface: request('approval:setSurface'),
    approvalHudResize: request('approval:resize'),
    onApprovalSurfaceChanged: push('approval:surfaceChanged'),

    voiceHudReady: request('voice-hud:ready'),
    voiceHudContent: request('voice-hud:set-content'),
    voiceHudTranscript: request('voice-hud:set-transcript'),
    voiceHudState: request('voice-hud:set-state'),
    voiceHudOpen: request('voice-hud:open'),
    voiceHoldTalk: request('voice:hold-talk'),
    voiceHudResize: request('voice-hud:resize'),
    voiceHudCollapse: request('voice-hud:collapse'),
    voiceHudDismiss: request('voice-hud:dismiss'),
    onVoiceHudContent: push('voice-hud:content'),
    onVoiceHudUpdate: push('voice-hud:update'),
    onVoiceHudState: push('voice-hud:state'),
    onVoiceHudHide: push('voice-hud:hide'),
    onVoiceHudShow: push('voice-hud:show'),
    onVoiceToggle: push('voice:toggle'),
    onVoiceAgentSpeak: push('voice-agent:speak'),
    onVoiceAgentAsk: push('voice-agent:ask'),
    onVoiceAgentContext: push('voice-agent:context'),

    bridgeGetStatus: request('bridge:getStatus'),
    bridgeLogin: request('bridge:login'),
    bridgeLogout: request('bridge:logout'),
    bridgeConnect: request('bridge:connect'),
    bridgeDisconnect: request('bridge:disconnect'),
    bridgeForceReconnect: request('bridge:forceReconnect'),
    bridgeSetEnabled: request('bridge:setEnabled'),
    bridgeGetSecurity: request('bridge:getSecurity'),
    bridgeUpdateSecurity: request('bridge:updateSecurity'),
    bridgeGetActivityLog: request('bridge:getActivityLog'),
    bridgeClearActivityLog: request('bridge:clearActivityLog'),
    configurationRead: request('configuration:read'),
    configurationSave: request('configuration:save'),
    configurationBlockCommand: request('configuration:blockCommand'),
    configurationUnblockCommand: request('configuration:unblockCommand'),
    configurationAllowFolder: request('configuration:allowFolder'),
    configurationCheckFolders: request('configuration:checkFolders'),
    configurationCheckShell: request('configuration:checkShell'),
    configurationDetectBrowsers: request('configuration:detectBrowsers'),
    onBridgeStateChange: push('bridge:stateChanged'),
    onBridgeTokenExpired: push('bridge:tokenExpired'),
    onBridgeDeviceNotRegistered: push('bridge:deviceNotRegistered'),
    onBridgeActivity: push('bridge:activity'),

    listWindows: request('context:list-windows'),
    listWindowsWithThumbnails: request('context:list-windows-with-thumbnails'),
    listApplications: request('context:list-applications'),
    listBrowserTabs: request('context:list-browser-tabs'),
    listExecutables: request('context:list-executables'),
    captureScreenshotLight: request('context:capture-screenshot-light'),
    getBrowserExtension: request('browser-extension:getStatus'),
    connectBrowserExtension: request('browser-extension:connect'),
    disconnectBrowserExtension: request('browser-extension:disconnect'),
    onBrowserExtensionChanged: push('browser-extension:changed'),
    openExtensionsPage: request('open-chrome-extensions-page'),
    openExtensionShop: request('browser:open-extension-shop'),
    listBrowserProfiles: request('browser:listProfiles'),
    openPrivacySettings: request('open-privacy-settings'),
    checkSystemPermissions: request('check-system-permissions'),
    voiceFocusWindow: request('voice:focus-window'),
    voicePermit: request('voice:permit'),
    voiceReadFile: request('voice:read-file'),
    voiceListFolder: request('voice:list-folder'),
    voiceQuitApp: request('voice:quit-app'),
    voiceSystemInfo: request('voice:system-info'),
    voiceClipboardRead: request('voice:clipboard-read'),
    voiceClipboardWrite: request('voice:clipboard-write'),

    collabApproveDirectory: request('collab:approveDirectory'),
    collabListDirectory: request('collab:listDirectory'),
    collabListDirectoryShallow: request('collab:listDirectoryShallow'),
    collabReadFile: request('collab:readFile'),
    collabReadFileAsDataUrl: request('collab:readFileAsDataUrl'),
    collabWriteFile: request('collab:writeFile'),
    collabWriteFileBase64: request('collab:writeFileBase64'),
    collabCreateFile: request('collab:createFile'),
    collabCreateDirectory: request('collab:createDirectory'),
    collabDeleteEntry: request('collab:deleteEntry'),
    collabRenameEntry: request('collab:renameEntry'),
    collabSearchInDirectory: request('collab:searchInDirectory'),
    collabWatchDirectory: request('collab:watchDirectory'),
    collabUnwatchDirectory: request('collab:unwatchDirectory'),
    collabOpenInFinder: request('collab:openInFinder'),
    collabOpenInNativeApp: request('collab:openInNativeApp'),
    collabOpenUrlInBrowser: request('collab:openUrlInBrowser'),
    onCollabFileChanged: push('collab:fileChanged'),
    onCollabWatchEnded: push('collab:watchEnded'),

    getDefaultApplicationForFile: request('files:get-default-application'),
    attachPaths: request('files:attach-paths'),
    attachBytes: request('files:attach-bytes'),
    localArtifactGetResolvedApps: request('localArtifact:getResolvedApps'),
    localArtifactCheckProcess: request('localArtifact:checkProcess'),
    localArtifactOpenInApp: request('localArtifact:openInApp'),

    terminalCreate: request('terminal:create'),
    terminalWrite: request('terminal:write'),
    terminalResize: request('terminal:resize'),
    terminalDestroy: request('terminal:destroy'),
    terminalBindConversation: request('terminal:bindConversation'),
    onTerminalData: push('terminal:data'),
    onTerminalExit: push('terminal:exit'),

    workspaceInitialize: request('workspace:initialize'),
    workspaceCheckNodeAvailable: request('workspace:checkNodeAvailable'),
    workspaceClearNodeAvailableCache: request('workspace:clearNodeAvailableCache'),
    workspaceCheckProjectExists: request('workspace:checkProjectExists'),
    workspaceInitializeProject: request('workspace:initializeProject'),
    workspaceBootstrapProject: request('workspace:bootstrapProject'),
    workspaceListAgentFiles: request('workspace:listAgentFiles'),
    workspaceReadAgentFile: request('workspace:readAgentFile'),
    workspaceWriteAgentFile: request('workspace:writeAgentFile'),
    workspaceListCronJobs: request('workspace:listCronJobs'),
    workspaceSaveCronJob: request('workspace:saveCronJob'),
    workspaceDeleteCronJob: request('workspace:deleteCronJob'),
    workspaceGetCronStatus: request('workspace:getCronStatus'),
    workspaceRunCronJobNow: request('workspace:runCronJobNow'),
    workspaceListGoals: request('workspace:listGoals'),
    workspaceSaveGoal: request('workspace:saveGoal'),
    workspaceDeleteGoal: request('workspace:deleteGoal'),
    workspaceUpdateGoalStatus: request('workspace:updateGoalStatus'),
    workspaceScheduleGoal: request('workspace:scheduleGoal'),
    workspaceUnscheduleGoal: request('workspace:unscheduleGoal'),
    onWorkspaceCronJobRun: push('workspace:cronJobRun'),
    onWorkspaceGoalHeartbeat: push('workspace:goalHeartbeat'),
    workspaceListInstalledSkills: request('workspace:listInstalledSkills'),
    workspaceListLocalSkills: request('workspace:listLocalSkills'),
    workspaceInstallSkill: request('workspace:installSkill'),
    workspaceUninstallSkill: request('workspace:uninstallSkill'),
    workspaceListSubAgents: request('workspace:listSubAgents'),
    workspaceGetSubAgent: request('workspace:getSubAgent'),
    workspaceSaveSubAgent: request('workspace:saveSubAgent'),
    workspaceDeleteSubAgent: request('workspace:deleteSubAgent'),
    workspaceInitializeSubAgent: request('workspace:initializeSubAgent'),
    workspaceListSubAgentFiles: request('workspace:listSubAgentFiles'),
    workspaceReadSubAgentFile: request('workspace:readSubAgentFile'),
    workspaceWriteSubAgentFile: request('workspace:writeSubAgentFile'),
    workspaceCopySubAgentImage: request('workspace:copySubAgentImage'),
    workspaceReadSubAgentImageAsDataUrl: request('workspace:readSubAgentImageAsDataUrl'),
    workspaceListSubAgentInstalledSkills: request('workspace:listSubAgentInstalledSkills'),
    workspaceListSubAgentLocalSkills: request('workspace:listSubAgentLocalSkills'),
    workspaceInstallSubAgentSkill: request('workspace:installSubAgentSkill'),
    workspaceUninstallSubAgentSkill: request('workspace:uninstallSubAgentSkill'),
    workspaceListDirectoryFiles: request('workspace:listDirectoryFiles'),
    workspaceReadFileContent: request('workspace:readFileContent'),

    workflowSyncTriggers: request('workflow:syncTriggers'),
    workflowSetAuthToken: request('workflow:setAuthToken'),
    workflowRegisterTrigger: request('workflow:registerTrigger'),
    workflowUnregisterTrigger: request('workflow:unregisterTrigger'),
    workflowGetTriggerStatus: request('workflow:getTriggerStatus'),
    onWorkflowTriggerFired: push('workflow:triggerFired'),
  },
};

/**
 * The type of what `build` returns. `build` ends in `Object.fromEntries`, whose result the
 * compiler doesn't compare with this type, so a change to one of the two has to be made in the
 * other by hand.
 */
type Built<T> = {
  /**
   * A request becomes a function that returns a promise, a push becomes one that takes a callback
   * and returns its remover, and anything else is a group to descend into. So `console.refresh` is
   * reached by one step of recursion, through the group `console`.
   */
  [K in keyof T]: T[K] extends RequestMember<infer C, infer A>
    ? (...args: A) => Promise<RequestAnswer<C>>
    : T[K] extends PushMember<infer C>
      ? (callback: (payload: PagePushes[C]) => void) => () => void
      : Built<T[K]>;
};

/** How a window's start-up script reaches the process. */
export interface PageLink {
  /**
   * Takes the arguments as one array, in the channel's order. Members built from the table return
   * this promise itself, so a rejection reaches the page's caller.
   */
  request(channel: string, args: unknown[]): Promise<unknown>;
  /** Hands over payloads only. Returns the function that removes exactly this listener. */
  subscribe(channel: string, listener: (payload: unknown) => void): () => void;
  /**
   * Read when a page calls the matching function, not when the objects are built.
   */
  versions: { node: string; chrome: string; desktop: string };
  /** The place on disk of a file dropped into the page. */
  pathForFile(file: File): string;
}

/** Builds `versions`, `quarnApi` and `desktopApi` over a window's link to the process. */
export function buildWindowApi(link: PageLink) {
  // Built before the returned object because its `console` group is needed on its own below, to be
  // extended rather than replaced.
  const quarnApi = build(WINDOW_API.quarnApi, link);
  const desktopApi = build(WINDOW_API.desktopApi, link);
  // Holds the removers, not the callbacks, so that `offUpdaterStateChange` can end each
  // subscription without knowing who made it. The set lives in this closure and isn't reachable
  // from the page's objects.
  const updaterListeners = new Set<() => void>();

  // In each object the spread comes first and the handwritten members after it, so a handwritten
  // member wins over a table entry of the same name. Spreads copy one level only: `console` has to
  // spread `quarnApi.console` again, or `setExpanded` and `refresh` would be missing.
  return {
    versions: {
      ...build(WINDOW_API.versions, link),
      // These three answer at once with a string, while `ping`, `toggle` and `system` beside them
      // return promises. That is why they aren't table entries.
      node: () => link.versions.node,
      chrome: () => link.versions.chrome,
      desktop: () => link.versions.desktop,
    },
    quarnApi: {
      ...quarnApi,
      console: {
        ...quarnApi.console,
        /** The process answers with a first event at once and stops reading when the last window leaves. */
        subscribe(callback: (event: ConsoleFeedEvent) => void, options: Record<string, unknown> = {}) {
          // The listener is in place before the request goes out. The other way round, the first
          // event could arrive with nobody listening. The cast is needed because the link hands
          // over payloads as `unknown`; nothing is checked at run time.
          const remove = link.subscribe('quarn:console:feed', (event) => callback(event as ConsoleFeedEvent));
          // The answer isn't awaited, since the caller needs the remover at once. Without options
          // the channel still receives one argument, an empty object: `[{}]`.
          void link.request('quarn:console:subscribe', [options]);
          // To be called once for each `subscribe`: both send their own message, and nothing is
          // counted on this side.
          return () => {
            // Stops the callback first, so that no event reaches it once the page has asked to
            // leave, whatever the process still sends.
            remove();
            void link.request('quarn:console:unsubscribe', []);
          };
        },
      },
    },
    desktopApi: {
      ...desktopApi,
      // Returns the path itself, not a promise, so a drop handler can use it straight away. The
      // notice to the process is only sent by then, not yet answered.
      getPathForFile(file: File) {
        // The link gives an empty string for a file without a place on disk, such as one made by a
        // script. That becomes `undefined`, and no notice is sent for it.
        const path = link.pathForFile(file) || undefined;
        // Only a file that somebody dropped or picked has a path: that is their leave to show it.
        if (path) void link.request('files:handed-over', [path]);
        return path;
      },
      // Offers two ways to stop: the returned function ends this one listener,
      // `offUpdaterStateChange` ends all that were added through here. Written by hand because a
      // plain `push` entry would leave no record of the removers.
      onUpdaterStateChange(callback: (state: PagePushes['updater:stateChanged']) => void) {
        // `never` fits any parameter type, so the cast merely quiets the compiler about the
        // `unknown` payload.
        const remove = link.subscribe('updater:stateChanged', (state) => callback(state as never));
        updaterListeners.add(remove);
        return () => {
          // Taken out of the set as well, so that a later `offUpdaterStateChange` doesn't run a
          // remover that has already done its work.
          updaterListeners.delete(remove);
          remove();
        };
      },
      /** Removes every listener that `onUpdaterStateChange` added. */
      offUpdaterStateChange() {
        // With two listeners added and one already stopped by its own function, the set holds one
        // remover, and just that one runs here. With none left, the loop does nothing.
        for (const remove of updaterListeners) remove();
        // Without this, the next call would run the same removers again, and the set would keep
        // growing over the life of the page.
        updaterListeners.clear();
      },
    },
  };
}

/**
 * Derived from the function, so a new table entry or handwritten member shows up in all three
 * types with no further edit.
 */
export type WindowApi = ReturnType<typeof buildWindowApi>;
/**
 * Includes the handwritten `console.subscribe`, which `Built` of the table alone would lack.
 */
export type QuarnApi = WindowApi['quarnApi'];
/**
 * Includes `getPathForFile` and the two updater functions, which have no entry in the table.
 */
export type DesktopApi = WindowApi['desktopApi'];

/**
 * Makes a new object with the table's keys and leaves the table as it was, so the same table can
 * serve several links. No channel is used while building: a link is called when a page calls a
 * member.
 */
function build<T extends object>(table: T, link: PageLink): Built<T> {
  // Each entry becomes a pair of its name and the finished member. The link is captured by the
  // functions made here and is not put on the object.
  const members = Object.entries(table).map(([name, entry]) => {
    // Looks for the key, not its value, and comes before the group case: a leaf is an object too,
    // and would otherwise be descended into.
    if ('request' in entry) {
      // The cast drops the precise types of the table, which can't be followed through
      // `Object.entries`. `channel` and `send` are read once here and stay fixed for the function
      // below.
      const { request: channel, send } = entry as {
        request: string;
        send?: (...args: unknown[]) => unknown[];
      };
      // Two paths: `ensureCli(true)` goes through its converter and sends `[{ force: true }]`,
      // while `desktopAuthConsume('t', 'c')` has none and sends `['t', 'c']`. If a converter
      // throws, the caller gets that error at once and not as a rejected promise.
      return [name, (...args: unknown[]) => link.request(channel, send ? send(...args) : args)];
    }
    if ('push' in entry) {
      // Passes on the link's own remover, so each call of the member yields one for its own
      // subscription. A second argument from the page is ignored.
      return [name, (callback: (payload: unknown) => void) => link.subscribe(entry.push, callback)];
    }
    // A group such as `console` or `design` gets the same treatment with the same link, to any
    // depth.
    return [name, build(entry, link)];
  });
  // The result is an ordinary object with its members as own properties, which is what lets
  // `buildWindowApi` spread it.
  return Object.fromEntries(members);
}
