'use client';

import { createContext, type ReactNode, type RefObject, use, useMemo } from 'react';
import type { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import type { AskReply } from '@/common/records/conversation';
import { messagesOfThread } from '@/common/tasks/ai-task-talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { useDefaultModel, useOnceKnown } from '@/src/components/agents/use-default-model';
import { LinkedFiles } from '@/src/components/common/markdown-view';
import type { ComposerHandle } from '@/src/components/composer/composer-field';
import { keepUnsent, withWaitingFiles } from '@/src/components/composer/unsent';
import { useAsks } from '@/src/components/conversation/questions/use-asks';
import type { AskHistoryEntry } from '@/src/components/conversation/steps/ask-history.pure';
import { groupBy } from '@/src/components/conversation/steps/work-log.pure';
import { AgentWords, AgentWordsInBrief } from '@/src/components/conversation/thread/agent-words';
import { ThreadScopeProvider } from '@/src/components/conversation/thread/thread-context';
import { asksByMessage } from '@/src/components/conversation/thread/turns.pure';
import { isWorking, type ThreadEntry } from '@/src/components/conversation/use-ai-task';
import { TryTaskAgain } from '@/src/components/tasks/try-again';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { useBrimletUserStore } from '@/src/stores/user';
import { modelOfTask, promptOf, requestTask } from './start-ai-task';

/**
 * Questions by the id of the step that asked them. It is null outside TaskTalk, which SaidStep
 * reads as nobody being there to answer.
 */
const Asked = createContext<ReadonlyMap<string, AskHistoryEntry[]> | null>(null);
/**
 * Null outside TaskTalk, where AskAgain then shows nothing.
 */
const Unanswered = createContext<
  ({ ids: readonly string[] } & Pick<Parameters<typeof TaskTalk>[0], 'composer' | 'onBegun'>) | null
>(null);
/**
 * One lasting reference each, so that a rerender doesn't pass on a new empty value.
 */
const NONE: readonly never[] = [];
const NOBODY = {};

/** Whatever agents say in a thread can be answered and opened inside of this. */
export function TaskTalk({
  entries,
  composer,
  onSent,
  onBegun,
  children,
}: {
  /** The whole thread, its first task first. */
  entries: readonly Pick<ThreadEntry, 'task' | 'steps'>[];
  /** Where the next words are written. */
  composer: RefObject<ComposerHandle | null>;
  /** More was asked for. */
  onSent: (task: AiAgentTask) => void;
  /** What was asked before is tried again. */
  onBegun: () => void;
  children: ReactNode;
}) {
  // The thread needs at least one entry, or this read throws. The first task gives follow-ups
  // their project, directory and parent; the latest gives them their model.
  const first = entries[0]!.task;
  const latest = entries.at(-1)!.task;
  const send = useFollowUp(first, latest, onSent);
  const asks = useAsks({ place: null, live: false, steps: NONE, projectId: first.project_id, onSend: send });
  // A project is passed only when the latest task ran locally and the first one names no
  // directory. The path found then serves as `cwd` below.
  const { path } = useEnsureProjectFolder(
    latest.provider === 'local' && !first.directory ? first.project_id : null,
  );
  const asked = useMemo(
    () => groupBy(asksByMessage(messagesOfThread(entries)), ({ turnId }) => turnId),
    [entries],
  );
  // Memoized because a new object would rerender every AskAgain whenever TaskTalk renders.
  const unanswered = useMemo(
    () => ({ ids: unansweredIn(entries.map(({ task }) => task)), composer, onBegun }),
    [entries, composer, onBegun],
  );
  // Read above ThreadScopeProvider and provided again beneath it, so that the children get this
  // outer value even if something in between sets another.
  const openLinked = use(LinkedFiles);
  // When typed words can't be sent, keepUnsent gets them together with the composer. `useAsks` is
  // given the bare `send` instead, so a failure there reaches it as a rejection.
  const say = (text: string) => send(text).catch(keepUnsent(composer, text));
  return (
    <Asked value={asked}>
      <ThreadScopeProvider
        viewer={NOBODY}
        cwd={first.directory ?? path}
        running={entries.some(({ task }) => isWorking(task))}
        handlers={{
          onSend: withWaitingFiles(composer, say),
          onAnswerAsk: asks.onAnswerAsk,
          renderAsks: asks.renderAsks,
          onCreateApp: asks.onCreateApp,
        }}
      >
        {/* Links open where everything of the task does. */}
        <Unanswered value={unanswered}>
          <LinkedFiles value={openLinked}>{children}</LinkedFiles>
        </Unanswered>
      </ThreadScopeProvider>
    </Asked>
  );
}

/**
 * Failed requests after which nothing more was asked: later words have dealt with the others. Several can have waited for their
 * turn when the app was closed.
 */
export const unansweredIn = (
  tasks: readonly Pick<
    AiAgentTask,
    'id' | 'status' | 'provider' | 'created_at' | 'updated_at' | 'ended_at'
  >[],
): string[] =>
  tasks.flatMap(({ id, status, provider, ended_at, updated_at }, at) => {
    const end = readTime(ended_at ?? updated_at);
    // Only a task created after the failed one ended counts as going on. Say A is created at 10:00
    // and fails at 10:05, and B, created at 10:03, fails at 10:06: both are listed, since B was
    // already waiting when A ended. A task created at 10:10 clears both.
    const wentOn = tasks.slice(at + 1).some(({ created_at }) => readTime(created_at) > end);
    return status === 'failed' && provider === 'local' && !wentOn ? id : [];
  });

/** Below a request that didn't get its answer: once more. */
export function AskAgain({ taskId }: { taskId: string }) {
  const unanswered = use(Unanswered);
  if (!unanswered?.ids.includes(taskId)) return null;
  const { composer, onBegun } = unanswered;
  // `chosen` reads the composer when it is called, so a model picked after this render still
  // counts.
  return <TryTaskAgain taskId={taskId} chosen={() => composer.current?.model} onBegun={onBegun} />;
}

/** What an agent said in a step. Where nobody can answer, its words alone. */
export function SaidStep({ step, isLast = false }: { step: TaskStep; isLast?: boolean }) {
  const asked = use(Asked);
  const content = step.description ?? '';
  // A step without questions inside TaskTalk doesn't end here: it gets AgentWords with an empty
  // list.
  if (!asked) return <AgentWordsInBrief content={content} />;
  return <AgentWords content={content} asks={asked.get(step.id) ?? NONE} isLast={isLast} />;
}

/** Goes on in a thread with whoever worked on it last. */
function useFollowUp(first: AiAgentTask, latest: AiAgentTask, onSent: (task: AiAgentTask) => void) {
  const userId = useBrimletUserStore(({ id }) => id);
  // Asked for at render but awaited only on sending, so a follow-up can be written before the
  // model is known.
  const knownModel = useOnceKnown(useDefaultModel(null, modelOfTask(latest)));
  return async (text: string, replies: AskReply[] = []) => {
    const { prompt, metadata } = promptOf(text);
    // The parent is the first task, not the latest, so all follow-ups hang on the same one.
    // Replies enter the metadata only when there are some.
    const request = {
      prompt,
      metadata: { ...metadata, ...(replies.length > 0 && { ask_replies: replies }) },
      projectId: first.project_id,
      primaryTaskId: first.id,
      directory: first.directory,
    };
    // With an employee the model isn't awaited, because requestTask then sends a message that
    // carries none.
    const employee = first.employee_ai_agent_id;
    const task = await requestTask(
      employee ? request : { ...request, model: await knownModel() },
      employee ? { id: employee, userId } : undefined,
      onSent,
    );
    // requestTask doesn't call `onSent` for an employee, so this call is needed there. Otherwise
    // it is the second call for the same task, the first having come before a local agent started,
    // and `onSent` must bear both.
    onSent(task);
  };
}
