'use client';

import { useState } from 'react';
import {
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/common/agents/model-ids.pure';
import { to } from '@/common/daemon/routes';
import type { ConversationMessage } from '@/common/records/conversation';
import type { TaskRunner } from '@/common/records/project-task';
import { isStatusMessage } from '@/common/steps/talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { Button, ErrorNote, useBusy, useFailure } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { useTurnWatch } from './use-turn-watch';

/** Below a turn that failed: the same request once more, to whoever answers now. */
export function TryAgain({
  conversationId,
  messages,
  runOn: { agentType, model, effort },
  isBrokenOff = false,
  running,
  begin,
}: Pick<ReturnType<typeof useTurnWatch>, 'running' | 'begin'> & {
  conversationId: string | null;
  messages: readonly ConversationMessage[];
  /** The choice beside the field. */
  runOn: Partial<TaskRunner>;
  /** The last request left nothing behind, whoever ended it. */
  isBrokenOff?: boolean;
}) {
  const call = useQuarnAction();
  const last = messages.at(-1);
  // How a run ended is the last that is said of it.
  const mayHaveFailed =
    !running && last !== undefined && (isBrokenOff || (last.role === 'system' && isStatusMessage(last)));
  const { data } = useQuarnFetch(mayHaveFailed && '/jobs');
  const job = data?.jobs.find(({ runKey }) => runKey === conversationId);
  if (!mayHaveFailed || !job) return null;
  // What its owner stopped says so; whatever else was interrupted ended with the app, which tells that at its next start.
  const wasCut = job.status === 'interrupted' && !job.error;
  const hasFailed = job.status === 'failed' && readTime(job.endedAt) >= readTime(last.created_at);
  if (!isBrokenOff && !wasCut && !hasFailed) return null;
  const retry = async () => {
    const body = agentType ? { agentType, model: model ?? undefined, effort: effort ?? undefined } : {};
    const reply = await begin(() =>
      call({ path: to('/jobs/:jobId/retry', { jobId: job.id }), method: 'POST', body }),
    );
    return reply.ok ? null : reply.error.message;
  };
  return <TryAgainOffer onTry={retry} />;
}

/** The same below an AI task that an agent on this computer failed at. */
export function TryTaskAgain({
  taskId,
  chosen,
  onBegun,
}: {
  taskId: string;
  /** The model that its owner has chosen since. */
  chosen: () => string | null | undefined;
  onBegun: () => void;
}) {
  const call = useQuarnAction();
  const { data } = useQuarnFetch('/jobs');
  /** How the job stood when it was tried again here. */
  const [triedAt, setTriedAt] = useState<string | null>(null);
  const job = data?.jobs.find(({ runKey }) => runKey === taskId);
  if (!job) return null;
  const isOpen = job.status === 'running' || job.status === 'queued';
  if (isOpen && triedAt === null) return null;
  const retry = async () => {
    const id = chosen();
    const body = {
      agentType: localAgentIdFromModel(id),
      model: localModelFromModel(id),
      effort: localEffortFromModel(id),
    };
    const reply = await call({ path: to('/jobs/:jobId/retry', { jobId: job.id }), method: 'POST', body });
    if (!reply.ok) return reply.error.message;
    setTriedAt(job.updatedAt);
    onBegun();
    return null;
  };
  // The thread says a moment later that the agent works.
  return <TryAgainOffer onTry={retry} begun={isOpen || job.updatedAt === triedAt} />;
}

/** `onTry` answers why it couldn't begin. */
export function TryAgainOffer({
  onTry,
  begun = false,
}: {
  onTry: () => Promise<string | null>;
  begun?: boolean;
}) {
  const [refusal, setRefusal] = useFailure('Your request');
  const [trying, retry] = useBusy(async () => setRefusal(await onTry()));
  return refusal && !trying ? (
    <ErrorNote reason={refusal} onRetry={retry} />
  ) : (
    <div className="flex items-center gap-2 rounded-md border bg-raised py-1 pr-1 pl-3 text-sm">
      <span className="min-w-0 flex-1">This request didn’t get its answer.</span>
      <Button size="xs" variant="outline" loading={trying || begun} onClick={retry}>
        Try again
      </Button>
    </div>
  );
}
