'use client';

import { type ReactNode, useEffect, useState } from 'react';
import { getProject } from '@/src/actions/projects';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { switchActiveProject, useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * A page of a project shows once that project is the open one: links lead to any project, and everything
 * on such a page asks the daemon and the cloud about the open one.
 */
export function ProjectOfPath({ projectId, children }: { projectId: string | null; children: ReactNode }) {
  const userId = useBrimletUserStore(({ id }) => id);
  const open = useProjectStore(({ id }) => id);
  const [error, setError] = useState<string | null>(null);
  const [attempt, setAttempt] = useState(0);
  const missing = projectId !== null && projectId !== open;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is another reason to load
  useEffect(() => {
    if (!missing) return;
    let gone = false;
    setError(null);
    getProject(projectId).then(
      (project) => gone || void switchActiveProject(project, userId),
      (failure: Error) => gone || setError(failure.message),
    );
    return () => {
      gone = true;
    };
  }, [missing, projectId, userId, attempt]);

  if (!missing) return children;
  return (
    <div className="grid h-full place-items-center p-8">
      {error ? (
        <div className="w-full max-w-md space-y-3">
          <h1 className="font-semibold text-lg">Couldn't load your project</h1>
          <ErrorNote reason={error} />
          <Button size="sm" onClick={() => setAttempt(attempt + 1)}>
            Try again
          </Button>
        </div>
      ) : (
        <Spinner label="Loading your project…" />
      )}
    </div>
  );
}
