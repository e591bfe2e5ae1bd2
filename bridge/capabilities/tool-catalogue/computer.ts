import { group, list, number, optional, text, tool } from './define';

const file = text('Absolute path of the file');
const folder = text('Absolute path of the folder');

export const fileSystemTools = group('file-system', [
  tool('readFile', 'filesystem', 'Read a file as text.', {
    path: file,
    encoding: optional(text('Encoding of the file. Default: utf-8')),
  }),
  tool('writeFile', 'filesystem', 'Write text to a file. Creates it, or replaces what it holds.', {
    path: file,
    content: text('The text'),
  }),
  tool('listDirectory', 'filesystem', 'List what is in a folder.', { path: folder }),
  tool('createDirectory', 'filesystem', 'Create a folder, and the folders above it that are missing.', {
    path: folder,
  }),
  tool('deleteFile', 'filesystem', 'Delete a file, or a folder with everything in it.', { path: file }),
  tool(
    'moveFile',
    'filesystem',
    'Move or rename a file or folder. Replaces a file that is at the new path.',
    {
      source: text('Absolute path of the file as it is'),
      destination: text('Absolute path it gets'),
    },
  ),
  tool('fileInfo', 'filesystem', 'Get size, kind and dates of a file or folder.', {
    path: text('Absolute path'),
  }),
  tool('searchFiles', 'filesystem', 'Find files by name in a folder and everything below it.', {
    path: folder,
    pattern: optional(text('Part of the name')),
    maxResults: optional(number('How many to return. Default: 100')),
  }),
  tool('organizeFiles', 'filesystem', 'Sort the files of a folder into sub-folders.', {
    path: folder,
    strategy: optional(text('type, date or name. Default: type')),
  }),
]);

const timeout = optional(number('Time limit in milliseconds. Default: 30000'));

export const shellTerminalTools = group('shell-terminal', [
  tool(
    'runCommand',
    'shell',
    'Execute arbitrary shell commands with timeout and working directory support.',
    {
      command: text('The command line'),
      args: optional(list('Further words of the command line. One with blanks in it stays one argument')),
      cwd: optional(text('Folder to run it in. Default: the home folder')),
      timeout,
    },
  ),
  tool('runPython', 'shell', 'Run a Python script. Returns its output and exit code.', {
    code: text('Source of the script'),
    timeout,
  }),
  tool('runNode', 'shell', 'Run a Node.js script. Returns its output and exit code.', {
    code: text('Source of the script'),
    timeout,
  }),
]);

export const systemInfoTools = group('system-info', [
  tool('getSystemInfo', 'system', 'Get operating system, processor, memory and uptime of this computer.'),
  tool('getRunningApplications', 'system', 'List the applications that are running.'),
  tool('getDiskUsage', 'system', 'Get how full the disks are.'),
  tool('openApplication', 'system', 'Open an application.', { appName: text('Name of the application') }),
  tool('getPowerStatus', 'system-info', 'Get whether the computer runs on battery and whether it is in use.'),
  tool('getDisplayInfo', 'system-info', 'Get details of the displays and the position of the pointer.'),
  tool('getTheme', 'system-info', 'Get whether the system uses dark colours or high contrast.'),
  tool('getPerformanceMetrics', 'system-info', 'Get how busy processor and memory are.'),
  tool('getEnvironment', 'system-info', 'Get folders, locale and versions of the environment.'),
]);

const pid = number('Id of the process');

export const processManagementTools = group('process-management', [
  tool('listProcesses', 'process-manager', 'List the running processes.', {
    filter: optional(text("Part of the process's name")),
  }),
  tool('getProcessInfo', 'process-manager', 'Get details of a process.', { pid }),
  tool('killProcess', 'process-manager', 'End a process.', {
    pid,
    signal: optional(text('Signal to send. Default: SIGTERM')),
  }),
  tool('openUrl', 'process-manager', "Open an address in the user's browser.", { url: text('The address') }),
  tool(
    'openPath',
    'process-manager',
    'Open a file or folder in the application that the system has for it.',
    {
      path: text('Absolute path'),
    },
  ),
]);

export const clipboardTools = group('clipboard', [
  tool('readClipboardText', 'clipboard.readText', 'Read the text on the clipboard.'),
  tool('writeClipboardText', 'clipboard.writeText', 'Put text on the clipboard.', { text: text('The text') }),
  tool('readClipboardImage', 'clipboard.readImage', 'Read the picture on the clipboard. Returns an image.'),
]);

export const notificationTools = group('notifications', [
  tool('showNotification', 'notifications', 'Show a notification of the system.', {
    title: text('Its title'),
    body: optional(text('Its text')),
    urgency: optional(text('normal, critical or low. Default: normal')),
  }),
  tool('showAlert', 'notifications', 'Show a message box. Returns the button that the user pressed.', {
    title: optional(text('Its title')),
    message: text('Its text'),
    type: optional(text('info, warning, error or question. Default: info')),
    buttons: optional(list('Texts of the buttons. Default: OK')),
  }),
  tool(
    'showInputDialog',
    'notifications',
    'Ask the user to accept a value in a box. They can take it as it is or cancel, not change it.',
    {
      title: optional(text('Title of the box')),
      message: text('What the value is for'),
      defaultValue: optional(text('The value')),
    },
  ),
]);

export const networkTools = group('network', [
  tool(
    'checkConnectivity',
    'network',
    'Check whether this computer is on a network, and whether an address answers.',
    {
      url: optional(text('The address to ask. Default: none')),
    },
  ),
  tool('resolveHost', 'network', 'Look up the addresses of a host name.', {
    hostname: text('The host name'),
  }),
  tool(
    'getNetworkInterfaces',
    'network',
    'List the network connections of this computer with their addresses.',
  ),
]);
