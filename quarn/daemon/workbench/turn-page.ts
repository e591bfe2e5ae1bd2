import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { appServesAPage } from '@/common/apps/app-types.pure';
import type { PageCheckResult, PageIssue } from '@/common/apps/verify-result';
import { recordOf } from '@/common/daemon/json.pure';
import { djb2 } from '@/common/text/hash.pure';
import { getLiveDevServer, serverAfterChange } from '@/quarn/daemon/apps/dev-servers';
import { APP_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { filesNow, isTouched } from '@/quarn/daemon/shipping/turn-record';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { isBrought } from './app-origin';
import { checkPage } from './page-check';
import type { Touched } from './turn-checks';

type Looker = Pick<DaemonParts, 'dataFolder' | 'desktop'>;

interface LookedAt {
  webAppId: string;
  touched: readonly Touched[];
  /** When the turn began. */
  since: number;
}

/**
 * Looks at the page of an app that runs and that a turn has changed. What was wrong with it before agents worked on it is only
 * mentioned.
 */
export async function checkTurnPage(
  { dataFolder, desktop }: Looker,
  { webAppId, touched, since }: LookedAt,
  signal: AbortSignal,
): Promise<PageCheckResult | undefined> {
  const place = touched.find((each) => !each.begin || isOf(webAppId, each));
  const { server, error } = place ? await serverAfterChange(webAppId, since) : {};
  if (error) return { ok: false, url: 'localhost', issues: [{ kind: 'load', text: error }] };
  if (!place || !server || !appServesAPage(server.kind)) return undefined;
  const page = await checkPage(desktop, server.url, { screenshotDir: await picturesIn(dataFolder), signal });
  const { folder, begin } = place;
  if (page.unavailable || !begin) return page;
  const known = await olderIssues(folder);
  // Where nobody looked before nobody knows since when it is so.
  const isUnknown = !known && (await isBrought(folder, begin).catch(() => false));
  const older = known ?? (await noteOlder(folder, isUnknown ? page.issues : []));
  const issues = page.issues.filter((issue) => !older.includes(idOf(issue)));
  return issues.length > 0 ? { ...page, issues } : { ...page, ok: true };
}

/** Looks at the running page of an app that somebody has brought along, before the first agent changes it. */
export async function lookBeforeTurn(
  { dataFolder, desktop }: Looker,
  webAppId: string,
  places: readonly Omit<Touched, 'files'>[],
  signal: AbortSignal,
): Promise<void> {
  const { folder, begin } = places.find((each) => isOf(webAppId, each)) ?? {};
  if (!folder || !begin || (await olderIssues(folder))) return;
  const server = await getLiveDevServer(webAppId);
  if (!server || !appServesAPage(server.kind)) return;
  if (!(await isBrought(folder, begin))) return void (await noteOlder(folder, []));
  const page = await checkPage(desktop, server.url, { screenshotDir: await picturesIn(dataFolder), signal });
  const now = await filesNow(folder);
  // The agent may have been quicker.
  if (!page.unavailable && now && !(await isTouched(folder, begin, now)))
    await noteOlder(folder, page.issues);
}

const isOf = (webAppId: string, { folder }: Pick<Touched, 'folder'>) =>
  readMarker(folder, APP_MARKER)?.appId === webAppId;

/** By app, what was wrong with its page before agents worked on it. */
const file = () => brimletFile('older-page-issues.json');

const olderIn = (stored: unknown, app: string): unknown[] | undefined => {
  const issues = recordOf(stored)[app];
  return Array.isArray(issues) ? issues : undefined;
};
const olderIssues = async (app: string) => olderIn(await readJsonFile(file()), app);

/** What is noted once stays. */
async function noteOlder(app: string, issues: readonly PageIssue[]): Promise<unknown[]> {
  const ids = issues.map(idOf);
  const add = (stored: unknown) => ({ [app]: ids, ...recordOf(stored) });
  return olderIn(await updateJsonFile(file(), add).catch(() => undefined), app) ?? ids;
}

/** Apart from where it runs and on which line something stands. */
const idOf = ({ text }: PageIssue) => djb2(text.replace(/\d+/g, '0'));

const PICTURES_KEPT_MS = 30 * 24 * 60 * 60_000;

/** What lies in a temporary folder can't be shown for long. */
async function picturesIn(dataFolder: string): Promise<string> {
  const folder = join(dataFolder, 'page-checks');
  await removeOldFiles(folder, PICTURES_KEPT_MS).catch(() => {});
  return folder;
}

async function removeOldFiles(folder: string, olderThanMs: number): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    if (Date.now() - (await stat(path)).mtimeMs > olderThanMs) await rm(path);
  }
}
