'use client';

import { useRef } from 'react';
import type { AskAboutApp } from '@/src/components/apps/app-preview-panel';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import type { ComposerHandle } from '@/src/components/composer/task-composer';
import type { TurnOptions } from '@/src/components/composer/task-send';
import { keepUnsent } from '@/src/components/composer/unsent';
import type { TaskThreadHandle } from '@/src/components/conversation/thread/types';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTaskDetail } from '@/src/components/tasks/use-task-records';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { useTaskConversation } from './use-task-conversation';
import { useTaskPanel } from './use-task-panel';
import { useTaskPlan } from './use-task-plan';
import { useTaskProgress } from './use-task-progress';
import { useTaskQuestions } from './use-task-questions';

export type TaskPageState = ReturnType<typeof useTaskPage>;

/** What a task's page knows and can do. Each of its parts takes it whole. */
export function useTaskPage(projectId: string, taskId: string) {
  // This one `reload` serves as `onChange` for both the talk and the plan, so either of them
  // refreshes the same task.
  const { data: task, reload } = useTaskDetail(taskId);
  const { path: folder } = useEnsureProjectFolder(projectId);
  const runOn = usePmRunOn(projectId);
  const teammates = useTeammates(projectId, runOn, { hosted: true });
  const thread = useRef<TaskThreadHandle>(null);
  // Shared with the page so that a text that couldn't be sent can be handed to `keepUnsent` along
  // with its composer.
  const composer = useRef<ComposerHandle>(null);

  // Comes before progress, questions and plan because each of them takes something from it. The
  // order of the calls below follows these dependencies.
  const talk = useTaskConversation({ projectId, task, cwd: folder, runOn, onChange: reload });
  // Names no target, so the message may be queued, and is only answered while a plan awaits
  // approval or the task is ready. It rejects on failure; `say` is the variant that handles that.
  const ask = (text: string, more?: Partial<TurnOptions>) => talk.send({ text, mentions: [] }, more);
  const say = (text: string, more?: Partial<TurnOptions>) =>
    ask(text, more).catch(keepUnsent(composer, text));
  /** It is to be mended, also where a question would only be answered. */
  const askAboutApp: AskAboutApp = (text, mention) =>
    talk
      .send({ text, mentions: [mention] }, { autonomy: undefined, verify: undefined })
      .catch(keepUnsent(composer, text));
  const waiting = useWaitingMessages(task?.conversationId ? { conversationId: task.conversationId } : null);
  // Reads `running` and `messages` from the talk, so an answer just asked for counts as work
  // before the task's own record shows it.
  const progress = useTaskProgress(taskId, task, talk);
  const questions = useTaskQuestions({ projectId, task, talk, progress, teammates, thread });
  // Gets `ask` rather than `say`: a planning request is long and not the owner's text, so on
  // failure the plan shows a notice instead of putting it into the composer.
  const plan = useTaskPlan({
    projectId,
    taskId,
    task,
    cwd: folder,
    ask,
    onChange: reload,
    onDispatched: talk.refresh,
  });
  // Needs the folder to resolve the file paths that agents mention; it is null until the folder is
  // known.
  const panel = useTaskPanel(folder);
  return {
    projectId,
    taskId,
    task,
    reload,
    folder,
    runOn,
    teammates,
    thread,
    composer,
    talk,
    say,
    askAboutApp,
    waiting,
    progress,
    questions,
    plan,
    panel,
  };
}
