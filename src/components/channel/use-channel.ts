'use client';

import { useCallback, useEffect, useSyncExternalStore } from 'react';
import type { AskReply } from '@/common/steps/conversation-records';
import { isQueued, queueMessage } from '@/src/components/composer/message-queue';
import type { ComposedMessage } from '@/src/components/composer/send-target.pure';
import type { Runner } from '@/src/components/composer/task-send';
import {
  type ChannelMessageToSend,
  channelTurnPath,
  sendToChannel,
  toRunOn,
} from '@/src/components/composer/task-send';
import { useSentMessages } from '@/src/components/composer/use-sent-messages';
import { useTurnWatch } from '@/src/components/tasks/use-turn-watch';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { ChannelLog } from './channel-log';

/** Others write here too, also while none of this computer's agents does. */
const LOOK_MS = 5_000;
const MOST_KEPT = 8;
const logs = new Map<string, ChannelLog>();

/** Who comes back to a channel sees it at once. */
function logOf(projectId: string, channelId: string): ChannelLog {
  const log = logs.get(channelId) ?? new ChannelLog(projectId, channelId);
  logs.delete(channelId);
  logs.set(channelId, log);
  for (const key of logs.keys()) if (logs.size > MOST_KEPT) logs.delete(key);
  return log;
}

/**
 * A project's channel: its messages as they come, and the team's answer to one's own. `runOn` is a choice of who answers
 * that the team doesn't have yet.
 */
export function useChannel(projectId: string, channelId: string, runOn?: Runner) {
  const call = useQuarnAction();
  const log = logOf(projectId, channelId);
  const state = useSyncExternalStore(
    log.subscribe,
    () => log.state,
    () => log.state,
  );
  useEffect(() => {
    void log.reload();
    const timer = setInterval(() => {
      if (!document.hidden) void log.reload();
    }, LOOK_MS);
    return () => clearInterval(timer);
  }, [log]);

  const { messages, show } = useSentMessages(state.messages);
  const turn = useTurnWatch(channelTurnPath(channelId), log.reload);

  const send = useCallback(
    async ({ text, mentions, target }: ComposedMessage, askReplies: AskReply[] = []) => {
      const message: ChannelMessageToSend = {
        to: 'channel',
        projectId,
        channelId,
        content: text,
        mentions,
        askReplies,
        ...(target?.kind === 'project_role' && { agentRole: target.role }),
        ...(runOn && !target && { runOn: toRunOn(runOn) }),
      };
      if (turn.running || isQueued(channelTurnPath(channelId))) return queueMessage(message);
      const takeBack = show(text, mentions);
      const sent = await turn.begin(() => sendToChannel(call, message));
      void log.reload();
      if (sent.ok) return;
      if (sent.reason === 'agent_busy') return queueMessage(sent.message);
      if (!sent.message.messageId) {
        takeBack();
        throw new Error(sent.error);
      }
      // The message is in the channel, so that only the answer can be asked for again.
      queueMessage(sent.message, sent.error);
    },
    [call, projectId, channelId, log, show, turn.running, turn.begin, runOn],
  );

  return {
    ...state,
    messages,
    send,
    running: turn.running,
    stop: turn.stop,
    reload: log.reload,
    loadEarlier: log.loadEarlier,
    loadUntil: log.loadUntil,
    take: log.take,
  };
}
