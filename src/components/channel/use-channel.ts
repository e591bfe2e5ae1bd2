'use client';

import { useCallback, useMemo } from 'react';
import type { ChannelMessage } from '@/common/records/channel';
import type { AskReply } from '@/common/records/conversation';
import type { TaskRunner } from '@/common/records/project-task';
import { addresseeOf, isFromUser, unansweredRequest } from '@/common/steps/talk.pure';
import { putIntoChannel, queueMessage } from '@/src/components/composer/message-queue';
import type { ComposedMessage } from '@/src/components/composer/send-target.pure';
import { type ChannelMessageToSend, sendToChannel, toRunOn } from '@/src/components/composer/task-send';
import { useSentMessages } from '@/src/components/composer/use-sent-messages';
import { useTurnWatch } from '@/src/components/tasks/use-turn-watch';
import { useLog } from '@/src/quarn-client/use-log';
import { type ChannelRecords, channelLog, stepsOnPage, underRequests, withMessage } from './channel-log';

/** Others write here too, also while none of this computer's agents does. */
const LOOK_MS = 5_000;
/**
 * One shared object, so `records` keeps its identity until something has been read and the memos
 * below aren't recomputed on each render.
 */
const NOTHING: ChannelRecords = { messages: [], steps: [], lastStep: '0', hasEarlier: false };

/**
 * A project's channel: its messages as they come, and the team's answer to one's own. `runOn` is a choice of who answers
 * that the team doesn't have yet.
 */
export function useChannel(projectId: string, channelId: string, runOn?: Partial<TaskRunner>) {
  const log = useMemo(() => channelLog(projectId, channelId), [projectId, channelId]);
  const { data, error, loading, reload, change, loadUntil, loadEarlier } = useLog(
    `project-channels/${channelId}/messages`,
    log,
    { about: { kind: 'talk', of: { projectId, channelId } }, refreshMs: LOOK_MS },
  );
  // Until the first read has come, the channel counts as empty and without earlier messages.
  const records = data ?? NOTHING;
  const steps = useMemo(() => stepsOnPage(records), [records]);
  const said = useMemo(() => underRequests(records.messages, records.steps), [records]);
  const { messages, show } = useSentMessages(channelId, said);
  // `reload` is handed to the watch as well as called after each send. `turn` then says whether a
  // message may go out now or has to wait.
  const turn = useTurnWatch({ channelId }, reload);

  const send = useCallback(
    async ({ text, mentions, target }: ComposedMessage, askReplies: AskReply[] = []) => {
      // A role is named only for a target of kind `project_role`, and `runOn` goes along only
      // without any target. Spreading `false` or `undefined` adds no field, so the keys are absent
      // rather than empty.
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
      // While a turn runs the message is only queued: it isn't shown through `show`, and no second
      // turn begins.
      if (turn.running) return queueMessage(message);
      await putIntoChannel(async (next, waiting) => {
        // Shown before it is sent, so that it is there at once. `show` returns the function that
        // removes it again.
        const takeBack = show(text, mentions);
        const sent = await turn.begin(() => sendToChannel(next, waiting));
        // Not awaited, so the outcome of sending doesn't wait for the reading.
        void reload();
        // A failure that carries a `messageId` leaves the message standing; only one without an id
        // is taken back.
        if (!sent.ok && !sent.message.messageId) takeBack();
        return sent;
      }, message);
    },
    [projectId, channelId, reload, show, turn.running, turn.begin, runOn],
  );

  /** Has what was asked last answered after all. */
  const askAgain = async (): Promise<string | null> => {
    const asked = messages.findLast(isFromUser);
    if (!asked) return null;
    const { id: messageId, content, mentions } = asked;
    // The id of the existing message goes along and `show` isn't called, as the message is already
    // in the list. The role is that of its earlier addressee.
    const sent = await turn.begin(() =>
      sendToChannel({
        to: 'channel',
        projectId,
        channelId,
        messageId,
        content,
        mentions: mentions ?? [],
        agentRole: addresseeOf(asked).role,
        ...(runOn && { runOn: toRunOn(runOn) }),
      }),
    );
    // Null stands for success here, and above for having nothing to ask again; a text is the
    // reason for a failure.
    return sent.ok ? null : sent.error;
  };
  // A request is also unanswered while its turn still runs, so that alone is no failure.
  const hasFailed = !turn.running && unansweredRequest(messages) !== undefined;

  /** Takes over a message that a request has just answered. */
  const take = useCallback(
    (message: ChannelMessage) => change((known) => withMessage(known, message)),
    [change],
  );
  // `loadUntil` looks at the first message held: for 40 it reads on while that is 55, and stops at
  // 38 or when there is no message.
  return {
    messages,
    steps,
    loading,
    error: error?.message ?? null,
    hasEarlier: records.hasEarlier,
    send,
    running: turn.running,
    elsewhere: turn.elsewhere,
    stop: turn.stop,
    /** Only after an answer that failed. */
    askAgain: hasFailed ? askAgain : undefined,
    reload,
    loadEarlier,
    /** Reads back until a message is there. */
    loadUntil: (seq: number) => loadUntil(({ messages: [first] }) => !first || first.seq <= seq),
    take,
  };
}
