/*
 * Remembers for each app which key file opens each store, when it was picked and, for iOS, the
 * identifiers that go with it. `setCredential` checks the file and the identifiers before it
 * writes anything. Reading goes through `getCredentials`, which looks on the disk each time, so a
 * key that was moved after it was picked is reported as not present; `getStoreKey` builds on that
 * and leaves such a key out.
 */
import { existsSync } from 'node:fs';
import { APPLE_TEAM_TYPES, type CredentialStatus, type Platform } from '@/common/apps/builds';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { appDataFile, type WithDataFolder } from './app-data-file';

/**
 * Where on this computer the keys lie that let the owner into the stores. A key is read by the build tool alone: its
 * content is neither copied nor sent anywhere.
 */
const file = appDataFile('store-credentials.json');

export interface IosIdentifiers {
  ascKeyId: string;
  ascIssuerId: string;
  appleTeamId: string;
  appleTeamType: string;
}

/** Android first. */
export async function getCredentials(daemon: WithDataFolder, appId: string): Promise<CredentialStatus[]> {
  const known = await file.read(daemon, appId);
  // Both platforms get an entry, also when nothing is remembered: then `path` is null and
  // `present` false.
  return (['android', 'ios'] as const).map((platform) => {
    const entry = recordOf(known[platform]);
    const path = textOf(entry.path) ?? null;
    return {
      platform,
      path,
      present: path !== null && existsSync(path),
      pickedAt: textOf(entry.pickedAt),
      ...(platform === 'ios' && {
        ascKeyId: textOf(entry.ascKeyId),
        ascIssuerId: textOf(entry.ascIssuerId),
        appleTeamId: textOf(entry.appleTeamId),
        appleTeamType: textOf(entry.appleTeamType),
      }),
    };
  });
}

/** What a build can go to the store with; nothing when the key's file has gone. */
export async function getStoreKey(
  daemon: WithDataFolder,
  appId: string,
  platform: string,
): Promise<CredentialStatus | undefined> {
  return (await getCredentials(daemon, appId)).find((entry) => entry.platform === platform && entry.present);
}

/** Remembers a key, or forgets it when there is no path. Answers why it can't. */
export async function setCredential(
  daemon: WithDataFolder,
  appId: string,
  platform: Platform,
  path: string | undefined,
  given?: IosIdentifiers,
): Promise<string | undefined> {
  // Identifiers count only when an iOS key is set. If `given` is missing then, `trimmed` makes
  // blanks of it, so that `problemOfIds` asks for them instead of the key being stored without.
  const ids = platform === 'ios' && path ? trimmed(given) : undefined;
  // The file is checked first and the identifiers only if it passes. Without a path nothing is
  // checked, so forgetting isn't held up by a key that has gone.
  const problem = path && (problemOfKey(platform, path) ?? (ids && problemOfIds(ids)));
  if (problem) return problem;
  const entry = path ? { path, pickedAt: new Date().toISOString(), ...ids } : undefined;
  try {
    // The spread keeps the other platform's entry. Without a path `entry` is undefined and takes
    // the place of the old one.
    await file.change(daemon, appId, (known) => ({ ...known, [platform]: entry }));
    return undefined;
  } catch {
    return "Couldn't write that down on this computer. Make sure the disk isn't full, then try again.";
  }
}

/**
 * The team ID is put in capitals before it is checked: " ab12cd34ef " becomes "AB12CD34EF" and
 * passes the pattern, which knows no small letters.
 */
const trimmed = (given?: IosIdentifiers): IosIdentifiers => ({
  ascKeyId: given?.ascKeyId.trim() ?? '',
  ascIssuerId: given?.ascIssuerId.trim() ?? '',
  appleTeamId: given?.appleTeamId.trim().toUpperCase() ?? '',
  appleTeamType: given?.appleTeamType.trim() ?? '',
});

/**
 * Looks at existence and ending only, in any case of letters: "Key.P8" passes for iOS. The content
 * isn't opened.
 */
function problemOfKey(platform: Platform, path: string): string | undefined {
  if (!existsSync(path)) return 'That file no longer exists.';
  if (platform === 'ios') return /\.p8$/i.test(path) ? undefined : 'An App Store Connect key is a .p8 file.';
  return /\.json$/i.test(path) ? undefined : 'A Google service account key is a .json file.';
}

function problemOfIds({ ascKeyId, ascIssuerId, appleTeamId, appleTeamType }: IosIdentifiers) {
  if (!ascKeyId || !ascIssuerId)
    return 'An App Store Connect key needs its Key ID and Issuer ID too — both are on the same page you downloaded the .p8 from.';
  if (!/^[A-Z\d]{10}$/.test(appleTeamId))
    return 'Your Apple Team ID is needed too — ten letters and digits, on the Membership details page of your Apple Developer account.';
  if (!APPLE_TEAM_TYPES.some((type) => type === appleTeamType))
    return 'Say whether your Apple Developer account is an individual or an organisation.';
  return undefined;
}
