import { flag, group, list, number, optional, text, tool } from './define';

const x = number('Distance from the left edge of the screen, in pixels');
const y = number('Distance from the top edge of the screen, in pixels');
const keys = list(
  'Names of the keys that are pressed together, such as ["ctrl", "c"] or ["enter"]; at least one',
);

export const desktopControlTools = group('desktop-control', [
  tool('mouseClick', 'input-control', 'Click the mouse at a position on the screen.', {
    x,
    y,
    button: optional(text('left, right or middle. Default: left')),
    doubleClick: optional(flag('Whether to click twice. Default: false')),
  }),
  tool('mouseMove', 'input-control', 'Move the mouse pointer to a position on the screen.', { x, y }),
  tool('mouseDrag', 'input-control', 'Drag with the left mouse button from one position to another.', {
    startX: x,
    startY: y,
    endX: x,
    endY: y,
  }),
  tool('mouseScroll', 'input-control', 'Scroll at the position of the mouse pointer.', {
    direction: optional(text('up, down, left or right. Default: down')),
    amount: optional(number('How many steps. Default: 3')),
  }),
  tool('keyboardType', 'input-control', 'Type text into whatever has the keyboard focus.', {
    text: text('The text to type'),
  }),
  tool('keyboardPress', 'input-control', 'Press a key or a key combination.', { keys }),
  tool('keyboardHold', 'input-control', 'Hold keys down for a moment, then release them.', {
    keys,
    durationMs: optional(number('How long, in milliseconds. Default: 100')),
  }),
  tool('getCursorInfo', 'input-control', 'Get the position of the mouse pointer and the size of the screen.'),
  tool(
    'handleNativeFileDialog',
    'input-control',
    "Choose a file in the system's file dialog that is open now, such as after a click on an upload button.",
    { filePath: text('Absolute path of an existing file') },
  ),
  tool(
    'handleNativeFolderDialog',
    'input-control',
    "Choose a folder in the system's folder dialog that is open now.",
    { folderPath: text('Absolute path of an existing folder') },
  ),
  tool('isNativeDialogOpen', 'input-control', "Check whether one of the system's file dialogs is open."),
]);

const title = text("Part of the window's title, or a regular expression for it");

export const windowManagementTools = group('window-management', [
  tool(
    'getActiveWindow',
    'window-context',
    'Get the title, position and size of the window that has the focus.',
  ),
  tool(
    'listWindows',
    'window-context',
    'List the open windows with their titles, positions and displays. Use it to find the title that the other window tools take.',
  ),
  tool('focusWindow', 'window-context', 'Bring a window to the front and give it the focus.', { title }),
  tool('moveWindow', 'window-context', 'Move a window to a position on the screen.', { title, x, y }),
  tool('resizeWindow', 'window-context', 'Change the size of a window.', {
    title,
    width: number('New width in pixels'),
    height: number('New height in pixels'),
  }),
  tool('minimizeWindow', 'window-context', 'Minimize a window.', { title }),
  tool('restoreWindow', 'window-context', 'Bring back a minimized window.', { title }),
  tool(
    'captureWindowScreenshot',
    'window-context',
    'Take a screenshot of a single window. Returns a PNG image.',
    { title },
  ),
  tool(
    'focusAndCaptureWindow',
    'window-context',
    'Bring a window to the front, then take a screenshot of it. Returns a PNG image.',
    { title },
  ),
  tool(
    'listBrowserTabs',
    'window-context',
    "List the tabs of the user's own browsers with title and URL. Windows tells only the active tab of each browser.",
    { browser: optional(text("Part of a browser's name, to list only its tabs")) },
  ),
  tool('launchApp', 'window-context', 'Start an application, or bring it to the front if it runs.', {
    name: text('Name of the application'),
  }),
  tool('quitApp', 'window-context', 'Ask an application to quit.', { name: text('Name of the application') }),
  tool('listApps', 'window-context', 'List running applications. Requires peekaboo on macOS.'),
]);

export const screenDisplayTools = group('screen-display', [
  tool('takeScreenshot', 'screen-capture', 'Take a screenshot of a whole display. Returns an image.', {
    displayId: optional(number('Id of the display, from listDisplays. Default: the primary display')),
  }),
  tool('captureRegion', 'screen-capture', 'Take a screenshot of a part of the screen. Returns a PNG image.', {
    x,
    y,
    width: number('Width in pixels'),
    height: number('Height in pixels'),
  }),
  tool('getScreenSize', 'screen-capture', 'Get the size and scale factor of the primary display.'),
  tool('listDisplays', 'screen-capture', 'List the connected displays with their ids, positions and sizes.'),
  tool('getPixelColor', 'screen-capture', 'Get the colour of a single pixel on the screen.', { x, y }),
  tool(
    'seeScreen',
    'screen-capture',
    'Capture an annotated screenshot with UI element refs. macOS uses peekaboo (vision), Windows uses UI Automation tree. Returns image data + clickable element refs.',
  ),
  {
    ...tool('clickOnRef', 'input-control', 'Click on an element that seeScreen has found.', {
      ref: text('Reference of the element from seeScreen, such as e1 or w3'),
    }),
    category: 'desktop-control',
  },
]);
