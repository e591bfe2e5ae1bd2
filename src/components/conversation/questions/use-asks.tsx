'use client';

import { useCallback, useEffect, useMemo } from 'react';
import { toast } from 'sonner';
import { type AgentAsk, askTitle } from '@/common/cards/agent-blocks.pure';
import { isLocalAskId, toAgentAsks } from '@/common/cards/ai-request';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import type { AskReply, ConversationStep } from '@/common/records/conversation';
import { isSettledStep } from '@/common/steps/conversation-records';
import type { OpenQuestion } from '@/src/components/composer/composer-notices';
import type { AskAnswer, TaskThreadProps } from '@/src/components/conversation/thread/types';
import { useCreateAskedApp } from '@/src/components/conversation/use-create-app';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AgentAsksForm } from './agent-asks-form';
import {
  SECRET_PLACES,
  type SecretPlace,
  secretFailure,
  secretGiven,
  takesWords,
} from './ask-questions.pure';
import { respondToRequest } from './requests/request-routing';

const LIVE_MS = 2_000;
const NO_ASKS: readonly AgentAsk[] = [];

type Keep = (projectId: string, webAppId: string, key: string, value: string) => Promise<ApiFetchResult>;

/** What keeps a value in each place. What is online starts again with it. */
const KEEP: Record<SecretPlace, Keep> = {
  here: (projectId, webAppId, key, value) =>
    askDaemon({
      path: '/app-env',
      method: 'POST',
      body: { webAppId, projectId, vars: [{ key, value }] },
    }),
  online: (projectId, appId, key, value) =>
    askDaemon({
      path: to('/projects/:projectId/web-apps/:appId/envs', { projectId, appId }),
      method: 'POST',
      body: {
        envs: [{ key, value, isSecret: true, target: ['production', 'preview', 'development'] }],
        is_redeploy_latest_version: true,
      },
    }),
};

export interface AsksOptions {
  /** Where the agents ask: `{conversationId}` or `{channelId}`. */
  place: { conversationId: string } | { channelId: string } | null;
  /** An agent is at work, so that a question can come at any moment. */
  live: boolean;
  /** What the agents do there: that one asks is a step, too. */
  steps: readonly ConversationStep[];
  projectId: string;
  /** The app that a secret belongs to; without it, the project's main one. */
  appId?: string | null;
  /** Answers in words go into the talk. */
  onSend: (text: string, replies: AskReply[]) => unknown;
}

/** The questions that agents wait with, and the way of each answer. */
export function useAsks({ place, live, steps, projectId, appId: named, onSend }: AsksOptions) {
  const onCreateApp = useCreateAskedApp(projectId);
  const { apps } = useProjectApps(projectId);
  const appId = named ?? (apps.length === 1 ? apps[0] : apps.find(({ isPrimary }) => isPrimary))?.id;
  const { data, reload } = useQuarnFetch(place && '/asks', {
    query: { ...place },
    refreshMs: live ? LIVE_MS : undefined,
  });
  const asking = steps.findLast((step) => step.ref_type === 'local_ask' && !isSettledStep(step))?.id;
  // The question stands there as soon as the agent waits for its answer.
  useEffect(() => {
    if (asking) reload();
  }, [asking, reload]);
  const pendingAsks = useMemo(() => (data ? toAgentAsks(data.asks) : NO_ASKS), [data]);

  const respond = useCallback(
    async (askId: string, text: string) => {
      const outcome = await respondToRequest(askId, text);
      reload();
      if (!outcome.ok && !outcome.gone) throw new Error(outcome.message);
      if (!outcome.ok) toast.info(outcome.message);
    },
    [reload],
  );

  const [only, ...others] = pendingAsks;
  /** While one question waits for words, what is written into the talk answers it. */
  const question: OpenQuestion | undefined =
    only && others.length === 0 && takesWords(only)
      ? {
          id: only.id,
          text: askTitle(only),
          onAnswer: async ({ text, mentions }) => {
            const outcome = await respondToRequest(only.id, text, mentions);
            reload();
            if (!outcome.ok && !outcome.gone) throw new Error(outcome.message);
            return outcome.ok;
          },
        }
      : undefined;

  /** A secret goes into its app's settings, here and online; nothing else ever sees it. */
  const keepSecret = useCallback(
    async (ask: AgentAsk, value: string, places: readonly SecretPlace[] = SECRET_PLACES) => {
      if (isLocalAskId(ask.id)) return respond(ask.id, value);
      if (!appId)
        throw new Error(
          apps.length === 0
            ? 'Apps keep such values, and this project has none yet. Ask your team to add one first.'
            : 'This value belongs to an app, and nothing here says which. Add it in the app’s settings.',
        );
      const key = ask.key ?? '';
      const outcomes = await Promise.all(
        places.map(async (place) => {
          const reply = await KEEP[place](projectId, appId, key, value);
          return { place, error: reply.ok ? undefined : reply.error.message };
        }),
      );
      const failure = secretFailure(key, outcomes);
      if (failure) throw new Error(failure);
    },
    [respond, projectId, appId, apps],
  );

  const onAnswerAsk = async (answer: AskAnswer) => {
    const { ask, sourceMessageId } = answer;
    if ('secret' in answer) await keepSecret(ask, answer.secret);
    const text =
      'text' in answer
        ? answer.text
        : secretGiven(ask.key ?? 'The value', isLocalAskId(ask.id) ? [] : SECRET_PLACES);
    if (sourceMessageId === null) return 'text' in answer && respond(ask.id, text);
    return onSend(text, [{ sourceMessageId, askId: ask.id, text }]);
  };

  const renderAsks: TaskThreadProps['renderAsks'] = (asks, { sourceMessageId, disabled }) => (
    <AgentAsksForm
      place={sourceMessageId ?? `${Object.values(place ?? {})} waits`}
      asks={asks}
      disabled={disabled}
      onSecret={keepSecret}
      {...(sourceMessageId === null
        ? {
            onAnswerEach: async (answers) => {
              for (const { askId, text } of answers) await respond(askId, text);
            },
          }
        : {
            onAnswer: (text, answers) =>
              onSend(
                text,
                answers.map((answer) => ({ sourceMessageId, ...answer })),
              ),
          })}
    />
  );
  const isRead = Boolean(data);
  return { pendingAsks, isRead, question: isRead ? question : null, onAnswerAsk, renderAsks, onCreateApp };
}
