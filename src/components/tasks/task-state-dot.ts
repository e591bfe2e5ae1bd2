import type { Status } from '@/src/components/kit';
import type { TaskState } from './task-presentation.pure';

/** The dot beside a task's headline. */
export const STATE_DOT: Readonly<Record<TaskState, Status>> = {
  completed: 'success',
  needs_attention: 'waiting',
  running: 'working',
  verifying: 'working',
  ready_to_review: 'waiting',
  stopped: 'waiting',
  queued: 'idle',
};
