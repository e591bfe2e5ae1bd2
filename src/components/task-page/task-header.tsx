'use client';

import { ChevronRight, PanelRight } from 'lucide-react';
import Link from 'next/link';
import type { ConversationStep } from '@/common/records/conversation';
import type { TaskDetail } from '@/common/records/project-task';
import { IconButton } from '@/src/components/kit';
import { checkCounts } from '@/src/components/tasks/delivery-evidence.pure';
import { TaskAgentStatus } from '@/src/components/tasks/task-agent-status';
import { presentTask } from '@/src/components/tasks/task-presentation.pure';
import { TaskOutcomeSummary } from './task-suggestions';
import type { TaskProgress } from './use-task-progress';

export interface TaskHeaderProps {
  /** Shown while the task is being read. */
  title?: string | null;
  /** Where the task was opened from. */
  from?: { href: string; label: string };
}

/** Names the task, says how it stands, and leads to what it needs. */
export function TaskHeader({
  task,
  title,
  from,
  progress: { work, finished },
  questions,
  checking,
  checks,
  offersBelow,
  onAction,
  panelOpen,
  onPanel,
}: TaskHeaderProps & {
  task: TaskDetail | null;
  progress: TaskProgress;
  /** How many wait for an answer. */
  questions: number;
  checking: boolean;
  checks: readonly ConversationStep[];
  /** What goes on with the plan stands above the message field already. */
  offersBelow: boolean;
  onAction: (kind: string) => void;
  panelOpen: boolean;
  onPanel: () => void;
}) {
  // Its name comes in a moment; another one would be read aloud first.
  const name = task?.title ?? title ?? '';
  const headline =
    task &&
    presentTask(
      { ...task, work },
      {
        // The questions that stand on the page are known here first.
        ...(questions > 0 && { questionCount: questions }),
        ...(checking && { executionActive: false }),
        reviewRequired: finished,
        verification: { ...checkCounts(checks), running: checking },
        canResume:
          !offersBelow && task.subtasks.some(({ status }) => status === 'todo' || status === 'failed'),
      },
    );
  return (
    <header className="@container shrink-0 border-b px-4 py-1.5">
      {/* Beside the panel there is room for the title alone: how it stands has a line below it, also before that is known. */}
      <div className="flex min-h-9 @min-[43rem]:flex-nowrap flex-wrap items-center gap-x-2">
        <div className="flex min-h-8 min-w-32 @min-[43rem]:min-w-56 flex-1 items-center gap-2">
          {from ? (
            <>
              <Link
                href={from.href}
                className="bm-focus shrink-0 rounded-sm text-muted-foreground hover:text-foreground"
              >
                {from.label}
              </Link>
              <ChevronRight aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
            </>
          ) : null}
          <h1 title={name} className="min-w-0 truncate font-semibold">
            {name}
          </h1>
          {task?.key ? <span className="shrink-0 text-faint text-xs">{task.key}</span> : null}
        </div>
        <div className="flex min-h-7 min-w-0 items-center @max-[43rem]:order-last @max-[43rem]:basis-full">
          {headline ? (
            <TaskOutcomeSummary compact={panelOpen} presentation={headline} onAction={onAction} />
          ) : null}
        </div>
        <div className="flex shrink-0 items-center gap-2">
          <TaskAgentStatus />
          <IconButton
            size="sm"
            label={panelOpen ? 'Hide the panel' : 'Show the panel'}
            aria-pressed={panelOpen}
            onClick={onPanel}
            className="-mr-1.5 shrink-0"
          >
            <PanelRight />
          </IconButton>
        </div>
      </div>
    </header>
  );
}
