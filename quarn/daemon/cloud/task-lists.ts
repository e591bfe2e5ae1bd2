import type { Schema } from '@/common/records/schema';
import { anyStatusOf, isClosed, OPEN_STATUSES } from '@/common/tasks/task-status.pure';
import { readList } from './lists';
import type { UpstreamLike } from './upstream';

/** What the cloud gives whoever names no limit. */
const USUAL = 100;

interface TaskLike {
  id: string;
  status: string;
}

const isAccepted = anyStatusOf('accepted');

/** The tasks of a project that aren't over, newest first: all of them, however old one is and however many came since. */
export const readOpenTasks = <T extends TaskLike>(
  upstream: UpstreamLike,
  project: string | undefined,
  reads: Schema<T>,
  limit?: number,
) => {
  const query = { project, status: OPEN_STATUSES.join() };
  const keeps = ({ status }: T) => !isClosed(status);
  return readList(upstream, { path: '/project-tasks', query, reads }, { limit, keeps, usual: USUAL });
};

/** The tasks that were accepted last, and how many there are. */
export const readAcceptedTasks = <T extends TaskLike>(
  upstream: UpstreamLike,
  project: string | undefined,
  reads: Schema<T>,
  limit: number,
) => {
  const query = { project, status: 'accepted', order: 'accepted' };
  const keeps = ({ status }: T) => isAccepted(status);
  return readList(upstream, { path: '/project-tasks', query, reads }, { limit, keeps, usual: USUAL });
};
