import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { appServesAPage } from '@/common/apps/app-types.pure';
import type { PageCheckResult } from '@/common/apps/verify-result';
import { serverAfterChange, whileServing } from '@/quarn/daemon/apps/dev-servers';
import { APP_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { withVersion } from '@/quarn/daemon/shipping/earlier-version';
import { versionBrought } from './app-origin';
import { hasPackages } from './check-packages';
import { checkPage } from './page-check';
import type { Touched } from './turn-checks';

type Looker = Pick<DaemonParts, 'dataFolder' | 'desktop'>;

interface LookedAt {
  webAppId: string;
  touched: readonly Touched[];
  /** When the turn began. */
  since: number;
}

/** Looks at the page of an app that runs and that a turn has changed. What somebody has brought along is no finding. */
export async function checkTurnPage(
  { dataFolder, desktop }: Looker,
  { webAppId, touched, since }: LookedAt,
  signal: AbortSignal,
): Promise<PageCheckResult | undefined> {
  const place = touched.find(
    ({ folder, begin }) => !begin || readMarker(folder, APP_MARKER)?.appId === webAppId,
  );
  const { server, error } = place ? await serverAfterChange(webAppId, since) : {};
  if (error) return { ok: false, url: 'localhost', issues: [{ kind: 'load', text: error }] };
  if (!place || !server || !appServesAPage(server.kind)) return undefined;
  // What lies in a temporary folder can't be shown for long.
  const screenshotDir = join(dataFolder, 'page-checks');
  await removeOldFiles(screenshotDir, PICTURES_KEPT_MS).catch(() => {});
  const page = await checkPage(desktop, server.url, { screenshotDir, signal });
  if (page.issues.length === 0 || !place.begin) return page;
  const brought = await issuesBrought(desktop, place.folder, place.begin, server.kind, signal).catch(
    (): string[] => [],
  );
  const issues = page.issues.filter(({ text }) => !brought.includes(plain(text)));
  if (issues.length === page.issues.length) return page;
  return { ...page, issues, ok: issues.length === 0, hadIssues: true };
}

/** Apart from where it runs and on which line something stands. */
const plain = (text: string) => text.replace(/\d+/g, '0');

/** By version: it stays as it was. */
const known = new Map<string, string[]>();

/** What was wrong with the page of an app that somebody has brought along, before any agent worked on it. */
async function issuesBrought(
  desktop: Looker['desktop'],
  app: string,
  begin: string,
  kind: string,
  signal: AbortSignal,
): Promise<string[]> {
  const version = await versionBrought({ folder: app, version: begin, app });
  if (!version) return [];
  const key = `${app} ${version}`;
  const found =
    known.get(key) ??
    (await withVersion(app, version, { installed: true }, async (copy) => {
      if (!(await hasPackages(copy, app, signal))) return [];
      const look = (url: string) => checkPage(desktop, url, { screenshotDir: copy, signal });
      const page = await whileServing(copy, kind, look);
      return page?.issues.map(({ text }) => plain(text)) ?? [];
    }));
  if (!signal.aborted) known.set(key, found);
  return found;
}

const PICTURES_KEPT_MS = 30 * 24 * 60 * 60_000;

async function removeOldFiles(folder: string, olderThanMs: number): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    if (Date.now() - (await stat(path)).mtimeMs > olderThanMs) await rm(path);
  }
}
