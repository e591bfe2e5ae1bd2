import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { StartRequests } from '@/common/channels/shell';
import { coreApiBaseUrl } from '@/common/service-urls.pure';
import { app, BrowserWindow, session } from '@/desktop/runtime';
import { answerPages, setPageChannels } from '@/system/page-channels';
import { AppWindows } from './app-window';
import { createPageChannels } from './channels/register';
import { enforceExternalPageServer } from './external-page-server';
import { MainWindow } from './main-window';
import { limitPages } from './page-permissions';
import { createPageServer } from './page-server';
import { PORT_CONFIG } from './ports';
import { pagesFolder } from './public-files';
import { Quit } from './quit';
import { ignoreRestartForMemory } from './restart-guard';
import { nameSaveDialogs } from './save-dialogs';
import type { Services } from './startup';

/** A page that loads for longer than this waits for something else. */
const PAGE_MS = 3_000;

const development = process.env.NODE_ENV === 'development' && !app.isPackaged;

if (isOnlyInstance()) start();

/** A second launch of the installed app hands over to the first, before it touches anything. */
function isOnlyInstance(): boolean {
  // A development run shares the lock's name: it would hand itself over to the installed app.
  if (!app.isPackaged) return true;
  if (!app.requestSingleInstanceLock()) {
    console.log('[Brimlet] Another instance is already running — handing over.');
    app.quit();
    return false;
  }
  return true;
}

function quitElsewhere(): void {
  if (process.platform !== 'darwin') app.quit();
}

function start(): void {
  // The pages read this variable and have no address of their own.
  process.env.BRIMLET_CORE_API_SERVICE_BASE_URL ||= coreApiBaseUrl();

  app.commandLine.appendSwitch('enable-experimental-web-platform-features');
  app.commandLine.appendSwitch('js-flags', '--max-old-space-size=512');
  app.commandLine.appendSwitch('renderer-process-limit', '4');
  // Chromium guards servers on this computer against pages, and previewed apps reload over one of them.
  app.commandLine.appendSwitch('disable-features', 'LocalNetworkAccessChecksWebSockets');
  const quit = new Quit();
  quit.quitWithStarter();

  if (development) ignoreRestartForMemory();
  const { requested: external } = enforceExternalPageServer(development);
  const pages = createPageServer({
    ...pagesFolder(development),
    development,
    external,
    // The first window is asked for in between, and needs no page server yet.
    after: app
      .whenReady()
      .then(() => nextTurn())
      .then(async () => (await import('./network')).takeWayOut()),
    port: PORT_CONFIG.nextServer,
  });
  if (development) {
    pages.ready.catch((error: Error) => {
      console.error(error.message);
      process.exitCode = 1;
      app.quit();
    });
  }
  setPageChannels(createPageChannels(pages.localhostUrl));
  const windows = new AppWindows(pages);
  const main = new MainWindow(windows, quit);
  main.registerMainWindowChannels();
  app.on('second-instance', () => {
    // Whoever starts the app wants to see it, also when it is about to end or has only small windows left.
    if (quit.isQuitting()) quit.startAgain();
    else if (main.getMainWindow()) main.showMainWindow();
    else if (app.isReady()) void main.createMainWindow();
  });

  let services: Services | undefined;
  quit.quitInOrder(
    () => services?.quitSteps() ?? [],
    () => main.mayLoseUnsaved(),
  );
  // On macOS an app stays without windows: a run in progress and an open question survive. Elsewhere
  // it ends with the last one that can be seen; small ones that are only hidden count for nothing.
  app.on('window-all-closed', quitElsewhere);
  windows.onWindowPutAway(() => {
    if (!main.getMainWindow() && !BrowserWindow.getAllWindows().some((window) => window.isVisible()))
      quitElsewhere();
  });
  app.on('activate', () => {
    const window = main.getMainWindow();
    // Whoever opens it once more starts no second one there.
    if (quit.isQuitting()) quit.startAgain();
    else if (!window) void main.createMainWindow();
    // While a small window shows, the system leaves this one in the Dock.
    else if (window.isMinimized()) main.showMainWindow();
  });
  const up = app.whenReady().then(async () => {
    limitPages(session.defaultSession, pages.localhostUrl);
    nameSaveDialogs(session.defaultSession);
    // Its scripts come through this process, which does nothing else until they are there.
    await Promise.race([main.createMainWindow(), sleep(PAGE_MS)]);
    const startup = await import('./startup');
    if (quit.isQuitting()) return;
    services = new startup.Services({ windows, quit, main });
    await services.start();
  });
  answerPages<StartRequests>({
    'shell:is-up': () => up,
  });
}
