'use client';

import { Folder, FolderCheck } from 'lucide-react';
import { appServesAPage, appTypeMeta, resolveAppIframeUrl, statusBadge } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { Ago } from '@/src/components/common/ago';

import { AppThumb } from '@/src/components/common/app-thumb';
import { StatusPill } from '@/src/components/kit';
import { PRESSED_CELL } from '@/src/components/records/record-list';
import { AppManageMenu } from './app-manage-menu';

/**
 * Renders a project's apps as a table, one row each, with the code folder on this computer, the
 * preview address and the production address. On each render the table picks which rows may run
 * their app as a picture, and hands that down with callbacks already bound to the app. A row turns
 * its record into labels and addresses, and each address is drawn beside the status that both
 * sites share. The components keep no state; opening and changes are reported to the caller.
 */
const HEAD = ['App', 'Local', 'Preview', 'Production'];
/** Each runs an app; a column of them would be a load on the computer. */
const LIVE_PICTURES = 2;

/** The apps of a project: what is on this computer, on the test site, and live. */
export function AppsTable({
  apps,
  folderFor,
  onOpenApp,
  onChanged,
}: {
  /**
   * The order counts: the first apps in it that have a page to show get the live pictures.
   */
  apps: readonly AppRecord[];
  /** Where an app's code lies on this computer. */
  folderFor: (app: AppRecord) => string | null | undefined;
  onOpenApp: (app: AppRecord) => void;
  /** An app was changed, or is gone. */
  onChanged: () => void;
}) {
  // The filter runs before the slice, so an app without a page or an address takes up no place.
  // Given one such app and then sites A, B and C, A and B are pictured and C gets no address to
  // run. The rows are matched with includes, which compares identity, so this list must hold the
  // same objects as apps; copies would turn the live pictures off.
  const pictured = apps
    .filter((app) => appServesAPage(app.type) && resolveAppIframeUrl(app))
    .slice(0, LIVE_PICTURES);
  return (
    <div className="overflow-x-auto rounded-lg border bg-surface">
      <table className="w-full min-w-[38rem] text-left text-sm">
        <thead>
          <tr className="border-b text-faint text-xs">
            {HEAD.map((name) => (
              <th key={name} scope="col" className="px-3 py-2 font-medium">
                {name}
              </th>
            ))}
            <th className="w-12">
              <span className="sr-only">Manage</span>
            </th>
          </tr>
        </thead>
        <tbody className="divide-y">
          {apps.map((app) => (
            <AppRow
              key={app.id}
              app={app}
              folder={folderFor(app)}
              isLive={pictured.includes(app)}
              onOpen={() => onOpenApp(app)}
              onChanged={onChanged}
            />
          ))}
        </tbody>
      </table>
    </div>
  );
}

function AppRow({
  app,
  folder,
  isLive,
  onOpen,
  onChanged,
}: {
  app: AppRecord;
  /**
   * Null and undefined both read as not linked, and the tooltip then says how to get the code
   * here.
   */
  folder: string | null | undefined;
  /** Its picture is the running app. */
  isLive: boolean;
  onOpen: () => void;
  onChanged: () => void;
}) {
  // Used twice: in the Preview cell and, if the row is live, as what the thumbnail runs.
  // Production is resolved separately below.
  const preview = resolveAppIframeUrl(app);
  const { label } = appTypeMeta(app.type, app.framework);
  const FolderIcon = folder ? FolderCheck : Folder;
  // The row is relative because the name button's after layer is absolute and fills the nearest
  // positioned ancestor. Without it the clickable area would reach beyond the row.
  return (
    <tr className="group relative hover:bg-accent/60">
      {/* Its name takes the room that the others leave. */}
      <td className="w-full min-w-52 max-w-0 px-3 py-2.5">
        <span className="flex items-center gap-3">
          <AppThumb
            imageUrl={app.screenshotUrl}
            address={isLive ? preview : null}
            name={app.name}
            type={app.type}
            framework={app.framework}
            className="h-10 w-16"
          />
          <span className="min-w-0">
            {/* The whole row opens the app. */}
            <button
              type="button"
              title={app.name}
              onClick={onOpen}
              className="bm-focus block max-w-full truncate rounded-sm font-medium after:absolute after:inset-0"
            >
              {app.name}
            </button>
            <span className="block text-muted-foreground text-xs">
              {label}
              {app.isPrimary ? ' · primary' : null}
            </span>
          </span>
        </span>
      </td>
      <td className="px-3 py-2.5">
        <span
          title={folder ?? 'Open the app to bring its code to this computer'}
          className={`flex items-center gap-1.5 whitespace-nowrap ${folder ? 'text-muted-foreground' : 'text-faint'}`}
        >
          <FolderIcon aria-hidden="true" className="size-4" />
          {folder ? 'linked' : 'not linked'}
        </span>
      </td>
      <td className="px-3 py-2.5">
        <AppEnvironmentCell status={app.status} url={preview} />
      </td>
      <td className="px-3 py-2.5">
        <span className="flex items-center justify-between gap-4">
          <AppEnvironmentCell status={app.status} url={resolveAppIframeUrl(app, 'production')} isLive />
          {app.updatedAt ? (
            <span className="whitespace-nowrap text-faint text-xs max-lg:hidden">
              <Ago at={app.updatedAt} />
            </span>
          ) : null}
        </span>
      </td>
      {/* Above what opens the app, and in view however wide the addresses are. */}
      <td className={`${PRESSED_CELL} z-1 pr-3 text-right`}>
        <AppManageMenu app={app} folder={folder} onChanged={onChanged} />
      </td>
    </tr>
  );
}

/** Both sites share the app's one status. It is live only where its customers are. */
function AppEnvironmentCell({
  status,
  url,
  isLive = false,
}: {
  status: string;
  url?: string;
  /**
   * Here it marks the production column, not the running picture that the same name stands for in
   * a row.
   */
  isLive?: boolean;
}) {
  // A cell without an address ends here, so it has words but no badge, whatever the status is.
  if (!url) {
    return (
      <span className="whitespace-nowrap text-faint">
        {status === 'published' ? 'no address' : 'not deployed'}
      </span>
    );
  }
  const { label, tone } = statusBadge(status);
  // Under Preview a badge for live or previewed is left out; under Production it is shown for each
  // status. So previewed gives one badge in the row, and a status other than these two gives one
  // in both columns, as long as both have an address.
  const hasBadge = isLive || (status !== 'live' && status !== 'previewed');
  // The g flag lets one replace cut both the scheme and a closing slash; without it only the first
  // match would go.
  return (
    <span className="flex min-w-0 items-center gap-2">
      {hasBadge ? <StatusPill label={label} tone={tone} /> : null}
      <span className="max-w-44 truncate text-muted-foreground">{url.replace(/^https?:\/\/|\/$/gi, '')}</span>
    </span>
  );
}
