import type { ProjectTask } from '@/common/records/project-task';
import { isPutOff, taskStatusWord } from '@/common/tasks/task-vocabulary.pure';
import { attentionKind, isWithTeam } from '@/common/tasks/whose-turn.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { searchText } from '@/common/text/search-text.pure';

/** Whose turn it is with a task. */
export type TaskBucket = 'waiting' | 'working' | 'done';

export const BUCKET_LABEL: Record<TaskBucket, string> = {
  waiting: 'Waiting on you',
  working: 'In progress',
  done: 'Done',
};
export const TASK_BUCKETS = Object.keys(BUCKET_LABEL) as TaskBucket[];

type Row = Pick<
  ProjectTask,
  | 'status'
  | 'approvalState'
  | 'subtaskTotal'
  | 'title'
  | 'key'
  | 'summary'
  | 'updatedAt'
  | 'category'
  | 'createdByKind'
  | 'work'
>;

/** What nobody has begun to plan, or its owner has put off, is in none. */
const bucketOf = (task: Row): TaskBucket | undefined => {
  if (isPutOff(task)) return undefined;
  if (attentionKind(task)) return 'waiting';
  if (isWithTeam(task)) return 'working';
  return task.status === 'accepted' ? 'done' : undefined;
};

export const standing = (task: ProjectTask): string => taskStatusWord(task) || 'Task';

export const countTasks = (tasks: readonly Row[], filter: TaskBucket | 'all') =>
  filter === 'all' ? tasks.length : tasks.filter((task) => bucketOf(task) === filter).length;

/** The tasks of a filter that a search leaves; those of a bucket by their last change. */
export function shownTasks<T extends Row>(
  tasks: readonly T[],
  filter: TaskBucket | 'all',
  search: string,
): T[] {
  const changedAt = ({ updatedAt }: T) => readTime(updatedAt) || 0;
  const rows =
    filter === 'all'
      ? tasks
      : tasks.filter((task) => bucketOf(task) === filter).sort((a, b) => changedAt(b) - changedAt(a));
  const wanted = searchText(search.trim());
  return rows.filter(({ title, key, summary }) =>
    searchText([title, key, summary].filter(Boolean).join(' ')).includes(wanted),
  );
}
