'use client';

import { Server } from 'lucide-react';
import type { TaskTarget } from '@/common/tasks/project-task';
import { targetLabel } from '@/common/tasks/task-vocabulary.pure';
import { EmptyState } from '@/src/components/kit';
import { AppPreviewPanel } from './app-preview-panel';

/** What a task changes: the app as it runs here, or a word about a part that all apps share. */
export function TargetBody({ projectId, target }: { projectId: string; target: TaskTarget }) {
  if (target.kind === 'app' && target.appId) {
    return <AppPreviewPanel projectId={projectId} appId={target.appId} />;
  }
  return (
    <EmptyState icon={<Server />} title={targetLabel(target)}>
      Part of this project’s shared setup. Changes here affect every app that uses it.
    </EmptyState>
  );
}
