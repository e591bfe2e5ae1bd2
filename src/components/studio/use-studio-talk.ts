'use client';

import { useEffect, useMemo, useRef, useState } from 'react';
import type { AppRecord } from '@/common/records/app';
import type { AppFolder } from '@/common/records/app-folder';
import { answerTo, type ComposedMessage } from '@/src/components/composer/send-target.pure';
import type { ComposerHandle } from '@/src/components/composer/task-composer';
import { keepUnsent } from '@/src/components/composer/unsent';
import { useAsks } from '@/src/components/conversation/questions/use-asks';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useAppAutonomy } from './app-autonomy-picker';
import { resolveSendTarget, type SendTarget } from './send-target.pure';
import { useAppConversation } from './use-app-conversation';

export type StudioTalk = ReturnType<typeof useStudioTalk>;

/** The talk about an app with the agent that works on it: what was said, and which app the next message is about. */
export function useStudioTalk({
  projectId,
  app,
  apps,
  folder,
  onChange,
  onSent,
}: {
  projectId: string;
  /** The one on show. */
  app: AppRecord;
  /** All of the project's. */
  apps: readonly AppRecord[];
  folder: AppFolder | null;
  onChange: () => void;
  onSent: () => void;
}) {
  const runOn = usePmRunOn(projectId);
  const everybody = useTeammates(projectId, runOn);
  // Hosted employees don't reach the folder in which the app lies.
  const teammates = useMemo(() => ({ ...everybody, cloudAgents: [] }), [everybody]);
  const [chosen, choose] = useState<string | null>(null);
  const picked = apps.find(({ id }) => id === chosen);
  const [autonomy, setAutonomy] = useAppAutonomy(app.id);
  const talk = useAppConversation({ projectId, app, about: picked, folder, runOn, autonomy, onChange });
  const asks = useAsks({
    place: talk.id ? { conversationId: talk.id } : null,
    live: talk.running,
    steps: talk.steps,
    projectId,
    appId: app.id,
    onSend: (text, replies) => {
      const asked = talk.messages.find(({ id }) => id === replies[0]?.sourceMessageId);
      const ids = replies.map(({ askId }) => askId);
      return talk.send({ text, ...answerTo(asked?.agent_role, teammates, ids) });
    },
  });

  const composer = useRef<ComposerHandle>(null);
  // Whoever comes to an app that nothing was said about yet has something to say.
  const isUnspoken = !talk.loading && talk.messages.length === 0;
  useEffect(() => {
    if (isUnspoken) composer.current?.greet();
  }, [isUnspoken]);

  const sendTo = async (message: ComposedMessage, target?: SendTarget<AppRecord>) => {
    await talk.send(message, target);
    onSent();
  };
  return {
    runOn,
    teammates,
    picked,
    choose,
    autonomy,
    setAutonomy,
    talk,
    asks,
    composer,
    /** What was written in the field goes to the apps that it names. */
    async send(message: ComposedMessage) {
      const target = resolveSendTarget({ ...message, picked, shown: app, apps });
      if ('error' in target) throw new Error(target.error);
      await sendTo(message, target);
    },
    say: (text: string, target?: SendTarget<AppRecord>) =>
      sendTo({ text, mentions: [] }, target).catch(keepUnsent(composer, text)),
  };
}
