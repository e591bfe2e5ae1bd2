'use client';

import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import type { ConversationMessage } from '@/common/records/conversation';
import { HostedRun, isHostedRunLive } from '@/common/records/hosted-agent';
import { listOf } from '@/common/records/schema';
import { addresseeOf, isFromUser } from '@/common/steps/talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import type { ComposedMessage, MessageTarget } from '@/src/components/composer/send-target.pure';
import { useUntilAnswered } from '@/src/components/tasks/use-turn-watch';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

export type Employee = Extract<MessageTarget, { kind: 'agent_cloud_employee' }>;

/** What a hosted agent is asked, and who it is. */
interface Asked {
  agentId: string;
  name: string;
  message: string;
  /**
   * Kept with the message so that a retry asks exactly what was asked the first time.
   */
  mentions: ComposedMessage['mentions'];
}

/** An answer that won't come by itself. */
interface MissedAnswer {
  reason: string;
  retry: () => Promise<void>;
}

const LOOK_MS = 2_000;

/** Has a hosted agent answer in a conversation. Its runs are known to the cloud, also to whoever comes back to the page. */
export function useCloudRun(
  projectId: string,
  conversationId: string | null,
  messages: readonly ConversationMessage[],
  onChange: () => Promise<void>,
) {
  const call = useQuarnAction();
  // Runs are fetched for the whole project, so each use has to narrow them to this conversation. A
  // run without input matches none.
  const isHere = ({ input }: HostedRun) => input?.conversation_id === conversationId;
  const runs = useQuarnFetch(conversationId && '/agent-cloud/runs', {
    query: { project_id: projectId },
    reads: listOf(HostedRun),
    // Looks again every two seconds only while a run of this conversation is live; live runs of
    // other conversations don't keep it polling.
    refreshMs: (known) => (known?.some((run) => isHere(run) && isHostedRunLive(run)) ? LOOK_MS : undefined),
  });
  const own = runs.data?.filter(isHere) ?? [];
  const working = useUntilAnswered(conversationId, own.some(isHostedRunLive), onChange);
  /** It couldn't even begin. */
  const [refused, setRefused] = useState<{ asked: Asked; reason: string } | null>(null);

  // Starts a run without storing a message, which is what makes it fit for retries. A refusal is
  // remembered rather than thrown, and an earlier one is cleared first so that it doesn't linger
  // during the new try.
  const begin = async (asked: Asked) => {
    setRefused(null);
    const { agentId, name, message, mentions } = asked;
    const started = await call({
      reads: HostedRun,
      path: to('/agent-cloud/:agentId/runs', { agentId }),
      method: 'POST',
      body: { project_id: projectId, input: { message, conversation_id: conversationId, mentions } },
    });
    if (!started.ok) setRefused({ asked, reason: started.error.message || `${name} could not start.` });
  };

  // Two steps that fail differently: if saving fails this throws, and the caller can take the
  // message back. If only the start fails it resolves, and the refusal shows up as `missed`.
  const start = async (target: Employee, { text, mentions }: ComposedMessage) => {
    const saved = await call({
      path: to('/conversations/:conversationId/messages', { conversationId: conversationId ?? '' }),
      method: 'POST',
      body: { role: 'user', sender: 'user', content: text, mentions },
    });
    if (!saved.ok) throw new Error(saved.error.message || 'The message couldn’t be saved. Try again.');
    // From here on it stands in the talk: to send it again would store it twice.
    await begin({ agentId: target.cloudAgentId, name: target.label, message: text, mentions });
    void onChange();
  };

  // The first entry is taken as the latest run, so this relies on the cloud listing the newest
  // first.
  const [last] = own;
  const said = messages.at(-1);
  // A failure matters only while nothing was said after the run began. With a message at 10:00 and
  // a failed run created at 10:01 it is shown; a further message at 10:02 makes it outdated.
  const hasFailed =
    last?.status === 'failed' && said !== undefined && readTime(said.created_at) <= readTime(last.created_at);
  let missed: MissedAnswer | null = null;
  // A refused start goes first, since it left no run behind and the listed ones tell of earlier
  // requests.
  if (refused) missed = { reason: refused.reason, retry: () => begin(refused.asked) };
  else if (hasFailed && last.agent_id && last.input) {
    const { agent_id: agentId, input, error } = last;
    // The run is used for its agent id only; the name comes from whom the last user message
    // addressed.
    const name = addresseeOf(messages.findLast(isFromUser) ?? null).identity?.name ?? 'The employee';
    missed = {
      reason: `${name} couldn’t answer. ${error ?? ''}`.trim(),
      retry: () => begin({ agentId, name, message: input.message, mentions: input.mentions }),
    };
  }
  // Withheld while an answer is still on its way, so nobody is offered a retry beside a working
  // agent.
  return { start, working, missed: working ? null : missed };
}
