'use client';

import { AppWindow } from 'lucide-react';
import type { AppRecord } from '@/common/apps/app-record';
import { EmptyState, PanelFailed, panelFailure, Spinner } from '@/src/components/kit';
import { StudioPreview } from '@/src/components/studio/studio-preview';
import { useAppFolder, useArrivingCode } from '@/src/components/studio/use-app-folder';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';

/** An app as it is now: on its test site, or as it runs on this computer. */
export function AppPreviewPanel({ projectId, appId }: { projectId: string; appId: string }) {
  const { apps, loading, error, reload } = useProjectApps(projectId);
  const app = apps.find(({ id }) => id === appId);
  if (app) return <RunningApp projectId={projectId} app={app} />;
  const failure = panelFailure(error);
  if (failure) return <PanelFailed failure={failure} onRetry={reload} />;
  if (loading) return <Spinner label="Opening…" className="p-4" />;
  return (
    <EmptyState icon={<AppWindow />} title="This app is gone">
      It was removed from the project.
    </EmptyState>
  );
}

function RunningApp({ projectId, app }: { projectId: string; app: AppRecord }) {
  const { folder, isWithoutCode, reload } = useAppFolder(projectId, app.id);
  const code = useArrivingCode(projectId, app, isWithoutCode, reload);
  return (
    <StudioPreview {...{ projectId, app, folder, code }} area="release" deployments={null} quiet={false} />
  );
}
