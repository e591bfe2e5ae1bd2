'use client';

import { ChevronRight, PanelRight } from 'lucide-react';
import Link from 'next/link';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { localArtifactPath } from '@/common/files/path-text.pure';
import type { ProjectTask, TaskDetail } from '@/common/records/project-task';
import { NO_WORK, type TaskWork } from '@/common/records/task-work';
import type { ConversationMessage, ConversationStep } from '@/common/steps/conversation-records';
import { addresseeOf, isFromUser, openAsks } from '@/common/steps/talk.pure';
import { planningRequest } from '@/common/tasks/planning-request.pure';
import { appsOf, isParked, primaryApp } from '@/common/tasks/project-task';
import { isBeingPlanned } from '@/common/tasks/task-work';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { openExternalUrl, openInlineMention } from '@/src/components/common/open-links';
import {
  filesTab,
  isPanelTab,
  type PanelFile,
  type PanelTab,
  pageTab,
} from '@/src/components/common/panel-tabs.pure';
import { AutonomyPicker } from '@/src/components/composer/autonomy-picker';
import { CanvasSelectionProvider } from '@/src/components/composer/canvas-selection';
import {
  ContinueWork,
  NeedsYou,
  ParkedPlan,
  WaitingMessages,
} from '@/src/components/composer/composer-notices';
import {
  type DispatchOutcome,
  describeHeld,
  resumableHold,
} from '@/src/components/composer/dispatch-outcome.pure';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import { answerTo } from '@/src/components/composer/send-target.pure';
import { type ComposerHandle, TaskComposer } from '@/src/components/composer/task-composer';
import { conversationTurnPath, type TurnOptions } from '@/src/components/composer/task-send';
import { keepUnsent } from '@/src/components/composer/unsent';
import { useAsks } from '@/src/components/conversation/questions/use-asks';
import {
  isBeingChecked,
  planIsOverUnannounced,
} from '@/src/components/conversation/thread/manager-rules.pure';
import { showQuestion } from '@/src/components/conversation/thread/show-question';
import { TaskThread } from '@/src/components/conversation/thread/task-thread';
import { stepAsks } from '@/src/components/conversation/thread/turns.pure';
import type { TaskThreadHandle, ThreadSubtask } from '@/src/components/conversation/thread/types';
import { useProjectTabs } from '@/src/components/conversation/thread/use-project-tabs';
import { Button, ErrorNote, IconButton, SidePane, Spinner, useResizablePane } from '@/src/components/kit';
import { type Attempt, checkCounts } from '@/src/components/tasks/delivery-evidence.pure';
import { type BriefItem, SubtaskBrief } from '@/src/components/tasks/subtask-brief';
import { TaskAgentStatus } from '@/src/components/tasks/task-agent-status';
import { isUntouched, presentTask } from '@/src/components/tasks/task-presentation.pure';
import { TryAgain } from '@/src/components/tasks/try-again';
import { usePlanAutonomy, useSelfStart } from '@/src/components/tasks/use-plan-autonomy';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useTaskDispatch } from '@/src/components/tasks/use-task-dispatch';
import { useCheckSteps, useTaskAttempts, useTaskDetail } from '@/src/components/tasks/use-task-records';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useViewer } from '@/src/components/tasks/use-viewer';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { TaskArtifactPanel } from './panel/task-artifact-panel';
import { TaskDecisionCard } from './plan-decision-card';
import { ReviewBox } from './review-box';
import { SeeItActions } from './see-it-actions';
import { TaskOpening } from './task-opening';
import { TaskOutcomeSummary, TaskSuggestions } from './task-suggestions';
import { useAppWorkspaces, type WorkspaceApp } from './use-app-workspaces';
import { useTaskConversation } from './use-task-conversation';

export interface TaskPageProps {
  projectId: string;
  taskId: string;
  /** Shown while the task is being read. */
  title?: string | null;
  /** Where the task was opened from. */
  from?: { href: string; label: string };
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

const PANEL = 'brimlet-task-panel';
/** In such a window the conversation has the room to itself until the panel is asked for. */
const NARROW = 1000;

function TaskView({ projectId, taskId, title, from }: TaskPageProps) {
  const { data: task, reload } = useTaskDetail(taskId);
  const folder = useEnsureProjectFolder(projectId);
  const runOn = usePmRunOn(projectId);
  const viewer = useViewer();
  const teammates = useTeammates(projectId, runOn, { hosted: true });
  const actions = useTaskActions();
  const talk = useTaskConversation({ projectId, task, cwd: folder.path, runOn, onChange: reload });
  const waiting = useWaitingMessages(task?.conversationId ? conversationTurnPath(task.conversationId) : null);
  const workspaces = useAppWorkspaces(projectId, task ? appsOf(task) : NO_APPS);
  const dispatch = useTaskDispatch(task, {
    projectId,
    conversationId: task?.conversationId,
    cwd: folder.path,
    onDispatched: talk.refresh,
    agentType: runOn.agentType,
    model: runOn.model,
    effort: runOn.effort,
    folders: workspaces.settled,
  });
  const [autonomy, setAutonomy] = usePlanAutonomy(projectId);

  const thread = useRef<TaskThreadHandle>(null);
  const composer = useRef<ComposerHandle>(null);
  const pane = useResizablePane(PANEL);
  const [panelOpen, setPanelOpen] = useState(true);
  useEffect(() => {
    if (window.innerWidth < NARROW) setPanelOpen(false);
  }, []);
  const [focus, setFocus] = useState<string | null>(null);
  const onFocused = useCallback(() => setFocus(null), []);
  const openTab = (kind: string) => {
    setPanelOpen(true);
    setFocus(kind);
  };

  const openProjectTab = useProjectTabs(projectId);
  const openApp = useOpenApp(projectId);
  const [request, setRequest] = useState<PanelTab | null>(null);
  const onOpened = useCallback(() => setRequest(null), []);
  const openBeside = (tab: PanelTab) => {
    setPanelOpen(true);
    setRequest(tab);
  };
  const openPage = (address: string, title: string) => {
    const path = localArtifactPath(address, folder.path);
    if (path) openBeside(pageTab(path, title));
  };
  /** Agents name files as they lie in the project's folder. */
  const openAttachment = ({ type, value }: BriefItem) =>
    type === 'url'
      ? openExternalUrl(value)
      : openInlineMention('file', localArtifactPath(value, folder.path) ?? value);
  const openFiles = (set: string, title: string, files: readonly PanelFile[], first?: string) =>
    openBeside(filesTab(set, title, files, first));

  const subtasks = task?.subtasks ?? NO_SUBTASKS;
  const attempts = useTaskAttempts(taskId);
  const threadSubtasks = useMemo(
    () => subtasks.map((step) => ({ ...step, ...lastAttempt(attempts.get(step.id)) })),
    [subtasks, attempts],
  );
  const { checks } = useCheckSteps(task?.conversationId, talk.steps);
  const proposes = task?.approvalState === 'awaiting' && subtasks.length > 0;
  const { running, messages } = talk;
  const work = useMemo(
    () => withTalk(task?.work ?? NO_WORK, running, messages),
    [task?.work, running, messages],
  );
  const filing = isBeingPlanned(work);
  const live = work.workers.length > 0;
  const over = live ? null : planIsOverUnannounced(task?.status, subtasks, talk.running);
  const finished = task?.status === 'ready' || over?.failed === 0;
  const activeSteps = useMemo(() => work.workers.flatMap(({ stepId }) => stepId ?? []), [work]);
  const activeIds = useMemo(() => new Set(activeSteps), [activeSteps]);
  const say = (text: string, more?: Partial<TurnOptions>) =>
    talk.send({ text, mentions: [] }, more).catch(keepUnsent(composer, text));
  const { pendingAsks, question, onAnswerAsk, renderAsks, onCreateApp } = useAsks({
    place: task?.conversationId ? { conversationId: task.conversationId } : null,
    live,
    steps: talk.steps,
    projectId,
    appId: task && primaryApp(task.targets)?.appId,
    onSend: (text, replies) => {
      const asked = talk.messages.find(({ id }) => id === replies[0]?.sourceMessageId);
      const asks = replies.map(({ askId }) => askId);
      return talk.send({ text, ...answerTo(asked?.agent_role, teammates, asks) });
    },
  });

  const asked = useMemo(() => openAsks(talk.messages), [talk.messages]);
  // Whoever works on a step can't be answered there yet; the others can, while the plan goes on.
  const inSteps = useMemo(
    () =>
      stepAsks(talk.messages, threadSubtasks).filter(({ live, turnId }) => live && !activeIds.has(turnId)),
    [talk.messages, threadSubtasks, activeIds],
  );
  const isOver = task?.status === 'accepted' || task?.status === 'archived';
  const written = [...(talk.running ? [] : asked), ...(isOver ? [] : inSteps)];
  const questions = [...written.map(({ ask }) => ask), ...pendingAsks];
  const openQuestion = () => showQuestion(thread, talk.messages, written[0]);

  const decide = async (decision: 'approved' | 'declined') => {
    const reply = await actions.decideTask(taskId, decision);
    reload();
    if (!reply.ok) throw new Error(reply.error.message);
  };
  useSelfStart(task, autonomy, filing, () => decide('approved'));
  const restart = async (stepId: string): Promise<DispatchOutcome> => {
    const reply = await actions.retrySubtask(stepId);
    return reply.ok ? dispatch.startReady() : { kind: 'error', message: reply.error.message };
  };
  const tell = (outcome: DispatchOutcome) => {
    if (outcome.kind === 'error') toast.error(`Couldn't start — ${outcome.message}`);
    else if (outcome.kind === 'held') toast(describeHeld(outcome.held));
  };
  const plan = () => task && say(planningRequest(task), { autonomy: 'plan', verify: false });
  const resume = async () => {
    // Of what nobody has planned, nothing could start.
    if (task && isUntouched(task)) return plan();
    const [step, ...others] = subtasks.filter(isHalted);
    // Asked to go on first, the team would say that it can't, because of this very step.
    if (step?.stoppedAt && others.length === 0) return tell(await restart(step.id));
    let outcome = await dispatch.continueNow();
    const stopped = outcome.kind === 'held' ? resumableHold(outcome.held) : undefined;
    if (stopped?.id) outcome = await restart(stopped.id);
    tell(outcome);
  };
  const byId = (subtask: ThreadSubtask) => subtasks.find(({ id }) => id === subtask.id);

  const decision = proposes ? (
    <TaskDecisionCard
      subtasks={subtasks}
      filing={filing}
      willRunOn={runOn}
      runnerError={runOn.error !== null}
      onRetryRunners={runOn.reload}
      onDecide={decide}
      onRunOn={(step, runner) => actions.setStepRunOn(step.id, runner).then(reload)}
      onShowSubtasks={() => openTab('steps')}
    />
  ) : undefined;

  return (
    <div ref={pane.containerRef} className="flex h-full min-h-0 bg-surface">
      <section aria-label="Conversation" className="flex min-w-0 flex-1 flex-col">
        <Header
          task={task}
          title={title}
          from={from}
          work={work}
          questions={questions.length}
          finished={finished}
          checks={checks}
          checking={isBeingChecked(talk.steps)}
          onAction={(kind) => (kind === 'resume' ? resume() : openQuestion())}
          panelOpen={panelOpen}
          onPanel={() => setPanelOpen(!panelOpen)}
        />
        <TaskThread
          ref={thread}
          messages={talk.messages}
          steps={talk.steps}
          artifacts={talk.artifacts}
          subtasks={threadSubtasks}
          loading={talk.loading || !task}
          earlier={{ hasMore: talk.hasEarlier, onLoad: talk.loadEarlier }}
          viewer={viewer}
          cwd={folder.path}
          runsOn={runOn}
          pendingAsks={pendingAsks}
          renderAsks={renderAsks}
          onAnswerAsk={onAnswerAsk}
          onCreateApp={onCreateApp}
          task={task ?? undefined}
          running={talk.running}
          activeSubtaskIds={activeSteps}
          onSend={(text) => say(text)}
          onStop={talk.stop}
          onStopSubtask={({ id }) => actions.stopSubtask(id).then(talk.refresh)}
          onRemoveSubtask={({ id }) => actions.deleteTask(id).then(talk.refresh)}
          onShowSubtasks={() => openTab('steps')}
          onOpenTab={openTab}
          onOpenPage={openPage}
          onOpenArtifactSet={openFiles}
          onOpenApp={openApp}
          onOpenProjectTab={(kind) => (isPanelTab(kind) ? openTab(kind) : openProjectTab(kind))}
          onOpenEntity={(type, id) => openTab(`${type}/${id}`)}
          onLoadStepDetail={talk.loadStep}
          renderSubtaskBrief={(subtask) => (
            <SubtaskBrief items={byId(subtask)?.attachments ?? []} onOpen={openAttachment} />
          )}
          renderSeeIt={(subtask) => (
            <SeeItActions projectId={projectId} targets={byId(subtask)?.targets ?? []} />
          )}
          decision={decision}
          empty={
            talk.error ? (
              <ErrorNote reason={talk.error} onRetry={talk.reload} />
            ) : task ? (
              <TaskOpening task={task} decision={decision} onOpen={openAttachment} />
            ) : undefined
          }
        />
        <div className="mx-auto flex w-full max-w-[52rem] shrink-0 flex-col gap-2 px-6 pb-4">
          {task && finished && !live ? (
            <ReviewBox
              projectId={projectId}
              task={task}
              steps={talk.steps}
              onOpenApp={(appId) => openTab(`target:app:${appId}`)}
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
                subtaskCount={subtasks.length}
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
            folder={folder.path}
            artifacts={talk.artifacts}
            placeholder="Write to your team. Type @ to mention a teammate, a file or an app."
            onRunOnChange={runOn.setControl}
            running={talk.running}
            onStop={talk.stop}
            onSend={talk.send}
            question={question}
            controls={<AutonomyPicker value={autonomy} onChange={setAutonomy} />}
            notices={
              <>
                <NeedsYou questions={questions} byEnter={question !== undefined} onOpen={openQuestion} />
                {task && isParked(task) ? (
                  <ParkedPlan filing={filing} onApprove={() => decide('approved')} />
                ) : null}
                <ContinueWork {...dispatch} onContinue={dispatch.continueNow} onRestart={restart} />
                {workspaces.preparing ? (
                  <Spinner label={workspaces.preparing} className="px-2 py-1 text-xs" />
                ) : null}
                {workspaces.error ? (
                  <ErrorNote compact className="px-2 py-1" reason={workspaces.error} />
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
      {panelOpen && task ? (
        <SidePane label="Beside the conversation" pane={pane}>
          <TaskArtifactPanel
            projectId={projectId}
            task={task}
            activeIds={activeIds}
            live={live}
            focus={focus}
            onFocused={onFocused}
            request={request}
            onOpened={onOpened}
            steps={talk.steps}
            artifacts={talk.artifacts}
            cwd={folder.path}
            planning={talk.running}
            willRunOn={runOn}
            onStartPlanning={plan}
            onChanged={talk.refresh}
            onRetryStep={({ id }) => restart(id).then(tell)}
            onOpenTab={openTab}
            onOpenPage={openPage}
            onOpenArtifactSet={openFiles}
          />
        </SidePane>
      ) : null}
    </div>
  );
}

function lastAttempt(attempts: readonly Attempt[] = []): Pick<ThreadSubtask, 'resumedAt' | 'failedOn'> {
  const [before, last] = attempts.length > 1 ? attempts.slice(-2) : [undefined, attempts[0]];
  const hasFailed = before?.status === 'failed' || before?.status === 'interrupted';
  return { resumedAt: last?.started_at, ...(hasFailed && { failedOn: before.agent_type ?? null }) };
}

/** An answer that was just asked for here is known before the daemon tells of it. */
function withTalk(work: TaskWork, running: boolean, messages: readonly ConversationMessage[]): TaskWork {
  if (!running || work.workers.some(({ stepId }) => stepId === null)) return work;
  const { role, identity } = addresseeOf(messages.findLast(isFromUser) ?? null);
  const worker = { stepId: null, role: role ?? identity?.name ?? null, agentType: null, here: true };
  return {
    ...work,
    workers: [...work.workers, worker],
    questions: work.questions.filter((stepId) => stepId !== null),
    brokenOff: false,
  };
}

const NO_SUBTASKS: readonly ProjectTask[] = [];
const NO_APPS: readonly WorkspaceApp[] = [];

/** The task itself counts as being worked on until its owner decides what becomes of such a step. */
const isHalted = ({ status, stoppedAt }: ProjectTask) => status === 'failed' || stoppedAt !== null;

function Header({
  task,
  title,
  from,
  work,
  questions,
  finished,
  checking,
  checks,
  onAction,
  panelOpen,
  onPanel,
}: Pick<TaskPageProps, 'title' | 'from'> & {
  task: TaskDetail | null;
  work: TaskWork;
  questions: number;
  finished: boolean;
  checking: boolean;
  checks: readonly ConversationStep[];
  onAction: (kind: string) => void;
  panelOpen: boolean;
  onPanel: () => void;
}) {
  const name = task?.title ?? title ?? 'Task';
  const headline =
    task &&
    presentTask(
      { ...task, work },
      {
        // The questions that stand on the page are known here first.
        ...(questions > 0 && { questionCount: questions }),
        ...(checking && { executionActive: false }),
        reviewRequired: finished,
        verification: { ...checkCounts(checks), running: checking },
        canResume: task.subtasks.some(({ status }) => status === 'todo' || status === 'failed'),
      },
    );
  return (
    // Beside the panel there is room for the title alone; the rest then stands below it.
    <header className="@container flex min-h-12 shrink-0 flex-wrap items-center gap-x-2 border-b px-4 py-1.5">
      <div className="flex min-h-8 min-w-56 flex-1 items-center gap-2">
        {from ? (
          <>
            <Link
              href={from.href}
              className="bm-focus shrink-0 rounded-sm text-muted-foreground hover:text-foreground"
            >
              {from.label}
            </Link>
            <ChevronRight aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
          </>
        ) : null}
        <h1 title={name} className="min-w-0 truncate font-semibold">
          {name}
        </h1>
        {task?.key ? <span className="shrink-0 text-faint text-xs">{task.key}</span> : null}
      </div>
      <div className="ml-auto flex min-h-8 min-w-0 max-w-full items-center gap-2">
        {headline ? (
          <TaskOutcomeSummary compact={panelOpen} presentation={headline} onAction={onAction} />
        ) : null}
        <TaskAgentStatus />
        <IconButton
          size="md"
          label={panelOpen ? 'Hide the panel' : 'Show the panel'}
          aria-pressed={panelOpen}
          onClick={onPanel}
          className="-mr-1.5 size-8 shrink-0"
        >
          <PanelRight />
        </IconButton>
      </div>
    </header>
  );
}
