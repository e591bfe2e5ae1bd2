/*
 * Shows a project's recent deployments and its databases as two cards, followed by shortcuts to
 * cloud tools. Both lists are fetched separately, so one card can show its rows while the other is
 * still reading or has failed. Each fetch result is spread into a card, which picks one state to
 * show from its error, loading flag and rows. One refresh button reloads both lists and counts as
 * busy while either is refreshing. Presses on a deployment or a shortcut leave through the
 * navigate callback.
 */
import { ArrowUpRight, Cloud, Database } from 'lucide-react';
import type { ReactNode } from 'react';
import { to } from '@/common/daemon/routes';
import { Database as DatabaseRecord } from '@/common/records/database';
import { DeploymentList } from '@/common/records/deployment';
import { listOf } from '@/common/records/schema';
import { deckToolCatalogue, quarnDashboardHref } from '@/src/components/console/deck-tools.pure';
import { SectionLabel } from '@/src/components/console/rows/marks';
import { IconButton, RefreshButton } from '@/src/components/kit';
import { hasPage } from '@/src/constants/pages';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { DeckToolButton } from './tools-view';
import { ViewHeading } from './view-heading';

/**
 * Joins the parts that have text and drops null, undefined and empty ones, so no stray separator
 * appears. A deployment with environment "production" and no status gives "production", and one
 * with neither gives an empty string.
 */
const dotted = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ');
/** Builds that began elsewhere end without a word to this computer. */
const DEPLOYMENTS_MS = 30_000;

/** How the project stands in the cloud. */
export function DeckCloudView({
  projectId,
  navigate,
}: {
  projectId: string | null;
  navigate: (href: string) => void;
}) {
  // Without a project the path is null instead of an address. At most five deployments are asked
  // for, and they are read again every 30 seconds.
  const deployments = useQuarnFetch(projectId && to('/projects/:projectId/deployments', { projectId }), {
    reads: DeploymentList,
    query: { limit: 5 },
    refreshMs: DEPLOYMENTS_MS,
  });
  // No refresh interval is passed here, unlike for deployments, so this view asks for databases
  // again only through the refresh button.
  const databases = useQuarnFetch(projectId && to('/projects/:projectId/databases', { projectId }), {
    reads: listOf(DatabaseRecord),
  });
  // Reloads both lists, whichever of them failed, because the failure texts of both cards send the
  // reader to this one button.
  const refresh = () => {
    deployments.reload();
    databases.reload();
  };
  const busy = deployments.refreshing || databases.refreshing;
  // The group is matched by its exact text, so renaming it in the catalogue without changing it
  // here would leave this grid empty. Tools whose page does not exist are left out too.
  const build = deckToolCatalogue(projectId).filter(
    ({ group, href }) => group === 'Build & cloud' && hasPage(href),
  );
  return (
    <div className="space-y-4">
      <ViewHeading title="Cloud" detail="Your latest deployments and data services.">
        <RefreshButton label="Refresh cloud status" refreshing={busy} onClick={refresh} />
      </ViewHeading>
      <CloudCard
        title="Recent deployments"
        {...deployments}
        failed="Deployments unavailable. Use refresh to retry."
        reading="Reading deployments…"
        none="No deployments recorded."
      >
        {deployments.data?.deployments.map(({ id, webAppName, version, environment, status }) => (
          <CloudRow
            key={id}
            icon={<Cloud />}
            name={webAppName || `Version ${version || '—'}`}
            detail={dotted(environment, status)}
          >
            <IconButton
              size="tool"
              label={`Inspect ${webAppName || 'deployment'} in Brimlet`}
              onClick={() => navigate(quarnDashboardHref(projectId, 'deploy'))}
            >
              <ArrowUpRight />
            </IconButton>
          </CloudRow>
        ))}
      </CloudCard>
      <CloudCard
        title="Databases"
        {...databases}
        failed="Database status unavailable. Use refresh to retry."
        reading="Reading databases…"
        none="No databases connected."
      >
        {databases.data?.map(({ name, region, status }) => (
          <CloudRow
            key={name}
            icon={<Database />}
            name={name}
            detail={dotted(region, status || 'Status not reported')}
          />
        ))}
      </CloudCard>
      <section aria-label="Manage in Brimlet" className="space-y-2">
        <SectionLabel variant="deck">Manage in Brimlet</SectionLabel>
        <div className="grid grid-cols-2 gap-2 @3xl:grid-cols-4">
          {build.map(({ label, href }) => (
            <DeckToolButton key={href} label={label} onOpen={() => navigate(href)} />
          ))}
        </div>
      </section>
    </div>
  );
}

/**
 * Frames a titled list and puts a single line of text in place of the rows when there is nothing
 * to list. The caller supplies the wording for each case.
 */
function CloudCard({
  title,
  error,
  loading,
  failed,
  reading,
  none,
  children,
}: {
  title: string;
  error: unknown;
  loading: boolean;
  failed: string;
  reading: string;
  none: string;
  /**
   * Typed as an array because its length decides whether the card is empty. The mapped rows must
   * stay the only child: beside a second child the list would be nested in an outer array, whose
   * length is never zero.
   */
  children?: ReactNode[];
}) {
  // The order matters: an error wins over loading, and loading wins over rows. With no error,
  // loading false and two rows the note is null and the list is drawn; with zero rows, or with
  // data still undefined, it is the "none" text. Only the error case gets the alert role below.
  const note = error ? failed : loading ? reading : children?.length ? null : none;
  return (
    <section aria-label={title} className="rounded-lg border">
      <h3 className="border-b px-3 py-2 font-medium">{title}</h3>
      {note ? (
        <p role={error ? 'alert' : undefined} className="px-3 py-2.5 text-muted-foreground">
          {note}
        </p>
      ) : (
        <ul className="divide-y">{children}</ul>
      )}
    </section>
  );
}

/**
 * One line of a card. Name and detail are cut off rather than wrapped, and the icon is hidden from
 * assistive technology, so the name has to carry the meaning.
 */
function CloudRow({
  icon,
  name,
  detail,
  children,
}: {
  icon: ReactNode;
  name: string;
  detail: string;
  /**
   * An optional action at the end of the row. Deployments pass a button here, databases pass
   * nothing.
   */
  children?: ReactNode;
}) {
  return (
    <li className="flex items-center gap-2.5 px-3 py-2">
      <span aria-hidden="true" className="shrink-0 text-faint [&_svg]:size-4">
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate">{name}</span>
        <span className="block truncate text-muted-foreground text-xs">{detail}</span>
      </span>
      {children}
    </li>
  );
}
