'use client';

import { PackageOpen } from 'lucide-react';
import type { ConversationArtifact } from '@/common/records/conversation';
import type { ArtifactOpeners } from '@/src/components/files/artifact-open';
import { isResult } from '@/src/components/files/deliverables.pure';
import { SubtaskArtifacts } from '@/src/components/files/subtask-artifacts';
import { EmptyState, PanelFailed, panelFailure, Skeleton } from '@/src/components/kit';
import { groupedByName, useTaskArtifacts } from '@/src/components/tasks/use-task-records';

/** What the task has made so far, by the step that made it; first what its owner asked for in the conversation. */
export function DeliverablesPanel({
  taskId,
  inTalk,
  cwd,
  live,
  ...openers
}: ArtifactOpeners & {
  taskId: string;
  inTalk: readonly ConversationArtifact[];
  cwd?: string | null;
  live?: boolean;
}) {
  const { artifacts: inSteps, loading, error, reload } = useTaskArtifacts(taskId);
  // Artifacts of the conversation that belong to a subtask are left to `inSteps`; of the rest only
  // those that count as results are kept.
  const asked = inTalk.filter((artifact) => !artifact.subtask_id && isResult(artifact));
  // The order matters: what was asked for stands before what the steps made.
  const artifacts = [...asked, ...inSteps];
  // An error takes over the panel only when there is nothing to show. If the conversation already
  // gave two results, they stay visible even though the steps couldn't be read.
  const failure = artifacts.length === 0 ? panelFailure(error) : null;
  if (failure) return <PanelFailed failure={failure} onRetry={reload} />;
  // Asked after the failure and before the empty state, so that "Nothing delivered yet" isn't said
  // while the answer is still on its way.
  if (loading) {
    return (
      <div className="space-y-2 p-4">
        <Skeleton className="h-4 w-32" />
        <Skeleton className="h-16" />
      </div>
    );
  }
  if (artifacts.length === 0) {
    return (
      <EmptyState icon={<PackageOpen />} title="Nothing delivered yet">
        Files, pages and apps appear here once the team hands them over.
      </EmptyState>
    );
  }
  // Artifacts without a subtask title come together under "The whole task". Steps with the same
  // title share one section, which is why the title can serve as the key.
  return (
    <div className="space-y-5 p-4">
      {[...groupedByName(artifacts, ({ subtask_title }) => subtask_title ?? 'The whole task')].map(
        ([title, made]) => (
          <section key={title}>
            <h3 className="mb-2 font-medium">{title}</h3>
            <SubtaskArtifacts variant="cards" artifacts={made} cwd={cwd} {...openers} />
          </section>
        ),
      )}
    </div>
  );
}
