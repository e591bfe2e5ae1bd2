'use client';

import { History } from 'lucide-react';
import { useState } from 'react';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { ageLabel } from '@/common/text/relative-time.pure';
import { getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { Ago } from '@/src/components/common/ago';
import { stateNow, underWay } from '@/src/components/common/under-way.pure';
import { useCollabStore } from '@/src/components/folders/collab-store';
import {
  Button,
  cn,
  ErrorNote,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Spinner,
} from '@/src/components/kit';
import { useVoiceConversations, VoiceHistoryRow } from '@/src/components/voice/voice-history';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { TaskStatusIcon } from './task-status-icon';

/** The tasks that were started here and the talks that were held here, to go back to them. */
export function CollabHistory() {
  // Held here and not left to the popover, because choosing an entry has to close it too:
  // `Entries` reports the choice through `onChosen`.
  const [open, setOpen] = useState(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button size="xs" variant="ghost">
          <History aria-hidden="true" />
          History
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="max-h-96 w-80 overflow-y-auto p-1">
        <Entries onChosen={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}

/**
 * Joins two separate reads, tasks and voice talks, into one list. A click stores the id of the
 * chosen entry in the collab store, from where the other panels learn of it, and then closes the
 * popover.
 */
function Entries({ onChosen }: { onChosen: () => void }) {
  const projectId = useProjectStore(({ id }) => id);
  const { selectedCollabTaskId: selected, setSelectedCollabTaskId: select } = useCollabStore();
  const { selectedVoiceId, setSelectedVoiceId } = useCollabStore();
  // Only the data is taken from this read. While the talks are still undefined, the tasks are
  // listed without them.
  const { data: talks } = useVoiceConversations(projectId, { is_collab: true });
  // The project id is part of the key, so that another project is another read; without a project
  // the key is null. The limit of 50 holds for tasks alone, so with many talks the list can be
  // longer than that. It is read again every five seconds.
  const { data, error, reload } = useCloudRead(
    projectId ? `ai-agent-tasks/collab?project=${projectId}` : null,
    () => getAiAgentTasksByProjectId(projectId, true, { is_collab: true, limit: 50, sort: 'desc' }),
    { about: { kind: 'ai-tasks', of: { projectId } }, refreshMs: 5_000 },
  );
  // What the feed says about a task goes before the status stored with it. A row falls back on
  // `task.status` when `stateNow` has no answer for its id.
  const now = underWay(useConsoleFeed(projectId).data);
  // An error takes the place of the list only while there is no data. When a refresh fails with
  // tasks already at hand, these stay in view.
  if (error && !data) return <ErrorNote reason={error.message} onRetry={reload} />;
  // The check for a project matters: without one the key above is null, and waiting for data would
  // leave the spinner turning instead of reaching the empty list.
  if (!data && projectId) return <Spinner label="Loading..." className="m-2" />;
  // Each entry carries either `task` or `talk`, which is how they are told apart below. Comparing
  // b with a puts the newest first. The times are compared as text, so both sources must write
  // `created_at` in the same sortable form.
  const entries = [
    ...(data ?? []).map((task) => ({ at: task.created_at, task })),
    ...(talks ?? []).map((talk) => ({ at: talk.created_at, talk })),
  ].sort((a, b) => b.at.localeCompare(a.at));
  if (entries.length === 0) {
    return <p className="p-2 text-muted-foreground">What you ask agents here is kept in this list.</p>;
  }
  return entries.map((entry) => {
    // Testing for the key also narrows the type: after this branch the entry is known to hold a
    // `task`.
    if ('talk' in entry) {
      const { id } = entry.talk;
      return (
        <VoiceHistoryRow
          key={id}
          conversation={entry.talk}
          isCurrent={id === selectedVoiceId}
          onSelect={() => {
            setSelectedVoiceId(id);
            onChosen();
          }}
        />
      );
    }
    const { task } = entry;
    return (
      <button
        key={task.id}
        type="button"
        aria-current={task.id === selected || undefined}
        onClick={() => {
          select(task.id);
          onChosen();
        }}
        className={cn(
          'bm-focus flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left hover:bg-accent',
          task.id === selected && 'bg-accent',
        )}
      >
        <TaskStatusIcon status={stateNow(now, task.id) ?? task.status} />
        <span className="min-w-0 flex-1 truncate">{taskTitle(task)}</span>
        <span className="shrink-0 text-faint text-xs">
          <Ago at={task.created_at} as={ageLabel} />
        </span>
      </button>
    );
  });
}
