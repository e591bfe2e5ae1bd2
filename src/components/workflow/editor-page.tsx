'use client';

import { ArrowLeft } from 'lucide-react';
import dynamic from 'next/dynamic';
import Link from 'next/link';
import { useEffect, useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import type { Workflow } from '@/common/records/workflow';
import { isUnanswered } from '@/src/actions/cloud-error';
import { ProjectOfPath } from '@/src/components/common/project-of-path';
import { Button, EmptyState, Skeleton } from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';
import { useRetry } from '@/src/quarn-client/shared-read';
import { useProjectStore } from '@/src/stores/project';
import { allSaved } from './unsaved-work';
import { getWorkflowById } from './workflow-daemon-client';

/** The line above the canvas stands from the start. */
const Loading = () => (
  <div role="status" className="flex h-12 items-center gap-3 border-b px-3">
    <Link
      href="/quarn/workflow"
      aria-label="All workflows"
      className={buttonVariants({ variant: 'ghost', size: 'icon-sm' })}
    >
      <ArrowLeft />
    </Link>
    <span className="sr-only">Opening the workflow…</span>
    <Skeleton className="h-4 w-44" />
  </div>
);

/**
 * The editor is loaded in the browser only. While its code arrives, `Loading` stands in, the same
 * one that is shown while the workflow is read, so the two waits look like one.
 */
const WorkflowEditor = dynamic(() => import('./workflow-editor'), { ssr: false, loading: Loading });

/**
 * Shaped like a failed read, so that an address without an id takes the same path through the page
 * as an answer that failed.
 */
const UNNAMED = {
  ok: false,
  status: 404,
  error: { code: 'bad_request', message: 'The address names no workflow.' },
} as const;

/** An old one would be drawn on, and what was typed last would come over it later. */
const UNSAVED = {
  ok: false,
  status: 0,
  error: {
    code: 'not_connected',
    message: 'Your last changes to it aren’t saved yet. They wait here until the service answers.',
  },
} as const;

/** The editor of the workflow that the address names. It can open where one chooses what starts it. */
export function EditorPage({ workflowId, choosesStart }: { workflowId?: string; choosesStart: boolean }) {
  const project = useProjectStore(({ id }) => id);
  // Undefined means that the reading isn't over yet.
  const [answer, setAnswer] = useState<ApiFetchResult<Workflow>>();
  // Its value is never shown. Raising it makes the effect below run again for the same workflow.
  const [attempt, setAttempt] = useState(0);
  // Leaves the present answer standing, so a repeated read happens behind the message instead of
  // replacing it with the loading line.
  const read = () => setAttempt(attempt + 1);
  useRetry(answer?.ok === false && isUnanswered(answer), read);
  // Drops the answer first, which brings back the loading line. The button uses it, and so does
  // the editor through `onGone`; there it also takes the editor off the page until the new answer
  // comes.
  const again = () => {
    setAnswer(undefined);
    read();
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is another reason to read
  useEffect(() => {
    // Belongs to this run of the effect alone. Once the id or the attempt changes, or the page
    // goes, a late answer is dropped and can't overwrite a newer one.
    let current = true;
    const load = async () => {
      // The order matters: without an id nothing is asked, and the workflow is read only after
      // `allSaved` has said yes. Read earlier, it could lack the changes still on their way.
      const found = !workflowId
        ? UNNAMED
        : (await allSaved(workflowId))
          ? await getWorkflowById(workflowId)
          : UNSAVED;
      if (current) setAnswer(found);
    };
    void load();
    return () => {
      current = false;
    };
  }, [workflowId, attempt]);

  if (!answer) return <Loading />;
  if (!answer.ok) {
    return (
      <div className="grid h-full place-items-center">
        <EmptyState
          isPage
          title="This workflow can’t be opened"
          action={
            <>
              <Button size="sm" onClick={again}>
                Try again
              </Button>
              <Button size="sm" variant="ghost" asChild>
                <Link href="/quarn/workflow">All workflows</Link>
              </Button>
            </>
          }
        >
          {answer.status === 404 ? 'It may have been deleted.' : answer.error.message}
        </EmptyState>
      </div>
    );
  }
  const workflow = answer.data;
  // The workflow's own project comes first; the project from the store fills in only where the
  // workflow names none.
  const projectId = workflow.project_id ?? project;
  // The key is the workflow's id, so another workflow gets a fresh editor and inherits no state
  // from the one before.
  return (
    <ProjectOfPath projectId={projectId}>
      <WorkflowEditor
        key={workflow.id}
        workflow={workflow}
        projectId={projectId}
        choosesStart={choosesStart}
        onGone={again}
      />
    </ProjectOfPath>
  );
}
