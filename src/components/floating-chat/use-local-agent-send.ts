'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { isManagedAgent } from '@/common/agents/agent-ids.pure';
import { localAgentModelValue } from '@/common/agents/model-ids.pure';
import { AppRecord } from '@/common/records/app';
import type { MessageMention } from '@/common/records/mention';
import { listOf } from '@/common/records/schema';
import { messageOf } from '@/common/text/error-message.pure';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { useBusy } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export interface LocalAgentSendOptions {
  projectId?: string | null;
  /** The project's folder on this computer. */
  cwd?: string | null;
  agentType: string;
  model?: string | null;
  effort?: string | null;
}

/** Has an agent of this computer work on a request about the project's main app, in the project's channel. */
export function useLocalAgentSend({ projectId, cwd, agentType, model, effort }: LocalAgentSendOptions) {
  const call = useQuarnAction();
  const [error, setError] = useState<string | null>(null);

  // A folder given with the request goes before the hook's own `cwd`, which stands in only where
  // `folder` is undefined. useChatSend relies on this: it learns the folder just before it sends.
  const start = async (task: string, mentions?: readonly MessageMention[], folder = cwd): Promise<string> => {
    if (!projectId) throw new Error('Choose a project before starting a local agent.');
    if (!folder) throw new Error('No local workspace linked for this project yet.');
    const { data } = await call({
      path: '/apps',
      query: { project: projectId },
      reads: listOf(AppRecord),
    });
    // An app that names no project is kept; one that names another project is dropped.
    const apps = (data ?? []).filter((app) => !app.projectId || app.projectId === projectId);
    // The primary app, else the first of the list. With no apps this is undefined, which the next
    // check turns into a readable message.
    const app = apps.find(({ isPrimary }) => isPrimary) ?? apps[0];
    if (!app) {
      throw new Error('This project does not have an app yet. Create one before starting a local agent.');
    }
    // Agent, model and effort travel on as one value.
    const chosen = localAgentModelValue(agentType, model, effort);
    return startAppConversation({ projectId, app, task, mentions, model: chosen });
  };

  /** Answers where to watch the agent, or null; `error` then says why. */
  const [sending, send] = useBusy(
    async (
      task: string,
      { cwd: folder, mentions }: { cwd?: string; mentions?: readonly MessageMention[] } = {},
    ): Promise<{ href: string; started: true } | null> => {
      // Clears what an earlier attempt left, so that an `error` beside a null answer belongs to
      // this attempt.
      setError(null);
      try {
        return { href: await start(task, mentions, folder), started: true };
      } catch (failure) {
        // A failure in `start` doesn't reject, so callers have to check for null. useChatSend then
        // throws an error without words and shows this text instead.
        setError(messageOf(failure));
        return null;
      }
    },
  );
  return { send, sending, error };
}

/**
 * It needs no more of a router than `push`, so useChatSend can pass its own way of leading to the
 * conversation.
 */
export function notifyLocalAgentStarted(
  router: { push: (href: string) => void },
  href: string,
  agentType?: string | null,
): void {
  toast.success('Your local agent is working on this.', {
    description: isManagedAgent(agentType)
      ? undefined
      : 'Runs on your own agent subscription — no Brimlet credits used.',
    action: { label: 'Watch it run', onClick: () => router.push(href) },
  });
}
