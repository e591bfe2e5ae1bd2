'use client';

import { CircleCheck, CircleX, History } from 'lucide-react';
import type { ConversationStep } from '@/common/records/conversation';
import type { ProjectTask } from '@/common/records/project-task';
import { Skeleton } from '@/src/components/kit';
import {
  attemptHistory,
  checksHeadline,
  foldChecks,
  readEvidence,
  staleLine,
  staleSteps,
} from '@/src/components/tasks/delivery-evidence.pure';
import { useCheckSteps, useTaskAttempts } from '@/src/components/tasks/use-task-records';

/** Which checks ran on the work and how they came out, and which steps needed more than one attempt. */
export function ChecksPanel({
  taskId,
  conversationId,
  subtasks,
  steps,
}: {
  taskId: string;
  conversationId: string | null;
  subtasks: readonly ProjectTask[];
  steps: readonly ConversationStep[];
}) {
  // A task may have no conversation yet, hence the null; the task's own steps are passed along
  // with it.
  const { checks, loading } = useCheckSteps(conversationId, steps);
  const attempts = useTaskAttempts(taskId);
  // Artifacts are left empty because this panel shows only the headline and the checks from the
  // evidence.
  const evidence = readEvidence({ steps: checks, subtasks, artifacts: [] });
  // Keyed by subtask id, so that each subtask below can pick up its own line without a search.
  const stale = new Map(staleSteps(subtasks, attempts).map((step) => [step.id, staleLine(step)]));
  // Gathers up to three remarks for each subtask and keeps the order of the plan. A subtask
  // without remarks gives an empty array, which `flatMap` drops; if none is left, the whole
  // "Attempts" section stays away.
  const told = subtasks.flatMap(({ id, title }) => {
    // A subtask without recorded attempts is read as an empty history, so it can still be told of
    // as stale.
    const { sendBackLine, outcomeLine } = attemptHistory(attempts.get(id) ?? []);
    // The loose comparison drops null and undefined alike; `stale.get` gives undefined for a
    // subtask that isn't stale.
    const lines = [sendBackLine, outcomeLine, stale.get(id)].filter((line) => line != null);
    return lines.length > 0 ? [{ id, title, lines }] : [];
  });
  // Stands after all the hooks, which React needs in the same order on every render. It waits for
  // the checks alone, so the attempts may fill in later.
  if (loading) return <Skeleton className="m-4 h-24" />;
  // Repeated runs of a check share one row, and the number of runs is written only from two on:
  // one run shows the name alone, three add "3 runs".
  return (
    <div className="space-y-4 p-4">
      <p className="font-medium">{checksHeadline(evidence)}</p>
      <ul className="space-y-1.5">
        {foldChecks(evidence.checks).map(({ name, ok, runs }) => (
          <li key={name} className="flex items-center gap-2">
            {ok ? (
              <CircleCheck aria-label="Passed" className="size-4 shrink-0 text-success" />
            ) : (
              <CircleX aria-label="Failed" className="size-4 shrink-0 text-danger" />
            )}
            <span className="min-w-0 truncate">{name}</span>
            {runs > 1 ? <span className="text-faint text-xs tabular-nums">{runs} runs</span> : null}
          </li>
        ))}
      </ul>
      {told.length > 0 ? (
        <section>
          <h3 className="mb-1.5 flex items-center gap-1.5 text-faint text-xs">
            <History aria-hidden="true" className="size-3.5" />
            Attempts
          </h3>
          <ul className="space-y-1.5">
            {told.map(({ id, title, lines }) => (
              <li key={id}>
                {title} <span className="text-muted-foreground">— {lines.join(' · ')}</span>
              </li>
            ))}
          </ul>
        </section>
      ) : null}
    </div>
  );
}
