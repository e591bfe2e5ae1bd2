/** What this computer does for an agent, as it is judged, asked for and offered. */
export interface OperationRecord<Other extends string = string> {
  /** Whether the owner is asked before it runs, or that it is asked for like the other operation that it comes to. */
  asks: boolean | Other;
  /**
   * What it does, in the words in which the owner is asked; null where its name has to do. Everything that decides
   * whether a call does harm has to be readable here. `request-description.pure` fills in the parameters.
   */
  words: string | null;
  /** Whether agents on this computer may use it, and not only those of the cloud. */
  localAgents: boolean;
  /** The parameters that name files of this computer: the owner's rules for folders hold for them. */
  files?: readonly string[];
  /** It tells only names: of what lies in the folder, or also of what lies deeper. */
  names?: 'folder' | 'tree';
  /** The parameter that names an application. As a path or a command it could start anything, and is asked for so. */
  application?: string;
  /** The parameter that names what is gone from its place afterwards, with all that lies in it. */
  takesAway?: string;
  /** What of the computer it needs that the owner can keep from agents in a project. */
  uses?: readonly ('mouse' | 'keyboard' | 'screen')[];
  /** Others may use mouse and keyboard meanwhile: a key is held for their clicks. */
  besideOthers?: true;
  /** It works on whatever page is open: always, or where no `url` names one. */
  onOpenPage?: 'always' | 'without url';
}

/** An operation can only be like one that stands here, too. */
const recordsOf = <Key extends string>(records: Readonly<Record<Key, OperationRecord<NoInfer<Key>>>>) =>
  records;

/**
 * Every operation that there is, as `capability.method`. Those that ask by default are listed to the owner in this order.
 *
 * Shut to agents on this computer are the browser's cookies, its debugging port, the owner's profiles, other programs
 * behind it, and every way to hand a page a file.
 */
const OPERATIONS = recordsOf({
  'shell.runCommand': {
    asks: true,
    words: 'Run shell command: {command$|unknown command}',
    localAgents: true,
  },
  'shell.runPython': { asks: true, words: 'Run Python code:\n\n{code!}', localAgents: true },
  'shell.runNode': { asks: true, words: 'Run Node.js code:\n\n{code!}', localAgents: true },
  'filesystem.writeFile': {
    asks: true,
    words: 'Write file: {path|unknown path}',
    localAgents: true,
    files: ['path'],
  },
  'filesystem.deleteFile': {
    asks: true,
    words: 'Delete file: {path|unknown path}',
    localAgents: true,
    files: ['path'],
    takesAway: 'path',
  },
  'filesystem.moveFile': {
    asks: true,
    words: 'Move file: {source|?} -> {destination|?}',
    localAgents: true,
    files: ['source', 'destination'],
    takesAway: 'source',
  },
  'filesystem.readFile': {
    asks: true,
    words: 'Read file: {path|unknown path}',
    localAgents: true,
    files: ['path'],
  },
  'filesystem.listDirectory': {
    asks: true,
    words: 'List directory: {path|unknown path}',
    localAgents: true,
    files: ['path'],
    names: 'folder',
  },
  'filesystem.createDirectory': {
    asks: false,
    words: 'Create directory: {path|unknown path}',
    localAgents: true,
    files: ['path'],
  },
  'filesystem.fileInfo': { asks: false, words: null, localAgents: true, files: ['path'] },
  'filesystem.searchFiles': {
    asks: 'filesystem.listDirectory',
    words: 'Search folder: {path|unknown path}',
    localAgents: true,
    files: ['path'],
    names: 'tree',
  },
  'filesystem.organizeFiles': {
    asks: 'filesystem.moveFile',
    words: 'Sort files into sub-folders: {path|unknown path}',
    localAgents: true,
    files: ['path'],
    takesAway: 'path',
  },
  'browser.getPageContent': {
    asks: true,
    words: 'Read the page: {url|the one that is open}',
    localAgents: true,
    onOpenPage: 'without url',
  },
  'browser.fillForm': {
    asks: true,
    words: 'Fill form on: {url|unknown URL}',
    localAgents: true,
    onOpenPage: 'without url',
  },
  'browser.clickElement': {
    asks: true,
    words: 'Click element on: {url|unknown URL}',
    localAgents: true,
    onOpenPage: 'without url',
  },
  'browser.evalJs': {
    asks: true,
    words: 'Run JavaScript on the page:\n\n{code!}',
    localAgents: true,
    onOpenPage: 'always',
  },
  'browser.download': { asks: true, words: 'Download from URL: {url|unknown URL}', localAgents: true },
  'browser.launchBrowser': { asks: false, words: null, localAgents: true },
  'browser.listBrowserProfiles': { asks: false, words: null, localAgents: false },
  'browser.closeBrowser': { asks: false, words: null, localAgents: true },
  'browser.open': { asks: false, words: null, localAgents: true },
  'browser.screenshot': {
    asks: false,
    words: 'Take browser screenshot: {url|unknown URL}',
    localAgents: true,
  },
  'browser.extractText': { asks: false, words: 'Extract text from: {url|unknown URL}', localAgents: true },
  'browser.scrapeTable': { asks: false, words: null, localAgents: true },
  'browser.snapshot': { asks: false, words: null, localAgents: true },
  'browser.click': { asks: false, words: null, localAgents: true },
  'browser.fill': { asks: false, words: null, localAgents: true },
  'browser.type': { asks: false, words: null, localAgents: true },
  'browser.press': { asks: false, words: null, localAgents: true },
  'browser.scrollPage': { asks: false, words: null, localAgents: true },
  'browser.getCookies': {
    asks: 'browser.evalJs',
    words: 'Read the cookies that the browser is signed in with',
    localAgents: false,
  },
  'browser.connectCDP': {
    asks: 'browser.evalJs',
    words: 'Take control of a running browser',
    localAgents: false,
  },
  'browser.attachToExistingBrowser': {
    asks: 'browser.evalJs',
    words: 'Work in your own browser, with its tabs and all that it is signed in to',
    localAgents: false,
  },
  'browser.listTabs': { asks: false, words: null, localAgents: true },
  'browser.switchTab': { asks: false, words: null, localAgents: true },
  'browser.closeTab': { asks: false, words: null, localAgents: true },
  'browser.showAgentActivityBorder': { asks: false, words: null, localAgents: true },
  'browser.hideAgentActivityBorder': { asks: false, words: null, localAgents: true },
  'browser.notify': { asks: false, words: null, localAgents: true },
  'browser.groupTabs': { asks: false, words: null, localAgents: true },
  'browser.ungroupTabs': { asks: false, words: null, localAgents: true },
  'browser.nativeMessage': {
    asks: 'browser.evalJs',
    words: 'Send a message to another program: {hostName}',
    localAgents: false,
  },
  'browser.uploadFile': {
    asks: 'filesystem.readFile',
    words: 'Give the page a file: {filePath|}{filePaths|}',
    localAgents: false,
    files: ['filePath', 'filePaths'],
    onOpenPage: 'always',
  },
  'browser.uploadFileViaChooser': {
    asks: 'filesystem.readFile',
    words: 'Give the page a file: {filePath|}{filePaths|}',
    localAgents: false,
    files: ['filePath', 'filePaths'],
    onOpenPage: 'always',
  },
  'browser.uploadFileDragDrop': {
    asks: 'filesystem.readFile',
    words: 'Give the page a file: {filePath|}',
    localAgents: false,
    files: ['filePath', 'filePaths'],
    onOpenPage: 'always',
  },
  'browser.findFileInputs': { asks: false, words: null, localAgents: false },
  'input-control.mouseClick': {
    asks: true,
    words: 'Click mouse at ({x}, {y}) with {button|left} button',
    localAgents: true,
    uses: ['mouse'],
  },
  'input-control.mouseMove': {
    asks: false,
    words: 'Move mouse to ({x}, {y})',
    localAgents: true,
    uses: ['mouse'],
  },
  'input-control.mouseDrag': {
    asks: true,
    words: 'Drag mouse from ({startX}, {startY}) to ({endX}, {endY})',
    localAgents: true,
    uses: ['mouse'],
  },
  'input-control.mouseScroll': {
    asks: true,
    words: 'Scroll mouse {direction|down} by {amount|3} steps',
    localAgents: true,
    uses: ['mouse'],
  },
  'input-control.mouseGetPosition': {
    asks: false,
    words: 'Get current mouse cursor position',
    localAgents: true,
  },
  'input-control.keyboardType': {
    asks: true,
    words: 'Type text ({text#} chars)',
    localAgents: true,
    uses: ['keyboard'],
  },
  'input-control.keyboardPress': {
    asks: true,
    words: 'Press keys: {keys+}',
    localAgents: true,
    uses: ['keyboard'],
  },
  'input-control.keyboardHold': {
    asks: true,
    words: 'Hold keys: {keys+}',
    localAgents: true,
    uses: ['keyboard'],
    besideOthers: true,
  },
  'input-control.getMousePosition': {
    asks: false,
    words: 'Get current mouse cursor position',
    localAgents: true,
  },
  'input-control.getCursorInfo': {
    asks: false,
    words: 'Get cursor position and screen info',
    localAgents: true,
  },
  'input-control.clickOnRef': {
    asks: 'input-control.mouseClick',
    words: 'Click on screen element: {ref}',
    localAgents: true,
    uses: ['mouse'],
  },
  'input-control.handleNativeFileDialog': {
    asks: 'filesystem.readFile',
    words: 'Choose file in the open dialog: {filePath}',
    localAgents: true,
    files: ['filePath'],
    uses: ['mouse', 'keyboard'],
  },
  'input-control.handleNativeFolderDialog': {
    asks: 'input-control.keyboardType',
    words: 'Choose folder in the open dialog: {folderPath}',
    localAgents: true,
    files: ['folderPath'],
    uses: ['mouse', 'keyboard'],
  },
  'input-control.isNativeDialogOpen': { asks: false, words: null, localAgents: true },
  'window-context.getActiveWindow': { asks: false, words: 'Get active window info', localAgents: true },
  'window-context.listWindows': { asks: false, words: 'List all open windows', localAgents: true },
  'window-context.focusWindow': { asks: true, words: 'Focus window: {title|unknown}', localAgents: true },
  'window-context.moveWindow': {
    asks: true,
    words: "Move window '{title}' to ({x}, {y})",
    localAgents: true,
  },
  'window-context.resizeWindow': {
    asks: true,
    words: "Resize window '{title}' to {width}x{height}",
    localAgents: true,
  },
  'window-context.minimizeWindow': {
    asks: true,
    words: 'Minimize window: {title|unknown}',
    localAgents: true,
  },
  'window-context.restoreWindow': { asks: true, words: 'Restore window: {title|unknown}', localAgents: true },
  'window-context.captureWindowScreenshot': { asks: false, words: null, localAgents: true, uses: ['screen'] },
  'window-context.focusAndCaptureWindow': {
    asks: 'window-context.focusWindow',
    words: 'Focus window and take a picture of it: {title|unknown}',
    localAgents: true,
    uses: ['screen'],
  },
  'window-context.listBrowserTabs': { asks: false, words: null, localAgents: true },
  'window-context.launchApp': {
    asks: false,
    words: 'Open application: {name|unknown app}',
    localAgents: true,
    application: 'name',
  },
  'window-context.quitApp': { asks: false, words: null, localAgents: true },
  'window-context.listApps': { asks: false, words: null, localAgents: true },
  'notifications.showNotification': {
    asks: true,
    words: 'Show notification: {title|unknown}',
    localAgents: true,
  },
  'notifications.showAlert': { asks: true, words: 'Show alert dialog: {title|unknown}', localAgents: true },
  'notifications.showInputDialog': {
    asks: true,
    words: 'Show input dialog: {title|unknown}',
    localAgents: true,
  },
  'process-manager.listProcesses': { asks: false, words: 'List running processes', localAgents: true },
  'process-manager.getProcessInfo': {
    asks: false,
    words: 'Get process info for PID {pid|unknown}',
    localAgents: true,
  },
  'process-manager.killProcess': { asks: true, words: 'Kill process PID {pid|unknown}', localAgents: true },
  'process-manager.openUrl': { asks: true, words: 'Open URL in browser: {url|unknown}', localAgents: true },
  'process-manager.openPath': { asks: true, words: 'Open path: {path|unknown}', localAgents: true },
  'clipboard.readText': { asks: false, words: 'Read from clipboard', localAgents: true },
  'clipboard.writeText': { asks: false, words: 'Write to clipboard ({text#} chars)', localAgents: true },
  'clipboard.readImage': { asks: false, words: null, localAgents: true },
  'system.getSystemInfo': { asks: false, words: null, localAgents: true },
  'system.getRunningApplications': { asks: false, words: null, localAgents: true },
  'system.getDiskUsage': { asks: false, words: null, localAgents: true },
  'system.openApplication': {
    asks: false,
    words: 'Open application: {appName|unknown app}',
    localAgents: true,
    application: 'appName',
  },
  'screenshot.takeScreenshot': {
    asks: false,
    words: 'Take desktop screenshot',
    localAgents: false,
    uses: ['screen'],
  },
  'screen-capture.takeScreenshot': {
    asks: false,
    words: 'Take desktop screenshot',
    localAgents: true,
    uses: ['screen'],
  },
  'screen-capture.captureRegion': {
    asks: false,
    words: 'Capture screen region ({x},{y} {width}x{height})',
    localAgents: true,
    uses: ['screen'],
  },
  'screen-capture.getScreenSize': { asks: false, words: 'Get screen dimensions', localAgents: true },
  'screen-capture.listDisplays': { asks: false, words: 'List connected displays', localAgents: true },
  'screen-capture.getPixelColor': {
    asks: false,
    words: 'Get pixel color at ({x}, {y})',
    localAgents: true,
    uses: ['screen'],
  },
  'screen-capture.seeScreen': { asks: false, words: null, localAgents: true, uses: ['screen'] },
  'system-info.getPowerStatus': { asks: false, words: 'Get battery/power status', localAgents: true },
  'system-info.getDisplayInfo': { asks: false, words: 'Get display information', localAgents: true },
  'system-info.getTheme': { asks: false, words: 'Get system theme settings', localAgents: true },
  'system-info.getPerformanceMetrics': {
    asks: false,
    words: 'Get CPU/memory performance metrics',
    localAgents: true,
  },
  'system-info.getEnvironment': { asks: false, words: 'Get system environment info', localAgents: true },
  'network.checkConnectivity': { asks: false, words: 'Check network connectivity', localAgents: true },
  'network.resolveHost': { asks: false, words: 'Resolve hostname: {hostname|unknown}', localAgents: true },
  'network.getNetworkInterfaces': { asks: false, words: 'Get network interfaces', localAgents: true },
  'voice-agent.speakToUser': { asks: false, words: null, localAgents: true },
  'voice-agent.askUser': { asks: false, words: null, localAgents: true },
  'voice-agent.updateContext': { asks: false, words: null, localAgents: true },
  'voice-agent.showOnHud': { asks: false, words: null, localAgents: true },
  'context-discovery.getAvailableContext': { asks: false, words: null, localAgents: true },
  'context-discovery.buildTaskContext': { asks: false, words: null, localAgents: true },
  'context-discovery.searchBrowserTabs': { asks: false, words: null, localAgents: true },
  'context-discovery.searchRunningApps': { asks: false, words: null, localAgents: true },
  'context-discovery.searchWorkspaceSkills': { asks: false, words: null, localAgents: true },
  'context-discovery.searchWorkspaceFiles': { asks: false, words: null, localAgents: true },
  'context-discovery.searchAllMentionableContext': { asks: false, words: null, localAgents: true },
});

export type OperationKey = keyof typeof OPERATIONS;

const records: ReadonlyMap<string, OperationRecord> = new Map(Object.entries(OPERATIONS));

/** The record of an operation; nothing for a name that somebody made up. */
export const operationRecord = (capability: string, method: string): OperationRecord | undefined =>
  records.get(`${capability}.${method}`);

/** What it does, without what it does it with: the first of its words. */
export const operationTitle = (key: string): string | undefined =>
  records
    .get(key)
    ?.words?.split(/[:({'\n]| (?:at|on|from|PID)(?= ?[({:])/, 1)[0]
    ?.trim();

/** What needs the owner's approval unless they say otherwise. */
export const APPROVAL_KEYS: readonly string[] = [...records]
  .filter(([, { asks }]) => asks === true)
  .map(([key]) => key);
