'use client';

import type { ConversationStep } from '@/common/steps/conversation-records';
import type { TaskDetail } from '@/common/tasks/project-task';
import type { ArtifactOpeners } from '@/src/components/tasks/artifacts/artifact-open';
import { LocalPagePreview } from '@/src/components/tasks/local-page-preview';
import { ChecksPanel } from './checks-panel';
import { DeliverablesPanel } from './deliverables-panel';
import type { PanelTab } from './panel-tabs.pure';
import { SubtaskList, type SubtaskListProps } from './subtask-list';

export interface ArtifactContentProps
  extends Omit<SubtaskListProps, 'subtasks' | 'approvalState'>,
    ArtifactOpeners {
  task: TaskDetail;
  steps: readonly ConversationStep[];
  cwd?: string | null;
  /** Somebody works on the task now. */
  live?: boolean;
}

/** What a tab beside the conversation shows. */
export function TaskArtifactContent({
  tab,
  task,
  steps,
  cwd,
  live,
  onOpenTab,
  onOpenPage,
  onOpenArtifactSet,
  ...plan
}: ArtifactContentProps & { tab: PanelTab }) {
  switch (tab.kind) {
    case 'delivered':
      return (
        <DeliverablesPanel taskId={task.id} {...{ cwd, live, onOpenTab, onOpenPage, onOpenArtifactSet }} />
      );
    case 'checks':
      return (
        <ChecksPanel
          taskId={task.id}
          conversationId={task.conversationId}
          subtasks={task.subtasks}
          steps={steps}
        />
      );
    case 'page':
      return tab.pagePath ? (
        <LocalPagePreview path={tab.pagePath} title={tab.title} />
      ) : (
        <p className="p-4 text-muted-foreground">This page has no file path to preview.</p>
      );
    default:
      return <SubtaskList subtasks={task.subtasks} approvalState={task.approvalState} {...plan} />;
  }
}
