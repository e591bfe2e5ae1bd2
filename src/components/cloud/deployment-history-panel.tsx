'use client';

import { Check, ExternalLink, History } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import { ageLabel } from '@/common/text/relative-time.pure';
import { FilterDropdown } from '@/src/components/apps/published/filter-dropdown';
import {
  EnvironmentBadge,
  PublishStatusIcon,
  publishedAgo,
} from '@/src/components/apps/published/published-sites';
import { type LiveTarget, useMakeLive } from '@/src/components/apps/published/use-make-live';
import { shortRef } from '@/src/components/apps/versions.pure';
import { Ago } from '@/src/components/common/ago';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, Card, ErrorNote, Mono, RefreshButton, Spinner, StatusPill } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useProjectDeployments } from '@/src/quarn-client/use-publishing';
import { DeploymentDialog } from './deployment-dialog';
import { type HistoryRow, historyRows } from './deployment-history.pure';
import { resolvePublicUrl } from './public-url.pure';

type Mode = 'simple' | 'advanced';
/**
 * Stands for "no filter" in both dropdowns, which need a value for each option. It is turned into
 * undefined before it reaches a hook.
 */
const ALL = 'all';
/**
 * `as const` keeps the values as literals, so that the chosen one fits the type of
 * `setEnvironment`.
 */
const ENVIRONMENTS = [
  { value: ALL, label: 'All environments' },
  { value: 'production', label: 'Production' },
  { value: 'preview', label: 'Preview' },
] as const;

/** What was published of a project's apps, which of it customers see, and the way back to an earlier version. */
export function DeploymentHistoryPanel({
  projectId,
  webAppId,
  onApp,
  mode = 'simple',
  controls,
}: {
  projectId: string;
  /** Shown first; another one can be chosen. */
  webAppId?: string;
  /** Where the page is about one app: it goes along, so that nobody reads of one app and publishes another. */
  onApp?: (id: string) => void;
  mode?: Mode;
  /** What the page adds to the head. */
  controls?: ReactNode;
}) {
  const advanced = mode === 'advanced';
  const { apps } = useProjectApps(projectId);
  // The panel's own choice, which starts from the page's app.
  const [appId, setAppId] = useState(webAppId ?? ALL);
  // When the page moves to another app, the panel follows and drops its own choice. A page that
  // names no app changes nothing. The effect depends on `webAppId` alone, so choosing "All apps"
  // here lasts until the page names a different app.
  useEffect(() => {
    if (webAppId) setAppId(webAppId);
  }, [webAppId]);
  const [chosen, setEnvironment] = useState<ShipEnvironment | typeof ALL>(ALL);
  // The environment filter counts only in advanced mode, where its dropdown can be seen. Someone
  // who chose previews and then switches to simple gets all environments, not a list narrowed by a
  // control that is gone; `chosen` is kept, so previews are back on return.
  const environment = advanced && chosen !== ALL ? chosen : undefined;
  const only = appId === ALL ? undefined : appId;
  // An empty project id becomes null here.
  const list = useProjectDeployments(projectId || null, { webAppId: only, environment });
  // A list of previews doesn't tell what is live.
  const published = useProjectDeployments(environment === 'preview' ? projectId : null, {
    webAppId: only,
    environment: 'production',
  });
  const { reload } = list;
  // The second list is read only when previews are shown, as customers see what is in production.
  // In the other cases null takes the place of the project in that hook.
  const rows = historyRows(list.data?.deployments ?? [], published.data?.deployments);

  // One `asking` serves the whole panel: while it is set, each button that would make something
  // live is disabled, so two such requests can't be started side by side from here.
  const { asking, makeLive } = useMakeLive(projectId, reload);
  // Keeps the id and not the row, so an open dialog shows the newest state after each reload. If a
  // filter or a reload takes the row out of `rows`, `open` is undefined and the dialog goes.
  const [openId, setOpenId] = useState<string | null>(null);
  const open = rows.find(({ id }) => id === openId);
  // Gives an address only to rows with the tone 'live' or 'done'; a build that failed or is still
  // going gets null. A 'live' row takes the app's public address, while a 'done' row prefers its
  // own `url` and falls back to the app's address when it has none.
  const urlOf = (row: HistoryRow) => {
    if (row.state.tone !== 'live' && row.state.tone !== 'done') return null;
    const app = apps.find(({ id }) => id === row.web_app_id);
    // The app's own address shows what is there now, not what was there then.
    return (row.state.tone === 'done' && row.url) || resolvePublicUrl(app, row.environment);
  };

  // "Redeploy latest" needs one chosen app and names no version, unlike the button in a row, which
  // names its own. In simple mode the app filter appears only when there is more than one app to
  // choose from.
  return (
    <Card className="p-4">
      <header className="flex flex-wrap items-center gap-2">
        <h3 className="mr-auto flex items-center gap-2 font-medium">
          <History aria-hidden="true" className="size-4 text-muted-foreground" />
          {advanced ? 'Deployments' : 'Published versions'}
        </h3>
        {controls}
        {advanced && only ? (
          <Button
            size="sm"
            variant="outline"
            aria-label="Redeploy latest to production"
            disabled={asking !== null}
            onClick={() => makeLive({ webAppId: only })}
          >
            Redeploy latest
          </Button>
        ) : null}
        {advanced || apps.length > 1 ? (
          <FilterDropdown
            label="All apps"
            value={appId}
            options={[
              { value: ALL, label: 'All apps' },
              ...apps.map(({ id, name, isPrimary }) => ({
                value: id,
                label: isPrimary ? `${name} (primary)` : name,
              })),
            ]}
            onSelect={(id) => {
              setAppId(id);
              // "All apps" stays within the panel: `onApp` takes the id of one app, and there is
              // none to give.
              if (id !== ALL) onApp?.(id);
            }}
          />
        ) : null}
        {advanced ? (
          <FilterDropdown
            label="All environments"
            value={chosen}
            options={ENVIRONMENTS}
            onSelect={setEnvironment}
          />
        ) : null}
        <RefreshButton refreshing={list.refreshing} onClick={reload} />
      </header>
      {rows.length > 0 ? (
        <ul className="mt-2 divide-y">
          {rows.map((row) => (
            <DeploymentEntry
              key={row.id}
              row={row}
              advanced={advanced}
              asking={asking}
              url={urlOf(row)}
              onOpen={() => setOpenId(row.id)}
              onMakeLive={() => makeLive({ webAppId: row.web_app_id!, version: row.version })}
            />
          ))}
        </ul>
      ) : (
        <div className="mt-3 text-muted-foreground text-sm">
          <NoDeployments list={list} advanced={advanced} />
        </div>
      )}
      {open ? (
        <DeploymentDialog
          key={open.id}
          projectId={projectId}
          advanced={advanced}
          row={open}
          url={urlOf(open)}
          onClose={() => setOpenId(null)}
        />
      ) : null}
    </Card>
  );
}

/**
 * Stands in for the list when there are no rows, and finds out why. The order matters: a pending
 * approval and a running read are told before an error, and "nothing published" is claimed only
 * when none of the three applies.
 */
function NoDeployments({
  list: { awaitingApproval, loading, error, reload },
  advanced,
}: {
  list: ReturnType<typeof useProjectDeployments>;
  advanced: boolean;
}) {
  if (awaitingApproval) return 'Approval required — respond to the prompt to view deployments.';
  if (loading) return <Spinner label="Loading deployments…" />;
  if (error) {
    // A missing sign-in gets words that say what to do. Other errors show their own message, or
    // the fixed sentence when that is empty.
    const reason =
      error.code === 'unauthorized'
        ? 'Sign in to Brimlet to see deployment history.'
        : error.message || 'Failed to load deployments.';
    return <ErrorNote reason={reason} onRetry={reload} />;
  }
  if (!advanced) return 'Nothing published yet.';
  return (
    <>
      No deployments yet — run <Mono>brimlet deploy</Mono>.
    </>
  );
}

function DeploymentEntry({
  row,
  advanced,
  asking,
  url,
  onOpen,
  onMakeLive,
}: {
  row: HistoryRow;
  advanced: boolean;
  /** What the owner is being asked to make live. */
  asking: LiveTarget | null;
  /**
   * Null hides the button that opens the site; the row itself can still be opened.
   */
  url: string | null;
  onOpen: () => void;
  onMakeLive: () => void;
}) {
  const { state, version, webAppName, environment, created_at, git_sha, message } = row;
  // App and version must both match, since two apps can each have a version 3. A "Redeploy latest"
  // names no version, so no numbered row shows the spinner then, though their buttons are
  // disabled.
  const isAsked = asking?.webAppId === row.web_app_id && asking?.version === version;
  // The `after:inset-0` on the first button stretches its click area over the whole `li`, which is
  // `relative` for that purpose. The group on the right needs its own `relative` to lie above that
  // area; without it, a click on "Make live" or "Open" would open the dialog instead. In simple
  // mode a message is shown only for a failed row.
  return (
    <li className="relative flex min-h-13 items-center gap-3 py-2">
      <PublishStatusIcon tone={state.tone} />
      <div className="min-w-0 flex-1">
        <p className="flex min-w-0 items-center gap-2">
          {/* The whole row opens it; the buttons lie above. */}
          <button
            type="button"
            onClick={onOpen}
            className="bm-focus shrink-0 rounded-sm font-medium after:absolute after:inset-0"
          >
            {advanced ? `v${version}` : state.word}
          </button>
          {advanced ? <EnvironmentBadge environment={environment} /> : null}
          {advanced && state.tone === 'live' ? <StatusPill tone="success" icon={Check} label="Live" /> : null}
          {webAppName ? <span className="truncate text-muted-foreground">{webAppName}</span> : null}
        </p>
        <p className="truncate text-faint text-xs">
          <Ago
            at={created_at}
            as={(at, now) => (advanced ? ageLabel(at, now) : publishedAgo(at, state, now))}
          />
          {advanced && git_sha ? ` · ${shortRef(git_sha)}` : null}
        </p>
        {message && (advanced || state.tone === 'failed') ? (
          <p className="truncate text-danger text-xs">{message}</p>
        ) : null}
      </div>
      <div className="relative flex shrink-0 items-center gap-1">
        {advanced && row.canGoLive ? (
          isAsked ? (
            <Spinner label="Waiting for your approval…" />
          ) : (
            <Button
              size="xs"
              variant="outline"
              aria-label={`Make v${version} live in production`}
              disabled={asking !== null}
              onClick={onMakeLive}
            >
              Make live
            </Button>
          )
        ) : null}
        {url ? (
          <Button
            size={advanced ? 'icon-xs' : 'xs'}
            variant="ghost"
            aria-label={advanced ? 'Open deployment' : 'Open site'}
            title={url}
            onClick={() => openExternalUrl(url)}
          >
            {advanced ? <ExternalLink aria-hidden="true" /> : 'Open'}
          </Button>
        ) : null}
      </div>
    </li>
  );
}
