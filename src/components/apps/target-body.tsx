'use client';

import type { TaskTarget } from '@/common/records/project-task';
import { targetIcon, targetLabel } from '@/common/tasks/task-vocabulary.pure';
import { EmptyState, IconRenderer } from '@/src/components/kit';
import { AppPreviewPanel, type AskAboutApp } from './app-preview-panel';

/** What a task changes: the app as it runs here, or a word about a part that all apps share. */
export function TargetBody({
  projectId,
  target,
  onAsk,
}: {
  projectId: string;
  target: TaskTarget;
  onAsk?: AskAboutApp;
}) {
  if (target.kind === 'app' && target.appId) {
    return <AppPreviewPanel projectId={projectId} appId={target.appId} onAsk={onAsk} />;
  }
  return (
    <EmptyState icon={<IconRenderer icon={targetIcon(target)} size={20} />} title={targetLabel(target)}>
      Part of this project’s shared setup. Changes here affect every app that uses it.
    </EmptyState>
  );
}
