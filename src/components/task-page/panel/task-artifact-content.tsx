'use client';

import dynamic from 'next/dynamic';
import type { ReactElement, ReactNode } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { ConversationArtifact, ConversationStep } from '@/common/records/conversation';
import type { TaskDetail } from '@/common/records/project-task';
import { primaryApp } from '@/common/tasks/project-task';
import type { AskAboutApp } from '@/src/components/apps/app-preview-panel';
import { LocalPagePreview } from '@/src/components/apps/local-page-preview';
import { LinkedFiles } from '@/src/components/common/markdown-view';
import {
  appsAmong,
  type PanelTab,
  screenOf,
  scriptsOf,
  serviceOf,
} from '@/src/components/common/panel-tabs.pure';
import { type ArtifactOpeners, isFolderHere, openArtifact } from '@/src/components/files/artifact-open';
import { Spinner } from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { ChecksPanel } from './checks-panel';
import { DeliverablesPanel } from './deliverables-panel';
import { FilesPanel } from './files-panel';
import { SubtaskList, type SubtaskListProps } from './subtask-list';
import { TaskPropertiesPanel } from './task-properties';

/**
 * `steps` may be left out for the list but is required here, because the checks tab reads it as
 * well. The remaining props of the list pass through TaskArtifactContent as `plan` and are used by
 * the 'steps' tab alone.
 */
export interface ArtifactContentProps extends Omit<SubtaskListProps, 'task' | 'steps'>, ArtifactOpeners {
  projectId: string;
  task: TaskDetail;
  steps: readonly ConversationStep[];
  /** What was made in the task's conversation. */
  artifacts: readonly ConversationArtifact[];
  /**
   * The folder that the files tab shows when the tab names none itself. Deliverables and sets of
   * files get it too.
   */
  cwd?: string | null;
  /** Somebody works on the task now. */
  live?: boolean;
  /** Asks the task's team about an app of it. */
  onAskAboutApp?: AskAboutApp;
}

/**
 * Shared by every dynamic import below, so each tab looks the same while its code is fetched.
 */
const opening = () => <Spinner label="Opening…" className="p-4" />;
// Not every task is looked at from here: these are fetched once their tab is opened.
const ProjectTeamPage = dynamic(
  () => import('@/src/components/team/project-team-page').then((module) => module.ProjectTeamPage),
  { loading: opening },
);
/**
 * `then` picks the named export, because `dynamic` needs the component itself or a module with a
 * default export.
 */
const DecisionsPanel = dynamic(
  () => import('@/src/components/memory/decisions-panel').then((module) => module.DecisionsPanel),
  { loading: opening },
);
const DocsPanel = dynamic(
  () => import('@/src/components/memory/docs-panel').then((module) => module.DocsPanel),
  { loading: opening },
);
const TargetBody = dynamic(
  () => import('@/src/components/apps/target-body').then((module) => module.TargetBody),
  { loading: opening },
);
const CodePanel = dynamic(
  () => import('@/src/components/apps/code-panel/code-panel').then((module) => module.CodePanel),
  { loading: opening },
);
const ApiExplorer = dynamic(
  () => import('@/src/components/apps/api-explorer').then((module) => module.ApiExplorer),
  { loading: opening },
);
const AnalysisPanel = dynamic(
  () => import('@/src/components/apps/analysis-panel').then((module) => module.AnalysisPanel),
  { loading: opening },
);
const ReportPanel = dynamic(
  () => import('@/src/components/apps/report-panel').then((module) => module.ReportPanel),
  { loading: opening },
);
const WalkthroughPanel = dynamic(
  () => import('@/src/components/apps/walkthrough-panel').then((module) => module.WalkthroughPanel),
  { loading: opening },
);
const TaskServers = dynamic(() => import('./task-servers').then((module) => module.TaskServers), {
  loading: opening,
});
const TaskDesign = dynamic(
  () => import('@/src/components/design/task-design').then((module) => module.TaskDesign),
  { loading: opening },
);

/** What a tab beside the conversation shows. */
export function TaskArtifactContent({
  tab,
  projectId,
  task,
  steps,
  artifacts,
  cwd,
  live,
  onAskAboutApp,
  onOpenTab,
  onOpenPage,
  onOpenArtifactSet,
  ...plan
}: ArtifactContentProps & { tab: PanelTab }): ReactElement {
  // Only the label of the code panel needs it, when the tab has no record of its own.
  const project = useProjectStore(({ name }) => name);
  // For links inside the files of a set. A folder is handed to `openArtifact`; anything else
  // becomes a set of one file, with its path serving as the id of both the set and the file. The
  // check is asynchronous, so the tab opens a moment after the click. Without `onOpenArtifactSet`
  // a link to a file opens nothing.
  const openLinked = async (path: string) => {
    if (await isFolderHere(path)) return openArtifact({ href: path, local: true });
    const title = fileNameOf(path);
    onOpenArtifactSet?.(path, title, [{ id: path, title, path }]);
  };
  // There is no default case on purpose of the return type: with strict null checks, a kind of tab
  // that has no case here stops the build instead of showing an empty panel.
  switch (tab.kind) {
    case 'delivered':
      return (
        <DeliverablesPanel
          taskId={task.id}
          inTalk={artifacts}
          cwd={cwd}
          live={live}
          onOpenTab={onOpenTab}
          onOpenPage={onOpenPage}
          onOpenArtifactSet={onOpenArtifactSet}
        />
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
    case 'team':
      return (
        <div className="min-h-full bg-surface p-4">
          <ProjectTeamPage embedded projectId={projectId} />
        </div>
      );
    // Shows the target of the tab itself, not one looked up among the targets of the task, so
    // several apps can each have their own tab.
    case 'target':
      return tab.target ? (
        <TargetBody projectId={projectId} target={tab.target} onAsk={onAskAboutApp} />
      ) : (
        <Nothing>
          This artifact does not identify an app that Brimlet can preview. Open it on this computer instead.
        </Nothing>
      );
    // The key mounts the panel anew when the tab points to another record. Without it, state from
    // the earlier record would stay and `first` might not count again.
    case 'docs':
      return (
        <div className="min-h-full bg-surface p-4">
          <DocsPanel narrow key={tab.record} projectId={projectId} first={tab.record} />
        </div>
      );
    // The app comes from the targets of the task, not from the tab. The braces give this case an
    // `appId` of its own, as other cases declare the same name. Keyed by app, so nothing entered
    // for one service is carried over to the next.
    case 'api-hono': {
      const appId = serviceOf(task.targets);
      return appId ? (
        <div className="p-4">
          <ApiExplorer key={appId} projectId={projectId} appId={appId} />
        </div>
      ) : (
        <Nothing>This task is not about a service, so there is nothing to call.</Nothing>
      );
    }
    // Hands over all ids that `appsAmong` finds; TaskServers chooses between them and has its own
    // words for when none can be shown.
    case 'console':
      return <TaskServers projectId={projectId} appIds={appsAmong(task.targets)} />;
    case 'walkthrough': {
      const appId = screenOf(task.targets);
      return appId ? (
        <div className="p-4">
          <WalkthroughPanel key={appId} appId={appId} />
        </div>
      ) : (
        <Nothing>This task doesn’t touch an app with pages to walk through.</Nothing>
      );
    }
    // `scriptsOf` decides which app can be analysed, so a task may have an app and still get the
    // message here while its report tab works.
    case 'analysis': {
      const appId = scriptsOf(task.targets);
      return appId ? (
        <div className="p-4">
          <AnalysisPanel key={appId} appId={appId} />
        </div>
      ) : (
        <Nothing>This task is not about an app that can run an analysis.</Nothing>
      );
    }
    // Any main app will do for a report, whatever its type. The optional chaining covers a task
    // without one, which gets the message.
    case 'report': {
      const appId = primaryApp(task.targets)?.appId;
      return appId ? (
        <div className="p-4">
          <ReportPanel key={appId} appId={appId} />
        </div>
      ) : (
        <Nothing>This task doesn’t touch an app, so there is nowhere for a report to live.</Nothing>
      );
    }
    // Unlike the cases above, a missing app doesn't replace the content: the message stands on top
    // and TaskDesign is still shown below it with no app id. `min-h-0` with `flex-1` lets the
    // design take the height that is left and scroll within it.
    case 'design': {
      const appId = screenOf(task.targets);
      return (
        <div className="flex h-full flex-col">
          {appId ? null : (
            <Nothing>
              This task is not about an app with a screen, so there is nothing to design options for.
            </Nothing>
          )}
          <div className="min-h-0 flex-1">
            <TaskDesign
              projectId={projectId}
              conversationId={task.conversationId}
              appId={appId}
              first={tab.record}
            />
          </div>
        </div>
      );
    }
    // Both kinds share one view. A tab with a record shows that path under the title of the tab;
    // one without shows `cwd` under the name of the project.
    case 'folder':
    case 'files':
      return (
        <div className="h-full bg-surface p-4">
          <CodePanel
            projectId={projectId}
            localPath={tab.record ?? cwd}
            label={tab.record ? tab.title : project}
          />
        </div>
      );
    // Keyed by record for the same reason as the docs.
    case 'memory':
      return (
        <div className="min-h-full bg-surface p-4">
          <DecisionsPanel key={tab.record} projectId={projectId} first={tab.record} />
        </div>
      );
    // LinkedFiles gives `openLinked` to whatever FilesPanel renders, so a link in one file can
    // open another in its own tab. No other tab is wrapped like this.
    case 'set':
      return (
        <LinkedFiles value={openLinked}>
          <FilesPanel tab={tab} cwd={cwd} />
        </LinkedFiles>
      );
    case 'page':
      return tab.pagePath ? (
        <LocalPagePreview path={tab.pagePath} title={tab.title} />
      ) : (
        <Nothing>This page has no file path to preview.</Nothing>
      );
    // The only tab that uses `plan`: who is at work, what was stopped and the handlers go to the
    // list. The properties below name the runner of the task, or the general one from `willRunOn`
    // when the task has none.
    case 'steps':
      return (
        <>
          <SubtaskList task={task} steps={steps} {...plan} />
          <TaskPropertiesPanel stacked task={task} agentType={task.agentType ?? plan.willRunOn?.agentType} />
        </>
      );
  }
}

/** Why a tab has nothing to show for this task. */
const Nothing = ({ children }: { children: ReactNode }) => (
  <p className="p-4 text-muted-foreground">{children}</p>
);
