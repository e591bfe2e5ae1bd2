'use client';

import { ListTodo } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { PromptInputProvider } from '@/src/components/composer/prompt-input';
import { useActiveScope } from '@/src/components/desktop-window/use-active-scope';
import { Button, EmptyState } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { ChatComposer } from './chat-composer';
import { ChatHeader } from './chat-header';
import { ChatThread } from './chat-thread';
import { useTaskFiles } from './use-task-files';

/** What is written and attached outlives the moment in which the window gets its task. */
export default function Chat({
  openedTaskId,
  card,
}: {
  /**
   * Only the first value counts, as it merely seeds the state below. To show another task in a
   * mounted window, the component needs a new key.
   */
  openedTaskId?: string;
  /** What the window shows; panels stay inside it. */
  card: HTMLElement | null;
}) {
  const router = useRouter();
  const scope = useActiveScope();
  // Kept here and not in the composer: the one for a new task and the one in the thread are
  // separate instances, and the switch between them would drop the files. The provider around both
  // branches does the same for what is written.
  const uploads = useTaskFiles(scope.orgId);
  const [taskId, setTaskId] = useState(openedTaskId);
  // The address to watch a task that was handed over without a thread for this window. `taskId`
  // goes before it when both are set.
  const [handedOver, setHandedOver] = useState<string | null>(null);

  /** This window is too small for the pages of the frame. */
  const openInMainWindow = async (href: string) => {
    // Without the desktop API the answer is undefined, which counts as a refusal just like one
    // that is not `ok`. The page then opens in this window.
    const answer = await desktopApi()?.deckNavigate(href);
    if (!answer?.ok) router.push(href);
  };
  // Both composers get the same uploads and the same way out to the main window.
  const composer = { uploads, onWatch: openInMainWindow };
  return (
    <PromptInputProvider>
      {taskId ? (
        <ChatThread taskId={taskId} card={card} composer={composer} />
      ) : (
        <>
          <ChatHeader title="New task" />
          <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto">
            {handedOver ? (
              <EmptyState
                icon={<ListTodo />}
                title="Your agent has it"
                action={
                  <Button size="sm" variant="outline" onClick={() => void openInMainWindow(handedOver)}>
                    Watch it run
                  </Button>
                }
              >
                It answers in the channel of {scope.projectName || 'your project'}.
              </EmptyState>
            ) : (
              <EmptyState icon={<ListTodo />} title="What should this computer do?">
                Hand over a task, and follow it here.
              </EmptyState>
            )}
          </div>
          <ChatComposer
            {...composer}
            projectId={scope.projectId}
            onCreated={({ id }) => setTaskId(id)}
            onHandedOver={setHandedOver}
          />
        </>
      )}
    </PromptInputProvider>
  );
}
