'use client';

import Link from 'next/link';
import { type ReactNode, useEffect, useState } from 'react';
import type { CloudError } from '@/src/actions/cloud-error';
import { isUnanswered } from '@/src/actions/cloud-error';
import { getProject } from '@/src/actions/projects';
import { Button, buttonVariants, ErrorNote, PageSkeleton } from '@/src/components/kit';
import { useRetry } from '@/src/quarn-client/shared-read';
import { switchActiveProject, useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * A page of a project shows once that project is the open one: links lead to any project, and everything
 * on such a page asks the daemon and the cloud about the open one.
 */
export function ProjectOfPath({ projectId, children }: { projectId: string | null; children: ReactNode }) {
  const userId = useBrimletUserStore(({ id }) => id);
  const open = useProjectStore(({ id }) => id);
  const [failed, setFailed] = useState<{ projectId: string; error: CloudError } | null>(null);
  const [attempt, setAttempt] = useState(0);
  const missing = projectId !== null && projectId !== open;
  const error = failed && failed.projectId === projectId ? failed.error : null;
  const again = () => setAttempt(attempt + 1);
  useRetry(missing && error !== null && isUnanswered(error), again);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is another reason to load
  useEffect(() => {
    if (!missing) return;
    let gone = false;
    getProject(projectId).then(
      (project) => gone || void switchActiveProject(project, userId),
      (failure: CloudError) => gone || setFailed({ projectId, error: failure }),
    );
    return () => {
      gone = true;
    };
  }, [missing, projectId, userId, attempt]);

  if (!missing) return children;
  if (!error) return <PageSkeleton label="Loading your project…" />;
  return (
    <div className="grid h-full place-items-center p-8">
      <div className="w-full max-w-md space-y-3">
        <h1 className="font-semibold text-lg">Couldn't load your project</h1>
        <ErrorNote reason={error.message} />
        <div className="flex gap-2">
          <Button size="sm" onClick={again}>
            Try again
          </Button>
          {/* One that was deleted never loads again. */}
          <Link href="/projects" className={buttonVariants({ size: 'sm', variant: 'ghost' })}>
            All projects
          </Link>
        </div>
      </div>
    </div>
  );
}
