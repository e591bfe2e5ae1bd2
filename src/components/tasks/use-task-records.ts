'use client';

import { useMemo, useState } from 'react';
import { firstText } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { ConversationArtifact, ConversationStep } from '@/common/records/conversation';
import { TaskBoard } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { StepAttempt } from '@/common/records/step-attempt';
import { commandSegments } from '@/common/steps/shell-words.pure';
import { brimletAreaOf } from '@/src/components/conversation/steps/brimlet-steps.pure';
import { isResult } from '@/src/components/files/deliverables.pure';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { StepTry } from './delivery-evidence.pure';

export { useSharedTaskDetail as useTaskDetail } from './task-detail-store';

const NONE: readonly never[] = [];

/** The entries by what `nameOf` says of each, both in the order given. */
export function groupedByName<T>(entries: readonly T[], nameOf: (entry: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const entry of entries) groups.set(nameOf(entry), [...(groups.get(nameOf(entry)) ?? []), entry]);
  return groups;
}

/** What the steps of a task made, newest first. */
export function useTaskArtifacts(taskId: string | null | undefined) {
  const { data, ...state } = useQuarnFetch(taskId && to('/project-tasks/:taskId/artifacts', { taskId }), {
    reads: listOf(ConversationArtifact),
    query: { scope: 'all' },
  });
  return { ...state, artifacts: useMemo(() => data?.filter(isResult) ?? NONE, [data]) };
}

/** Every attempt at the steps of a task, by step. */
export function useTaskAttempts(taskId: string | null | undefined): ReadonlyMap<string, readonly StepTry[]> {
  const { data } = useQuarnFetch(taskId && to('/project-tasks/:taskId/runs', { taskId }), {
    reads: listOf(StepAttempt),
  });
  return useMemo(() => groupedByName(data ?? [], ({ subtask_id }) => subtask_id), [data]);
}

/** The steps that the owner stopped. */
export function useStoppedSteps(taskId: string | null | undefined) {
  const { data, reload } = useQuarnFetch(taskId && to('/project-tasks/:taskId/stopped-steps', { taskId }));
  return { stopped: useMemo(() => new Set(data?.ids), [data]), reload };
}

/** The checks that ran for a conversation, each with what it found: lists leave that out. */
export function useCheckSteps(conversationId: string | null | undefined, steps: readonly ConversationStep[]) {
  const call = useQuarnAction();
  const isCheck = ({ ref_type, input }: ConversationStep) =>
    ref_type === 'verify' ||
    commandSegments(firstText(input?.command, input?.cmd) ?? '').some(
      (command) => brimletAreaOf(command) === 'Verify',
    );
  const ids = steps.filter((step) => isCheck(step) && step.status !== 'in_progress');
  const key = ids.map(({ id }) => id).join(',');
  const { data, loading } = useSharedRead<ConversationStep[]>(
    conversationId && key ? `conversations/${conversationId}/checks ${key}` : null,
    async () => {
      const replies = await Promise.all(
        ids.map(({ id }) =>
          call({
            reads: ConversationStep,
            path: to('/conversations/:conversationId/steps/:stepId', {
              conversationId: conversationId!,
              stepId: id,
            }),
          }),
        ),
      );
      return replies.flatMap(({ data: step }) => step ?? []);
    },
    { about: { kind: 'talk', of: { conversationId } } },
  );
  return { checks: data ?? NONE, loading };
}

const ACCEPTED = 50;

/** Everything that is open in a project, newest first, and behind it what was accepted last. */
export function useBoardTasks(projectId: string | null | undefined, refreshMs?: number) {
  const [most, setMost] = useState(ACCEPTED);
  const { data, ...state } = useQuarnFetch(
    projectId && to('/projects/:projectId/task-board', { projectId }),
    { reads: TaskBoard, query: { accepted: most }, keepsLast: true, refreshMs },
  );
  // While another project's are read, those of the last one are still here.
  const isOther = data?.tasks.some((task) => task.projectId !== projectId);
  const tasks = isOther ? NONE : (data?.tasks ?? NONE);
  const accepted = tasks.filter(({ status }) => status === 'accepted').length;
  const total = data?.acceptedTotal ?? null;
  return {
    ...state,
    isRead: data !== null && !isOther,
    tasks,
    /** How many were accepted and don't stand here; null where the cloud doesn't say, although there may be some. */
    earlier: total === null && accepted >= most ? null : Math.max(0, (total ?? 0) - accepted),
    readEarlier: () => setMost(most + ACCEPTED),
  };
}
