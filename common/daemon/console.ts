export type CommandActivityKind = 'build' | 'deploy' | 'publish' | 'setup' | 'sync' | 'verify';
export type CommandActivityStatus = 'queued' | 'running' | 'succeeded' | 'failed' | 'cancelled';

/** One background operation as the owner sees it: is it still going, did it finish, does it need me. */
export interface CommandActivity {
  id: string;
  kind: CommandActivityKind;
  status: CommandActivityStatus;
  title: string;
  detail?: string;
  projectId?: string;
  appId?: string;
  appName?: string;
  /** The task whose action started it. */
  taskId?: string;
  taskTitle?: string;
  /** From 0 to 1. */
  progress?: number;
  externalUrl?: string;
  error?: string;
  /** ISO times. */
  startedAt: string;
  updatedAt: string;
  /** Only once it is over. */
  finishedAt?: string;
}
