import type { ProjectTask } from '@/common/records/project-task';
import type { TaskWork } from '@/common/records/task-work';
import type { ProposalState } from '@/common/tasks/task-work';
import type { AttentionKind } from '@/common/tasks/whose-turn.pure';

type CommandActivityKind = 'build' | 'deploy' | 'publish' | 'setup' | 'sync' | 'verify';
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

/** A task that needs the owner: a plan to approve, a failure to look at, finished work to review. */
export interface AttentionItem {
  /** The kind, a colon and the task's id. */
  id: string;
  taskId: string;
  kind: AttentionKind;
  key?: string;
  title: string;
  summary?: string;
  /** How far its plan is, where that is what the owner decides on. */
  proposal?: ProposalState;
  message: string;
  subtaskTotal: number;
  subtaskDone: number;
  canApprove: boolean;
  createdAt?: string;
  channelId?: string;
  category?: string;
  targets: string[];
  /** Only on incidents that the system filed itself. */
  dismissible?: true;
}

export interface ConsoleActiveTask {
  taskId: string;
  key?: string;
  title: string;
  status: string;
  approvalState?: ProjectTask['approvalState'];
  subtaskTotal: number;
  subtaskDone: number;
  channelId?: string;
  updatedAt?: string;
  /** When the owner stopped it. */
  stoppedAt?: string;
  work: TaskWork;
}

export interface WorkCounts {
  waiting: number;
  working: number;
  handedOver: number;
}

/** Finished work that was delivered lately. */
export interface HandoverItem {
  taskId: string;
  title: string;
  key?: string;
  channelId?: string;
  deliveredAt: string;
  targets: string[];
  appId?: string;
  previewUrl?: string;
}

/** One live run. */
export interface ConsoleAgent {
  runKey: string;
  agent?: string;
  model?: string;
  effort?: string;
  role?: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** What the owner opens: the parent task, never the step that holds the process. */
  taskId?: string;
  /** An agent was asked for it directly; then the task is an AI task. */
  isOwnWork?: boolean;
  taskTitle?: string;
  subtaskId?: string;
  traceRunId?: string;
  conversationId?: string;
  headline?: string;
  channelId?: string;
  channelName?: string;
  messageId?: string;
}

export interface ConsoleApp {
  appId: string;
  name: string;
  type: string | null;
  previewUrl: string | null;
  previewEmbedUrl: string | null;
  liveUrl: string | null;
  liveEmbedUrl: string | null;
  server: {
    kind?: string;
    port: number;
    url: string;
    lanUrl?: string | null;
    script?: string;
    adopted: boolean;
    startedAt?: number | string;
    /** Its last lines. */
    output?: string;
  } | null;
  agent: ConsoleAgent | null;
  idleReason: string | null;
}

/** The type of a request that didn't get its answer: its owner tries it again, or leaves it. */
export const BROKEN_OFF = 'broken_off';

/** An agent's question: a process is blocked on it, or it stands in what the agent wrote. */
export interface ConsoleAsk {
  id: string;
  runKey?: string;
  conversationId?: string;
  taskId?: string;
  type: string;
  title?: string;
  message?: string;
  options?: unknown;
  /** The app that an agent would like to have, where that is the question. */
  metadata?: Record<string, unknown>;
  /** The page on which a written one is answered; the others can be answered anywhere. */
  href?: string;
  createdAt: string | number;
}

/** Everything the command center shows of one project, read at one moment. */
export interface ConsolePayload {
  projectId: string;
  apps: ConsoleApp[];
  asks: ConsoleAsk[];
  attention: AttentionItem[];
  activeTasks: ConsoleActiveTask[];
  handedOver: HandoverItem[];
  work: WorkCounts;
  activities: CommandActivity[];
  unattached: ConsoleAgent[];
  note: string | null;
}
