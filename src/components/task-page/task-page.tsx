'use client';

import Link from 'next/link';
import { useRef } from 'react';
import { isParked } from '@/common/tasks/project-task';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { isPanelTab } from '@/src/components/common/panel-tabs.pure';
import { AutonomyPicker } from '@/src/components/composer/autonomy-picker';
import { CanvasSelectionProvider } from '@/src/components/composer/canvas-selection';
import {
  ContinueWork,
  NeedsYou,
  ParkedPlan,
  WaitingMessages,
} from '@/src/components/composer/composer-notices';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import { type ComposerHandle, TaskComposer } from '@/src/components/composer/task-composer';
import { conversationTurnPath, type TurnOptions } from '@/src/components/composer/task-send';
import { keepUnsent } from '@/src/components/composer/unsent';
import { isBeingChecked } from '@/src/components/conversation/thread/manager-rules.pure';
import { TaskThread } from '@/src/components/conversation/thread/task-thread';
import type { TaskThreadHandle, ThreadSubtask } from '@/src/components/conversation/thread/types';
import { useProjectTabs } from '@/src/components/conversation/thread/use-project-tabs';
import { Button, ErrorNote, SidePane, Spinner } from '@/src/components/kit';
import { SubtaskBrief } from '@/src/components/tasks/subtask-brief';
import { isUntouched } from '@/src/components/tasks/task-presentation.pure';
import { TryAgain } from '@/src/components/tasks/try-again';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useCheckSteps, useTaskDetail } from '@/src/components/tasks/use-task-records';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useViewer } from '@/src/components/tasks/use-viewer';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { TaskArtifactPanel } from './panel/task-artifact-panel';
import { TaskDecisionCard } from './plan-decision-card';
import { ReviewBox } from './review-box';
import { SeeItActions } from './see-it-actions';
import { TaskHeader, type TaskHeaderProps } from './task-header';
import { TaskOpening } from './task-opening';
import { TaskSuggestions } from './task-suggestions';
import { useTaskConversation } from './use-task-conversation';
import { useTaskPanel } from './use-task-panel';
import { useTaskPlan } from './use-task-plan';
import { useTaskProgress } from './use-task-progress';
import { useTaskQuestions } from './use-task-questions';

export interface TaskPageProps extends TaskHeaderProps {
  projectId: string;
  taskId: string;
}

/** A task: what is said about it on the left, its plan and what it makes on the right. Its own project counts, not the open one. */
export function TaskPage(props: TaskPageProps) {
  const { data, error, reload } = useTaskDetail(props.taskId);
  if (error && !data) {
    return (
      <div className="grid h-full place-items-center bg-surface p-8">
        <div className="w-full max-w-md space-y-3">
          <h1 className="font-semibold text-lg">Couldn’t open the task</h1>
          <ErrorNote reason={error.message} onRetry={reload} />
          {props.from ? (
            <Button asChild size="sm" variant="outline">
              <Link href={props.from.href}>Back to {props.from.label}</Link>
            </Button>
          ) : null}
        </div>
      </div>
    );
  }
  return (
    <CanvasSelectionProvider>
      <TaskView key={props.taskId} {...props} projectId={data?.projectId ?? props.projectId} />
    </CanvasSelectionProvider>
  );
}

function TaskView({ projectId, taskId, title, from }: TaskPageProps) {
  const { data: task, reload } = useTaskDetail(taskId);
  const { path: folder } = useEnsureProjectFolder(projectId);
  const runOn = usePmRunOn(projectId);
  const viewer = useViewer();
  const teammates = useTeammates(projectId, runOn, { hosted: true });
  const actions = useTaskActions();
  const thread = useRef<TaskThreadHandle>(null);
  const composer = useRef<ComposerHandle>(null);

  const talk = useTaskConversation({ projectId, task, cwd: folder, runOn, onChange: reload });
  const say = (text: string, more?: Partial<TurnOptions>) =>
    talk.send({ text, mentions: [] }, more).catch(keepUnsent(composer, text));
  const waiting = useWaitingMessages(task?.conversationId ? conversationTurnPath(task.conversationId) : null);
  const progress = useTaskProgress(taskId, task, talk);
  const { live, filing, finished } = progress;
  const questions = useTaskQuestions({ projectId, task, talk, progress, teammates, thread });
  const plan = useTaskPlan({
    projectId,
    taskId,
    task,
    cwd: folder,
    runOn,
    filing,
    say,
    onChange: reload,
    onDispatched: talk.refresh,
  });
  const { checks } = useCheckSteps(task?.conversationId, talk.steps);

  const panel = useTaskPanel(folder);
  const openProjectTab = useProjectTabs(projectId);
  const openApp = useOpenApp(projectId);
  const stepOf = ({ id }: ThreadSubtask) => task?.subtasks.find((step) => step.id === id);

  const decision =
    task?.approvalState === 'awaiting' && task.subtasks.length > 0 ? (
      <TaskDecisionCard
        subtasks={task.subtasks}
        filing={filing}
        willRunOn={runOn}
        runnerError={runOn.error !== null}
        onRetryRunners={runOn.reload}
        onDecide={plan.decide}
        onRunOn={(step, runner) => actions.setStepRunOn(step.id, runner).then(reload)}
        onShowSubtasks={() => panel.openTab('steps')}
      />
    ) : undefined;

  return (
    <div ref={panel.pane.containerRef} className="flex h-full min-h-0 bg-surface">
      <section aria-label="Conversation" className="flex min-w-0 flex-1 flex-col">
        <TaskHeader
          task={task}
          title={title}
          from={from}
          progress={progress}
          questions={questions.open.length}
          checks={checks}
          checking={isBeingChecked(talk.steps)}
          onAction={(kind) => (kind === 'resume' ? plan.resume() : questions.show())}
          panelOpen={panel.isOpen}
          onPanel={panel.toggle}
        />
        <TaskThread
          ref={thread}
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
          activeSubtaskIds={progress.activeSteps}
          onSend={(text) => say(text)}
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
          empty={
            talk.error ? (
              <ErrorNote reason={talk.error} onRetry={talk.reload} />
            ) : task ? (
              <TaskOpening task={task} decision={decision} onOpen={panel.openAttachment} />
            ) : undefined
          }
        />
        <div className="mx-auto flex w-full max-w-[52rem] shrink-0 flex-col gap-2 px-6 pb-4">
          {task && finished && !live ? (
            <ReviewBox
              projectId={projectId}
              task={task}
              steps={talk.steps}
              onOpenApp={(appId) => panel.openTab(`target:app:${appId}`)}
              onChanged={talk.refresh}
              onPost={async (text, starts) => {
                if (starts) await say(text, { autonomy: 'auto' });
                else await talk.post(text).catch(keepUnsent(composer, text));
                // What they wrote stands there, and what comes of it follows.
                thread.current?.scrollToBottom();
              }}
            />
          ) : null}
          <TryAgain
            conversationId={task?.conversationId ?? null}
            messages={talk.messages}
            running={talk.running}
            begin={talk.begin}
          />
          {task && waiting.length === 0 && !isUntouched(task) ? (
            <div className="-m-1 overflow-x-auto p-1 [scrollbar-width:none] [&>div]:flex-nowrap [&_button]:shrink-0">
              <TaskSuggestions
                {...task}
                subtaskCount={task.subtasks.length}
                running={talk.running}
                onPick={(text) => composer.current?.fill(text)}
              />
            </div>
          ) : null}
          <TaskComposer
            ref={composer}
            draft={`task:${taskId}`}
            projectId={projectId}
            teammates={teammates}
            runOn={runOn}
            folder={folder}
            artifacts={talk.artifacts}
            placeholder="Write to your team. Type @ to mention a teammate, a file or an app."
            onRunOnChange={runOn.setControl}
            running={talk.running}
            onStop={talk.stop}
            onSend={talk.send}
            question={questions.question}
            controls={<AutonomyPicker value={plan.autonomy} onChange={plan.setAutonomy} />}
            notices={
              <>
                <NeedsYou
                  questions={questions.open}
                  byEnter={questions.question !== undefined}
                  onOpen={questions.show}
                />
                {task && isParked(task) ? (
                  <ParkedPlan filing={filing} onApprove={() => plan.decide('approved')} />
                ) : null}
                <ContinueWork
                  {...plan.dispatch}
                  onContinue={plan.dispatch.continueNow}
                  onRestart={plan.restart}
                />
                {plan.workspaces.preparing ? (
                  <Spinner label={plan.workspaces.preparing} className="px-2 py-1 text-xs" />
                ) : null}
                {plan.workspaces.error ? (
                  <ErrorNote compact className="px-2 py-1" reason={plan.workspaces.error} />
                ) : null}
                <WaitingMessages
                  messages={waiting}
                  onTakeBack={(written) => composer.current?.insert(written)}
                />
              </>
            }
          />
        </div>
      </section>
      {panel.isOpen && task ? (
        <SidePane label="Beside the conversation" pane={panel.pane}>
          <TaskArtifactPanel
            projectId={projectId}
            task={task}
            activeIds={progress.activeIds}
            live={live}
            {...panel.wishes}
            steps={talk.steps}
            artifacts={talk.artifacts}
            cwd={folder}
            planning={talk.running}
            asking={questions.open.length > 0}
            willRunOn={runOn}
            onStartPlanning={plan.make}
            onChanged={talk.refresh}
            onRetryStep={({ id }) => plan.retry(id)}
            onOpenTab={panel.openTab}
            onOpenPage={panel.openPage}
            onOpenArtifactSet={panel.openFiles}
          />
        </SidePane>
      ) : null}
    </div>
  );
}
