'use client';

import { useCallback } from 'react';
import type { AppRecord } from '@/common/records/app';
import type { AppFolder } from '@/common/records/app-folder';
import { Conversation } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { askAtOnce, isQueued, queueMessage } from '@/src/components/composer/message-queue';
import type { ComposedMessage } from '@/src/components/composer/send-target.pure';
import { refusalText, type TurnOptions } from '@/src/components/composer/task-send';
import { useSentMessages } from '@/src/components/composer/use-sent-messages';
import type { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTurnWatch } from '@/src/components/tasks/use-turn-watch';
import { useConversation } from '@/src/quarn-client/use-conversation';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { AppAutonomy } from './app-autonomy-picker';
import type { SendTarget } from './send-target.pure';
import { useMessageFolders } from './use-message-folders';

/**
 * Keeps the talk with one app's agent: it finds or creates the app's conversation, sends messages
 * into it and follows the running turn. A message is shown at once, then its conversation, folder
 * and mentions are gathered, and it is either asked straight away or put in the queue if the agent
 * is busy. If sending fails, the shown message is taken back and the error goes to the caller. The
 * hook returns the conversation's own state, with messages, loading and errors widened by what is
 * known here.
 */
interface Place {
  projectId: string;
  app: AppRecord;
  /** What is said is about this one, unless a message says otherwise. */
  about?: AppRecord;
  folder: AppFolder | null;
  runOn: ReturnType<typeof usePmRunOn>;
  autonomy: AppAutonomy;
  /** The app's code may have changed. */
  onChange: () => void;
}

/** The talk with the agent that works on one app, in the app's own folder. */
export function useAppConversation({
  projectId,
  app,
  about = app,
  folder,
  runOn,
  autonomy,
  onChange,
}: Place) {
  const call = useQuarnAction();
  const webAppId = app.id;
  // Used both by the fetch and by the direct call in openConversation, so the two look for the
  // same conversations.
  const query = { project: projectId, webAppId };
  const talks = useQuarnFetch('/conversations', { query, reads: listOf(Conversation) });
  // Takes the first conversation that belongs to this app; rows not loaded yet give undefined.
  const ownOf = (rows: Conversation[] | null | undefined) =>
    rows?.find(({ web_app_id }) => web_app_id === webAppId);
  const { folders, folderOf, mentionAll } = useMessageFolders(projectId);
  const own = ownOf(talks.data);
  const conversationId = own?.id ?? null;
  const talk = useConversation(conversationId);
  const { messages, show } = useSentMessages(webAppId, talk.messages);
  // Reports the possible change of code first, then reloads the talk. It is memoised so that
  // useTurnWatch gets the same function until one of the two changes.
  const refresh = useCallback(() => {
    onChange();
    return talk.reload();
  }, [talk.reload, onChange]);
  const turn = useTurnWatch(conversationId ? { conversationId } : null, refresh);

  /** Apps come with a conversation; one whose was deleted gets another. */
  const openConversation = async (): Promise<string> => {
    // The usual case. Otherwise the list is asked for directly if it hasn't loaded, and a
    // conversation is created only after none was found, so a quick first message doesn't make a
    // second one.
    if (conversationId) return conversationId;
    if (!talks.data) {
      // The message was quicker than the page.
      const { data, error } = await call({ path: '/conversations', query, reads: listOf(Conversation) });
      if (!data) throw new Error(error.message || 'The conversation couldn’t be opened.');
      const found = ownOf(data);
      if (found) return found.id;
    }
    const body = { projectId, webAppId, title: app.name, scopeType: 'app' };
    const reply = await call({ reads: Conversation, path: '/conversations', method: 'POST', body });
    if (!reply.ok) throw new Error(reply.error.message || 'The conversation couldn’t be opened.');
    // Lets the page find the new conversation by itself; the id is returned directly because this
    // call can't see the state of a later render.
    talks.reload();
    return reply.data.id;
  };
  const send = async (
    { text, mentions: written, target }: ComposedMessage,
    { app: place, others }: SendTarget<AppRecord> = { app: about, others: [] },
  ) => {
    // Only a project role brings its own agent settings; any other target uses those of runOn.
    const role = target?.kind === 'project_role' ? target : null;
    // During a running turn the message is going to be queued, so it isn't shown as sent and there
    // is nothing to take back. Otherwise it appears before the first await, and takeBack removes
    // it.
    const takeBack = turn.running ? () => {} : show(text, written);
    try {
      // The three don't depend on each other and run together; if one fails, the catch below takes
      // the message back. The known folder is handed over only when the message is about this very
      // app.
      const [id, cwd, mentions] = await Promise.all([
        openConversation(),
        folderOf(place, place.id === webAppId ? folder : undefined),
        mentionAll({ text, mentions: written }, { app: place, others }, webAppId),
      ]);
      // With a role, a missing model or effort stays undefined and doesn't fall back to runOn,
      // whose choice was made for another agent setup. The agent type does fall back.
      const options: TurnOptions = {
        // The folder and the app belong together: its code is kept under this id.
        projectId,
        webAppId: place.id,
        cwd,
        mentions,
        autonomy,
        agentType: role?.agentType ?? runOn.agentType ?? undefined,
        model: (role ? role.model : runOn.model) ?? undefined,
        effort: (role ? role.effort : runOn.effort) ?? undefined,
        agentRole: role?.role,
      };
      const message = { to: 'conversation', conversationId: id, prompt: text, options } as const;
      if (turn.running || isQueued(message)) {
        takeBack();
        return queueMessage(message);
      }
      // A success leaves the message shown. If the agent turns out to be busy, the message moves
      // to the queue with the sentAs of this attempt; any other refusal is thrown and ends in the
      // catch.
      const result = await turn.begin(() => askAtOnce(message));
      if (result.ok) return;
      if (result.reason !== 'agent_busy') throw new Error(result.message ?? refusalText(result.reason));
      takeBack();
      queueMessage(message, { sentAs: result.sentAs });
    } catch (error) {
      takeBack();
      throw error;
    }
  };

  return {
    ...talk,
    id: conversationId,
    messages,
    send,
    running: turn.running,
    elsewhere: turn.elsewhere,
    begin: turn.begin,
    stop: turn.stop,
    folders,
    loading: talks.loading || talk.loading,
    error: talks.error?.message ?? talk.error,
    // The error may come from the list or from the talk, so both are loaded again.
    retry: () => {
      talks.reload();
      void talk.reload();
    },
  };
}
