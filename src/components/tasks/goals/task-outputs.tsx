'use client';

import Link from 'next/link';
import { type ReactNode, useState } from 'react';
import type { ArtifactOpeners } from '@/src/components/files/artifact-open';
import { SubtaskArtifacts } from '@/src/components/files/subtask-artifacts';
import { Button, FoldMark, Skeleton } from '@/src/components/kit';
import { useTaskArtifacts } from '@/src/components/tasks/use-task-records';

interface RecordedTask {
  id: string;
  status: string;
}

/** The row of a task, under which unfolds what its runs recorded. */
export function TaskOutputs({
  task,
  conversation,
  cwd,
  onOpenEntity,
  children,
}: Pick<ArtifactOpeners, 'onOpenEntity'> & {
  task: RecordedTask;
  /** The page where the task is talked about. */
  conversation: string;
  cwd?: string | null;
  /** The row itself. */
  children: ReactNode;
}) {
  // `Outputs` is mounted only while this is true, so its hook first runs when the row is unfolded.
  // Folding unmounts it, and unfolding mounts it anew, which is the retry that the error text
  // tells the reader to make.
  const [open, setOpen] = useState(false);
  return (
    <>
      <div className="flex items-center gap-1 pr-3 transition-colors hover:bg-accent">
        {children}
        <Button variant="ghost" size="xs" aria-expanded={open} onClick={() => setOpen(!open)}>
          <FoldMark open={open} />
          Outputs
        </Button>
        <Button asChild variant="ghost" size="xs">
          <Link href={conversation}>View in conversation</Link>
        </Button>
      </div>
      {open ? (
        <div className="px-4 pt-1 pb-3.5 pl-9">
          <Outputs task={task} cwd={cwd} onOpenEntity={onOpenEntity} />
        </div>
      ) : null}
    </>
  );
}

/**
 * Whatever is not the task, here `cwd` and `onOpenEntity`, is gathered in `places` and handed to
 * the artifact cards unchanged.
 */
function Outputs({
  task: { id },
  ...places
}: Pick<ArtifactOpeners, 'onOpenEntity'> & { task: RecordedTask; cwd?: string | null }) {
  const { artifacts, error, loading } = useTaskArtifacts(id);
  // Artifacts are tested before loading and error, so a list that is already there stays visible
  // during another read or after one that failed.
  if (artifacts.length > 0) return <SubtaskArtifacts variant="cards" artifacts={artifacts} {...places} />;
  if (loading) {
    return (
      <>
        <span className="sr-only">Loading outputs…</span>
        <Skeleton className="h-8 w-44" />
      </>
    );
  }
  // Reached only with an empty list and no read under way; the error alone decides between the two
  // sentences.
  return (
    <p className="text-muted-foreground text-xs">
      {error ? 'Couldn’t load outputs. Close and reopen to retry.' : 'No recorded outputs yet.'}
    </p>
  );
}
