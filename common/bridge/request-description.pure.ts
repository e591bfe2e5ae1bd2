import type { CapabilityRequest } from './bridge-types';

/**
 * What an agent wants to do on this computer, in the words in which its owner is asked. Everything that decides whether
 * a call does harm has to be readable here.
 *
 * `{name}` stands for a parameter, `{name|other}` for one that may be missing, `{name#}` for the length of a text that
 * is nobody's business, and `{name+}` for keys that are pressed together.
 */
const TEXTS: Readonly<Record<string, string>> = {
  'filesystem.readFile': 'Read file: {path|unknown path}',
  'filesystem.writeFile': 'Write file: {path|unknown path}',
  'filesystem.deleteFile': 'Delete file: {path|unknown path}',
  'filesystem.moveFile': 'Move file: {source|?} -> {destination|?}',
  'filesystem.listDirectory': 'List directory: {path|unknown path}',
  'filesystem.createDirectory': 'Create directory: {path|unknown path}',
  'filesystem.searchFiles': 'Search folder: {path|unknown path}',
  'filesystem.organizeFiles': 'Sort files into sub-folders: {path|unknown path}',
  'browser.download': 'Download from URL: {url|unknown URL}',
  'browser.screenshot': 'Take browser screenshot: {url|unknown URL}',
  'browser.extractText': 'Extract text from: {url|unknown URL}',
  'browser.fillForm': 'Fill form on: {url|unknown URL}',
  'browser.clickElement': 'Click element on: {url|unknown URL}',
  'browser.uploadFile': 'Give the page a file: {filePath|}{filePaths|}',
  'browser.uploadFileViaChooser': 'Give the page a file: {filePath|}{filePaths|}',
  'browser.uploadFileDragDrop': 'Give the page a file: {filePath|}',
  'browser.getCookies': 'Read the cookies that the browser is signed in with',
  'browser.connectCDP': 'Take control of a running browser',
  'browser.nativeMessage': 'Send a message to another program: {hostName}',
  'clipboard.writeText': 'Write to clipboard ({text#} chars)',
  'clipboard.readText': 'Read from clipboard',
  'system.openApplication': 'Open application: {appName|unknown app}',
  'screenshot.takeScreenshot': 'Take desktop screenshot',
  'input-control.mouseClick': 'Click mouse at ({x}, {y}) with {button|left} button',
  'input-control.mouseMove': 'Move mouse to ({x}, {y})',
  'input-control.mouseDrag': 'Drag mouse from ({startX}, {startY}) to ({endX}, {endY})',
  'input-control.mouseScroll': 'Scroll mouse {direction|down} by {amount|3} steps',
  'input-control.mouseGetPosition': 'Get current mouse cursor position',
  'input-control.getMousePosition': 'Get current mouse cursor position',
  'input-control.keyboardType': 'Type text ({text#} chars)',
  'input-control.keyboardPress': 'Press keys: {keys+}',
  'input-control.keyboardHold': 'Hold keys: {keys+}',
  'input-control.getCursorInfo': 'Get cursor position and screen info',
  'input-control.clickOnRef': 'Click on screen element: {ref}',
  'input-control.handleNativeFileDialog': 'Choose file in the open dialog: {filePath}',
  'input-control.handleNativeFolderDialog': 'Choose folder in the open dialog: {folderPath}',
  'window-context.getActiveWindow': 'Get active window info',
  'window-context.listWindows': 'List all open windows',
  'window-context.focusWindow': 'Focus window: {title|unknown}',
  'window-context.focusAndCaptureWindow': 'Focus window and take a picture of it: {title|unknown}',
  'window-context.moveWindow': "Move window '{title}' to ({x}, {y})",
  'window-context.resizeWindow': "Resize window '{title}' to {width}x{height}",
  'window-context.minimizeWindow': 'Minimize window: {title|unknown}',
  'window-context.restoreWindow': 'Restore window: {title|unknown}',
  'window-context.launchApp': 'Open application: {name|unknown app}',
  'screen-capture.takeScreenshot': 'Take desktop screenshot',
  'screen-capture.captureRegion': 'Capture screen region ({x},{y} {width}x{height})',
  'screen-capture.getScreenSize': 'Get screen dimensions',
  'screen-capture.listDisplays': 'List connected displays',
  'screen-capture.getPixelColor': 'Get pixel color at ({x}, {y})',
  'system-info.getPowerStatus': 'Get battery/power status',
  'system-info.getDisplayInfo': 'Get display information',
  'system-info.getTheme': 'Get system theme settings',
  'system-info.getPerformanceMetrics': 'Get CPU/memory performance metrics',
  'system-info.getEnvironment': 'Get system environment info',
  'notifications.showNotification': 'Show notification: {title|unknown}',
  'notifications.showAlert': 'Show alert dialog: {title|unknown}',
  'notifications.showInputDialog': 'Show input dialog: {title|unknown}',
  'network.checkConnectivity': 'Check network connectivity',
  'network.resolveHost': 'Resolve hostname: {hostname|unknown}',
  'network.getNetworkInterfaces': 'Get network interfaces',
  'process-manager.listProcesses': 'List running processes',
  'process-manager.getProcessInfo': 'Get process info for PID {pid|unknown}',
  'process-manager.killProcess': 'Kill process PID {pid|unknown}',
  'process-manager.openUrl': 'Open URL in browser: {url|unknown}',
  'process-manager.openPath': 'Open path: {path|unknown}',
};

const CODE: Readonly<Record<string, string>> = {
  'shell.runPython': 'Run Python code:',
  'shell.runNode': 'Run Node.js code:',
  'browser.evalJs': 'Run JavaScript on the page:',
};

/** A system's own box can't scroll: a longer text would push its buttons off the screen. */
const APPROVAL_PREVIEW_MAX_CHARS = 500;

/** `maxChars` is how much code the surface has room for. */
export function getHumanDescription(
  { capability, method, params }: Omit<CapabilityRequest, 'id'>,
  maxChars = APPROVAL_PREVIEW_MAX_CHARS,
): string {
  const key = `${capability}.${method}`;
  const shown = (name: string) => textOf(params[name]);
  if (key === 'shell.runCommand') {
    const line = `Run shell command: ${cutInside(commandLine(params), 2 * maxChars) || 'unknown command'}`;
    return shown('cwd') ? `${line}\n\nIn folder: ${shown('cwd')}` : line;
  }
  if (Object.hasOwn(CODE, key)) return `${CODE[key]}\n\n${previewPayload(shown('code'), maxChars)}`;
  const text = Object.hasOwn(TEXTS, key) ? TEXTS[key]! : key;
  const described = text.replace(
    /\{(\w+)([#+])?(?:\|([^}]*))?\}/g,
    (_, name: string, form?: string, other = '?') => {
      if (form === '#') return String(shown(name).length);
      if (form === '+') return Array.isArray(params[name]) ? params[name].map(textOf).join('+') : 'unknown';
      return shown(name) || other;
    },
  );
  const filename = key === 'browser.download' && shown('filename');
  return filename ? `${described} (as "${filename}")` : described;
}

/** The line as the shell gets it, but for further blank lines: they could push its end out of sight. */
function commandLine({ command, args }: CapabilityRequest['params']): string {
  const lines = [command, ...(Array.isArray(args) ? args : [])].map(textOf).join(' ').trim().split('\n');
  return lines.filter((line, index) => line.trim() || lines[index - 1]?.trim()).join('\n');
}

/** A command that writes a whole file is long, too. Its end stays in sight: something could be added there. */
function cutInside(line: string, maxChars: number): string {
  if (line.length <= maxChars) return line;
  const end = Math.floor(maxChars / 3);
  const hidden = line.length - maxChars;
  return `${line.slice(0, maxChars - end)}\n... (${hidden} chars are not shown here) ...\n${line.slice(-end)}`;
}

function previewPayload(code: string, maxChars: number): string {
  if (code.trim() === '') return '(empty)';
  if (code.length <= maxChars) return code;
  return `${code.slice(0, maxChars)}\n... (truncated, ${code.length} chars total)`;
}

/** Characters that turn or hide what stands beside them, so that a line could read as another one than it is. */
const INVISIBLE = /[\u00ad\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g;

function textOf(value: unknown): string {
  if (value === null || value === undefined) return '';
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value);
  return text.replace(INVISIBLE, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
}
