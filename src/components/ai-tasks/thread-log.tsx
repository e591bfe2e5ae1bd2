'use client';

import type { ComponentProps } from 'react';
import { KeepsState } from '@/src/components/common/kept-state';
import { ConversationContent, TalkLog } from '@/src/components/conversation/thread/conversation';
import type { useAiTask } from '@/src/components/conversation/use-ai-task';
import { ErrorNote } from '@/src/components/kit';
import { AiTaskEntry } from './ai-task-entry';
import { FilePreviews } from './file-preview-drawer';
import { TaskTalk } from './task-talk';
import { useThreadActions } from './use-thread-actions';

/** All that happened in a thread, for a chat beside other work. What it made opens over the page, or `within` a card. */
export function TaskThreadLog({
  thread: { task, entries, requests, stepsError, reload, sent, onSent },
  composer,
  within,
  className,
}: {
  /**
   * Its `entries` must not be empty, because TaskTalk reads the first and the last. `reload` runs
   * after a request is handled, a question answered or a task tried again, and as the retry of the
   * error note.
   */
  thread: ReturnType<typeof useAiTask>;
  /**
   * Handed on to TaskTalk, which gives words that couldn't be sent back to it.
   */
  composer: ComponentProps<typeof TaskTalk>['composer'];
  within?: HTMLElement | null;
  className: string;
}) {
  // Only the handlers for requests are taken; stopping the thread isn't offered here.
  const { respond, dismiss } = useThreadActions(reload);
  // FilePreviews stands outermost so that its `open` and `activeId` reach each entry. One TaskTalk
  // spans all entries, and each gets only the requests that carry its task's id. A failure to load
  // steps shows below the entries and doesn't replace them.
  return (
    <FilePreviews task={task} within={within}>
      {(open, activeId) => (
        <TalkLog label="What happened">
          <ConversationContent sent={sent} className={className}>
            <KeepsState>
              <TaskTalk entries={entries} composer={composer} onSent={onSent} onBegun={reload}>
                {entries.map((entry) => (
                  <AiTaskEntry
                    key={entry.task.id}
                    {...entry}
                    requests={requests.filter((request) => request.task_id === entry.task.id)}
                    onRespondToRequest={respond}
                    onCancelRequest={dismiss}
                    onOpenArtifact={open}
                    activeArtifactId={activeId}
                    onAnswered={reload}
                    showsModel
                  />
                ))}
              </TaskTalk>
            </KeepsState>
            {stepsError ? <ErrorNote reason={stepsError} onRetry={reload} /> : null}
          </ConversationContent>
        </TalkLog>
      )}
    </FilePreviews>
  );
}
