/*
 * Feeds hand-written settings, image bytes and tool output to the helpers behind phone builds, and
 * compares what they make of them. The groups follow the work itself: an app's settings and icon,
 * what Expo's tool prints, and the simulators and emulators of this computer. Each test stands
 * alone; the fixtures they share are spread into new objects and not changed.
 */
import { describe, expect, test } from 'vitest';
import { suggestBundleId } from '@/common/apps/mobile-identifier.pure';
import { iconProblems, readImageFacts } from './app-icon';
import {
  configureCommands,
  extractAccountChoices,
  extractUpdateGroupId,
  lastMeaningfulLine,
  parseWhoami,
} from './eas-cli';
import {
  applyPatch,
  ensureDevelopmentBuildProfile,
  ensureOwnSlug,
  ensureStoreBuildProfiles,
  expoProblem,
  missingForBuild,
  readExpoConfig,
  runtimeVersionOf,
} from './expo-app-config';
import { pickRelease, projectSdkVersion } from './expo-go';
import {
  isSupportedSimUrl,
  lastLine,
  loopbackPortOf,
  parseAdbEmulators,
  parseAvds,
  parseSimctlDevices,
  sortDevices,
} from './simulator-parse.pure';

/**
 * Has a name, a slug and a version but no identifier and no icon, so the tests can tell a
 * starter's defaults from what an owner chose.
 */
const STARTER = {
  expo: { name: 'Mobile starter', slug: 'mobile-starter', version: '1.0.0', plugins: ['expo-router'] },
};

describe('the settings of a phone app', () => {
  test('a new app lacks what only its owner knows, and keeps everything else when that is given', () => {
    expect(missingForBuild(readExpoConfig(STARTER), 'ios')).toEqual(['a bundle identifier', 'an app icon']);
    // With nothing but an empty package given, four things are asked for, against two for the
    // starter: an empty string doesn't count as an answer.
    expect(missingForBuild(readExpoConfig({ android: { package: '' } }), 'android')).toHaveLength(4);
    // Stands for settings somebody made by hand. The patch adds to both levels, so a merge that
    // replaced `android` or `adaptiveIcon` whole would lose them.
    const android = { adaptiveIcon: { backgroundColor: '#fff' }, permissions: ['CAMERA'] };
    const patch = { name: 'Shop TH', bundleId: 'app.shop.th', icon: './assets/icon.png' };
    // One value can land in several places: the bundle id goes to both platforms, and the icon
    // also becomes Android's foreground image. The starter's slug gives way to one made from the
    // new name, "Shop TH" to "shop-th".
    const changed = applyPatch({ expo: { ...STARTER.expo, android } }, patch);
    expect(changed).toEqual({
      expo: {
        ...STARTER.expo,
        name: 'Shop TH',
        slug: 'shop-th',
        icon: './assets/icon.png',
        ios: { bundleIdentifier: 'app.shop.th' },
        android: {
          adaptiveIcon: { backgroundColor: '#fff', foregroundImage: './assets/icon.png' },
          permissions: ['CAMERA'],
          package: 'app.shop.th',
        },
      },
    });
    expect(missingForBuild(readExpoConfig(changed), 'ios')).toEqual([]);
    // A slug that isn't the starter's survives a change of name, and settings without an `expo`
    // wrapper don't gain one.
    expect(applyPatch({ name: 'Bare', slug: 'chosen' }, { name: 'Other' })).toEqual({
      name: 'Other',
      slug: 'chosen',
    });
  });

  test.each([
    [{ name: 'Shop', version: '1.0.0', bundleId: 'app.shop.th' }, undefined],
    [{ name: ' ' }, /needs a name/],
    [{ version: '1.0' }, /three numbers/],
    [{ bundleId: 'shop' }, /reverse-DNS/],
    [{ bundleId: '9shop.th' }, /reverse-DNS/],
    [{ bundleId: suggestBundleId('7 Cakes', '3f2a-90') }, undefined],
    [{ bundleId: suggestBundleId('ร้าน', '12345678-9') }, undefined],
  ])('%o can be saved, or tells why not', (patch, problem) => {
    // A row without a problem must give the empty string, which is what `/^$/` demands; an
    // unexpected message fails there just as a missing one fails in the other rows.
    expect(expoProblem(patch) ?? '').toMatch(problem ?? /^$/);
  });

  test('two apps never share one project at Expo', () => {
    // Settings without a slug of their own keep "mobile-starter", so those cases show what happens
    // to a slug nobody chose.
    const slugOf = (settings: object, id: string, taken: string[] = []) =>
      readExpoConfig(ensureOwnSlug({ expo: { ...STARTER.expo, ...settings } }, id, taken)).slug;
    const cakes = { name: 'Cakes', slug: 'cakes' };
    const slugs = [
      slugOf({ name: 'Cakes' }, '1a2b-3c4d-5e'),
      slugOf(cakes, '2a2b-3c4d-5e', ['cakes']),
      slugOf({ name: 'ร้านเค้ก' }, '3a2b-3c4d-5e'),
      slugOf({ name: 'ร้าน', slug: 'app' }, '4a2b-3c4d-5e'),
    ];
    // The suffix is the first eight characters of the id without its dashes: "1a2b-3c4d-5e" gives
    // "1a2b3c4d". It is added to the starter's slug, to one already taken and to a plain "app",
    // which is also what a Thai name comes down to.
    expect(slugs).toEqual(['cakes-1a2b3c4d', 'cakes-2a2b3c4d', 'app-3a2b3c4d', 'app-4a2b3c4d']);
    const linked = { expo: { ...STARTER.expo, extra: { eas: { projectId: 'p' } } } };
    // `toBe` asks for the very same object, not an equal one. `ownSlug` compares by identity to
    // decide whether `app.json` has to be written at all.
    for (const settled of [linked, cakes]) expect(ensureOwnSlug(settled, '1', ['other'])).toBe(settled);
  });

  test('a build finds its profile, and what somebody tuned stays', () => {
    const made = ensureStoreBuildProfiles({ cli: { version: '>= 5' } });
    expect(made).toMatchObject({
      cli: { version: '>= 5', appVersionSource: 'remote' },
      build: { preview: { distribution: 'internal' }, production: { autoIncrement: true } },
      submit: { production: { ios: { ascApiKeyIssuerId: '$EXPO_ASC_KEY_ISSUER_ID' } } },
    });
    // Preparing runs before every store build, so a second pass over its own result must change
    // nothing.
    expect(ensureStoreBuildProfiles(made)).toEqual(made);
    // Both values differ from what would be filled in, so overwriting either of them would show.
    const own = { build: { production: { autoIncrement: false }, development: { channel: 'mine' } } };
    expect(ensureStoreBuildProfiles(own).build).toMatchObject(own.build);
    expect(ensureDevelopmentBuildProfile(own)).toEqual(own);
    // What is sent to the test app must never reach customers.
    expect(ensureDevelopmentBuildProfile(made).build).toMatchObject({
      development: { channel: 'development' },
    });
  });

  test.each([
    [{ version: '1.0.1', runtimeVersion: { policy: 'appVersion' } }, '1.0.1'],
    [{ runtimeVersion: 'exposdk:54.0.0' }, 'exposdk:54.0.0'],
    [{ version: '1.0.0', runtimeVersion: { policy: 'fingerprint' } }, null],
    [{ version: '1.0.0' }, null],
  ])('%o runs updates of %s', (settings, runtime) => {
    // An update's runtime is known only where the settings spell it out: as a literal, or as the
    // app's version under the `appVersion` policy. A fingerprint is worked out from the project,
    // so it gives null, as does having no setting.
    expect(runtimeVersionOf(readExpoConfig(settings))).toBe(runtime);
  });
});

test('an icon is refused for what its store would refuse it', () => {
  // Just enough of a PNG to be read: 8 bytes of signature, 4 of length and 4 of chunk type put the
  // width at 16 and the height at 20, and the colour type follows at 25.
  const png = (width: number, height: number, colours = 2) => {
    const bytes = Buffer.alloc(26);
    bytes.write('\x89PNG\r\n\x1a\n', 'latin1');
    bytes.writeUInt32BE(width, 16);
    bytes.writeUInt32BE(height, 20);
    bytes[25] = colours;
    return bytes;
  };
  // An application segment, then the frame with height and width.
  const jpeg = Buffer.from('ffd8ffe000040000ffc0001108040004000300000000', 'hex');
  const codes = (bytes: Buffer, platform: 'ios' | 'android') =>
    iconProblems(readImageFacts(bytes), platform).map(({ code }) => code);
  expect(codes(png(1024, 1024), 'ios')).toEqual([]);
  expect(codes(png(1024, 1024, 6), 'ios')).toEqual(['has_alpha']);
  // Here the colour type alone doesn't tell of transparency; a `tRNS` chunk further on does. The 7
  // bytes complete the header chunk, so that the next one begins at 33.
  const palette = Buffer.concat([
    png(1024, 1024, 3),
    Buffer.alloc(7),
    Buffer.from('\0\0\0\x01tRNS\0', 'latin1'),
  ]);
  // Gives the header chunk its real length, so that walking the chunks works: 8 + 4 + 4 + 13 + 4 =
  // 33, where `tRNS` begins.
  palette.writeUInt32BE(13, 8);
  expect(codes(palette, 'ios')).toEqual(['has_alpha']);
  // The same size is refused for iOS on the next line, and transparency was refused there above:
  // the rules belong to the store, not to the picture.
  expect(codes(png(512, 512, 6), 'android')).toEqual([]);
  expect(codes(png(512, 512), 'ios')).toEqual(['too_small']);
  // Both sides are also below the 1024 that passes, yet only the shape is reported.
  expect(codes(png(600, 400), 'ios')).toEqual(['not_square']);
  expect(codes(jpeg, 'ios')).toEqual(['not_png']);
  expect(codes(Buffer.from('<svg>'), 'android')).toEqual(['unreadable']);
});

describe('what Expo’s tool says', () => {
  test('the reason of a failure stands above the line that only names the command', () => {
    const output = '⠋ Building\n\x1b[31mGradle ran out of memory\x1b[39m\n    Error: build command failed.\n';
    expect(lastMeaningfulLine(output)).toBe('Gradle ran out of memory');
    // The general line is skipped only while something better exists; alone, it is still the
    // answer.
    expect(lastMeaningfulLine('Error: build command failed.')).toBe('Error: build command failed.');
    // A line that reports success is no reason. Undefined lets `runChain` fall back to the exit
    // code.
    expect(lastMeaningfulLine('✔ Done\n')).toBeUndefined();
    const log = 'npm error A complete log of this run can be found in: /tmp/a.log';
    // The pointer to the log is passed over, and a failed name lookup is put into words an owner
    // can act on. Other npm errors, as in the next case, stay as they were printed.
    expect(lastMeaningfulLine(`npm error code ENOTFOUND\nnpm error errno ENOTFOUND\n${log}`)).toMatch(
      /build tool couldn’t be downloaded.*connection/,
    );
    expect(lastMeaningfulLine(`npm error No such package\n${log}`)).toBe('npm error No such package');
    expect(parseWhoami('★ A new version is there\n\x1b[32mjane.doe-1\x1b[39m\n')).toBe('jane.doe-1');
    // The note in brackets is cut off, and the mail address below isn't taken for the name.
    expect(parseWhoami('jane (authenticated using EXPO_TOKEN)\njane@cakes.test\n')).toBe('jane');
    expect(parseWhoami('Not logged in')).toBeUndefined();
    const refusal =
      'You must say which.\nAccounts you can create projects in: jane, cakes\nError: init command failed.';
    expect(extractAccountChoices(refusal)).toEqual(['jane', 'cakes']);
    // Undefined and not an empty list, so that a failure of another kind doesn't look like a
    // choice to be made.
    expect(extractAccountChoices('Error: update:configure command failed.')).toBeUndefined();
  });

  test.each([
    ['{"first_update_group_id":"g1"}', 'g1'],
    ['[{"id":"u","group":"g1"},{"group":"g2"}]', 'g1'],
    ['{"updates_json":"[{\\"group\\":\\"g1\\"}]","id":"no"}', 'g1'],
    ['{"id":"g1"}', 'g1'],
    ['Published!', undefined],
    ['', undefined],
  ])('an update told as %s is %s', (stdout, group) => {
    // The shapes differ, and a group goes before an id: the second row has both and gives "g1",
    // not "u". In the third, the list is JSON inside a JSON string. A lone id is taken when there
    // is nothing else.
    expect(extractUpdateGroupId(stdout)).toBe(group);
  });

  test('the account is named to the one command that takes it', () => {
    const chain = configureCommands({ missing: ['expo-updates'], linked: false, account: 'cakes' });
    expect(chain.map((command) => command.join(' '))).toEqual([
      'expo install expo-updates',
      'eas-cli init --non-interactive --force --account cakes',
      'eas-cli update:configure --non-interactive',
    ]);
    // A linked app skips `init`, the only command that takes an account, so the given one goes
    // unused.
    expect(configureCommands({ missing: [], linked: true, account: 'cakes' })).toHaveLength(1);
  });
});

describe('the phones of this computer', () => {
  const device = (udid: string, state = 'Shutdown', more = {}) => ({
    udid,
    name: `iPhone ${udid}`,
    state,
    ...more,
  });

  test('those that can start are found, and the one that runs goes first', () => {
    const prefix = 'com.apple.CoreSimulator.SimRuntime';
    // The state applies to the "old" phone alone, so the two calls differ in nothing but whether
    // that one runs.
    const listed = (state: string) =>
      parseSimctlDevices(
        JSON.stringify({
          devices: {
            [`${prefix}.iOS-16-4`]: [device('old', state)],
            [`${prefix}.iOS-17-4`]: [device('new'), device('gone', 'Shutdown', { isAvailable: false })],
            [`${prefix}.watchOS-10-0`]: [device('watch')],
          },
        }),
      ).map(({ id, runtime }) => [id, runtime]);
    // The newer system comes first although it is listed second. The unavailable phone and the
    // watch are left out.
    expect(listed('Shutdown')).toEqual([
      ['new', 'iOS 17.4'],
      ['old', 'iOS 16.4'],
    ]);
    expect(listed('Booted')[0]).toEqual(['old', 'iOS 16.4']);
    expect(parseSimctlDevices('no JSON')).toEqual([]);
    const named = (name: string, booted = false) => ({ id: name, name, booted });
    const order = sortDevices([named('iPad Air'), named('iPhone 17'), named('iPad mini', true)]);
    // Running beats kind, so the iPad mini leads; among those that are off, an iPhone goes before
    // an iPad.
    expect(order.map(({ name }) => name)).toEqual(['iPad mini', 'iPhone 17', 'iPad Air']);
  });

  test('messages and phones on a cable are no emulators', () => {
    expect(parseAvds('INFO    | Storing crashdata in: /tmp/x/\nPixel_6\nPixel_Tablet\n')).toEqual([
      'Pixel_6',
      'Pixel_Tablet',
    ]);
    const list = 'List of devices attached\nemulator-5554\tdevice\nemulator-5556\toffline\nR58M\tdevice\n';
    // One emulator is dropped for being offline, and "R58M" although it is ready, because its
    // serial isn't an emulator's.
    expect(parseAdbEmulators(list)).toEqual(['emulator-5554']);
    const failure =
      'Something went wrong.\nWARNING: The SDK Manager CLI tool is deprecated.\nTo learn more about it see https://x.test\n';
    // The last lines here are a warning and a pointer to more reading; `reasonOf` would otherwise
    // show one of them as the reason.
    expect(lastLine(failure)).toBe('Something went wrong.');
  });

  test.each([
    ['http://127.0.0.1:8081', true, 8081],
    ['exp://localhost:19000', true, 19000],
    ['exp://192.168.1.5:8081', true, undefined],
    ['https://shop.example', true, undefined],
    ['file:///etc/passwd', false, undefined],
    ['not a url', false, undefined],
  ])('%s opens: %s, through port %s', (url, opens, port) => {
    // A port is given only for this computer's own addresses, which `openOnAndroid` has to forward
    // into the emulator. Text that is no URL must answer false and undefined rather than throw.
    expect([isSupportedSimUrl(url), loopbackPortOf(url)]).toEqual([opens, port]);
  });

  test('Expo Go is chosen by the version of the project', () => {
    const client = (version: string) => ({
      iosClientUrl: `https://x.test/${version}`,
      iosClientVersion: version,
    });
    // The entry for 52.0.0 is there but names no client, so finding a version in the list isn't
    // enough.
    const data = {
      expoGoSdkVersion: '57.0.0',
      sdkVersions: { '54.0.0': client('54.0.7'), '57.0.0': client('57.1.0'), '52.0.0': {} },
    };
    const chosen = (sdk?: string) => pickRelease({ data }, 'ios', sdk);
    expect(chosen('54.0.0')).toMatchObject({ clientVersion: '54.0.7', matchedProjectSdk: true });
    // Both cases fall back to the release named by `expoGoSdkVersion`, and `matchedProjectSdk`
    // tells the caller that it isn't the project's own.
    for (const sdk of ['52.0.0', undefined])
      expect(chosen(sdk)).toMatchObject({ clientVersion: '57.1.0', matchedProjectSdk: false });
    expect(pickRelease({ data }, 'android', '54.0.0')).toBeUndefined();

    const versions = ['~54.0.10', '^57.1.2', '54', 'latest', '*'].map((expo) =>
      projectSdkVersion({ dependencies: { expo } }, { expo: {} }),
    );
    // Only the major number counts: "~54.0.10" and "54" both give "54.0.0". A tag or a star names
    // no version, so nothing is guessed.
    expect(versions).toEqual(['54.0.0', '57.0.0', '54.0.0', undefined, undefined]);
    expect(projectSdkVersion({}, { expo: { sdkVersion: '51.0.0' } })).toBe('51.0.0');
  });
});
