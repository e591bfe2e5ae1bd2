'use client';

import { PackageOpen } from 'lucide-react';
import { EmptyState, PanelFailed, panelFailure, Skeleton } from '@/src/components/kit';
import type { ArtifactOpeners } from '@/src/components/tasks/artifacts/artifact-open';
import { SubtaskArtifacts } from '@/src/components/tasks/artifacts/subtask-artifacts';
import { grouped, useTaskArtifacts } from '@/src/components/tasks/use-task-records';

/** What the task has made so far, by the step that made it. */
export function DeliverablesPanel({
  taskId,
  cwd,
  live,
  ...openers
}: ArtifactOpeners & { taskId: string; cwd?: string | null; live?: boolean }) {
  const { artifacts, loading, error, reload } = useTaskArtifacts(taskId, live);
  // An error counts only while there is nothing to show; with artifacts at hand the panel keeps
  // them and stays silent about the failed read.
  const failure = artifacts.length === 0 ? panelFailure(error) : null;
  if (failure) return <PanelFailed failure={failure} onRetry={reload} />;
  // Tested after the failure, so where both hold, the retry is shown and not the skeleton.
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
        Files, pages and apps appear here as the team makes them.
      </EmptyState>
    );
  }
  // Groups go by the title of the subtask, which is also the React key, so artifacts of two
  // subtasks with the same title share a section. Those with no subtask title are put under "The
  // whole task".
  return (
    <div className="space-y-5 p-4">
      {[...grouped(artifacts, ({ subtask_title }) => subtask_title ?? 'The whole task')].map(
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
