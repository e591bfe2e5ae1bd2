import type { TaskTarget } from '@/common/records/project-task';
import { targetChipStyle, targetIcon, targetLabel } from '@/common/tasks/task-vocabulary.pure';
import { Chip, IconRenderer } from '@/src/components/kit';

/** Something that a task touches; quiet where it has that from the task it belongs to. */
export function TargetChip({ target }: { target: TaskTarget }) {
  return (
    <Chip
      quiet={target.inherited}
      style={target.inherited ? undefined : targetChipStyle(target)}
      icon={<IconRenderer icon={targetIcon(target)} size={12} />}
    >
      {targetLabel(target)}
    </Chip>
  );
}
