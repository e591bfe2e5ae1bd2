'use client';

import { useEffect } from 'react';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { ErrorNote, Spinner } from '@/src/components/kit';
import { CloudTaskSteps } from '@/src/components/tasks/cloud/cloud-task-steps';
import { isWorking, useCloudTask } from '@/src/components/tasks/cloud/use-cloud-task';
import { KeepsState } from '@/src/components/tasks/steps/kept-state';
import { Conversation, ConversationContent } from '@/src/components/tasks/thread/conversation';

/** What the agents of a task do and ask, for a narrow window. */
export default function ChatSteps({ taskId, onTitle }: { taskId: string; onTitle: (title: string) => void }) {
  // `reload` serves twice: as the retry when loading failed, and after an answer, to fetch what
  // the task became.
  const { task, error, steps, followUps, reload } = useCloudTask(taskId);
  // Stays empty until the task is there, so the effect below never reports a missing title.
  const title = task && taskTitle(task);
  // `onTitle` is a dependency, so the caller should pass a stable function: a new one on each
  // render is called again each time with the same title.
  useEffect(() => {
    if (title) onTitle(title);
  }, [title, onTitle]);
  // An error is shown only while there is no task. Once one is there, its steps stay on the
  // screen.
  if (!task) {
    return (
      <div className="grid flex-1 place-items-center p-4">
        {error ? <ErrorNote reason={error.message} onRetry={reload} /> : <Spinner label="Loading..." />}
      </div>
    );
  }
  // The first task is put into the same shape as its follow-ups, so one list renders them all,
  // oldest request on top as given. Each section is settled by its own task: a finished one stays
  // settled while a later one works.
  return (
    <Conversation label="What happened">
      <ConversationContent className="space-y-6 px-3 pt-3">
        <KeepsState>
          {[{ task, steps }, ...followUps].map((entry) => (
            <section key={entry.task.id} aria-label={taskTitle(entry.task)} className="space-y-3">
              <p className="whitespace-pre-wrap break-words rounded-lg bg-muted px-3 py-2">
                {entry.task.task}
              </p>
              <CloudTaskSteps {...entry} settled={!isWorking(entry.task)} onAnswered={reload} />
            </section>
          ))}
        </KeepsState>
      </ConversationContent>
    </Conversation>
  );
}
