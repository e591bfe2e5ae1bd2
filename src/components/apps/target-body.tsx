'use client';

import { AppWindow, Server } from 'lucide-react';
import type { AppRecord } from '@/common/apps/app-record';
import type { TaskTarget } from '@/common/tasks/project-task';
import { targetLabel } from '@/common/tasks/task-vocabulary.pure';
import { EmptyState, PanelFailed, panelFailure, Spinner } from '@/src/components/kit';
import { StudioPreview } from '@/src/components/studio/studio-preview';
import { useAppFolder, useArrivingCode } from '@/src/components/studio/use-app-folder';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';

/** What a task changes: the app as it runs here, or a word about a part that all apps share. */
export function TargetBody({ projectId, target }: { projectId: string; target: TaskTarget }) {
  if (target.kind === 'app' && target.appId) return <TargetApp projectId={projectId} appId={target.appId} />;
  return (
    <EmptyState icon={<Server />} title={targetLabel(target)}>
      Part of this project’s shared setup. Changes here affect every app that uses it.
    </EmptyState>
  );
}

function TargetApp({ projectId, appId }: { projectId: string; appId: string }) {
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
