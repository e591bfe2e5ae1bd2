import type { ReactNode } from 'react';
import type { TaskAttachment, TaskDetail } from '@/common/records/project-task';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { SubtaskBrief } from '@/src/components/tasks/subtask-brief';

/** A task's page before anything was said in it: what is wanted, with its material, and the plan to decide on. */
export function TaskOpening({
  task,
  onOpen,
  decision,
}: {
  task: TaskDetail;
  onOpen: (item: TaskAttachment) => void;
  decision: ReactNode;
}) {
  return (
    <div className="w-full max-w-[40rem] space-y-4 self-start pt-6">
      <div className="space-y-1">
        <h2 className="font-semibold text-base">{task.title}</h2>
        {task.summary ? (
          <p className="text-muted-foreground">
            <InlineMarkdown text={task.summary} />
          </p>
        ) : null}
      </div>
      <SubtaskBrief items={task.attachments} onOpen={onOpen} />
      {decision ?? (
        <p className="text-faint">Write below what you want to know or to change. The team answers here.</p>
      )}
    </div>
  );
}
