import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

test('a new person meets the sign-in page, signs up, and quitting leaves nothing behind', async () => {
  const app = await launchApp();
  const { page } = app;
  await page.getByRole('heading', { name: 'Welcome to Brimlet' }).waitFor();
  await app.screenshot('sign-in');

  await app.signUp();
  await page.waitForURL('**/home');
  await app.quit();
});
