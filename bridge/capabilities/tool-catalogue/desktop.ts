import {
  catalogueTool,
  flagParameter,
  group,
  listParameter,
  numberParameter,
  optionalParameter,
  textParameter,
} from './define';

const x = numberParameter('Distance from the left edge of the screen, in pixels');
const y = numberParameter('Distance from the top edge of the screen, in pixels');
const keys = listParameter(
  'Names of the keys that are pressed together, such as ["ctrl", "c"] or ["enter"]; at least one',
);

export const desktopControlTools = group('desktop-control', [
  catalogueTool('mouseClick', 'input-control', 'Click the mouse at a position on the screen.', {
    x,
    y,
    button: optionalParameter(textParameter('left, right or middle. Default: left')),
    doubleClick: optionalParameter(flagParameter('Whether to click twice. Default: false')),
  }),
  catalogueTool('mouseMove', 'input-control', 'Move the mouse pointer to a position on the screen.', {
    x,
    y,
  }),
  catalogueTool(
    'mouseDrag',
    'input-control',
    'Drag with the left mouse button from one position to another.',
    {
      startX: x,
      startY: y,
      endX: x,
      endY: y,
    },
  ),
  catalogueTool('mouseScroll', 'input-control', 'Scroll at the position of the mouse pointer.', {
    direction: optionalParameter(textParameter('up, down, left or right. Default: down')),
    amount: optionalParameter(numberParameter('How many steps. Default: 3')),
  }),
  catalogueTool('keyboardType', 'input-control', 'Type text into whatever has the keyboard focus.', {
    text: textParameter('The text to type'),
  }),
  catalogueTool('keyboardPress', 'input-control', 'Press a key or a key combination.', { keys }),
  catalogueTool('keyboardHold', 'input-control', 'Hold keys down for a moment, then release them.', {
    keys,
    durationMs: optionalParameter(numberParameter('How long, in milliseconds. Default: 100')),
  }),
  catalogueTool(
    'getCursorInfo',
    'input-control',
    'Get the position of the mouse pointer and the size of the screen.',
  ),
  catalogueTool(
    'handleNativeFileDialog',
    'input-control',
    "Choose a file in the system's file dialog that is open now, such as after a click on an upload button.",
    { filePath: textParameter('Absolute path of an existing file') },
  ),
  catalogueTool(
    'handleNativeFolderDialog',
    'input-control',
    "Choose a folder in the system's folder dialog that is open now.",
    { folderPath: textParameter('Absolute path of an existing folder') },
  ),
  catalogueTool(
    'isNativeDialogOpen',
    'input-control',
    "Check whether one of the system's file dialogs is open.",
  ),
]);

const title = textParameter("Part of the window's title, or a regular expression for it");

export const windowManagementTools = group('window-management', [
  catalogueTool(
    'getActiveWindow',
    'window-context',
    'Get the title, position and size of the window that has the focus.',
  ),
  catalogueTool(
    'listWindows',
    'window-context',
    'List the open windows with their titles, positions and displays. Use it to find the title that the other window tools take.',
  ),
  catalogueTool('focusWindow', 'window-context', 'Bring a window to the front and give it the focus.', {
    title,
  }),
  catalogueTool('moveWindow', 'window-context', 'Move a window to a position on the screen.', {
    title,
    x,
    y,
  }),
  catalogueTool('resizeWindow', 'window-context', 'Change the size of a window.', {
    title,
    width: numberParameter('New width in pixels'),
    height: numberParameter('New height in pixels'),
  }),
  catalogueTool('minimizeWindow', 'window-context', 'Minimize a window.', { title }),
  catalogueTool('restoreWindow', 'window-context', 'Bring back a minimized window.', { title }),
  catalogueTool(
    'captureWindowScreenshot',
    'window-context',
    'Take a screenshot of a single window. Returns a PNG image.',
    { title },
  ),
  catalogueTool(
    'focusAndCaptureWindow',
    'window-context',
    'Bring a window to the front, then take a screenshot of it. Returns a PNG image.',
    { title },
  ),
  catalogueTool(
    'listBrowserTabs',
    'window-context',
    "List the tabs of the user's own browsers with title and URL. Windows tells only the active tab of each browser.",
    { browser: optionalParameter(textParameter("Part of a browser's name, to list only its tabs")) },
  ),
  catalogueTool('launchApp', 'window-context', 'Start an application, or bring it to the front if it runs.', {
    name: textParameter('Name of the application'),
  }),
  catalogueTool('quitApp', 'window-context', 'Ask an application to quit.', {
    name: textParameter('Name of the application'),
  }),
  catalogueTool('listApps', 'window-context', 'List running applications. Requires peekaboo on macOS.'),
]);

export const screenDisplayTools = group('screen-display', [
  catalogueTool(
    'takeScreenshot',
    'screen-capture',
    'Take a screenshot of a whole display. Returns an image.',
    {
      displayId: optionalParameter(
        numberParameter('Id of the display, from listDisplays. Default: the primary display'),
      ),
    },
  ),
  catalogueTool(
    'captureRegion',
    'screen-capture',
    'Take a screenshot of a part of the screen. Returns a PNG image.',
    {
      x,
      y,
      width: numberParameter('Width in pixels'),
      height: numberParameter('Height in pixels'),
    },
  ),
  catalogueTool('getScreenSize', 'screen-capture', 'Get the size and scale factor of the primary display.'),
  catalogueTool(
    'listDisplays',
    'screen-capture',
    'List the connected displays with their ids, positions and sizes.',
  ),
  catalogueTool('getPixelColor', 'screen-capture', 'Get the colour of a single pixel on the screen.', {
    x,
    y,
  }),
  catalogueTool(
    'seeScreen',
    'screen-capture',
    'Capture an annotated screenshot with UI element refs. macOS uses peekaboo (vision), Windows uses UI Automation tree. Returns image data + clickable element refs.',
  ),
  {
    ...catalogueTool('clickOnRef', 'input-control', 'Click on an element that seeScreen has found.', {
      ref: textParameter('Reference of the element from seeScreen, such as e1 or w3'),
    }),
    category: 'desktop-control',
  },
]);
