'use client';

import Link from 'next/link';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { useKnownTitle } from '@/src/components/common/known-title';
import { isPanelTab } from '@/src/components/common/panel-tabs.pure';
import { CanvasSelectionProvider } from '@/src/components/composer/canvas-selection';
import { goToAnswer } from '@/src/components/composer/composer-notices';
import { withWaitingFiles } from '@/src/components/composer/unsent';
import { isBeingChecked } from '@/src/components/conversation/thread/manager-rules.pure';
import { TaskThread } from '@/src/components/conversation/thread/task-thread';
import type { ThreadSubtask } from '@/src/components/conversation/thread/types';
import { useProjectTabs } from '@/src/components/conversation/thread/use-project-tabs';
import { HasAppTab } from '@/src/components/files/app-tab';
import { Button, ErrorNote, SidePane } from '@/src/components/kit';
import { SubtaskBrief } from '@/src/components/tasks/subtask-brief';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useCheckSteps, useStoppedSteps, useTaskDetail } from '@/src/components/tasks/use-task-records';
import { useViewer } from '@/src/components/tasks/use-viewer';
import { TaskArtifactPanel } from './panel/task-artifact-panel';
import { TaskDecisionCard } from './plan-decision-card';
import { SeeItActions } from './see-it-actions';
import { TaskFoot } from './task-foot';
import { TaskHeader, type TaskHeaderProps } from './task-header';
import { TaskOpening, WhatIsWanted } from './task-opening';
import { type TaskPageState, useTaskPage } from './use-task-page';

export interface TaskPageProps extends TaskHeaderProps {
  /**
   * Stands in until the task is read; from then on the project named in the task's own record is
   * used.
   */
  projectId: string;
  taskId: string;
}

/** A task: what is said about it on the left, its plan and what it makes on the right. Its own project counts, not the open one. */
export function TaskPageView(props: TaskPageProps) {
  // A failed read takes over the page only while there is no data, so a reload that fails later
  // leaves the conversation standing. A task that is gone replaces the page even if its data is
  // still at hand, and offers no retry.
  const { data, error, isGone, reload } = useTaskDetail(props.taskId);
  if (isGone || (error && !data)) {
    return (
      <div className="grid h-full place-items-center bg-surface p-8">
        <div className="w-full max-w-md space-y-3">
          <h1 className="font-semibold text-lg">
            {isGone ? 'There is no such task' : 'Couldn’t open the task'}
          </h1>
          {isGone ? (
            <p className="text-muted-foreground">It may have been deleted.</p>
          ) : (
            <ErrorNote reason={error?.message} onRetry={reload} />
          )}
          {props.from ? (
            <Button asChild size="sm" variant="outline">
              <Link href={props.from.href}>Back to {props.from.label}</Link>
            </Button>
          ) : null}
        </div>
      </div>
    );
  }
  // The key makes React build the view anew for another task, so no state of the last one carries
  // over. It holds the task's id alone: when the project id changes as the record arrives, the
  // view stays mounted. Until then no app is known, and `HasAppTab` gets false.
  return (
    <CanvasSelectionProvider place={`task:${props.taskId}`}>
      <HasAppTab value={data?.targets.some(({ appId }) => appId) ?? false}>
        <TaskView key={props.taskId} {...props} projectId={data?.projectId ?? props.projectId} />
      </HasAppTab>
    </CanvasSelectionProvider>
  );
}

/**
 * Lays out the header, thread, foot and side panel around one page state. `useTaskPage` is called
 * once here and its result handed down, so that a message sent in one part and the steps shown in
 * another come from the same source. Calling it again in a child would give that child a state of
 * its own.
 */
function TaskView({ projectId, taskId, title, from }: TaskPageProps) {
  const page = useTaskPage(projectId, taskId);
  // Bridges the time before the task is read. The header prefers the task's own title, then the
  // one passed in, then this one; an empty passed title counts as missing.
  const knownTitle = useKnownTitle(taskId);
  const { task, talk, progress, questions, plan, panel } = page;
  // The conversation id is undefined until the task is there. The checks become the counts behind
  // the header's headline, next to `checking`, which is worked out from the same steps.
  const { checks } = useCheckSteps(task?.conversationId, talk.steps);
  // Stopped steps decide where the plan can be continued. With one or more, `offersBelow` is
  // false, so the header may offer to resume, and the foot hides its own pending count unless
  // something is being retried. With none, pending or starting work is offered at the foot and the
  // header holds back. Both places must read the same set, or the offer could stand twice or
  // nowhere.
  const { stopped } = useStoppedSteps(task?.id);
  return (
    <div ref={panel.pane.containerRef} className="flex h-full min-h-0 bg-surface">
      <section aria-label="Conversation" className="flex min-w-0 flex-1 flex-col">
        <TaskHeader
          task={task}
          title={title || knownTitle}
          from={from}
          progress={progress}
          questions={questions.open.length}
          checks={checks}
          checking={isBeingChecked(talk.steps)}
          offersBelow={stopped.size === 0 && (plan.dispatch.pending > 0 || plan.dispatch.starting)}
          onAction={(kind) => {
            // `answer` has two meanings: with no open question it puts the cursor in the message
            // field, and with at least one it leads to the question. A kind that is neither
            // `resume` nor `answer` shows the questions, so a new kind needs its own branch before
            // the last one.
            if (kind === 'resume') void plan.resume();
            // Where a manager waits for more without a question in form, one writes below.
            else if (kind === 'answer' && questions.open.length === 0) page.composer.current?.focus();
            else if (kind === 'answer') void goToAnswer(questions.show);
            else questions.show();
          }}
          panelOpen={panel.isOpen}
          onPanel={panel.toggle}
        />
        <Thread page={page} />
        <TaskFoot page={page} hasStopped={stopped.size > 0} />
      </section>
      {panel.isOpen ? (
        <SidePane label="Beside the conversation" pane={panel.pane}>
          {task ? (
            <TaskArtifactPanel
              projectId={projectId}
              task={task}
              activeIds={progress.activeIds}
              live={progress.live}
              {...panel.wishes}
              steps={talk.steps}
              messages={talk.messages}
              artifacts={talk.artifacts}
              cwd={page.folder}
              planning={talk.running || progress.filing}
              asking={questions.open.length > 0}
              willRunOn={page.runOn}
              onStartPlanning={plan.make}
              onAskAboutApp={page.askAboutApp}
              onChanged={talk.refresh}
              onRetryStep={({ id }) => plan.retry(id)}
              onOpenTab={panel.openTab}
              onOpenPage={panel.openPage}
              onOpenArtifactSet={panel.openFiles}
            />
          ) : null}
        </SidePane>
      ) : null}
    </div>
  );
}

/** What was said and done, with the plan where its owner has to decide on it. */
function Thread({ page }: { page: TaskPageState }) {
  const { projectId, task, reload, folder, runOn, talk, say, progress, questions, plan, panel } = page;
  const viewer = useViewer();
  const actions = useTaskActions();
  const openProjectTab = useProjectTabs(projectId);
  const openApp = useOpenApp(projectId);
  // The thread hands back its own, slimmer form of a step, so the full one is looked up by id for
  // its attachments and targets. It is undefined while the task is being read or when the step is
  // no longer in it, and the callers then use an empty list.
  const stepOf = ({ id }: ThreadSubtask) => task?.subtasks.find((step) => step.id === id);

  // Built once and used in two places: within the thread, and in the opening shown while nothing
  // has been said. It has to be undefined rather than an empty element when no plan is proposed,
  // because `TaskOpening` tests for that to show its hint on what to write. A changed runner is
  // saved first and the task read again afterwards, so the card shows what was stored.
  const decision =
    task && progress.proposed ? (
      <TaskDecisionCard
        subtasks={task.subtasks}
        filing={progress.filing}
        willRunOn={runOn}
        runnerError={runOn.error !== null}
        onRetryRunners={runOn.reload}
        onDecide={plan.decide}
        onRunOn={(step, runner) => actions.setStepRunOn(step.id, runner).then(reload)}
        onShowSubtasks={() => panel.openTab('steps')}
      />
    ) : undefined;

  // The thread counts as loading until the task is there too, even if its messages came first.
  // Stopping or removing a step refreshes the conversation once the action is done, not before. In
  // an empty thread an error wins over the opening, and with neither an error nor a task nothing
  // is passed. The `SeeItActions` here get no `onOpenInApp`, so they lead to the browser, unlike
  // those in the review box, which open the app beside the conversation.
  return (
    <TaskThread
      ref={page.thread}
      messages={talk.messages}
      steps={talk.steps}
      artifacts={talk.artifacts}
      subtasks={progress.subtasks}
      loading={talk.loading || !task}
      earlier={{ hasMore: talk.hasEarlier, onLoad: talk.loadEarlier }}
      viewer={viewer}
      cwd={folder}
      runsOn={runOn}
      pendingAsks={questions.pendingAsks}
      renderAsks={questions.renderAsks}
      onAnswerAsk={questions.onAnswerAsk}
      onCreateApp={questions.onCreateApp}
      task={task ?? undefined}
      running={talk.running}
      answering={talk.answering}
      activeSubtaskIds={progress.activeSteps}
      onSend={withWaitingFiles(page.composer, (text) => say(text))}
      onStop={talk.stop}
      onStopSubtask={({ id }) => actions.stopSubtask(id).then(talk.refresh)}
      onRemoveSubtask={({ id }) => actions.deleteTask(id).then(talk.refresh)}
      onShowSubtasks={() => panel.openTab('steps')}
      onOpenTab={panel.openTab}
      onOpenPage={panel.openPage}
      onOpenArtifactSet={panel.openFiles}
      onOpenApp={openApp}
      onOpenProjectTab={(kind) => (isPanelTab(kind) ? panel.openTab(kind) : openProjectTab(kind))}
      onOpenEntity={(type, id) => panel.openTab(`${type}/${id}`)}
      onLoadStepDetail={talk.loadStep}
      renderSubtaskBrief={(subtask) => (
        <SubtaskBrief items={stepOf(subtask)?.attachments ?? []} onOpen={panel.openAttachment} />
      )}
      renderSeeIt={(subtask) => (
        <SeeItActions projectId={projectId} targets={stepOf(subtask)?.targets ?? []} />
      )}
      decision={decision}
      opening={
        task ? (
          <div className="pb-3 pl-10 empty:hidden">
            <WhatIsWanted task={task} onOpen={panel.openAttachment} />
          </div>
        ) : null
      }
      empty={
        talk.error ? (
          <ErrorNote reason={talk.error} onRetry={talk.reload} />
        ) : task ? (
          <TaskOpening task={task} decision={decision} onOpen={panel.openAttachment} />
        ) : undefined
      }
    />
  );
}
