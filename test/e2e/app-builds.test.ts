/*
 * Takes a phone app and a desktop app through publishing, with a scripted npx in place of the real
 * build tools and shell scripts in place of Android's. The phone app is opened on a device, gets
 * its icon and keys, and is built, cancelled and built again. The desktop app becomes an installer
 * with a link that outlasts a reload. At the end a phone build is left unfinished while the app
 * quits, and a second launch on the same home must still know of it.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { fakeAgents, hang, write } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';

/**
 * Only a type: the functions that use this name run in the page, where the window provides it.
 */
declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

test('an owner takes an app to phones, from its name and icon to its build, and another to an installer', async () => {
  const files = mkdtempSync(join(tmpdir(), 'builds-'));
  const agents = fakeAgents({ only: ['npx'] });
  // The function writes its programs into the temporary folder and returns that folder, which so
  // becomes the Android SDK that the app sees.
  const app = await launchApp({ path: [agents.bin], env: { ANDROID_HOME: androidWithOnePhone(files) } });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.waitForURL(/\/home/);
  // Exact, because names here contain one another: "Publish" is also in "Publish the installer",
  // and "Connect" in "Connect…".
  const button = (name: string) => page.getByRole('button', { name, exact: true });

  const server = "require('http').createServer((_, r) => r.end('Cakes')).listen(process.env.PORT)";
  const scripts = JSON.stringify({ scripts: { dev: 'node server.js' } });
  await openApp(app, project, 'mobile', { 'package.json': scripts, 'server.js': server, 'eas.json': '{}' });
  await page.getByRole('tab', { name: 'On a phone' }).click();
  await button('Open').click();
  // The fake tools say Pixel_6, and the page shows the name with a space.
  await page.getByText('Your app is open on Pixel 6.').waitFor();

  await button('Publish').click();
  await page.getByRole('radio', { name: /^The store/ }).click();
  await button('Continue').click();
  const icon = join(files, 'icon.png');
  // Three channels mean an icon without transparency. The const keeps the 3 a literal, as sharp's
  // type wants it.
  const plain = { width: 512, height: 512, channels: 3 as const, background: '#a52' };
  await sharp({ create: plain }).toFile(icon);
  await page.getByLabel('Icon file').setInputFiles(icon);
  await page.getByText('The icon is ready for the store.').waitFor();
  await button('Continue').click();
  await button('Connect…').click();
  await page.getByLabel('Access token').fill('expo-token-of-ada');
  await button('Connect').click();
  const key = join(files, 'play.json');
  writeFileSync(key, '{}');
  await app.desktop.answerDialog({ paths: [key] });
  await page.getByRole('button', { name: /^Choose your Google/ }).click();
  await button('Use this key').click();
  agents.script('npx', ['Linked'], { when: 'init' });
  const built = 'https://expo.dev/accounts/ada/projects/cakes/builds/b-1';
  // Prints the build's address and then stays running, so that there is something to cancel.
  agents.script('npx', ['Compressing project files', `See ${built} `, hang()], { when: 'production' });
  await button('Build for Android').click();
  await page.getByText('Compressing project files').waitFor();
  await button('Cancel the build').click();
  // The id b-1 appears only in the address printed above, so the cancelling call shows that it was
  // read from there. Joining the arguments lets one search span the command and its id.
  const cancelled = () => agents.calls('npx').some(({ args }) => args.join(' ').includes('build:cancel b-1'));
  await expect.poll(cancelled).toBe(true);
  // The same command now ends by itself, so this build is handed in without being cancelled.
  agents.script('npx', ['Submitted'], { when: 'production' });
  await button('Build again').click();
  await page.getByText('Not finished yet').waitFor();
  await button('Back').click();
  await button('Back').click();
  const earlier = page.getByRole('region', { name: 'Earlier builds' }).getByRole('listitem');
  // The cancelled build and the one that was submitted.
  await expect.poll(() => earlier.count()).toBe(2);
  // Kept for coming back to the phone app after the desktop one, and once more after the restart.
  const phoneApp = page.url();

  await openApp(app, project, 'desktop', { 'electron-builder.yml': '' });
  await button('Publish').click();
  await page.getByRole('radio', { name: 'Windows' }).click();
  // The scripted build leaves a file behind, so there is an installer to publish.
  agents.script('npx', [write('release/Till.exe', 'x')], { when: '--win' });
  await button('Build for Windows').click();
  await button('Publish the installer').click();
  await page.getByText('Anyone with this link can download it.').waitFor();
  // The link is still there for whoever comes back.
  await page.reload();
  await button('Publish').click();
  await page.getByText('Anyone with this link can download it.').waitFor();
  // Left running while the page moves on to the other app.
  agents.script('npx', ['Packaging', hang()], { when: '--win' });
  await button('Build again').click();
  await page.getByText('Packaging').waitFor();
  // A phone app is built at Expo, also while nobody here follows it.
  await page.goto(phoneApp);
  await button('Publish').click();
  await page.getByRole('radio', { name: /^The store/ }).click();
  // The icon and the keys were given the first time, so going on twice is enough to reach the
  // build.
  await button('Continue').click();
  await button('Continue').click();
  agents.script('npx', [`See ${built} `, hang()], { when: 'production' });
  await button('Build again').click();
  await page.getByText(`See ${built}`).waitFor();
  // It fails when a build outlives the app.
  await app.quit();
  const again = await launchApp({ path: [agents.bin], home: app.home });
  // The new launch may have another origin, so only the path and query of the old address are kept
  // and put on the new one.
  await again.page.goto(new URL(phoneApp.slice(new URL(phoneApp).origin.length), again.page.url()).href);
  await again.page.getByRole('button', { name: 'Publish', exact: true }).click();
  await again.page.getByText(/goes on at Expo/).waitFor();
  await again.quit();
  agents.remove();
  rmSync(files, { recursive: true });
});

/**
 * Writes an emulator and an adb that know one running phone, and returns the folder they are in.
 * They are plain shell scripts, made executable so that they can be started like the real tools.
 */
function androidWithOnePhone(folder: string): string {
  const program = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), `#!/bin/sh\n${text}\n`);
    chmodSync(join(folder, path), 0o755);
  };
  // Matches all the arguments as one string: "devices" must stand alone, while the other two need
  // only be how the call ends. So "-s emulator-5554 emu avd name" prints Pixel_6. Anything else
  // prints nothing and succeeds. String.raw leaves \n and \t for printf to turn into breaks and
  // tabs.
  const running = String.raw`devices) printf 'List\nemulator-5554\tdevice\n' ;; *'avd name') echo Pixel_6 ;; *boot_completed) echo 1 ;;`;
  program('emulator/emulator', 'echo Pixel_6');
  program('platform-tools/adb', `case "$*" in ${running} esac`);
  return folder;
}

/** Makes an app whose folder has these files too, and shows its page. */
async function openApp({ page }: DrivenApp, projectId: string, type: string, files: Record<string, string>) {
  // The request is passed as an argument because the inner function runs in the page and can't see
  // this scope.
  const ask = (request: { path: string; body: object }): Promise<{ id: string; localPath: string }> =>
    page.evaluate(async (sent) => (await quarnApi.fetch(sent)).data as never, request);
  const { id } = await ask({ path: '/apps', body: { projectId, name: `My ${type} app`, type } });
  const place = { projectId, webAppId: id };
  const { localPath } = await ask({ path: '/app-folders/prepare', body: place });
  await ask({ path: '/app-folders/seed', body: { ...place, localPath, requireSource: true } });
  // Written after seeding, so that these win over a seeded file of the same name. No folders are
  // made here, so each name has to lie in one that exists.
  for (const [file, text] of Object.entries(files)) writeFileSync(join(localPath, file), text);
  await page.goto(new URL(`/quarn/studio?project=${projectId}&webApp=${id}`, page.url()).href);
}
