import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { StartRequests } from '@/common/channels/shell';
import { coreApiBaseUrl } from '@/common/service-urls.pure';
import { app, BrowserWindow } from '@/desktop/runtime';
import { answerPages, setPageChannels } from '@/system/page-channels';
import { onWindowPutAway, servePagesFrom } from './app-window';
import { createPageChannels } from './channels/register';
import { enforceExternalPageServer } from './external-page-server';
import {
  createMainWindow,
  getMainWindow,
  mayLoseUnsaved,
  registerMainWindowChannels,
  showMainWindow,
} from './main-window';
import { createPageServer } from './page-server';
import { PORT_CONFIG } from './ports';
import { pagesFolder } from './public-files';
import { isQuitting, quitInOrder, quitWithStarter } from './quit';
import { ignoreRestartForMemory } from './restart-guard';
import type * as startup from './startup';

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
  app.on('second-instance', showMainWindow);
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
  quitWithStarter();

  if (development) ignoreRestartForMemory();
  const { requested: external } = enforceExternalPageServer(development);
  const pages = createPageServer({
    ...pagesFolder(development),
    development,
    external,
    // The first window is asked for in between, and needs no page server yet.
    after: app.whenReady().then(() => nextTurn()),
    port: PORT_CONFIG.nextServer,
  });
  if (development) {
    pages.ready.catch((error: Error) => {
      console.error(error.message);
      process.exitCode = 1;
      app.quit();
    });
  }
  servePagesFrom(pages);
  setPageChannels(createPageChannels(pages.localhostUrl));
  registerMainWindowChannels();

  let services: typeof startup | undefined;
  quitInOrder(() => services?.quitSteps() ?? [], mayLoseUnsaved);
  // On macOS an app stays without windows: a run in progress and an open question survive. Elsewhere
  // it ends with the last one that can be seen; small ones that are only hidden count for nothing.
  app.on('window-all-closed', quitElsewhere);
  onWindowPutAway(() => {
    if (!getMainWindow() && !BrowserWindow.getAllWindows().some((window) => window.isVisible()))
      quitElsewhere();
  });
  app.on('activate', () => {
    if (!getMainWindow()) void createMainWindow(pages.localhostUrl);
  });
  const up = app.whenReady().then(async () => {
    // Its scripts come through this process, which does nothing else until they are there.
    await Promise.race([createMainWindow(pages.localhostUrl), sleep(PAGE_MS)]);
    const loaded = await import('./startup');
    if (isQuitting()) return;
    services = loaded;
    await services.startServices(pages.localhostUrl);
  });
  answerPages<StartRequests>({
    'shell:is-up': () => up,
  });
}
