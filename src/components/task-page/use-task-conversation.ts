'use client';

import { useCallback, useEffect, useRef } from 'react';
import { to } from '@/common/daemon/routes';
import type { TaskDetail } from '@/common/records/project-task';
import { isQueued, queueMessage } from '@/src/components/composer/message-queue';
import type { ComposedMessage } from '@/src/components/composer/send-target.pure';
import { refusalText, type TurnOptions } from '@/src/components/composer/task-send';
import { useSentMessages } from '@/src/components/composer/use-sent-messages';
import type { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTaskTurn } from '@/src/components/tasks/use-task-turn';
import { useConversation } from '@/src/quarn-client/use-conversation';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { useCloudRun } from './use-cloud-run';

/**
 * How long a message waits for its task before sending is tried anyway.
 */
const LOADS_WITHIN_MS = 10_000;

export interface TaskPlace {
  projectId: string;
  task: TaskDetail | null;
  /** The task's folder on this computer. */
  cwd: string | null;
  runOn: ReturnType<typeof usePmRunOn>;
  /** The task may have changed. */
  onChange: () => void;
}

export type TaskConversation = ReturnType<typeof useTaskConversation>;

/** A task's talk with its team: what was said, who answers now, and where the next message goes. */
export function useTaskConversation({ projectId, task, cwd, runOn, onChange }: TaskPlace) {
  const conversationId = task?.conversationId ?? null;
  const call = useQuarnAction();
  const conversation = useConversation(conversationId);
  // `show` puts a message into the talk before it is stored and returns a function that removes it
  // again. Each path that fails or queues after `show` has to call that function.
  const { messages, show } = useSentMessages(task?.id ?? '', conversation.messages);
  // Both the task and its talk are reloaded, but only the talk's reload can be awaited.
  const refresh = useCallback(() => {
    onChange();
    return conversation.reload();
  }, [conversation.reload, onChange]);
  const turn = useTaskTurn(conversationId, refresh);
  // Gets the fetched messages, without those shown ahead of being stored, because the last one
  // decides whether a failed run is outdated.
  const cloud = useCloudRun(projectId, conversationId, conversation.messages, refresh);

  const sendNow = async (message: ComposedMessage, more: Partial<TurnOptions> = {}) => {
    const { text, mentions, target } = message;
    if (!task || !conversationId) throw new Error('This task hasn’t loaded yet. Try again in a moment.');
    // Hosted agents branch off before the queue, so a running local turn doesn't delay them.
    if (target?.kind === 'agent_cloud_employee') {
      const takeBack = show(text, mentions);
      return cloud.start(target, message).catch((error) => {
        takeBack();
        throw error;
      });
    }
    const role = target?.kind === 'project_role' ? target : null;
    // A question about a plan, or about finished work, must not start any.
    const asksOnly = !target && (task.status === 'ready' || task.approvalState === 'awaiting');
    // A named role uses its own model and effort: if its model is null the result is undefined,
    // not the default from `runOn`. Only the agent type falls back. `more` is spread last, so even
    // an explicit `autonomy: undefined` lifts the plan-only mode set just above it.
    const options: TurnOptions = {
      projectId,
      cwd: cwd ?? '',
      projectTaskId: task.id,
      mentions,
      agentType: role?.agentType ?? runOn.agentType ?? undefined,
      model: (role ? role.model : runOn.model) ?? undefined,
      effort: (role ? role.effort : runOn.effort) ?? undefined,
      agentRole: role?.role,
      ...(asksOnly && { autonomy: 'plan', verify: false }),
      ...more,
    };
    const wait = (sentAs?: string) =>
      queueMessage({ to: 'conversation', conversationId, prompt: text, options }, { sentAs });
    // Only messages without a target wait here. The queue is checked as well as the running turn,
    // since otherwise a new message could overtake one that is still waiting.
    if (!target && (turn.running || isQueued({ conversationId }))) return wait();
    const takeBack = show(text, mentions);
    const result = await turn.run(text, options);
    if (result.ok) return;
    // Taken back before queueing too: a message that waits hasn't been said yet. `sentAs` goes
    // along into the queue from the refused attempt.
    takeBack();
    if (result.reason === 'agent_busy') return wait(result.sentAs);
    throw new Error(result.message ?? refusalText(result.reason));
  };

  const latest = useRef(sendNow);
  // Renewed on each render. A `send` begun before the task loaded would otherwise go on with the
  // old closure, in which `task` is still null.
  latest.current = sendNow;
  const loaded = useLoaded(task !== null);
  /** Who writes faster than the task loads needn't try again. */
  const send: typeof sendNow = async (...message) => {
    // Resolves also when time runs out or the page is left; `sendNow` then finds no task and
    // throws its own message.
    await loaded();
    return latest.current(...message);
  };

  /** Writes into the talk without asking for an answer. */
  const post = async (content: string) => {
    const path = to('/conversations/:conversationId/messages', { conversationId: conversationId ?? '' });
    const reply = await call({ path, method: 'POST', body: { role: 'user', sender: 'user', content } });
    if (!reply.ok) throw new Error(reply.error.message);
    void refresh();
  };

  // The conversation is spread first so that `messages` replaces the fetched list with the one
  // that includes messages just sent.
  return {
    ...conversation,
    messages,
    /** Resolves once one can write here. */
    loaded,
    send,
    post,
    refresh,
    running: turn.running || cloud.working,
    answering: turn.answering || cloud.working,
    elsewhere: turn.elsewhere,
    missed: cloud.missed,
    begin: turn.begin,
    /** Only an agent on the owner's computers can be stopped. */
    stop: turn.running ? turn.stop : undefined,
  };
}

/** Waits until something is there, takes too long, or the page is left. */
function useLoaded(isThere: boolean): () => Promise<void> {
  const known = useRef(isThere);
  known.current = isThere;
  const isLeft = useRef(false);
  const waiting = useRef<(() => void)[]>([]);
  const goOn = useCallback(() => {
    // `splice(0)` empties the list while handing it over, so each waiter is called from here once.
    for (const wait of waiting.current.splice(0)) wait();
  }, []);
  useEffect(() => {
    if (isThere) goOn();
  }, [isThere, goOn]);
  useEffect(() => {
    // Set again on each setup, because React may run the cleanup and then this effect anew, as
    // Strict Mode does in development.
    isLeft.current = false;
    return () => {
      isLeft.current = true;
      goOn();
    };
  }, [goOn]);
  return useCallback(async () => {
    if (known.current || isLeft.current) return;
    await new Promise<void>((done) => {
      waiting.current.push(done);
      // Whichever comes first settles the promise, the load, the leaving or this timer; later
      // calls of `done` have no effect.
      setTimeout(done, LOADS_WITHIN_MS);
    });
  }, []);
}
