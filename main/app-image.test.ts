/*
 * Gives `keepAppImageToItself` the same variables twice, with the program lying outside the
 * mounted folder and then inside it, and compares what is left of them.
 */
import { expect, test } from 'vitest';
import { keepAppImageToItself } from './app-image';

test('what an AppImage sets for itself reaches no program that an agent starts', () => {
  const folder = '/tmp/.mount_BrimleX1';
  const env = {
    APPIMAGE: '/home/ada/Brimlet.AppImage',
    APPDIR: folder,
    ARGV0: './Brimlet.AppImage',
    PATH: `${folder}:${folder}/usr/sbin:/usr/bin:/bin`,
    LD_LIBRARY_PATH: `${folder}/usr/lib`,
  };
  // The variables were inherited from another AppImage, as `execPath` shows, so nothing may
  // change.
  const inTerminalOfAnother = { env: { ...env }, argv: [], execPath: '/opt/Brimlet/brimlet' };
  keepAppImageToItself(inTerminalOfAnother);
  expect(inTerminalOfAnother.env).toEqual(env);

  const own = { env: { ...env }, argv: [], execPath: `${folder}/brimlet` };
  // `PATH` loses its two entries inside the folder, and `LD_LIBRARY_PATH`, left with none, is
  // deleted.
  keepAppImageToItself(own);
  // The updater replaces the file that it names.
  expect(own.env).toEqual({ APPIMAGE: env.APPIMAGE, APPDIR: folder, PATH: '/usr/bin:/bin' });
});
