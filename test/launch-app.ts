/**
 * Starts the whole app for a test, as a person would meet it: an empty home folder, a cloud of its
 * own, and every window as a Playwright page.
 *
 *     const app = await launchApp();
 *     await app.signUp();                                  // an account, signed in, first project open
 *     await app.page.getByRole('button', { name: 'New task' }).click();
 *     await app.menu('Daemon', 'Open Daemon Monitor');     // menus, tray and shortcuts can be pressed
 *     app.desktop.answerDialog({ paths: ['/tmp/a.png'] }); // the next or the open box or picker
 *     const deck = await app.window('/command-deck');      // waits for that window
 *     await app.screenshot('deck', deck);                  // dist/screenshots/deck.png
 *     await app.quit();                                    // fails if any process is left
 *
 * `launchApp` ends the app by itself after the last test of the file if the test didn't. When the test fails, it
 * prints what the windows showed at that moment.
 *
 * The first run after a change to the pages builds them. To take another build as it is, name it:
 * `BRIMLET_PAGES=dist/pages/<name> npx vitest run --project e2e test/e2e/shell.test.ts`.
 */
import { afterAll, onTestFailed } from 'vitest';
import { type DrivenApp, type LaunchOptions, startApp } from './app-driver';

export type { DrivenApp, LaunchOptions };

const running = new Set<DrivenApp>();
afterAll(async () => {
  await Promise.all([...running].map((app) => app.stop()));
});

export async function launchApp(options?: LaunchOptions): Promise<DrivenApp> {
  const app = await startApp(options);
  running.add(app);
  onTestFailed(async ({ task }) => {
    console.error(await app.describe(`failed ${task.name}`));
  });
  return app;
}
