import { connectionName } from '@/common/connections/toolkits.pure';
import { firstText, recordOf } from '@/common/daemon/json.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { redact } from '@/quarn/daemon/server/redact.pure';

/**
 * Every recorded step is headed by a plain phrase: imperative, sentence case, the same while it runs
 * and afterwards. The mechanism stays on the step's input. A title that carries a piece of that input
 * is redacted here, whatever the agent put into its call.
 */

/** An agent that waits for its owner's answer. */
export const ASKS_OWNER = 'Ask you a question';

const PHRASES: Readonly<Record<string, string>> = {
  // Browser
  'Open a page in the browser': 'browserOpen navigateToUrl',
  'Open the browser': 'launchBrowser',
  'Connect to the browser': 'attachToExistingBrowser',
  'Close the browser': 'closeBrowser',
  'Read the page': 'getPageContent',
  'Read text from the page': 'extractText',
  'Look at the page': 'browserSnapshot',
  'Read a table from the page': 'scrapeTable',
  'Take a screenshot of the page': 'takePageScreenshot',
  'Click something on the page': 'browserClickRef clickElement',
  'Click something on the screen': 'clickOnRef',
  'Fill in a field on the page': 'browserFillRef',
  'Fill in a form': 'fillForm',
  'Type on the page': 'browserType',
  'Press a key on the page': 'browserPress',
  'Scroll the page': 'browserScroll',
  'Download a file from the page': 'browserDownload',
  'Check the open browser tabs': 'browserListTabs listBrowserTabs',
  'Search the open browser tabs': 'searchBrowserTabs',
  'Switch browser tab': 'browserSwitchTab',
  'Close a browser tab': 'browserCloseTab',
  'Upload a file': 'uploadFile uploadFileViaChooser uploadFileDragDrop',
  // Screen and input
  'Take a screenshot': 'takeScreenshot captureRegion',
  'Take a screenshot of a window': 'captureWindowScreenshot focusAndCaptureWindow',
  'Look at the screen': 'seeScreen',
  'Check the screen size': 'getScreenSize',
  'Check the displays': 'listDisplays getDisplayInfo',
  Click: 'mouseClick',
  'Move the pointer': 'mouseMove',
  'Drag something': 'mouseDrag',
  Scroll: 'mouseScroll',
  'Type something': 'keyboardType',
  'Press a key': 'keyboardPress',
  'Hold a key': 'keyboardHold',
  // Files
  'Read a file': 'readFile',
  'Save a file': 'writeFile',
  'Look through a folder': 'listDirectory',
  'Create a folder': 'createDirectory',
  'Delete a file': 'deleteFile',
  'Move a file': 'moveFile',
  'Check a file': 'fileInfo',
  'Search for files': 'searchFiles',
  'Organize files': 'organizeFiles',
  'Search your files': 'searchWorkspaceFiles',
  // Shell
  'Run a command': 'runCommand',
  'Run a Python script': 'runPython',
  'Run a script': 'runNode',
  // Apps and system
  'Open an app': 'launchApp openApplication',
  'Close an app': 'quitApp',
  'Check the installed apps': 'listApps',
  'Check what is running': 'searchRunningApps getRunningApplications',
  'Check the open windows': 'listWindows',
  'Check the active window': 'getActiveWindow',
  'Switch to a window': 'focusWindow',
  'Open a link': 'openUrl',
  'Open a file': 'openPath',
  // Clipboard, notifications, questions
  'Read the clipboard': 'readClipboardText',
  'Copy to the clipboard': 'writeClipboardText',
  'Read an image from the clipboard': 'readClipboardImage',
  'Show a notification': 'showNotification',
  'Show a message': 'showAlert',
  'Ask you for something': 'showInputDialog requestHumanInput',
  [ASKS_OWNER]: 'askUser',
  'Say something out loud': 'speakToUser',
};

/** Tool name, as the computer tools are registered, to its phrase. */
export const TOOL_PHRASES: ReadonlyMap<string, string> = new Map(
  Object.entries(PHRASES).flatMap(([phrase, tools]) => tools.split(' ').map((tool) => [tool, phrase])),
);

/** Capability name, the sentence without a method, the head with one. The first match wins. */
const CAP_FALLBACK: readonly (readonly [RegExp, string, string])[] = [
  [/browser/, 'Work with the browser', 'Browser'],
  [/filesystem|file/, 'Work with files', 'Files'],
  [/shell|command/, 'Run a command', 'Command'],
  [/screen-capture|screenshot/, 'Take a screenshot', 'Screen'],
  [/input-control|input/, 'Control the keyboard and mouse', 'Input'],
  [/clipboard/, 'Use the clipboard', 'Clipboard'],
  [/notification/, 'Show a notification', 'Notification'],
  [/composio|connection|app/, 'Use a connected app', 'Connected app'],
  [/mcp/, 'Use a connected tool', 'Connected tool'],
  [/network/, 'Check the network', 'Network'],
  [/system-info|system/, 'Check this computer', 'System'],
  [/context-discovery|context/, 'Look up what is available', 'Lookup'],
];

/** Ids may be numbers. */
const said = (value: unknown) => firstText(typeof value === 'number' ? `${value}` : value) ?? '';

const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** At most `n` characters with the "…", cut between words where that doesn't cost too much. */
export function short(text: string, n = 48): string {
  const whole = text.trim();
  if (whole.length <= n) return whole;
  const piece = beginningOf(whole, n - 1);
  const space = piece.lastIndexOf(' ');
  return `${space > 0.6 * n ? piece.slice(0, space) : piece}…`;
}

/** The file's own name, whichever system the path is from. */
export function base(path: unknown): string {
  const text = said(path).replace(/^["']/, '').replace(/["']$/, '');
  if (text === '') return 'a file';
  return (
    text
      .split(/[/\\]/)
      .filter((piece) => piece !== '')
      .at(-1) ?? text
  );
}

/** An identifier as words: `work-items`, `someNewThing` and `SEND_EMAIL` alike. */
function humanize(identifier: string): string {
  return identifier
    .replace(/[_-]+/g, ' ')
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .trim();
}

function hostOf(url: unknown): string | undefined {
  const text = said(url);
  return URL.canParse(text) ? new URL(text).hostname || undefined : undefined;
}

/** Title of a computer tool, or of any other tool that is known only by its name. */
export function describeToolName(name: unknown, params?: unknown): string {
  const key = said(name);
  const phrase = TOOL_PHRASES.get(key);
  if (!phrase) return key === '' ? 'Use a computer tool' : redact(capitalize(humanize(key)));

  const given = recordOf(params);
  const host = hostOf(given.url || given.href);
  if (host && /open a page|open a link|open the browser/i.test(phrase)) {
    return redact(`Open ${host} in the browser`);
  }
  const path = said(given.path || given.filePath || given.file_path);
  if (path && /\ba file\b/.test(phrase)) return redact(phrase.replace('a file', () => base(path)));
  const app = said(given.name || given.app);
  if (app && /\ban app\b/.test(phrase)) return redact(phrase.replace('an app', () => short(app, 24)));
  return phrase;
}

/** Title of one call to a capability of this computer. */
export function describeCapability(capability: unknown, method?: unknown, params?: unknown): string {
  const verb = said(method);
  if (TOOL_PHRASES.has(verb)) return describeToolName(verb, params);
  const name = said(capability).toLowerCase();
  const row = CAP_FALLBACK.find(([pattern]) => pattern.test(name));
  if (verb === '') return row?.[1] ?? 'Use a computer tool';
  return redact(row ? `${row[2]}: ${humanize(verb)}` : capitalize(humanize(verb)));
}

/** Title of one action of a connected app: "Gmail — send email". */
export function describeAppAction(toolSlug: unknown, toolkit?: unknown): string {
  const slug = said(toolSlug);
  const kit = said(toolkit);
  const app = kit && connectionName(kit);
  const prefix = kit && `${kit.toLowerCase().replace(/[\s-]+/g, '_')}_`;
  const action = prefix && slug.toLowerCase().startsWith(prefix) ? slug.slice(prefix.length) : slug;
  const verb = humanize(action);
  if (verb === '') return app ? redact(`Use ${app}`) : 'Use a connected app';
  return redact(app ? `${app} — ${verb}` : capitalize(short(verb, 60)));
}

/** One title, or one for calls that read and another for calls that change something. */
type PathTitle = string | readonly [reads: string, writes: string];

/** By the part of the path behind the project. */
const PROJECT_TITLES: ReadonlyMap<string, PathTitle> = new Map<string, PathTitle>([
  ['env', ['Check the project settings', 'Save a project setting']],
  ['db', 'Work with the database'],
  ['storage', 'Work with stored files'],
  ['domains', "Check the app's custom domain"],
  ['logs', 'Check the app logs'],
  ['images', ['Check image usage', 'Generate an image']],
  ['video', 'Describe a video'],
  ['audio', 'Describe audio'],
  ['integrations', 'Work with connected apps'],
]);

const HEAD_TITLES: ReadonlyMap<string, PathTitle> = new Map<string, PathTitle>([
  ['deploy', ['Check the deployment status', 'Deploy the app']],
  ['logs', 'Check the app logs'],
  ['memory', ['Recall earlier notes', 'Remember something for next time']],
  ['conversations', 'Update the task record'],
  ['tasks', 'Check the task status'],
  ['runs', 'Check the task status'],
  ['apps', 'Work with connected apps'],
  ['integrations', 'Work with connected apps'],
  ['workflow', 'Work with automations'],
  ['business', 'Work with the business data'],
  ['images', 'Generate an image'],
  ['verify', "Run the project's checks"],
  ['health', 'Check the Brimlet connection'],
  ['meta', 'Check the Brimlet connection'],
]);

/** Title of a call to the daemon, found in an address or a whole command line; null when there is none. */
export function describeDaemonPath(path: unknown, method = 'GET'): string | null {
  const found = /\/v1\/([^\s"'?]*)/.exec(said(path));
  if (!found) return null;
  const [head = '', second, third] = (found[1] ?? '').split('/').filter(Boolean);
  if (head === 'tool') {
    return !second || second === 'list' ? 'Check the available computer tools' : describeToolName(second);
  }
  const writes = /^(post|put|patch|delete)$/i.test(method);
  const inWords = (title: PathTitle) => (typeof title === 'string' ? title : title[writes ? 1 : 0]);
  if (head === 'projects') {
    return inWords(PROJECT_TITLES.get(third ?? second ?? '') ?? 'Check the project details');
  }
  const title = HEAD_TITLES.get(head);
  return title ? inWords(title) : redact(`Use Brimlet (${humanize(head)})`);
}

/** "Update Home.tsx"; any kind but "edit" and "delete" reads. */
export function describeFileAction(kind: 'edit' | 'delete' | (string & {}), path: unknown): string {
  const verb = kind === 'edit' ? 'Update' : kind === 'delete' ? 'Delete' : 'Read';
  return redact(`${verb} ${base(path)}`);
}
