/*
 * Asks electron-builder for the targets of Windows, macOS and Linux on x64 and arm64, and gathers
 * the file name that each one announces, without packing an app. The spy on
 * emitArtifactBuildStarted notes the name and throws, which ends that build. One list serves all
 * rounds of both loops, so names are compared across systems and processors too.
 */
import { basename } from 'node:path';
import { AppInfo, Arch, Packager, Platform, type Target, type WinPackager } from 'electron-builder';
import { afterEach, expect, test, vi } from 'vitest';

afterEach(() => {
  vi.unstubAllEnvs();
});

interface Helpers {
  createHelper(platform: Platform): Promise<WinPackager>;
}

/**
 * Compared by identity below, so a build that fails for another reason fails the test.
 */
const NAMED = new Error('Only its name is wanted.');

test('no two installers of a release have the same name, whatever system and processor they are for', async () => {
  vi.stubEnv('BRIMLET_RELEASES_URL', 'https://releases.invalid');
  const packager = new Packager({ config: 'electron-builder.config.mjs' });
  await packager.validateConfig();
  Object.assign(packager, { _appInfo: new AppInfo(packager, null) });
  const names: string[] = [];
  vi.spyOn(packager, 'emitArtifactBuildStarted').mockImplementation(async ({ file }) => {
    names.push(basename(file));
    throw NAMED;
  });
  for (const platform of [Platform.WINDOWS, Platform.MAC, Platform.LINUX]) {
    // Private, but nothing else makes a system's targets without packing it first.
    const system = await (packager as unknown as Helpers).createHelper(platform);
    // The setting may be one target or a list; flat makes a list of both.
    const wanted = [system.platformSpecificBuildOptions.target].flat().map(String);
    for (const arch of [Arch.x64, Arch.arm64]) {
      const targets: Target[] = [];
      const make = (_: string, maker: (folder: string) => Target) => targets.push(maker('release'));
      system.createTargets(
        wanted.map((name) => name.toLowerCase()),
        make,
      );
      // A target that wasn't made would announce no name and go unnoticed.
      expect(targets).toHaveLength(wanted.length);
      for (const target of targets) {
        const build = async () => {
          await target.build('unpacked', arch);
          await target.finishBuild();
        };
        await expect(build()).rejects.toBe(NAMED);
        // Some begin to write as soon as they are made.
        await Promise.all(Object.values(target));
      }
    }
  }
  await packager.tempDirManager.cleanup();
  // A set drops repeats: three names with two alike leave 2 against 3, and the message lists them
  // all.
  expect(new Set(names).size, names.join('\n')).toBe(names.length);
});
