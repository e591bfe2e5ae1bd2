'use client';

import dynamic from 'next/dynamic';
import Link from 'next/link';
import { useEffect, useState } from 'react';
import { ProjectOfPath } from '@/src/components/common/project-of-path';
import { Button, EmptyState, Spinner } from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { allSaved } from './unsaved-work';
import { getWorkflowById, type Workflow } from './workflow-daemon-client';

const Loading = () => (
  <div className="grid h-full place-items-center">
    <Spinner label="Opening the workflow…" />
  </div>
);

const WorkflowEditor = dynamic(() => import('./workflow-editor'), { ssr: false, loading: Loading });

/** The editor of the workflow that the address names. It can open where one chooses what starts it. */
export function EditorPage({ workflowId, choosesStart }: { workflowId?: string; choosesStart: boolean }) {
  const project = useProjectStore(({ id }) => id);
  const [workflow, setWorkflow] = useState<Workflow | null>();
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is another reason to read
  useEffect(() => {
    let current = true;
    setWorkflow(undefined);
    const read = async () => {
      await allSaved();
      const found = workflowId ? await getWorkflowById(workflowId) : null;
      if (current) setWorkflow(found);
    };
    void read();
    return () => {
      current = false;
    };
  }, [workflowId, attempt]);

  if (workflow === undefined) return <Loading />;
  if (workflow === null) {
    return (
      <div className="grid h-full place-items-center">
        <EmptyState
          title="This workflow can’t be opened"
          action={
            <>
              <Button size="sm" onClick={() => setAttempt(attempt + 1)}>
                Try again
              </Button>
              <Button size="sm" variant="ghost" asChild>
                <Link href="/quarn/workflow">All workflows</Link>
              </Button>
            </>
          }
        >
          It may have been deleted, or the workflow service can’t be reached right now.
        </EmptyState>
      </div>
    );
  }
  const projectId = workflow.project_id ?? project;
  return (
    <ProjectOfPath projectId={projectId}>
      <WorkflowEditor
        key={workflow.id}
        workflow={workflow}
        projectId={projectId}
        choosesStart={choosesStart}
      />
    </ProjectOfPath>
  );
}
