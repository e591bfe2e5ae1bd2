'use client';

import { useRouter } from 'next/navigation';
import { useEffect, useMemo, useState } from 'react';
import { toast } from 'sonner';
import type { TaskStep } from '@/common/records/ai-agent-task';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { useKnownTitle } from '@/src/components/common/known-title';
import { useRecentWork } from '@/src/components/common/recent-work';
import { type ThreadEntry, useAiTask } from '@/src/components/conversation/use-ai-task';
import { Button, ErrorNote } from '@/src/components/kit';
import { useTaskNotifications } from '@/src/components/tasks/use-task-notifications';
import { useProjectStore } from '@/src/stores/project';
import { useShellLook } from '@/src/stores/shell';
import { AIAgentTaskView } from './ai-agent-task-view';
import { FilePreviews } from './file-preview-drawer';
import { useThreadActions } from './use-thread-actions';

/** A task of a cloud agent, from wherever it was opened. */
export function AiTaskPage({ taskId }: { taskId: string }) {
  useShellLook({ hideHeader: true, hideBloom: true });
  // The key mounts everything anew for another task, so the moment of opening and other state of
  // the last one don't carry over.
  return <AiTask key={taskId} taskId={taskId} />;
}

/**
 * `useAiTask` reads the thread, `useThreadActions` changes it, and `reload` ties them: it is
 * called after stopping and handed to the view for answers and retries.
 */
function AiTask({ taskId }: { taskId: string }) {
  const router = useRouter();
  const thread = useAiTask(taskId);
  const { task, entries, error, reload } = thread;
  const actions = useThreadActions(reload, entries);
  useNewsOnly(taskId, entries);
  const projectId = useProjectStore(({ id }) => id);
  const knownTitle = useKnownTitle(taskId);
  const { reloadTasks } = useRecentWork();
  // Taken out as a plain value so that the effect below depends on it alone. A reload that brings
  // a new task object with the same status leaves the list as it is.
  const status = task?.status;
  // The list beside this page says of the task what the page says.
  useEffect(() => {
    if (status) reloadTasks();
  }, [status, reloadTasks]);

  // Stands after the hooks, which must run in the same order on each render. An error takes the
  // whole page, even if a task was read before.
  if (error) {
    // Both get the same words and no retry, and the text leaves open which of the two it was.
    // Other errors can be tried again.
    const gone = error.status === 404 || error.status === 403;
    return (
      <div className="grid h-full place-items-center p-8">
        <div className="w-full max-w-md space-y-3">
          <h1 className="font-semibold text-lg">
            {gone ? 'There is no such task' : 'Couldn’t load the task'}
          </h1>
          {gone ? (
            <p className="text-muted-foreground">It may have been deleted, or belong to another account.</p>
          ) : (
            <ErrorNote reason={error.message} onRetry={reload} />
          )}
          <Button size="sm" variant="outline" onClick={() => router.push('/home')}>
            Go home
          </Button>
        </div>
      </div>
    );
  }

  // The catch turns a failure into a toast, so the thread is read again whether or not stopping
  // worked.
  const cancel = async () => {
    await actions
      .stop(entries)
      .catch((reason) => toast.error('The task couldn’t be stopped.', { description: messageOf(reason) }));
    reload();
  };

  // `?? undefined` turns null into a missing prop, since the view's types take no null there.
  // `reload` as `onAnswered` also serves the view as the retry for steps that couldn't be read.
  return (
    <FilePreviews task={task}>
      {(open, activeId) => (
        <AIAgentTaskView
          taskId={taskId}
          projectId={projectId}
          title={task ? taskTitle(task) : knownTitle}
          task={task}
          steps={thread.steps}
          stepsError={thread.stepsError ?? undefined}
          isLoadingSteps={thread.isLoadingSteps}
          artifacts={thread.artifacts}
          followUpTasks={thread.followUps}
          isLoadingFollowUps={thread.isLoadingFollowUps}
          aiRequests={thread.requests}
          employeeAiAgentId={task?.employee_ai_agent_id ?? undefined}
          onRespondToRequest={actions.respond}
          onCancelRequest={actions.dismiss}
          onCancelTask={cancel}
          stopping={actions.stopping}
          onSubtaskCreated={thread.onSent}
          sent={thread.sent}
          onAnswered={reload}
          onOpenArtifact={open}
          activeArtifactId={activeId}
        />
      )}
    </FilePreviews>
  );
}

/**
 * Filtering gives a new array each time, even an empty one. Passing this one instead keeps the
 * hook's input the same while there is no news.
 */
const NOTHING: readonly TaskStep[] = [];

/** Calls the owner for what is asked from now on; what an old task once asked was answered long ago. */
function useNewsOnly(taskId: string, entries: readonly ThreadEntry[]): void {
  // Read once on mounting; were it read on each render, steps would stop being news as time
  // passes.
  const [openedAt] = useState(() => Date.now());
  const all = useMemo(() => {
    // On a page opened at 10:00, a completed step from 9:50 is dropped, one from 9:50 still in
    // progress is kept, and so is one from 10:00 sharp. The older one drops out again when it is
    // no longer in progress.
    const isNews = ({ status, created_at }: TaskStep) =>
      status === 'in_progress' || readTime(created_at) >= openedAt;
    // Takes the steps of all entries, so a question in a follow-up calls the owner too.
    return entries.flatMap((entry) => entry.steps).filter(isNews);
  }, [entries, openedAt]);
  useTaskNotifications(taskId, all.length > 0 ? all : NOTHING);
}
