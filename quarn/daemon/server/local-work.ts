import { EventEmitter } from 'node:events';
import type { RequestNotice } from '@/common/cards/message-type.pure';

/** What an agent asks of the owner. */
export interface AgentRequest extends RequestNotice {
  projectId?: string;
  /** The task it is about, if there is one. */
  taskId?: string;
  /** The page that shows it. */
  href: string;
  /** An agent waits for it. In the open project that is announced with everything else that waits there. */
  isWaitedFor?: boolean;
}

/** What goes on here is told by whoever does it, and heard by whoever shows it: neither knows the other. */
export const localWork = new EventEmitter<{
  /** Agents, their questions, dev servers or operations in the background are no longer what they were. */
  changed: [];
  asked: [AgentRequest];
  /** The owner has accepted a task here. */
  accepted: [taskId: string];
  /** An agent's work is in this file: the app's pages may read it from now on, and nothing beside it. */
  made: [path: string];
}>();

/** Has the command center read again what goes on here. */
export const refreshConsoleFeed = () => void localWork.emit('changed');

export const notifyAgentRequest = (request: AgentRequest) => void localWork.emit('asked', request);
