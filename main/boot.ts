import { mkdirSync } from 'node:fs';
import modules from 'node:module';
import { join } from 'node:path';
import { app, dialog } from '@/desktop/runtime';
import { appId } from '@/package.json';
import { DEV_ONLY_ENV } from '@/system/dev-only-env';
import { appImage, keepAppImageToItself, startAnewOnX11 } from './app-image';
import { installMainProcessErrorHandlers } from './error-net';

/** Loaded before every other module: start-up fails as readily as later work. */
installMainProcessErrorHandlers({
  // Before the application is ready no box can be shown, and the log line is the whole report.
  presentFatal: (title, message) => app.isReady() && dialog.showErrorBox(title, message),
});

keepAppImageToItself();
startAnewOnX11();

if (app.isPackaged) {
  for (const name of DEV_ONLY_ENV) delete process.env[name];
  // Developers have one of their own in their terminal. It is meant for what they build.
  (process.env as NodeJS.Dict<string>).NODE_ENV = 'production';
  // Windows puts the window under the icon of the shortcut that has the same ID.
  app.setAppUserModelId(appId);
} else takeOwnFolder();

/** Beside the installed app: of two in one folder, the second loses its cookies, and with them its sign-in. */
function takeOwnFolder(): void {
  const folder = join(app.getPath('appData'), `${app.getName()} from sources`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    app.setPath('userData', folder);
  } catch {
    // Whoever writes there next says what is wrong with it.
  }
}

// The runtime shows packed applications as folders, and then can neither copy nor delete them. Agents build some.
process.noAsar = true;

/**
 * What loads from here on is compiled only once, not at every start. Older runtimes can't keep it, and an AppImage runs from
 * another folder each time, so that it would keep everything anew.
 */
const { enableCompileCache } = modules as { enableCompileCache?(folder: string): unknown };
if (!appImage()) enableCompileCache?.(join(app.getPath('userData'), 'compiled'));

// What is opened from the Dock is told no language. Terminals then garble every letter beyond ASCII, and some tools refuse
// to work.
if (process.platform === 'darwin') process.env.LANG ||= 'en_US.UTF-8';

process.env.ELECTRON_DISABLE_SECURITY_WARNINGS = 'true';
if (process.env.NODE_ENV === 'development') process.env.ELECTRON_ENABLE_LOGGING = 'true';
