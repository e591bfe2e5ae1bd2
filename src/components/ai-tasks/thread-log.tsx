'use client';

import { useState } from 'react';
import { KeepsState } from '@/src/components/common/kept-state';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Conversation, ConversationContent } from '@/src/components/conversation/thread/conversation';
import type { useAiTask } from '@/src/components/conversation/use-ai-task';
import { ErrorNote } from '@/src/components/kit';
import { AiTaskEntry } from './ai-task-entry';
import { FilePreviewDrawer, isLink, type PreviewedFile } from './file-preview-drawer';
import { useThreadActions } from './use-thread-actions';

/** All that happened in a thread, for a chat beside other work. What it made opens over the page, or `within` a card. */
export function ThreadLog({
  thread: { entries, requests, stepsError, reload },
  within,
  className,
}: {
  thread: ReturnType<typeof useAiTask>;
  within?: HTMLElement | null;
  className: string;
}) {
  const { respond, dismiss } = useThreadActions(reload);
  const [file, setFile] = useState<PreviewedFile | null>(null);
  const open = (chosen: PreviewedFile) => (isLink(chosen) ? openExternalUrl(chosen.url) : setFile(chosen));
  return (
    <>
      <Conversation label="What happened">
        <ConversationContent className={className}>
          <KeepsState>
            {entries.map((entry) => (
              <AiTaskEntry
                key={entry.task.id}
                {...entry}
                requests={requests.filter((request) => request.task_id === entry.task.id)}
                onRespondToRequest={respond}
                onCancelRequest={dismiss}
                onOpenArtifact={open}
                activeArtifactId={file?.id}
                onAnswered={reload}
              />
            ))}
          </KeepsState>
          {stepsError ? <ErrorNote reason={stepsError.message} onRetry={reload} /> : null}
        </ConversationContent>
      </Conversation>
      <FilePreviewDrawer file={file} onClose={() => setFile(null)} within={within} />
    </>
  );
}
