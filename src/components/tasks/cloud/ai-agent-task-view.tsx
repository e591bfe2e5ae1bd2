'use client';

import { Paperclip } from 'lucide-react';
import type { ReactNode } from 'react';
import { getProviderImageFromGatewayModelId, prettyModelName } from '@/common/agents/model-names.pure';
import type { AiRequest } from '@/common/cards/ai-request';
import { fileNameOf } from '@/common/files/path-text.pure';
import { type AiAgentTask, taskTitle } from '@/common/tasks/ai-agent-task';
import type { TaskArtifact, TaskStep } from '@/src/actions/task-records';
import { describeTaskRun } from '@/src/components/agents/agent-identity';
import { ErrorNote, Spinner, StatusPill, type Tone } from '@/src/components/kit';
import { AiRequestCard, type AiRequestCardProps } from '@/src/components/tasks/ai-requests/ai-request-card';
import { deduplicateArtifacts } from '@/src/components/tasks/artifacts/merge-artifacts.pure';
import { KeepsState } from '@/src/components/tasks/steps/kept-state';
import {
  Conversation,
  ConversationContent,
  ProjectChatNewActivityButton,
} from '@/src/components/tasks/thread/conversation';
import { CloudArtifactTile } from './cloud-artifact-tile';
import { CloudTaskSteps } from './cloud-task-steps';
import type { PreviewedFile } from './file-preview-drawer';
import { FollowUpComposer, type FollowUpComposerProps } from './follow-up-composer';
import { isRecording, RecordingCard } from './recording-card';
import { modelOfTask } from './start-cloud-task';
import { WorkflowNodeCard } from './workflow-node-card';

/**
 * The first task and each follow-up share this shape, so that one Records component can draw them
 * all.
 */
interface TaskRecords {
  task: AiAgentTask;
  steps: readonly TaskStep[];
  artifacts?: readonly TaskArtifact[];
}

/**
 * What AIAgentTaskView doesn't take out by name goes on to FollowUpComposer in its rest props. A
 * prop added here has to be taken out there, unless it is meant for the composer.
 */
export interface AIAgentTaskViewProps
  extends TaskRecords,
    Pick<FollowUpComposerProps, 'onSubtaskCreated' | 'onCancelTask' | 'employeeAiAgentId' | 'env'> {
  isLoadingSteps?: boolean;
  /** Why there are no steps to show. */
  stepsError?: string;
  followUpTasks?: readonly TaskRecords[];
  isLoadingFollowUps?: boolean;
  aiRequests?: readonly AiRequest[];
  onRespondToRequest?: AiRequestCardProps['onRespond'];
  onCancelRequest?: AiRequestCardProps['onCancel'];
  hideInput?: boolean;
  onOpenArtifact?: (artifact: PreviewedFile) => void;
  activeArtifactId?: string | null;
  /** An answer to an agent's card was recorded. */
  onAnswered?: () => void;
}

/**
 * Waiting for a person counts as live: the composer is told that the thread is running, and the
 * steps are not yet settled.
 */
const LIVE = ['in_progress', 'waiting_human'];
const isLive = ({ status }: Pick<AiAgentTask, 'status'>) => LIVE.includes(status);

/** Where the thread of a cloud task stands, in one word. */
export function threadState(
  task: Pick<AiAgentTask, 'status'>,
  followUps: readonly Pick<AiAgentTask, 'status'>[],
): { label: string; tone: Tone } {
  // The order of these checks is the rule. The first task's own failure or question comes before
  // anything a follow-up does, so a failed task with a running follow-up still reads 'Failed'.
  if (task.status === 'failed') return { label: 'Failed', tone: 'danger' };
  if (task.status === 'waiting_human') return { label: 'Waiting for you', tone: 'warning' };
  // Comes before 'cancelled' and 'pending', so a stopped task whose follow-up is running reads 'In
  // Progress'. A follow-up in waiting_human also lands here, since the check above looks at the
  // first task alone.
  if ([task, ...followUps].some(isLive)) return { label: 'In Progress', tone: 'accent' };
  if (task.status === 'cancelled') return { label: 'Stopped', tone: 'neutral' };
  if (task.status === 'pending') return { label: 'Queued', tone: 'neutral' };
  // Takes whatever status is left. Follow-ups that have ended don't count: a completed task with a
  // failed follow-up stays 'Completed'.
  return { label: 'Completed', tone: 'success' };
}

/**
 * Built once, as making a formatter is costly. It names no time zone, so the day is that of the
 * machine that renders it, and format throws on a date that can't be parsed.
 */
const day = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', year: 'numeric' });
/**
 * One shared empty list for the defaults. Writing [] there would make a new array on each render
 * and look like a change to whatever compares by identity.
 */
const NOTHING: readonly never[] = [];

/** One cloud task and what followed on it: who did what, what came of it, and what is still asked. */
export function AIAgentTaskView({
  task,
  steps,
  artifacts,
  isLoadingSteps = false,
  stepsError,
  followUpTasks = NOTHING,
  isLoadingFollowUps = false,
  aiRequests = NOTHING,
  onRespondToRequest,
  onCancelRequest,
  hideInput = false,
  onOpenArtifact,
  activeArtifactId,
  onAnswered,
  ...composer
}: AIAgentTaskViewProps) {
  // Not the same question as the label in state: with a failed first task and a running follow-up,
  // live is true while the label reads 'Failed'.
  const live = [task, ...followUpTasks.map((followUp) => followUp.task)].some(isLive);
  const state = threadState(
    task,
    followUpTasks.map((followUp) => followUp.task),
  );
  // Draws one task of the thread, the first and the follow-ups alike. Each gets the requests whose
  // task_id is its own; a request that matches none of the tasks here is not drawn. The task id is
  // the key, so a section keeps its state when follow-ups are added.
  const records = (entry: TaskRecords): ReactNode => (
    <Records
      key={entry.task.id}
      {...entry}
      requests={aiRequests.filter((request) => request.task_id === entry.task.id)}
      {...{ onRespondToRequest, onCancelRequest, onOpenArtifact, activeArtifactId, onAnswered }}
    />
  );
  // Loading steps hold back the first task's section, but not the follow-ups below it. The
  // composer takes its usual model from the last follow-up in the list, or from the first task
  // when there are none.
  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      {/* The frame has its own controls on the left and in the middle of this line; in a narrow window above it. */}
      <header className="grid shrink-0 grid-cols-[minmax(0,1fr)_auto] items-center gap-x-4 border-b px-4 pt-11 pb-2 xl:h-11 xl:grid-cols-[minmax(0,1fr)_24rem_minmax(0,1fr)] xl:py-0 xl:pr-4 xl:pl-12">
        <h1 title={taskTitle(task)} className="truncate font-semibold text-base">
          {taskTitle(task)}
        </h1>
        <span className="hidden xl:block" />
        <div className="flex min-w-0 items-center justify-end gap-3 whitespace-nowrap">
          <RunsOn task={task} />
          <time dateTime={task.created_at} className="text-faint text-xs">
            {day.format(new Date(task.created_at))}
          </time>
          <StatusPill {...state} />
        </div>
      </header>
      <Conversation label="What happened">
        <ConversationContent className="space-y-8 pt-6">
          <KeepsState>
            {isLoadingSteps ? <Spinner label="Loading..." /> : records({ task, steps, artifacts })}
            {stepsError ? <ErrorNote reason={stepsError} /> : null}
            {followUpTasks.map(records)}
          </KeepsState>
          {isLoadingFollowUps && !isLive(task) ? <Spinner label="Loading updates..." /> : null}
        </ConversationContent>
        <ProjectChatNewActivityButton />
      </Conversation>
      {hideInput ? null : (
        <div className="mx-auto w-full max-w-[52rem] shrink-0 px-6 pb-4">
          <FollowUpComposer
            taskId={task.id}
            projectId={task.project_id}
            running={live}
            usualModel={modelOfTask(followUpTasks.at(-1)?.task ?? task)}
            {...composer}
          />
        </div>
      )}
    </div>
  );
}

function RunsOn({ task }: { task: AiAgentTask }) {
  // Without a model nothing is drawn, even if the task could name its agent otherwise.
  if (!task.model) return null;
  const { agent, model, effort } = describeTaskRun(task);
  // A local agent shows its own icon; for the others the picture is looked up by the model id and
  // may be missing.
  const picture = agent.isLocal ? agent.icon : getProviderImageFromGatewayModelId(task.model);
  // Parts that are missing are dropped before joining, so a local agent with an effort and no
  // model reads 'name · effort', without a stray dot.
  const text = agent.isLocal
    ? [agent.name, model && prettyModelName(model), effort].filter(Boolean).join(' · ')
    : prettyModelName(task.model);
  return (
    <span className="flex items-center gap-1.5 text-muted-foreground text-xs">
      {picture ? (
        // biome-ignore lint/performance/noImgElement: a small file of this page server
        <img src={picture} alt="" width={14} height={14} className="rounded-[3px] object-contain" />
      ) : null}
      {text}
    </span>
  );
}

/**
 * One task from top to bottom: its workflow card, the request with its files, the steps, where it
 * stands, what it made, and what it asks. Request cards need onRespondToRequest; without that
 * handler they are left out, even when there are requests.
 */
function Records({
  task,
  steps,
  artifacts = NOTHING,
  requests,
  onRespondToRequest,
  onCancelRequest,
  onOpenArtifact,
  activeArtifactId,
  onAnswered,
}: TaskRecords &
  Pick<
    AIAgentTaskViewProps,
    'onRespondToRequest' | 'onCancelRequest' | 'onOpenArtifact' | 'activeArtifactId' | 'onAnswered'
  > & { requests: readonly AiRequest[] }) {
  // The steps count as settled once the task is no longer live, so not while it waits for a
  // person. Artifacts are deduplicated first, and the r2Url that comes with each goes to its tile
  // as the copy.
  return (
    <section aria-label={taskTitle(task)} className="space-y-4">
      {task.workflow_execution_id ? <WorkflowNodeCard executionId={task.workflow_execution_id} /> : null}
      <div className="space-y-2 rounded-lg bg-muted px-4 py-3">
        <p className="whitespace-pre-wrap break-words text-base">{task.task}</p>
        <GivenFiles files={task.files} onOpen={onOpenArtifact} />
      </div>
      <CloudTaskSteps task={task} steps={steps} settled={!isLive(task)} onAnswered={onAnswered} />
      <Standing task={task} steps={steps} />
      {artifacts.length > 0 ? (
        <div className="grid gap-2 sm:grid-cols-2">
          {deduplicateArtifacts(artifacts).map(({ artifact, r2Url }) => (
            <CloudArtifactTile
              key={artifact.id}
              artifact={artifact}
              copy={r2Url}
              active={artifact.id === activeArtifactId}
              onOpen={onOpenArtifact}
            />
          ))}
        </div>
      ) : null}
      {onRespondToRequest
        ? requests.map((request) => (
            <AiRequestCard
              key={request.id}
              request={request}
              onRespond={onRespondToRequest}
              onCancel={onCancelRequest}
            />
          ))
        : null}
    </section>
  );
}

/** Where a task stands, as far as its steps don't show it. */
function Standing({ task, steps }: Pick<TaskRecords, 'task' | 'steps'>) {
  // A completed task and one in waiting_human match no case below and draw nothing here.
  const { status, error_message: reason } = task;
  switch (status) {
    case 'failed':
      // An empty message counts as none, so the box is not left blank.
      return <ErrorNote reason={reason || 'The task failed, and nothing says why.'} />;
    case 'cancelled':
      return <p className="text-muted-foreground">Stopped</p>;
    case 'in_progress':
      // Fills the time when no step is running, such as before the first one: an empty list gives
      // the spinner, a step in_progress removes it.
      return steps.some((step) => step.status === 'in_progress') ? null : <Spinner label="Working…" />;
    case 'pending':
      return <p className="text-muted-foreground">Waiting for an agent</p>;
  }
  return null;
}

/** What came with the request. */
function GivenFiles({
  files,
  onOpen,
}: {
  files: AiAgentTask['files'] | null;
  onOpen?: (file: PreviewedFile) => void;
}) {
  // Covers null, undefined and an empty list alike.
  if (!files?.length) return null;
  // The same test splits the files in two, so each lands in exactly one list and keeps its order
  // there; recordings come first. The url is the React key, so it has to be unique within its
  // list.
  const recordings = files.filter(isRecording);
  const others = files.filter((file) => !isRecording(file));
  return (
    <>
      {recordings.map((file) => (
        <RecordingCard key={file.url} file={file} />
      ))}
      <ul className="flex flex-wrap gap-1.5 empty:hidden">
        {others.map(({ url, name, description }) => {
          // Empty strings are passed over like missing ones: a file with name '' and description
          // 'Plan' is titled 'Plan'. The url also serves as the id handed to onOpen.
          const title = name || description || fileNameOf(url) || 'File';
          return (
            <li key={url} className="min-w-0 max-w-full">
              <button
                type="button"
                disabled={!onOpen}
                title={description || title}
                onClick={() => onOpen?.({ id: url, name: title, url })}
                className="bm-focus flex max-w-full items-center gap-1.5 rounded-md border bg-surface px-2 py-1 text-xs enabled:hover:border-input"
              >
                <Paperclip aria-hidden="true" className="size-3 shrink-0 text-faint" />
                <span className="truncate">{title}</span>
              </button>
            </li>
          );
        })}
      </ul>
    </>
  );
}
