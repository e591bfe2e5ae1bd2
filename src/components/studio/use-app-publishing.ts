'use client';

import { useEffect, useState } from 'react';
import { isReadyStatus } from '@/common/apps/deploy-status.pure';
import type { AppRecord } from '@/common/records/app';
import type { AppFolder } from '@/common/records/app-folder';
import { track } from '@/src/analytics/analytics';
import { usePublishing } from '@/src/quarn-client/use-publishing';
import { type PublishState, readPublishState } from './publish-state.pure';

/** An app's way online as its page shows it, with the review that stands before the last step. */
export function useAppPublishing(
  projectId: string,
  app: AppRecord | null,
  folder: AppFolder | null,
  onOnline: () => void,
) {
  const [releasing, setReleasing] = useState(false);
  const hasCode = folder?.has_source === true;
  const online = usePublishing(projectId, app?.id ?? null, hasCode ? (folder.local_path ?? null) : null);
  // The app gets its addresses with what is built, also from another computer.
  const ready = online.deployments?.find(({ status }) => isReadyStatus(status))?.id;
  useEffect(() => {
    if (ready) onOnline();
  }, [ready, onOnline]);

  const state: PublishState | null = app && readPublishState({ app, hasCode, ...online });
  const review = () => {
    track('release_review_opened', {
      has_production_url: Boolean(app?.productionUrl),
      has_previous_release: Boolean(app?.productionDeploymentUrl),
    });
    setReleasing(true);
  };
  return { ...online, state, releasing, review, endReview: () => setReleasing(false) };
}

export type AppPublishing = ReturnType<typeof useAppPublishing>;
