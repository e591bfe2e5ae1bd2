'use client';

import { Bell } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { modelOfTask } from '@/src/components/ai-tasks/start-ai-task';
import { TaskThreadLog } from '@/src/components/ai-tasks/thread-log';
import { useThreadQuestion } from '@/src/components/ai-tasks/thread-question';
import { useThreadActions } from '@/src/components/ai-tasks/use-thread-actions';
import type { ComposerHandle } from '@/src/components/composer/composer-field';
import { isWorking, type ThreadEntry, useAiTask } from '@/src/components/conversation/use-ai-task';
import { ErrorNote, IconButton, Spinner, StatusPill, type Tone } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { ChatComposer, type ChatComposerProps } from './chat-composer';
import { ChatHeader } from './chat-header';
import { shorten } from './notifications.pure';
import { NotificationsDrawer } from './notifications-drawer';
import { useChatNotifications } from './use-chat-notifications';

/**
 * Keyed by the status type, so a status added there fails type checking until it has a label and a
 * tone here.
 */
const STATUS: Record<AiAgentTask['status'], [label: string, tone: Tone]> = {
  pending: ['Pending', 'neutral'],
  in_progress: ['Working', 'accent'],
  completed: ['Done', 'success'],
  failed: ['Failed', 'danger'],
  waiting_human: ['Waiting for you', 'warning'],
  cancelled: ['Cancelled', 'neutral'],
};

/**
 * Not a status of the record: it covers the time between pressing stop and the task saying so
 * itself.
 */
const STOPPING = ['Stopping…', 'neutral'] as const;

/** How a task is called in the tray's menu. */
const windowTitle = (task: Pick<AiAgentTask, 'name' | 'task'>) => shorten(taskTitle(task), 40);

/** The task of the window, what its agents do and ask, what came of it, and what followed on it. */
export function ChatThread({
  taskId,
  card,
  composer,
}: {
  taskId: string;
  /**
   * The element that the log and the notifications drawer take as their bounds; null until it is
   * mounted.
   */
  card: HTMLElement | null;
  /**
   * Comes from `Chat`, which keeps the uploads, so files attached before the task existed are
   * still there.
   */
  composer: Pick<ChatComposerProps, 'uploads' | 'onWatch'>;
}) {
  const thread = useAiTask(taskId);
  // Shared by the log and the composer, so the log can reach the field that is written into.
  const field = useRef<ComposerHandle>(null);
  const { task, entries, reload } = thread;
  const actions = useThreadActions(reload, entries);
  const question = useThreadQuestion(thread.requests, reload);
  const title = task && windowTitle(task);
  // The tray gets the title cut to 40 characters, while the header below gets it whole and lets
  // the style cut it. Depending on the text and not on `task` spares a call on each reload.
  useEffect(() => {
    if (title) void desktopApi()?.setChatTitle(title);
  }, [title]);

  // All hooks stand above this return, since they must run in the same order whether or not the
  // task is loaded.
  if (!task) {
    return (
      <>
        <ChatHeader title="Task" />
        <div className="grid flex-1 place-items-center p-4">
          {thread.error ? (
            <ErrorNote reason={thread.error.message} onRetry={reload} />
          ) : (
            <Spinner label="Loading..." />
          )}
        </div>
      </>
    );
  }

  // Searched from the end, so the newest working entry wins. With entries done, working,
  // cancelled, the second one sets the status although the third is newer.
  const working = entries.findLast((entry) => isWorking(entry.task))?.task;
  // With nothing at work the last entry speaks for the thread. The `!` rests on `entries` holding
  // at least one entry as soon as `task` is there.
  const latest = working ?? entries.at(-1)!.task;
  // Stopping goes before the stored status, which may still say "Working" until the reload.
  const [label, tone] = actions.stopping ? STOPPING : STATUS[latest.status];
  const cancel = async () => {
    try {
      // Gets all entries, not only the latest, as a follow-up may be at work besides the first
      // task.
      await actions.stop(entries);
      toast.success('Task cancelled');
    } catch (reason) {
      toast.error('Failed to cancel task', { description: messageOf(reason) });
    }
    // Runs after success and failure alike: a stop that failed may still have changed something,
    // and the pill should show what is stored.
    reload();
  };
  // The question is held back while follow-ups load, so the composer does not offer an answer
  // before the thread is complete. The model offered is that of `latest`, so a follow-up goes on
  // with what ran last.
  return (
    <>
      <ChatHeader title={taskTitle(task)}>
        <StatusPill label={label} tone={tone} />
        <Notifications entries={entries} card={card} />
      </ChatHeader>
      <TaskThreadLog thread={thread} composer={field} within={card} className="space-y-6 px-3 pt-3" />
      <ChatComposer
        {...composer}
        ref={field}
        projectId={task.project_id}
        primaryTask={task}
        usualModel={modelOfTask(latest)}
        question={thread.isLoadingFollowUps ? null : question}
        running={Boolean(working)}
        onStop={cancel}
        onCreated={thread.onSent}
      />
    </>
  );
}

function Notifications({ entries, card }: { entries: readonly ThreadEntry[]; card: HTMLElement | null }) {
  const { notifications, markAllRead, clear, dismiss } = useChatNotifications(entries);
  const [open, setOpen] = useState(false);
  const unread = notifications.filter(({ read }) => !read).length;
  const label = unread > 0 ? `Notifications, ${unread} unread` : 'Notifications';
  // Marks as read on closing and not on opening, so that new entries still stand out while the
  // drawer is being looked at.
  const close = () => {
    setOpen(false);
    markAllRead();
  };
  // The drawer is mounted only while open, which lets its entering transition run each time.
  return (
    <>
      <IconButton size="xs" className="relative" label={label} onClick={() => setOpen(true)}>
        <Bell aria-hidden="true" />
        {unread > 0 ? <span className="absolute top-0.5 right-0.5 size-1.5 rounded-full bg-primary" /> : null}
      </IconButton>
      {open ? (
        <NotificationsDrawer
          notifications={notifications}
          onMarkAllRead={markAllRead}
          onClear={clear}
          onDismiss={dismiss}
          onClose={close}
          within={card}
        />
      ) : null}
    </>
  );
}
