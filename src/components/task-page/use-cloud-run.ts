'use client';

import { useCallback, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { HostedRun, isHostedRunLive } from '@/common/records/hosted-agent';
import type { ComposedMessage, SendTarget } from '@/src/components/composer/send-target.pure';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

export type Employee = Extract<SendTarget, { kind: 'agent_cloud_employee' }>;

const POLL_MS = 2_000;

/** Has a hosted agent answer in a conversation, and follows it until it has. */
export function useCloudRun(projectId: string, conversationId: string | null, onChange: () => void) {
  const call = useQuarnAction();
  const changed = useRef(onChange);
  changed.current = onChange;
  const [run, setRun] = useState<{ id: string; target: Employee } | null>(null);

  const start = useCallback(
    async (target: Employee, { text, mentions }: ComposedMessage) => {
      const saved = await call({
        path: to('/conversations/:conversationId/messages', { conversationId: conversationId ?? '' }),
        method: 'POST',
        body: { role: 'user', sender: 'user', content: text, mentions },
      });
      if (!saved.ok) throw new Error(saved.error.message || 'The message couldn’t be saved. Try again.');
      const started = await call({
        reads: HostedRun,
        path: to('/agent-cloud/:agentId/runs', { agentId: target.cloudAgentId }),
        method: 'POST',
        body: { project_id: projectId, input: { message: text, conversation_id: conversationId, mentions } },
      });
      changed.current();
      const id = started.data?.id;
      if (!id) throw new Error(started.error?.message || `${target.label} could not start.`);
      setRun({ id, target });
    },
    [call, projectId, conversationId],
  );

  useEffect(() => {
    if (!run) return;
    const timer = setInterval(async () => {
      const path = to('/agent-cloud/runs/:runId', { runId: run.id });
      const query = { project_id: projectId };
      const { data } = await call({ path, query, reads: HostedRun });
      changed.current();
      if (!data || isHostedRunLive(data)) return;
      setRun(null);
      // A run that failed left no answer to read.
      if (data.status === 'failed') {
        toast.error(`${run.target.label} couldn’t answer.`, { description: data.error || 'Try again.' });
      }
    }, POLL_MS);
    return () => clearInterval(timer);
  }, [call, projectId, run]);

  return { start, working: run?.target ?? null };
}
