import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import type { AppIcon, IconProblem, MobileAppConfig, Platform } from '@/common/apps/builds';
import { textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { decodeIcon, iconProblems, makeOpaque, readImageFacts } from '@/quarn/daemon/builds/app-icon';
import {
  type ExpoConfigPatch,
  missingForBoth,
  problemOf,
  readExpoConfig,
} from '@/quarn/daemon/builds/expo-app-config';
import {
  hasAppJson,
  patchAppJson,
  readAppJson,
  UnreadableFile,
  writeIcon,
} from '@/quarn/daemon/builds/mobile-preconditions';
import { getCredentials, setCredential } from '@/quarn/daemon/builds/store-credentials';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { resolveInside } from '@/system/safe-path';
import { passAppHere } from './apps';
import { MOBILE_BUILD_ROUTES, type MobileRoute, NO_FOLDER } from './mobile-builds';

const CODE_CONFIG =
  'This app has no app.json. If it uses app.config.js, edit that file directly — Brimlet will not rewrite code it would have to run.';

const ROUTES: Record<string, MobileRoute> = {
  'GET credentials': async ({ response, appId }) =>
    sendData(response, { credentials: await getCredentials(appId) }),

  async 'PUT credentials'({ request, response, appId }) {
    if (await refuseUnreadableBody({ request, response })) return;
    const body = await readFields(request);
    const { platform } = body;
    if (platform !== 'android' && platform !== 'ios')
      return sendError(response, 'bad_request', 'platform must be android or ios');
    const problem = await setCredential(appId, platform, textOf(body.path), {
      ascKeyId: textOf(body.ascKeyId) ?? '',
      ascIssuerId: textOf(body.ascIssuerId) ?? '',
      appleTeamId: textOf(body.appleTeamId) ?? '',
      appleTeamType: textOf(body.appleTeamType) ?? '',
    });
    if (problem) sendError(response, 'bad_request', problem);
    else sendData(response, { credentials: await getCredentials(appId) });
  },

  async 'GET icon'({ response, context, appId }) {
    const cwd = await projectFolder(response, context, appId);
    if (cwd) sendData(response, await readIcon(cwd, platformOf(context.query.get('platform'))));
  },

  async 'POST icon'({ request, response, context, appId }) {
    const cwd = await projectFolder(response, context, appId);
    if (!cwd) return;
    await readAppJson(cwd);
    const body = await readFields(request);
    let picture = decodeIcon(body.dataUrl);
    if (picture && body.drawn === true) {
      const bytes = await makeOpaque(picture.bytes).catch(() => undefined);
      picture = bytes && { bytes, extension: 'png' };
    }
    if (!picture) return sendError(response, 'bad_request', "That wasn't an image we could read.");
    const facts = readImageFacts(picture.bytes);
    const problems = iconProblems(facts, platformOf(body.platform ?? context.query.get('platform')));
    if (problems.some(({ blocking }) => blocking))
      return sendData(response, { saved: false, icon: null, facts, problems } satisfies AppIcon);
    try {
      const icon = await writeIcon(cwd, picture.bytes, picture.extension);
      sendData(response, { saved: true, icon, facts, problems } satisfies AppIcon);
    } catch (error) {
      sendError(response, 'bad_request', messageOf(error) || "Couldn't save the icon.", 500);
    }
  },

  async 'GET app-config'({ response, context, appId }) {
    const cwd = await projectFolder(response, context, appId);
    if (!cwd) return;
    try {
      sendData(response, configAnswer(await readAppJson(cwd)));
    } catch {
      sendError(response, 'bad_request', "This app's app.json could not be read.");
    }
  },

  async 'PUT app-config'({ request, response, context, appId }) {
    if (await refuseUnreadableBody({ request, response })) return;
    const patch = patchOf(await readFields(request));
    const problem = problemOf(patch);
    if (problem) return sendError(response, 'bad_request', problem);
    const cwd = await resolveAppFolder(context, appId);
    if (!cwd || !hasAppJson(cwd))
      return sendError(response, 'bad_request', 'This app has no app.json to write to.', 404);
    try {
      sendData(response, configAnswer(await patchAppJson(cwd, patch)));
    } catch {
      sendError(response, 'bad_request', "Couldn't update this app's app.json.");
    }
  },

  ...MOBILE_BUILD_ROUTES,
};

/** Paths whose last part is a job's id, or the action on one. */
const JOB_PATHS = [/^(\w+ build) ([^ ]+)( cancel)?$/, /^(\w+ updates job) ([^ ]+)()$/];

/** A phone app's way to people: its icon, its name in the stores, the owner's keys, and what is built of it. */
export const handleMobile: RouteHandler = async (request, response, context) => {
  const [family, appId, area, ...rest] = context.segments;
  if (family !== 'apps' || !appId || area !== 'mobile') return false;
  const verb = [context.method, ...rest].join(' ');
  const [, name, id = '', action = ''] = JOB_PATHS.map((path) => path.exec(verb)).find(Boolean) ?? [];
  const key = name ? `${name} :id${action}` : verb;
  const route = Object.hasOwn(ROUTES, key) ? ROUTES[key] : undefined;
  if (!route) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;
  try {
    await route({ request, response, context, appId, id });
  } catch (error) {
    if (!(error instanceof UnreadableFile)) throw error;
    sendError(response, 'bad_request', error.message);
  }
  return true;
};

const MAX_ICON_CHARS = 17 * 1024 * 1024;
handleMobile.maxBodyChars = (method, [family, , area, what]) =>
  method === 'POST' && family === 'apps' && area === 'mobile' && what === 'icon' ? MAX_ICON_CHARS : undefined;

/** The app's folder when it has settings that can be read. When it gives nothing, the request has been answered. */
async function projectFolder(response: ServerResponse, context: RouteContext, appId: string) {
  const cwd = await resolveAppFolder(context, appId);
  if (cwd && hasAppJson(cwd)) return cwd;
  sendError(response, 'bad_request', cwd ? CODE_CONFIG : NO_FOLDER, 404);
  return undefined;
}

const platformOf = (value: unknown): Platform => (value === 'android' ? 'android' : 'ios');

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
  const bytes = await readFile(path).catch(() => undefined);
  if (!bytes) return lacking('missing', `app.json points at ${icon}, but there is no file there.`);
  const facts = readImageFacts(bytes);
  const preview = `data:image/${facts?.format ?? 'png'};base64,${bytes.toString('base64')}`;
  return { icon, facts, problems: iconProblems(facts, platform), preview };
}
