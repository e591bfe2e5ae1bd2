import type { ReactNode } from 'react';
import type { TaskAttachment, TaskDetail } from '@/common/records/project-task';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { SubtaskBrief } from '@/src/components/tasks/subtask-brief';

interface Wanted {
  task: TaskDetail;
  onOpen: (item: TaskAttachment) => void;
}

/** What is wanted of a task, in the words of whoever asked for it, and its material. */
export const WhatIsWanted = ({ task, onOpen }: Wanted) => (
  <>
    {task.summary ? (
      <p className="text-start text-muted-foreground">
        <InlineMarkdown text={task.summary} />
      </p>
    ) : null}
    <SubtaskBrief items={task.attachments} onOpen={onOpen} />
  </>
);

/** A task's page before anything was said in it: what is wanted, and the plan to decide on. */
export function TaskOpening({ task, onOpen, decision }: Wanted & { decision: ReactNode }) {
  return (
    <div className="w-full max-w-[40rem] space-y-4 self-start pt-6">
      <div className="space-y-1">
        <h2 className="font-semibold text-base">{task.title}</h2>
        <WhatIsWanted task={task} onOpen={onOpen} />
      </div>
      {decision ?? (
        <p className="text-faint">Write below what you want to know or to change. The team answers here.</p>
      )}
    </div>
  );
}
