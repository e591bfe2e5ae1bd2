/*
 * Serves an app's mobile settings: its store credentials, its icon and the Expo settings in its
 * app.json. The credentials go through the credential store by app id. The icon and config routes
 * find the app's folder first and work on the app.json there, which holds the path of the icon, so
 * nothing is remembered here between two calls. Input that can't be used ends in a thrown Refusal,
 * while an icon that is lacking or unfit is a normal answer with a list of problems. After a
 * write, the answer shows the state that was saved.
 */
import { readFile } from 'node:fs/promises';
import type { AppIcon, IconProblem, MobileAppConfig, Platform } from '@/common/apps/builds';
import { textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { decodeIcon, iconProblems, makeOpaque, readImageFacts } from '@/quarn/daemon/builds/app-icon';
import {
  type ExpoConfigPatch,
  expoProblem,
  missingForBoth,
  readExpoConfig,
} from '@/quarn/daemon/builds/expo-app-config';
import { hasAppJson, patchAppJson, readAppJson, writeIcon } from '@/quarn/daemon/builds/mobile-preconditions';
import { getCredentials, setCredential } from '@/quarn/daemon/builds/store-credentials';
import { readFields } from '@/quarn/daemon/server/read-body';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { resolveInside } from '@/system/safe-path';
import { NO_FOLDER } from './mobile-builds';

const CODE_CONFIG =
  'This app has no app.json. If it uses app.config.js, edit that file directly — Brimlet will not rewrite code it would have to run.';

/**
 * 17 × 1,048,576 is 17,825,792 characters. Base64 spends 4 characters on 3 bytes, so a picture
 * sent that way can have at most about 12.75 MiB.
 */
const MAX_ICON_CHARS = 17 * 1024 * 1024;

/** How a phone app looks to people: its icon, its name in the stores and the owner's keys to them. */
export const mobileRoutes = routes({
  'GET /apps/:appId/mobile/credentials': async ({ response, daemon, appId }) =>
    sendData(response, { credentials: await getCredentials(daemon, appId) }),
  'PUT /apps/:appId/mobile/credentials': saveCredentials,
  async 'GET /apps/:appId/mobile/icon'(call) {
    const platform = platformOf(call.query.get('platform'));
    // No folder or no app.json is refused with 404 by projectFolder, but an icon that is not there
    // comes back as data with a blocking problem.
    sendData(call.response, await readIcon(await projectFolder(call), platform));
  },
  'POST /apps/:appId/mobile/icon': { limit: MAX_ICON_CHARS, answer: saveIcon },
  'GET /apps/:appId/mobile/app-config': answerConfig,
  'PUT /apps/:appId/mobile/app-config': saveConfig,
});

async function saveCredentials(call: Call<'PUT /apps/:appId/mobile/credentials'>): Promise<void> {
  const { response, daemon, appId } = call;
  const body = await sentFields(call);
  const { platform } = body;
  // Stricter than platformOf, which would take a misspelt platform for ios and so store the keys
  // under the wrong one.
  if (platform !== 'android' && platform !== 'ios') throw new Refusal('platform must be android or ios');
  // A problem comes back as text and is not thrown, so it has to be looked at before answering.
  // The four Apple fields fall back to an empty string, whereas the path is handed on without a
  // default.
  const problem = await setCredential(daemon, appId, platform, textOf(body.path), {
    ascKeyId: textOf(body.ascKeyId) ?? '',
    ascIssuerId: textOf(body.ascIssuerId) ?? '',
    appleTeamId: textOf(body.appleTeamId) ?? '',
    appleTeamType: textOf(body.appleTeamType) ?? '',
  });
  if (problem) throw new Refusal(problem);
  sendData(response, { credentials: await getCredentials(daemon, appId) });
}

async function saveIcon(call: Call<'POST /apps/:appId/mobile/icon'>): Promise<void> {
  const { request, response, query } = call;
  const cwd = await projectFolder(call);
  // The result is not needed: an app.json that can't be read ends the call here, before the body
  // is read and an icon is written.
  await readAppJson(cwd);
  const body = await readFields(request);
  let picture = decodeIcon(body.dataUrl);
  if (picture && body.drawn === true) {
    // A drawn picture is swapped for its opaque version and from then on counts as png, whatever
    // it came as. If that fails, picture becomes undefined and meets the same refusal as one that
    // could not be decoded.
    const bytes = await makeOpaque(picture.bytes).catch(() => undefined);
    picture = bytes && { bytes, extension: 'png' };
  }
  if (!picture) throw new Refusal("That wasn't an image we could read.");
  const facts = readImageFacts(picture.bytes);
  // The platform in the body wins over the one in the query, and with neither the icon is judged
  // by the rules for ios.
  const problems = iconProblems(facts, platformOf(body.platform ?? query.get('platform')));
  // One blocking problem is enough to stop before anything is written. Problems that don't block
  // travel along with the saved icon.
  if (problems.some(({ blocking }) => blocking))
    return sendData(response, { saved: false, icon: null, facts, problems });
  try {
    const icon = await writeIcon(cwd, picture.bytes, picture.extension);
    sendData(response, { saved: true, icon, facts, problems });
  } catch (error) {
    throw new Refusal(messageOf(error) || "Couldn't save the icon.", 500);
  }
}

async function answerConfig(call: Call<'GET /apps/:appId/mobile/app-config'>): Promise<void> {
  const cwd = await projectFolder(call);
  const document = await readAppJson(cwd).catch(() => {
    throw new Refusal("This app's app.json could not be read.");
  });
  sendData(call.response, configAnswer(document));
}

async function saveConfig(call: Call<'PUT /apps/:appId/mobile/app-config'>): Promise<void> {
  const { response, appId } = call;
  const body = await sentFields(call);
  const patch = patchOf(body);
  // The values are checked before the folder is looked up, so a bad value is refused with its own
  // reason even if the app has no folder.
  const problem = expoProblem(patch);
  if (problem) throw new Refusal(problem);
  const cwd = await resolveAppFolder(call, appId);
  if (!cwd || !hasAppJson(cwd)) throw new Refusal('This app has no app.json to write to.', 404);
  const document = await patchAppJson(cwd, patch).catch(() => {
    throw new Refusal("Couldn't update this app's app.json.");
  });
  sendData(response, configAnswer(document));
}

/** The app's folder, which has settings that can be read. */
async function projectFolder(call: Call<'appId'>): Promise<string> {
  const cwd = await resolveAppFolder(call, call.appId);
  if (cwd && hasAppJson(cwd)) return cwd;
  // A folder without app.json gets the hint about app.config.js, and no folder at all gets the
  // other message.
  throw new Refusal(cwd ? CODE_CONFIG : NO_FOLDER, 404);
}

/**
 * Whatever is not exactly 'android' counts as ios, also null and undefined.
 */
const platformOf = (value: unknown): Platform => (value === 'android' ? 'android' : 'ios');

/**
 * Lets just these four fields through, and only as strings: { name: 'Shop', version: 2, slug: 'x'
 * } becomes { name: 'Shop' }. An empty string is kept, so judging it is left to expoProblem.
 */
function patchOf(body: Record<string, unknown>): ExpoConfigPatch {
  const fields = (['name', 'version', 'bundleId', 'icon'] as const).filter(
    (field) => typeof body[field] === 'string',
  );
  return Object.fromEntries(fields.map((field) => [field, body[field]]));
}

function configAnswer(document: unknown): MobileAppConfig {
  const config = readExpoConfig(document);
  return { config, missing: missingForBoth(config) };
}

async function readIcon(cwd: string, platform: Platform): Promise<AppIcon> {
  const { icon } = readExpoConfig(await readAppJson(cwd));
  // Without a picture there are no facts and no preview, but the path from app.json is kept in the
  // answer.
  const lacking = (code: string, message: string): AppIcon => {
    const problem: IconProblem = { code, message, blocking: true };
    return { icon, facts: null, problems: [problem] };
  };
  if (!icon)
    return lacking('missing', 'This app has no icon yet. The stores will not take a build without one.');
  // Its bytes go to the screen, so no file outside the app is ever read here.
  const path = await resolveInside(cwd, icon);
  if (!path)
    return lacking(
      'unreadable',
      "The icon path in app.json points outside this app's folder. Move the file into the project.",
    );
  // Every failed read ends up as 'missing', also when the path is a folder or may not be read.
  const bytes = await readFile(path).catch(() => undefined);
  if (!bytes) return lacking('missing', `app.json points at ${icon}, but there is no file there.`);
  const facts = readImageFacts(bytes);
  // When the format is not recognised, the preview is still sent, labelled as png, next to the
  // problems found.
  const preview = `data:image/${facts?.format ?? 'png'};base64,${bytes.toString('base64')}`;
  return { icon, facts, problems: iconProblems(facts, platform), preview };
}
