import {
  catalogueTool,
  group,
  listParameter,
  numberParameter,
  optionalParameter,
  textParameter,
} from './define';

const file = textParameter('Absolute path of the file');
const folder = textParameter('Absolute path of the folder');

export const fileSystemTools = group('file-system', [
  catalogueTool('readFile', 'filesystem', 'Read a file as text.', {
    path: file,
    encoding: optionalParameter(textParameter('Encoding of the file. Default: utf-8')),
  }),
  catalogueTool('writeFile', 'filesystem', 'Write text to a file. Creates it, or replaces what it holds.', {
    path: file,
    content: textParameter('The text'),
  }),
  catalogueTool('listDirectory', 'filesystem', 'List what is in a folder.', { path: folder }),
  catalogueTool(
    'createDirectory',
    'filesystem',
    'Create a folder, and the folders above it that are missing.',
    {
      path: folder,
    },
  ),
  catalogueTool('deleteFile', 'filesystem', 'Delete a file, or a folder with everything in it.', {
    path: file,
  }),
  catalogueTool(
    'moveFile',
    'filesystem',
    'Move or rename a file or folder. Replaces a file that is at the new path.',
    {
      source: textParameter('Absolute path of the file as it is'),
      destination: textParameter('Absolute path it gets'),
    },
  ),
  catalogueTool('fileInfo', 'filesystem', 'Get size, kind and dates of a file or folder.', {
    path: textParameter('Absolute path'),
  }),
  catalogueTool('searchFiles', 'filesystem', 'Find files by name in a folder and everything below it.', {
    path: folder,
    pattern: optionalParameter(textParameter('Part of the name')),
    maxResults: optionalParameter(numberParameter('How many to return. Default: 100')),
  }),
  catalogueTool('organizeFiles', 'filesystem', 'Sort the files of a folder into sub-folders.', {
    path: folder,
    strategy: optionalParameter(textParameter('type, date or name. Default: type')),
  }),
]);

const timeout = optionalParameter(numberParameter('Time limit in milliseconds. Default: 30000'));

export const shellTerminalTools = group('shell-terminal', [
  catalogueTool(
    'runCommand',
    'shell',
    'Execute arbitrary shell commands with timeout and working directory support.',
    {
      command: textParameter('The command line'),
      args: optionalParameter(
        listParameter('Further words of the command line. One with blanks in it stays one argument'),
      ),
      cwd: optionalParameter(textParameter('Folder to run it in. Default: the home folder')),
      timeout,
    },
  ),
  catalogueTool('runPython', 'shell', 'Run a Python script. Returns its output and exit code.', {
    code: textParameter('Source of the script'),
    timeout,
  }),
  catalogueTool('runNode', 'shell', 'Run a Node.js script. Returns its output and exit code.', {
    code: textParameter('Source of the script'),
    timeout,
  }),
]);

export const systemInfoTools = group('system-info', [
  catalogueTool(
    'getSystemInfo',
    'system',
    'Get operating system, processor, memory and uptime of this computer.',
  ),
  catalogueTool('getRunningApplications', 'system', 'List the applications that are running.'),
  catalogueTool('getDiskUsage', 'system', 'Get how full the disks are.'),
  catalogueTool('openApplication', 'system', 'Open an application.', {
    appName: textParameter('Name of the application'),
  }),
  catalogueTool(
    'getPowerStatus',
    'system-info',
    'Get whether the computer runs on battery and whether it is in use.',
  ),
  catalogueTool(
    'getDisplayInfo',
    'system-info',
    'Get details of the displays and the position of the pointer.',
  ),
  catalogueTool('getTheme', 'system-info', 'Get whether the system uses dark colours or high contrast.'),
  catalogueTool('getPerformanceMetrics', 'system-info', 'Get how busy processor and memory are.'),
  catalogueTool('getEnvironment', 'system-info', 'Get folders, locale and versions of the environment.'),
]);

const pid = numberParameter('Id of the process');

export const processManagementTools = group('process-management', [
  catalogueTool('listProcesses', 'process-manager', 'List the running processes.', {
    filter: optionalParameter(textParameter("Part of the process's name")),
  }),
  catalogueTool('getProcessInfo', 'process-manager', 'Get details of a process.', { pid }),
  catalogueTool('killProcess', 'process-manager', 'End a process.', {
    pid,
    signal: optionalParameter(textParameter('Signal to send. Default: SIGTERM')),
  }),
  catalogueTool('openUrl', 'process-manager', "Open an address in the user's browser.", {
    url: textParameter('The address'),
  }),
  catalogueTool(
    'openPath',
    'process-manager',
    'Open a file or folder in the application that the system has for it.',
    {
      path: textParameter('Absolute path'),
    },
  ),
]);

export const clipboardTools = group('clipboard', [
  catalogueTool('readClipboardText', 'clipboard.readText', 'Read the text on the clipboard.'),
  catalogueTool('writeClipboardText', 'clipboard.writeText', 'Put text on the clipboard.', {
    text: textParameter('The text'),
  }),
  catalogueTool(
    'readClipboardImage',
    'clipboard.readImage',
    'Read the picture on the clipboard. Returns an image.',
  ),
]);

export const notificationTools = group('notifications', [
  catalogueTool('showNotification', 'notifications', 'Show a notification of the system.', {
    title: textParameter('Its title'),
    body: optionalParameter(textParameter('Its text')),
    urgency: optionalParameter(textParameter('normal, critical or low. Default: normal')),
  }),
  catalogueTool(
    'showAlert',
    'notifications',
    'Show a message box. Returns the button that the user pressed.',
    {
      title: optionalParameter(textParameter('Its title')),
      message: textParameter('Its text'),
      type: optionalParameter(textParameter('info, warning, error or question. Default: info')),
      buttons: optionalParameter(listParameter('Texts of the buttons. Default: OK')),
    },
  ),
  catalogueTool(
    'showInputDialog',
    'notifications',
    'Ask the user to accept a value in a box. They can take it as it is or cancel, not change it.',
    {
      title: optionalParameter(textParameter('Title of the box')),
      message: textParameter('What the value is for'),
      defaultValue: optionalParameter(textParameter('The value')),
    },
  ),
]);

export const networkTools = group('network', [
  catalogueTool(
    'checkConnectivity',
    'network',
    'Check whether this computer is on a network, and whether an address answers.',
    {
      url: optionalParameter(textParameter('The address to ask. Default: none')),
    },
  ),
  catalogueTool('resolveHost', 'network', 'Look up the addresses of a host name.', {
    hostname: textParameter('The host name'),
  }),
  catalogueTool(
    'getNetworkInterfaces',
    'network',
    'List the network connections of this computer with their addresses.',
  ),
]);
