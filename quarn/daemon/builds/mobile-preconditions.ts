import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { BUILD_PROFILE, type ExpoAppConfig } from '@/common/apps/builds';
import { parseJson } from '@/common/daemon/json.pure';
import { AppList } from '@/common/records/app';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { readKnownApps } from '@/quarn/daemon/server/known-apps';
import { Refusal } from '@/quarn/daemon/server/respond';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { updateJsonFile } from '@/system/json-file';
import { resolveInside } from '@/system/safe-path';
import { writeWholeFile } from '@/system/whole-file';
import { ensureEasProject } from './eas-cli';
import {
  applyPatch,
  type ExpoConfigPatch,
  ensureDevelopmentBuildProfile,
  ensureOwnSlug,
  ensureStoreBuildProfiles,
  readExpoConfig,
  slugify,
} from './expo-app-config';
import { getTestAppState } from './test-app-state';

/**
 * The app's own files, put in order just before something is built of them: agents write them too, so no earlier moment
 * is sure to be right.
 */

/** For a file of the app that is no JSON. It stays as it is. */
const unreadable = (file: 'app.json' | 'eas.json') => new Refusal(`This app's ${file} isn't valid JSON.`);

export const hasAppJson = (cwd: string) => existsSync(join(cwd, 'app.json'));

export async function readAppJson(cwd: string): Promise<unknown> {
  const document = parseJson(await readFile(join(cwd, 'app.json'), 'utf8').catch(() => ''));
  if (document === undefined) throw unreadable('app.json');
  return document;
}

/** What the app says of itself; nothing when it can't be read. */
export const readAppConfig = (cwd: string): Promise<ExpoAppConfig | undefined> =>
  readAppJson(cwd).then(readExpoConfig, () => undefined);

/** Merges into what the file holds now, not into what it held when somebody looked at it. */
export const patchAppJson = (cwd: string, patch: ExpoConfigPatch) =>
  change(cwd, 'app.json', (document) => applyPatch(document, patch));

const change = (cwd: string, file: 'app.json' | 'eas.json', edit: (document: unknown) => unknown) =>
  updateJsonFile(
    join(cwd, file),
    (document) => {
      if (document === undefined) throw unreadable(file);
      return edit(document);
    },
    { trailingNewline: true },
  );

/** Keeps a picture as the app's icon, always under the same name. Answers how `app.json` names it. */
export async function writeIcon(cwd: string, bytes: Buffer, extension: 'png' | 'jpg'): Promise<string> {
  const icon = `./assets/icon.${extension}`;
  const path = await resolveInside(cwd, icon);
  if (!path) throw new Error("This app's assets folder lies outside the app. Move it into the project.");
  await mkdir(dirname(path), { recursive: true });
  await writeWholeFile(path, bytes);
  await patchAppJson(cwd, { icon });
  return icon;
}

/** Where an app lies, and who knows of the others. */
interface PhoneApp {
  daemon: Pick<DaemonParts, 'upstream' | 'dataFolder'>;
  appId: string;
  cwd: string;
}

/** Gives the app a name of its own at Expo, and answers what it says of itself. */
async function ownSlug({ daemon, appId, cwd }: PhoneApp): Promise<ExpoAppConfig | undefined> {
  if (!hasAppJson(cwd)) return undefined;
  const config = readExpoConfig(await readAppJson(cwd));
  if (config.easProjectId) return config;
  const taken = await slugsOfOthers(daemon.upstream, appId);
  const edit = (document: unknown) => ensureOwnSlug(document, appId, taken);
  const document = await readAppJson(cwd);
  return readExpoConfig(edit(document) === document ? document : await change(cwd, 'app.json', edit));
}

/** As they stand in the folders of this computer, and as they follow from the names of apps that lie on others. */
async function slugsOfOthers(upstream: UpstreamLike, appId: string): Promise<string[]> {
  const [known, listed] = await Promise.all([
    readKnownApps(),
    upstream.call({ path: '/apps', reads: AppList }),
  ]);
  const named = (listed.data ?? [])
    .filter(({ id, type }) => type === 'mobile' && id !== appId)
    .map(({ name }) => slugify(name));
  const here = [...known].flatMap(([id, { folder }]) => (folder && id !== appId ? [folder] : []));
  const written = await Promise.all(here.map(readAppConfig));
  return [...named, ...written.flatMap((config) => config?.slug ?? [])];
}

/** Before a build. Answers why it can't begin. */
export async function prepareBuild(
  app: PhoneApp,
  { profile, expoToken }: { profile: string; expoToken?: string },
): Promise<string | undefined> {
  const { daemon, appId, cwd } = app;
  // A missing `eas.json` stays missing: the build tool says how to make one.
  if (profile !== BUILD_PROFILE.testApp && existsSync(join(cwd, 'eas.json')))
    await change(cwd, 'eas.json', ensureStoreBuildProfiles);
  const config = await ownSlug(app);
  if (!config || config.easProjectId) return undefined;
  const { account } = await getTestAppState(daemon, appId);
  const linked = await ensureEasProject({ cwd, expoToken, account });
  if (linked.ok) return undefined;
  const accounts = linked.needsAccountChoice?.join(', ');
  return accounts
    ? `Your Expo token can create projects in more than one account (${accounts}). Under "Your test app", press Register and choose which one should own this app, then build again.`
    : linked.error;
}

/** Before the test app is set up. Answers whether the app has its project at Expo. */
export async function prepareSetup(app: PhoneApp): Promise<{ linked: boolean }> {
  const { cwd } = app;
  const config = await ownSlug(app);
  if (existsSync(join(cwd, 'eas.json'))) await change(cwd, 'eas.json', ensureDevelopmentBuildProfile);
  return { linked: Boolean(config?.easProjectId) };
}
