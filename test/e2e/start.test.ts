import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

test('a new person meets the sign-in page, signs up, and is still there after a restart', async () => {
  const app = await launchApp();
  await app.page.getByRole('heading', { name: 'Welcome to Brimlet' }).waitFor();
  await app.screenshot('sign-in');

  // One data folder belongs to one app.
  await expect(launchApp({ home: app.home })).rejects.toThrow(
    /already running with the data folder .* Close it first/,
  );

  await app.signUp();
  await app.page.waitForURL('**/home');
  await app.quit();

  const again = await launchApp({ home: app.home });
  await again.page.waitForURL('**/home');
  await again.quit();
});

test('an app that can’t start says what to do and leaves nothing behind', async () => {
  const app = await launchApp();
  await app.quit();
  const start = (env: Record<string, string>) => launchApp({ home: app.home, env });
  await expect(start({ DESKTOP_BROWSER: '/bin/false' })).rejects.toThrow(
    /\/bin\/false, has ended\. Start the app again/,
  );
  const file = join(app.home, 'a-file');
  writeFileSync(file, '');
  await expect(start({ XDG_CONFIG_HOME: file })).rejects.toThrow(
    /can't write its data folder .* Make it writable/,
  );
});
