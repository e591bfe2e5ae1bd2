'use client';

import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { openAsks } from '@/common/steps/talk.pure';
import { messagesOfThread } from '@/common/tasks/ai-task-talk.pure';
import { isLive, threadStatus } from '@/common/tasks/thread-status.pure';
import { readTime, shortDate } from '@/common/text/relative-time.pure';
import { moveDraft } from '@/src/components/common/drafts';
import { KeepsState } from '@/src/components/common/kept-state';
import type { ComposerHandle } from '@/src/components/composer/composer-field';
import { ProjectChatSkeleton } from '@/src/components/conversation/thread/chat-message-row';
import {
  ConversationContent,
  ProjectChatNewActivityButton,
  TalkLog,
} from '@/src/components/conversation/thread/conversation';
import { ErrorNote, StatusPill, type Tone } from '@/src/components/kit';
import { AiTaskComposer, type AiTaskComposerProps, threadDraft } from './ai-task-composer';
import { AiTaskEntry, type AiTaskEntryProps, type TaskRecords } from './ai-task-entry';
import { RunsOn } from './runs-on';
import { modelOfTask } from './start-ai-task';
import { TaskTalk } from './task-talk';
import { useThreadQuestion } from './thread-question';

/**
 * The view builds `task` and `requests` for each entry itself, so callers don't pass them. What it
 * doesn't take out by name, such as `onCancelTask`, `employeeAiAgentId` and `env`, goes on to the
 * composer through the rest props.
 */
export interface AIAgentTaskViewProps
  extends Omit<AiTaskEntryProps, 'task' | 'requests'>,
    Pick<
      AiTaskComposerProps,
      'projectId' | 'onSubtaskCreated' | 'onCancelTask' | 'employeeAiAgentId' | 'env'
    > {
  /**
   * May name a later task of the thread than its first; once `task` is read, its own id is used
   * instead.
   */
  taskId: string;
  /** What it is called, as far as that is known. */
  title: string;
  /** Null while it is being read: its page stands already. */
  task: AiAgentTask | null;
  /**
   * The talk is drawn once this and `isLoadingFollowUps` are both false and `task` is there; until
   * then a skeleton stands in its place.
   */
  isLoadingSteps?: boolean;
  /** Why there are no steps to show. */
  stepsError?: string;
  /**
   * Oldest first: the last one is taken for the newest, both for the new activity button and for
   * the model that the composer proposes.
   */
  followUpTasks?: readonly TaskRecords[];
  isLoadingFollowUps?: boolean;
  /**
   * Those of the whole thread. Each entry gets the ones whose `task_id` is its own.
   */
  aiRequests?: readonly AiRequest[];
  /** What was asked for here last. */
  sent?: string;
  /** Its agents are about to end. */
  stopping?: boolean;
}

/**
 * Keyed by the status type, so a status added there fails to compile until it has a label here.
 * `threadStatus` picks the key from the whole thread, and `STOPPING` takes its place while
 * `stopping` is set.
 */
const STATE: Record<AiAgentTask['status'], { label: string; tone: Tone }> = {
  failed: { label: 'Failed', tone: 'danger' },
  waiting_human: { label: 'Waiting for you', tone: 'warning' },
  in_progress: { label: 'In Progress', tone: 'accent' },
  cancelled: { label: 'Stopped', tone: 'neutral' },
  pending: { label: 'Queued', tone: 'neutral' },
  completed: { label: 'Completed', tone: 'success' },
};
const STOPPING = { label: 'Stopping…', tone: 'neutral' } as const;
/**
 * One shared array as the default keeps its identity between renders. A fresh `[]` in the
 * parameters would make the memos below run again each time.
 */
const NOTHING: readonly never[] = [];

/** One AI task and what followed on it: who did what, what came of it, and what is still asked. */
export function AIAgentTaskView({
  taskId,
  projectId,
  title,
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
  onOpenArtifact,
  activeArtifactId,
  onAnswered,
  onSubtaskCreated,
  sent,
  stopping = false,
  ...composer
}: AIAgentTaskViewProps) {
  // Shared by the composer, which fills it, the talk, which is handed it, and the greeting effect
  // below.
  const field = useRef<ComposerHandle>(null);
  // The key of the composer and of its draft. When the task is read and has another id than the
  // address, the composer is mounted anew under that id.
  const first = task?.id ?? taskId;
  // Until it was read, the task that the address names was taken for the first one.
  useEffect(() => {
    // Words typed while the thread was being read lie under the address's id. If the address names
    // task B and the thread begins with A, they move from B's draft to A's; if both are the same,
    // nothing moves.
    if (first !== taskId) moveDraft(threadDraft(taskId), threadDraft(first));
  }, [first, taskId]);
  // Stays empty until the first task is read, even if follow-ups are there already, so the thread
  // counts as neither live nor asking until then. Artifacts are left out here; the first entry
  // gets them where it is drawn.
  const entries = useMemo(
    () => (task ? [{ task, steps }, ...followUpTasks] : NOTHING),
    [task, steps, followUpTasks],
  );
  // Undefined while there are no entries. The button below joins its task id, status and newest
  // step id into one text, which changes as soon as one of the three does.
  const last = entries.at(-1);
  // One live entry is enough: with a completed first task and a follow-up in progress, the
  // composer still shows the thread as running.
  const live = entries.some((entry) => isLive(entry.task));
  const asks = useMemo(() => openAsks(messagesOfThread(entries)).length > 0, [entries]);
  const question = useThreadQuestion(aiRequests, onAnswered);
  // `Date.now` is handed over uncalled, so React calls it once on mounting, and later renders keep
  // that moment.
  const [openedAt] = useState(Date.now);
  // With no question the id matches no request, and the time stays undefined.
  const asked = aiRequests.find(({ id }) => id === question?.ask.id)?.created_at;
  // Whoever came here to answer can begin to. Whoever was here before may be reading.
  const cameToAnswer = readTime(asked) < openedAt;
  // Runs when the flag changes, not for each question. On a page opened at 12:00, a question from
  // 11:58 makes the field greet, while one from 12:03 leaves it alone. A second old question
  // doesn't greet again as long as the flag stays true.
  useEffect(() => {
    if (cameToAnswer) field.current?.greet();
  }, [cameToAnswer]);
  const followUps = followUpTasks.map((followUp) => followUp.task);
  // Draws the first task and the follow-ups alike. The key is the task's id, so an entry keeps its
  // state when others are added after it.
  const records = (entry: TaskRecords): ReactNode => (
    <AiTaskEntry
      key={entry.task.id}
      {...entry}
      requests={aiRequests.filter((request) => request.task_id === entry.task.id)}
      onRespondToRequest={onRespondToRequest}
      onCancelRequest={onCancelRequest}
      onOpenArtifact={onOpenArtifact}
      activeArtifactId={activeArtifactId}
      onAnswered={onAnswered}
    />
  );
  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      {/* The frame has its own controls on the left and in the middle of this line; in a narrow window above it. */}
      <header className="grid shrink-0 grid-cols-[minmax(0,1fr)_auto] items-center gap-x-4 border-b px-4 pt-11 pb-2 xl:h-11 xl:grid-cols-[minmax(0,1fr)_26rem_minmax(0,1fr)] xl:py-0 xl:pr-4 xl:pl-12">
        <h1 title={title} className="min-h-5.5 truncate font-semibold text-base">
          {title}
        </h1>
        <span className="hidden xl:block" />
        {task ? (
          <div className="flex min-w-0 items-center justify-end gap-3 whitespace-nowrap">
            <RunsOn task={task} />
            <time dateTime={task.created_at} className="shrink-0 text-faint text-xs">
              {shortDate(task.created_at, 'en-US')}
            </time>
            <StatusPill {...(stopping ? STOPPING : STATE[threadStatus(task, followUps, asks)])} />
          </div>
        ) : null}
      </header>
      <TalkLog label="What happened">
        <ConversationContent sent={sent} className="space-y-8 pt-6">
          {task && !isLoadingSteps && !isLoadingFollowUps ? (
            <KeepsState>
              <TaskTalk
                entries={entries}
                composer={field}
                onSent={(followUp) => onSubtaskCreated?.(followUp)}
                onBegun={() => onAnswered?.()}
              >
                {records({ task, steps, artifacts })}
                {stepsError ? <ErrorNote reason={stepsError} onRetry={onAnswered} /> : null}
                {followUpTasks.map(records)}
              </TaskTalk>
            </KeepsState>
          ) : (
            <div role="status">
              <span className="sr-only">Loading...</span>
              <ProjectChatSkeleton />
            </div>
          )}
        </ConversationContent>
        <ProjectChatNewActivityButton
          latest={`${last?.task.id} ${last?.task.status} ${last?.steps.at(-1)?.id}`}
        />
      </TalkLog>
      <div className="mx-auto w-full max-w-[52rem] shrink-0 px-6 pb-4">
        <AiTaskComposer
          key={first}
          ref={field}
          taskId={first}
          projectId={task?.project_id ?? projectId}
          directory={task?.directory}
          running={live}
          opening={!task}
          usualModel={task && modelOfTask(followUpTasks.at(-1)?.task ?? task)}
          onSubtaskCreated={onSubtaskCreated}
          question={question}
          {...composer}
        />
      </div>
    </div>
  );
}
