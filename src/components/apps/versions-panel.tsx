'use client';

import { Check, GitCommitHorizontal, History, RotateCcw } from 'lucide-react';
import { useEffect } from 'react';
import { isFinalStatus, isReadyStatus } from '@/common/apps/deploy-status.pure';
import { to } from '@/common/daemon/routes';
import { AppVersion } from '@/common/records/app-version';
import type { Deployment } from '@/common/records/deployment';
import { listOf } from '@/common/records/schema';
import { ageLabel } from '@/common/text/relative-time.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, ErrorNote, Mono, Spinner, StatusPill } from '@/src/components/kit';
import { useDeployProgress } from '@/src/quarn-client/use-progress';
import { useProjectDeployments } from '@/src/quarn-client/use-publishing';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useMakeLive } from './published/use-make-live';
import { previewBuildOf, shortRef, versionTitle, wasPublished } from './versions.pure';

/** Among as many saved ones, those that were published are looked for. */
const READ = 200;

/** What was published of an app or of the whole project, or the versions of a cloud agent's workspace, and which one is live. */
export function VersionsPanel({
  projectId,
  appId,
  agentId,
}: {
  projectId: string | null;
  /**
   * Without it and without `agentId` the list covers the whole project and offers no release
   * buttons.
   */
  appId?: string;
  agentId?: string;
}) {
  // Stays null as long as there is no project.
  const path = projectId && to('/projects/:projectId/versions', { projectId });
  // An agent's versions are asked for by agent alone. For an app or a project the limit is set
  // high because the filter below drops versions that were never published: of 200 read, perhaps
  // only a few are shown.
  const query = agentId ? { agentId } : { webAppId: appId, limit: READ };
  const { data, error, loading, reload } = useQuarnFetch(path, { reads: listOf(AppVersion), query });
  const status = useDeployProgress(projectId)?.status.toLowerCase();
  // When a deploy reaches its final status, the list is read again, since the version it made may
  // be missing from it.
  useEffect(() => {
    if (isFinalStatus(status)) reload();
  }, [status, reload]);

  // An agent's versions aren't matched with deployments, so no project is given for them.
  const deployments = useProjectDeployments(agentId ? null : projectId, { webAppId: appId });
  // Empty until the deployments arrive. Up to then only versions that have an address or are
  // marked as deployed pass the filter.
  const builds = deployments.data?.deployments ?? [];
  const versions = data?.filter((version) => agentId || wasPublished(version, builds));
  // Without the deployments nobody can tell which versions were published.
  const failure = error ?? deployments.error;
  // Needs an `appId`, as each app of a project has its own live build. The first ready production
  // row counts, so the order in which the deployments come matters.
  const live = appId && builds.find((row) => row.environment === 'production' && isReadyStatus(row.status));
  const { asking, makeLive } = useMakeLive(projectId ?? '', () => {
    // The Live mark comes from the versions, while the build that others are compared with comes
    // from the deployments. Both are read again, or the two would disagree after a release.
    reload();
    deployments.reload();
  });

  // Versions in hand win over everything else: neither a reload nor an error takes the list away.
  // Only without any does the spinner show, then the error, then the hint on how to create one.
  return (
    <section>
      <h3 className="flex items-center gap-1.5 font-medium">
        <History aria-hidden="true" className="size-4 text-muted-foreground" />
        Versions
        <span className="font-normal text-faint">— every deploy, kept by Brimlet</span>
      </h3>
      {versions?.length ? (
        <ol className="mt-2 divide-y">
          {versions.map((version) => (
            <VersionEntry
              key={`${version.ref} ${version.createdAt}`}
              version={version}
              build={previewBuildOf(version, builds)}
              live={live || undefined}
              asking={asking?.version}
              onMakeLive={({ version }) => makeLive({ webAppId: appId ?? '', version })}
            />
          ))}
        </ol>
      ) : loading || deployments.loading ? (
        <Spinner className="mt-3" label="Loading versions…" />
      ) : failure ? (
        <ErrorNote
          className="mt-3"
          reason={
            failure.code === 'unauthorized'
              ? 'Sign in to Brimlet to see version history.'
              : failure.message || 'Failed to load versions.'
          }
          onRetry={() => {
            // Either request may have failed, and the note doesn't tell which, so both are sent
            // again.
            reload();
            deployments.reload();
          }}
        />
      ) : (
        <p className="mt-3 text-muted-foreground">
          No versions yet. Run <Mono>brimlet deploy</Mono> to create one.
        </p>
      )}
    </section>
  );
}

/**
 * A release button needs a ready build on the test site, a known live build and a version that
 * isn't live itself. While the owner is asked about one version, its row shows a spinner and the
 * buttons of the other rows are disabled. An undefined `asking` means that no question is open.
 */
function VersionEntry({
  version,
  build,
  live,
  asking,
  onMakeLive,
}: {
  version: AppVersion;
  /** Its build on the test site. */
  build?: Deployment;
  live?: Deployment;
  /** The version whose release the owner is asked about. */
  asking: Deployment['version'];
  /**
   * Gets the build, not the saved version, because a release goes by the build's version number.
   */
  onMakeLive: (build: Deployment) => void;
}) {
  const { ref, branch, createdAt, url, deployed } = version;
  // Compared as numbers, since as text "10" would come before "9". With build 4 and live 6 the
  // button reads "Go back to this"; with build 8 it reads "Make live". A missing number becomes
  // NaN, which is never smaller, so that case reads "Make live" too.
  const isEarlier = Number(build?.version) < Number(live?.version);
  return (
    <li className="flex min-h-12 items-center gap-3 py-1.5">
      <GitCommitHorizontal aria-hidden="true" className="size-4 shrink-0 text-faint" />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2">
          <span className="truncate">{versionTitle(version, build)}</span>
          {deployed ? <StatusPill tone="success" icon={Check} label="Live" /> : null}
        </p>
        <p className="truncate text-faint text-xs">
          <Mono>{shortRef(ref)}</Mono>
          {branch ? ` · ${branch}` : null}
          {createdAt ? ` · ${ageLabel(createdAt)}` : null}
        </p>
      </div>
      {build && live && !deployed ? (
        asking === build.version ? (
          <Spinner label="Waiting for your approval…" />
        ) : (
          <Button
            size="xs"
            variant="outline"
            disabled={asking !== undefined}
            onClick={() => onMakeLive(build)}
          >
            {isEarlier ? <RotateCcw aria-hidden="true" /> : null}
            {isEarlier ? 'Go back to this' : 'Make live'}
          </Button>
        )
      ) : null}
      {url ? (
        <Button size="xs" variant="ghost" onClick={() => openExternalUrl(url)}>
          Open
        </Button>
      ) : null}
    </li>
  );
}
