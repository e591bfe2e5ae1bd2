'use client';

import { useCallback, useEffect, useState } from 'react';
import { isFinalStatus, isReadyStatus } from '@/common/apps/deploy-status.pure';
import { isAwaitingApproval } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { AppVersion } from '@/common/records/app-version';
import { AppAddresses, type Deployment } from '@/common/records/deployment';
import { Domain } from '@/common/records/domain';
import { listOf } from '@/common/records/schema';
import { isLiveDomain, writtenDomain } from '@/src/components/apps/domains.pure';
import { previewBuildOf, wasPublished } from '@/src/components/apps/versions.pure';
import type { Publishing } from '@/src/quarn-client/use-publishing';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * An attempt goes from `dispatching` to `running` and ends in `succeeded` or `failed`, or skips
 * `running` if the first reply is already final. `awaiting_approval` ends the attempt too:
 * `release` has to be called again after the approval.
 */
export type ReleasePhase = 'idle' | 'dispatching' | 'running' | 'awaiting_approval' | 'succeeded' | 'failed';

/**
 * How far back versions are looked at. If the live one isn't among them, `live` is -1 and the
 * unreleased count stays unknown.
 */
const LISTED = 20;

/** What goes live with the next release, and the release itself from the press to its end. */
export function useReleaseReview({
  projectId,
  webAppId,
  publishing,
}: {
  projectId: string;
  webAppId: string;
  publishing: Publishing;
}) {
  const app = { projectId, appId: webAppId };
  const versions = useQuarnFetch(to('/projects/:projectId/versions', { projectId }), {
    reads: listOf(AppVersion),
    query: { webAppId, limit: LISTED },
  });
  const info = useQuarnFetch(to('/projects/:projectId/web-apps/:appId/web-info', app), {
    reads: AppAddresses,
  });
  const domains = useQuarnFetch(to('/projects/:projectId/web-apps/:appId/domains', app), {
    reads: listOf(Domain),
  });
  const variables = useQuarnFetch(to('/projects/:projectId/web-apps/:appId/envs', app));

  const { deployments, progress, send } = publishing;
  // Both must hold: a production build that failed or is still under way doesn't count as
  // released.
  const isReleased = ({ environment, status }: Deployment, where: string) =>
    environment === where && isReadyStatus(status);
  // Takes the first two matches, so it relies on the list having the newest first. Both are
  // undefined while the deployments are still null.
  const [lastProduction, previousProduction] = (deployments ?? []).filter((row) =>
    isReleased(row, 'production'),
  );
  const preview = deployments?.find((row) => isReleased(row, 'preview'));
  // Code that was only saved since is not what the test site shows, and doesn't go live.
  const saved = versions.data ?? [];
  // The place of the version that the preview was built from. No match gives -1, which becomes 0,
  // so `pendingVersion` is then the first of the list. With versions 5, 4, 3, a preview of 4 and 3
  // live, this is 1 and `live` is 2: the slice between holds version 4 alone, and 5 isn't counted.
  const pending = Math.max(
    0,
    saved.findIndex((version) => preview && previewBuildOf(version, [preview])),
  );
  // Left at -1 when none is deployed, unlike `pending`, because the count below must tell
  // "unknown" from 0. If the live version comes before the pending one, the slice is empty and the
  // count is 0.
  const live = saved.findIndex(({ deployed }) => deployed);
  const brandedUrl = info.data?.production_url ?? undefined;

  const [phase, setPhase] = useState<ReleasePhase>('idle');
  const [problem, setProblem] = useState<string>();
  // The build that `release` started. Its id picks out the progress that belongs to this release.
  const [build, setBuild] = useState<Pick<Deployment, 'id' | 'url'>>();
  const [releasedAt, setReleasedAt] = useState<string>();

  // Both the reply to the press and later progress come through here. It keeps one identity across
  // renders, so the effect that depends on it isn't run again for its sake.
  const settle = useCallback(({ status, message }: { status: string; message?: string | null }) => {
    // Asked before `isFinalStatus`, so a status that is both ready and final counts as a success.
    if (isReadyStatus(status)) {
      // The moment this page learned of the success by its own clock, not a time from the
      // deployment.
      setReleasedAt(new Date().toISOString());
      setPhase('succeeded');
    } else if (isFinalStatus(status)) {
      setProblem(message || 'The build failed before it went live.');
      setPhase('failed');
    } else setPhase('running');
  }, []);

  const release = async () => {
    setPhase('dispatching');
    // A reason left from an earlier attempt would otherwise stand beside the new one.
    setProblem(undefined);
    const reply = await send('production');
    if (!reply) return;
    if (!reply.ok) {
      // A request for approval arrives as a reply that isn't ok, so it has to be told apart before
      // it is shown as a failure.
      const awaiting = isAwaitingApproval(reply);
      setPhase(awaiting ? 'awaiting_approval' : 'failed');
      setProblem(
        awaiting
          ? 'Approval requested. Approve the production release in the conversation, then release again.'
          : reply.error.message || 'The release could not be started.',
      );
      return;
    }
    // Kept before settling, so that progress for this id is followed from the next render on.
    setBuild(reply.data);
    // The reply may already carry a final status, in which case no progress is needed to end the
    // attempt.
    settle(reply.data);
  };

  // The first release gives the app its address.
  const { reload: readInfo } = info;
  useEffect(() => {
    if (phase === 'succeeded') readInfo();
  }, [phase, readInfo]);

  // The effect depends on the id and not on `build`: it sets a new `build` object itself, and
  // would run again after each of its own updates.
  const buildId = build?.id;
  useEffect(() => {
    // Progress of another deployment, such as a preview build, must not move the phase of this
    // release.
    if (!buildId || progress?.deployId !== buildId) return;
    const { url } = progress;
    // Progress without an address leaves the one already known in place.
    if (url) setBuild({ id: buildId, url });
    settle(progress);
  }, [buildId, progress, settle]);

  return {
    /** The build that goes live. */
    preview,
    pendingVersion: saved[pending],
    /** Absent when nothing of the list is live. */
    unreleasedCount:
      live < 0
        ? undefined
        : saved.slice(pending, live).filter((version) => wasPublished(version, deployments ?? [])).length,
    lastProduction,
    previousProduction,
    /** Whether it is known what is live, and where. */
    isLiveKnown: deployments !== null && info.data !== null,
    brandedUrl,
    /** Its name under Brimlet's domain, also while nothing is live there. */
    keptName: info.data?.hostname,
    domainSummary: domainSummary(domains, brandedUrl),
    envCount: variables.data?.length,
    canDispatch: preview !== undefined,
    previewMissing: deployments !== null && !preview,
    phase,
    problem,
    releasedAt,
    release,
    deploymentUrl: build?.url ?? undefined,
    /** An app can be published once a minute. */
    waitsUntil: publishing.sending?.waitsUntil,
  };
}

export type ReleaseReview = ReturnType<typeof useReleaseReview>;

/**
 * Loading is asked first, then missing data, so "None attached" is said only of a list that was
 * really read and is empty. The primary domain speaks for all, or the first if none is primary.
 * One that isn't live shows its own status, and "not verified" if that is empty.
 */
function domainSummary(
  { data, loading }: { data: Domain[] | null; loading: boolean },
  brandedUrl: string | undefined,
): string {
  if (loading) return 'Checking…';
  if (!data) return 'Not checked';
  const main = data.find(({ is_primary }) => is_primary) ?? data[0];
  if (!main) return brandedUrl ? 'Brimlet address' : 'None attached';
  return `${writtenDomain(main)} · ${isLiveDomain(main) ? 'active' : main.status || 'not verified'}`;
}
