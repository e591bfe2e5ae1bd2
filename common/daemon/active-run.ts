/** A turn of an agent that is alive on this computer. */
export interface ActiveRunSummary {
  key: string;
  projectId: string;
  projectTaskId?: string;
  parentTaskId?: string;
  taskId?: string;
  /** For an AI task, the first one of its thread. */
  threadTaskId?: string;
  subtaskId?: string;
  stepTitle?: string;
  /** The open record of the step's attempt. */
  traceRunId?: string;
  conversationId?: string;
  webAppId?: string;
  cwd: string;
  role?: string;
  projectChannelId?: string;
  projectChannelMessageId?: string;
  /** As asked for until an agent is chosen, then what really runs. */
  agent?: string;
  model?: string;
  effort?: string;
  headline?: string;
  /** The tasks whose plans it has written to, and may go on writing to until it ends. */
  plans?: readonly string[];
  startedAt: number;
}

/** What an agent was asked for directly is a run of its own, and nobody's of the project's team. */
export const isOwnWork = ({ key, taskId }: Pick<ActiveRunSummary, 'key' | 'taskId'>): boolean =>
  taskId === key;
