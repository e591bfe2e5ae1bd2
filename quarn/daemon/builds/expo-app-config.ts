import { BUILD_PROFILE, type ExpoAppConfig, type Platform } from '@/common/apps/builds';
import { idMark, isAppVersion, isBundleId } from '@/common/apps/mobile-identifier.pure';
import { anyText, isRecord, recordOf, textOf } from '@/common/daemon/json.pure';

/**
 * The two files that decide what a phone build is: `app.json` and `eas.json`. Agents and people write them as well, so
 * a change touches only its own keys. Nothing here changes what it is given.
 */

type Fields = Record<string, unknown>;

export interface ExpoConfigPatch {
  name?: string;
  version?: string;
  /** One for both stores. */
  bundleId?: string;
  icon?: string;
}

/** What the submission settings in `eas.json` refer to; a build sets exactly these. */
export const SUBMIT_ENV = {
  ascKeyPath: 'EXPO_ASC_KEY_PATH',
  ascKeyId: 'EXPO_ASC_KEY_ID',
  ascIssuerId: 'EXPO_ASC_KEY_ISSUER_ID',
  googleServiceAccountPath: 'GOOGLE_SERVICE_ACCOUNT_KEY_PATH',
} as const;

/** What the build tool itself reads to sign for iPhones with nobody at the keyboard. Nearly the same names. */
export const BUILD_AUTH_ENV = {
  ascApiKeyPath: 'EXPO_ASC_API_KEY_PATH',
  ascKeyId: 'EXPO_ASC_KEY_ID',
  ascIssuerId: 'EXPO_ASC_ISSUER_ID',
  appleTeamId: 'EXPO_APPLE_TEAM_ID',
  appleTeamType: 'EXPO_APPLE_TEAM_TYPE',
} as const;

/** Every app made from the starter has this one until it gets its own. */
const TEMPLATE_SLUG = 'mobile-starter';

const PROJECT_OF_UPDATES = /^https:\/\/u\.expo\.dev\/([\da-f-]{36})$/i;

/** The settings lie under `expo`, or at the top of the file. */
const settingsOf = (document: unknown): Fields => {
  const fields = recordOf(document);
  return recordOf(fields.expo ?? fields);
};

const withSettings = (document: unknown, settings: Fields): Fields =>
  recordOf(document).expo === undefined ? settings : { ...recordOf(document), expo: settings };

export function readExpoConfig(document: unknown): ExpoAppConfig {
  const settings = settingsOf(document);
  const { name, version, icon, runtimeVersion } = settings;
  const updatesUrl = anyText(recordOf(settings.updates).url) ?? null;
  const policy = recordOf(runtimeVersion).policy;
  return {
    name: anyText(name) ?? '',
    version: anyText(version) ?? '',
    iosBundleId: textOf(recordOf(settings.ios).bundleIdentifier) ?? null,
    androidPackage: textOf(recordOf(settings.android).package) ?? null,
    slug: anyText(settings.slug) ?? null,
    icon: typeof icon === 'string' && icon.trim() ? icon : null,
    updatesUrl,
    easProjectId:
      anyText(recordOf(recordOf(settings.extra).eas).projectId) ??
      PROJECT_OF_UPDATES.exec(updatesUrl?.trim() ?? '')?.[1] ??
      null,
    runtimeVersion: anyText(runtimeVersion) ?? (typeof policy === 'string' ? { policy } : null),
  };
}

/** An update reaches only builds of the same runtime. Null: the file doesn't tell, which is no match. */
export function runtimeVersionOf({ runtimeVersion, version }: ExpoAppConfig): string | null {
  if (typeof runtimeVersion === 'string') return runtimeVersion.trim() || null;
  return runtimeVersion?.policy === 'appVersion' ? version.trim() || null : null;
}

/** Opens one update in the installed test app. */
export const buildDevClientDeepLink = (slug: string | null, updatesUrl: string | null, group?: string) =>
  slug && updatesUrl && group ? `${slug}://expo-development-client/?url=${updatesUrl}/group/${group}` : null;

/** Why a change can't be made, as a sentence for the owner. */
export function expoProblem({ name, version, bundleId }: ExpoConfigPatch): string | undefined {
  if (name !== undefined && !name.trim()) return 'An app needs a name.';
  if (version !== undefined && !isAppVersion(version))
    return 'Use a form like 1.0.0 — three numbers, separated by dots.';
  if (bundleId !== undefined && !isBundleId(bundleId))
    return 'Use reverse-DNS with at least two parts, like app.mybusiness.shop.';
  return undefined;
}

/** Where a name has none of the letters that a slug can have. */
const NAMELESS = 'app';

export const slugify = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || NAMELESS;

/** A slug follows the name until somebody chooses one: changing that would lead to another project. */
const nextSlug = (slug: string | undefined, name: string, next: string) =>
  slug && slug !== slugify(name) ? slug : slugify(next);

export function applyPatch(document: unknown, { name, version, bundleId, icon }: ExpoConfigPatch): Fields {
  const settings = { ...settingsOf(document) };
  if (name !== undefined) {
    settings.slug = nextSlug(textOf(settings.slug), textOf(settings.name) ?? '', name);
    settings.name = name;
  }
  if (version !== undefined) settings.version = version;
  if (icon !== undefined) {
    settings.icon = icon;
    const android = recordOf(settings.android);
    if (isRecord(android.adaptiveIcon))
      settings.android = { ...android, adaptiveIcon: { ...android.adaptiveIcon, foregroundImage: icon } };
  }
  if (bundleId !== undefined) {
    settings.ios = { ...recordOf(settings.ios), bundleIdentifier: bundleId };
    settings.android = { ...recordOf(settings.android), package: bundleId };
  }
  return withSettings(document, settings);
}

/**
 * Two apps with one slug are one project to Expo: an update of the first would reach the phones of the second. Gives the
 * same document back when it has a slug that is its own. `taken` are those of other apps.
 */
export function ensureOwnSlug(document: unknown, appId: string, taken: readonly string[]): unknown {
  const settings = settingsOf(document);
  if (textOf(recordOf(recordOf(settings.extra).eas).projectId)) return document;
  const slug = textOf(settings.slug);
  if (slug && ![TEMPLATE_SLUG, NAMELESS, ...taken].includes(slug)) return document;
  const own = `${slugify(textOf(settings.name) ?? '')}-${idMark(appId)}`;
  return withSettings(document, { ...settings, slug: own });
}

/** The profiles that builds are started with. What is there already stays as it is. */
export function ensureStoreBuildProfiles(document: unknown): Fields {
  const eas = recordOf(document);
  const build = { ...recordOf(eas.build) };
  build[BUILD_PROFILE.direct] ||= {
    android: { buildType: 'apk' },
    distribution: 'internal',
    channel: BUILD_PROFILE.direct,
  };
  const store = build[BUILD_PROFILE.store] || {
    android: { buildType: 'app-bundle' },
    channel: BUILD_PROFILE.store,
  };
  // A store takes no number twice.
  build[BUILD_PROFILE.store] =
    'autoIncrement' in recordOf(store) ? store : { ...recordOf(store), autoIncrement: true };
  const submit = { ...recordOf(eas.submit) };
  submit[BUILD_PROFILE.store] ||= {
    android: { serviceAccountKeyPath: `$${SUBMIT_ENV.googleServiceAccountPath}`, track: 'internal' },
    ios: {
      ascApiKeyPath: `$${SUBMIT_ENV.ascKeyPath}`,
      ascApiKeyIssuerId: `$${SUBMIT_ENV.ascIssuerId}`,
      ascApiKeyId: `$${SUBMIT_ENV.ascKeyId}`,
    },
  };
  // Kept at Expo, so that every computer counts on from the same number.
  const cli = { ...recordOf(eas.cli) };
  cli.appVersionSource ??= 'remote';
  return { ...eas, build, cli, submit };
}

/** The test app listens to a channel of its own: what is sent there never reaches customers. */
export function ensureDevelopmentBuildProfile(document: unknown): Fields {
  const eas = recordOf(document);
  const build = { ...recordOf(eas.build) };
  const channel = BUILD_PROFILE.testApp;
  build[channel] ||= { developmentClient: true, distribution: 'internal', channel };
  return { ...eas, build };
}

export function missingForBuild(config: ExpoAppConfig, platform: Platform): string[] {
  const id = platform === 'ios' ? config.iosBundleId : config.androidPackage;
  return [
    config.name.trim() ? '' : 'an app name',
    isAppVersion(config.version) ? '' : 'a version like 1.0.0',
    id === null ? 'a bundle identifier' : '',
    config.icon === null ? 'an app icon' : '',
  ].filter(Boolean);
}

export const missingForBoth = (config: ExpoAppConfig): Record<Platform, string[]> => ({
  android: missingForBuild(config, 'android'),
  ios: missingForBuild(config, 'ios'),
});
