'use client';

import dynamic from 'next/dynamic';
import type { ConversationStep } from '@/common/steps/conversation-records';
import { primaryApp, type TaskDetail } from '@/common/tasks/project-task';
import { Spinner } from '@/src/components/kit';
import type { ArtifactOpeners } from '@/src/components/tasks/artifacts/artifact-open';
import { LocalPagePreview } from '@/src/components/tasks/local-page-preview';
import { useProjectStore } from '@/src/stores/project';
import { ChecksPanel } from './checks-panel';
import { DeliverablesPanel } from './deliverables-panel';
import { type PanelTab, screenOf, scriptsOf, serviceOf } from './panel-tabs.pure';
import { SubtaskList, type SubtaskListProps } from './subtask-list';

/**
 * `subtasks` and `approvalState` are left out because the task itself supplies them to the subtask
 * list. The other props of that list travel through here untouched, as `plan`.
 */
export interface ArtifactContentProps
  extends Omit<SubtaskListProps, 'subtasks' | 'approvalState'>,
    ArtifactOpeners {
  projectId: string;
  task: TaskDetail;
  steps: readonly ConversationStep[];
  cwd?: string | null;
  /** Somebody works on the task now. */
  live?: boolean;
}

/**
 * Shared by the panels below as what stands in their place until their code has arrived.
 */
const opening = () => <Spinner label="Opening…" className="p-4" />;
// Not every task is looked at from here: these are fetched once their tab is opened.
const ProjectTeamPage = dynamic(
  () => import('@/src/components/projects/team/project-team-page').then((module) => module.ProjectTeamPage),
  { loading: opening },
);
/**
 * The module exports the component by name, so the promise is resolved to that export, which is
 * what `dynamic` renders.
 */
const DecisionsPanel = dynamic(
  () => import('@/src/components/projects/records/decisions-panel').then((module) => module.DecisionsPanel),
  { loading: opening },
);
const DocsPanel = dynamic(
  () => import('@/src/components/projects/records/docs-panel').then((module) => module.DocsPanel),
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
  () => import('@/src/components/projects/apps/api-explorer').then((module) => module.ApiExplorer),
  { loading: opening },
);
const AnalysisPanel = dynamic(
  () => import('@/src/components/projects/apps/analysis-panel').then((module) => module.AnalysisPanel),
  { loading: opening },
);
const ReportPanel = dynamic(
  () => import('@/src/components/projects/apps/report-panel').then((module) => module.ReportPanel),
  { loading: opening },
);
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
  cwd,
  live,
  onOpenTab,
  onOpenPage,
  onOpenArtifactSet,
  ...plan
}: ArtifactContentProps & { tab: PanelTab }) {
  // Only the "files" tab needs the name, but a hook has to run on each render in the same order,
  // so it is called before the switch and not inside a case.
  const project = useProjectStore(({ name }) => name);
  // The kind decides, not the id: page tabs have ids such as `page:docs/a.html`, one for each
  // path, and share the kind "page".
  switch (tab.kind) {
    case 'delivered':
      // These openers were taken out of the props by name, so they are no longer in `plan` and
      // have to be passed on one by one.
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
    case 'team':
      return (
        <div className="min-h-full bg-surface p-4">
          <ProjectTeamPage embedded projectId={projectId} />
        </div>
      );
    case 'target':
      return tab.target ? <TargetBody projectId={projectId} target={tab.target} /> : null;
    // The key changes with the record, so choosing another one mounts the panel afresh with that
    // record as `first` and keeps no state of the one before.
    case 'docs':
      return (
        <div className="min-h-full bg-surface p-4">
          <DocsPanel narrow key={tab.record} projectId={projectId} first={tab.record} />
        </div>
      );
    // Shows nothing when the targets of the task yield no service. The key makes the explorer
    // start over when the app changes, so that nothing entered for one app is carried to another.
    case 'api-hono': {
      const appId = serviceOf(task.targets);
      return appId ? (
        <div className="p-4">
          <ApiExplorer key={appId} projectId={projectId} appId={appId} />
        </div>
      ) : null;
    }
    // Unlike the API tab, this one explains itself in a sentence when there is no fitting app, so
    // the reader is not left with a blank panel.
    case 'analysis': {
      const appId = scriptsOf(task.targets);
      return (
        <div className="p-4">
          {appId ? (
            <AnalysisPanel key={appId} appId={appId} />
          ) : (
            <p className="text-muted-foreground">This task is not about an app that can run an analysis.</p>
          )}
        </div>
      );
    }
    // `primaryApp` may find nothing, hence the `?.`; the missing id then leads to the sentence
    // below.
    case 'report': {
      const appId = primaryApp(task.targets)?.appId;
      return (
        <div className="p-4">
          {appId ? (
            <ReportPanel appId={appId} />
          ) : (
            <p className="text-muted-foreground">
              This task doesn’t touch an app, so there is nowhere for a report to live.
            </p>
          )}
        </div>
      );
    }
    case 'design':
      return (
        <TaskDesign
          projectId={projectId}
          conversationId={task.conversationId}
          appId={screenOf(task.targets)}
        />
      );
    // `h-full` binds this panel to the height of its container, whereas the team, docs and memory
    // tabs use `min-h-full` and grow with their content.
    case 'files':
      return (
        <div className="h-full bg-surface p-4">
          <CodePanel projectId={projectId} localPath={cwd} label={project} />
        </div>
      );
    case 'memory':
      return (
        <div className="min-h-full bg-surface p-4">
          <DecisionsPanel projectId={projectId} />
        </div>
      );
    // `pageTab` always sets a path, but the type leaves it optional, so a tab made in another way
    // gets a sentence in place of a preview.
    case 'page':
      return tab.pagePath ? (
        <LocalPagePreview path={tab.pagePath} title={tab.title} />
      ) : (
        <p className="p-4 text-muted-foreground">This page has no file path to preview.</p>
      );
    // The "steps" tab has no case of its own and arrives here, as does a kind that nobody handles.
    // The subtask list is therefore the fallback, and a new kind of tab shows it until a case is
    // added above.
    default:
      return <SubtaskList subtasks={task.subtasks} approvalState={task.approvalState} {...plan} />;
  }
}
