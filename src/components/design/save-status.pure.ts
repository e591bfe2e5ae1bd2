import type { DesignPage, EditReport, PagesRead } from '@/common/design/design-records';
import { joinPath } from '@/common/files/path-text.pure';
import { plural } from '@/common/text/title-case.pure';

export interface SaveStatus {
  tone: 'ok' | 'warn' | 'error';
  message: string;
  /** Why some changes were refused, each reason once. */
  reasons: string[];
  /** Apps whose code is newer here now than in the cloud. */
  apps?: ChangedApp[];
  /** It names changes that are gone: it stands until it is closed, or told with how a save went. */
  isLoss?: true;
}

export interface ChangedApp {
  webAppId: string;
  /** Its folder. */
  cwd: string;
}

/** The apps that these pages belong to. Pages outside of all apps stay on this computer. */
export function appsOfPages({ root, homes }: PagesRead, pages: readonly DesignPage[]): ChangedApp[] {
  return homes.flatMap(({ home, appId, syncs }) =>
    appId && syncs && pages.some((page) => page.syncs && page.home === home)
      ? [{ webAppId: appId, cwd: joinPath(root, home) }]
      : [],
  );
}

export const NOTHING_TO_SAVE = 'There was nothing to save.';

/** How a save went, with what was lost on the way. */
export function withLoss(status: SaveStatus, before: SaveStatus | null): SaveStatus {
  if (!before?.isLoss) return status;
  if (status.message === NOTHING_TO_SAVE && status.reasons.length === 0) return before;
  const reasons = [...status.reasons, before.message, ...before.reasons];
  return { ...status, tone: status.tone === 'ok' ? 'warn' : status.tone, reasons };
}

/** How a save went, in words. */
export function saveStatus(reports: readonly EditReport[]): SaveStatus {
  const applied = reports.reduce((sum, report) => sum + report.applied, 0);
  const refused = reports.flatMap((report) => report.refused);
  const changed = reports.filter((report) => report.changed).length;
  const reasons = [...new Set(refused.map(({ reason }) => reason))];
  const say = (tone: SaveStatus['tone'], message: string) => ({ tone, message, reasons });
  if (reports.length === 0) return say('warn', NOTHING_TO_SAVE);
  if (applied === 0 && refused.length === 1) return say('error', 'That change could not be saved.');
  if (applied === 0 && refused.length > 1)
    return say('error', `None of those ${refused.length} changes could be saved.`);
  if (refused.length > 0) return say('warn', `Saved ${applied} of ${applied + refused.length} changes.`);
  if (applied === 0) return say('warn', 'Nothing had changed.');
  return say('ok', `Saved ${plural(applied, 'change')} to ${plural(changed, 'file')}.`);
}
