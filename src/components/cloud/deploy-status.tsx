'use client';

import { ExternalLink, Eye, Rocket } from 'lucide-react';
import { isReadyStatus, toStage } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import { BuildLogPanel, DeployStageBar } from '@/src/components/apps/published/build-status';
import { NoAddress } from '@/src/components/apps/published/no-address';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Card, CopyButton, ErrorNote, IconButton, Mono, Spinner } from '@/src/components/kit';
import { useDeployProgress } from '@/src/quarn-client/use-progress';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useBuildLog, useProjectDeployments } from '@/src/quarn-client/use-publishing';
import { latestNews } from './deployment-history.pure';
import { displayHost, resolvePublicUrl } from './public-url.pure';

const NAMES = { production: 'Production', preview: 'Preview' };

/** How the latest publish of an app goes, with what its build prints; of the project's main app when none is named. */
export function DeployStatus({
  projectId,
  webAppId,
  environment,
}: {
  projectId: string;
  /**
   * Without it, the first app of the project is taken.
   */
  webAppId?: string;
  /**
   * Names the card and picks the address. The deployments below are read for the app as a whole,
   * whatever is given here.
   */
  environment?: ShipEnvironment;
}) {
  // `search` keeps the rest of this result, such as `error`, `refreshing` and `reload`, as `read`
  // does for the deployments, so that the two can be treated alike further down.
  const { apps, loading: findingApp, ...search } = useProjectApps(projectId);
  const app = webAppId ? apps.find(({ id }) => id === webAppId) : apps[0];
  // A named id is used at once, without waiting for the list of apps; `app` itself may still be
  // undefined then.
  const appId = webAppId ?? app?.id;
  // Until an app id is known, null goes in for the project here and in the next hook, so that
  // neither is asked about the whole project.
  const progress = useDeployProgress(appId ? projectId : null, appId);
  const { data, loading, ...read } = useProjectDeployments(appId ? projectId : null, { webAppId: appId });
  const { status, build, phase, reason } = latestNews(data?.deployments ?? [], progress);
  const stage = toStage(status);
  const logs = useBuildLog(projectId, appId, build);
  const Icon = environment === 'production' ? Rocket : Eye;
  const url = resolvePublicUrl(app, environment ?? build?.environment);
  // An app gets its address as the first publish ends, and is read again then: the news of that come before the address.
  const isKnown = !search.refreshing && !read.refreshing;
  // The record from the list that was read. It is undefined when the list doesn't hold this build,
  // and then no missing address is reported.
  const known = data?.deployments.find(({ id }) => id === build?.id);
  // Says that there is no address only when that is certain: neither read is being refreshed, the
  // build is ready, and both its record and the app lack an address.
  const isUnreachable = isKnown && app && known && isReadyStatus(known.status) && !known.url && !url;
  // The search for the app comes first, so a retry repeats that one when both have failed.
  const failed = [search, read].find(({ error }) => error);

  // A known stage comes before everything else, so a refresh or a failed read doesn't replace it
  // with a spinner or an error. The `key` on the log panel gives each build a panel of its own, so
  // that nothing the panel remembers carries over to the next one.
  return (
    <Card className="space-y-3 p-4">
      <h3 className="flex items-center gap-2 font-medium">
        {environment ? <Icon aria-hidden="true" className="size-4 text-muted-foreground" /> : null}
        Deploy status
        {environment ? (
          <span className="font-normal text-muted-foreground">· {NAMES[environment]}</span>
        ) : null}
      </h3>
      {stage ? (
        <>
          <DeployStageBar stage={stage} environment={build?.environment} />
          {phase ? <p className="text-muted-foreground text-sm">{phase}</p> : null}
          <DeployUrlRow url={url} />
          {isUnreachable ? <NoAddress projectId={projectId} app={app} /> : null}
        </>
      ) : loading || findingApp ? (
        <Spinner label="Loading…" />
      ) : failed && !data ? (
        <ErrorNote reason={failed.error?.message} onRetry={failed.reload} />
      ) : (
        <p className="text-muted-foreground text-sm">No deployments yet.</p>
      )}
      {reason ? <ErrorNote className="whitespace-pre-wrap" reason={reason} /> : null}
      <BuildLogPanel key={build?.id} logs={logs} stage={stage} />
    </Card>
  );
}

/** Where the app can be seen. */
export function DeployUrlRow({ url }: { url: string | null }) {
  // The text shown goes through `displayHost`, while copying and opening use `url` as it came.
  if (!url) return null;
  return (
    <div className="flex min-w-0 items-center gap-1">
      <Mono className="min-w-0 truncate">{displayHost(url)}</Mono>
      <CopyButton iconOnly label="Copy URL" text={url} />
      <IconButton size="xs" label="Open" onClick={() => openExternalUrl(url)}>
        <ExternalLink aria-hidden="true" />
      </IconButton>
    </div>
  );
}
