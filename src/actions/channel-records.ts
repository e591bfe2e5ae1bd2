import type { Project } from '@/common/records/project';

export interface ProjectChannel {
  id: string;
  project_id: Project['id'];
  name: string;
  description: string | null;
  is_default: boolean;
  created_at: string;
  updated_at: string;
}

export interface ChannelMessage {
  id: string;
  channelId: string;
  /** Grows with every message of the channel; pages page by it. */
  seq: number;
  authorKind: 'user' | 'agent';
  userId: string | null;
  author: { name: string | null; email: string; image_url: string | null } | null;
  agentRole: string | null;
  agentType: string | null;
  agentModel: string | null;
  content: string;
  mentions: Record<string, unknown>[];
  askReplies: { sourceMessageId: string; askId: string; text: string }[];
  attachments: {
    id: string;
    resourceType: 'task';
    resourceId: string;
    task: {
      id: string;
      key: string | null;
      title: string;
      status: string;
      approval_state: string | null;
      subtaskTotal: number;
      subtaskDone: number;
    };
  }[];
  pinnedAt: string | null;
  createdAt: string;
}

export interface ChannelPage {
  /** Oldest first. */
  data: ChannelMessage[];
  firstSeq: string | null;
  lastSeq: string | null;
  hasMoreBefore: boolean;
  nextAfterSeq: string | null;
}

/** What an agent did while it answered; its `output` comes with the single step only. */
export interface ChannelStep {
  id: string;
  type: string;
  title: string;
  status: string;
  message_id: string | null;
  created_at: string;
  input?: unknown;
  output?: unknown;
  error?: unknown;
  ref_type?: string | null;
  ref_id?: string | null;
  [more: string]: unknown;
}

export interface ChannelUpdates {
  messages: ChannelMessage[];
  steps: ChannelStep[];
  /** The tasks that were asked about, as they stand now. */
  tasks: Record<string, unknown>[];
  lastSeq: string;
  lastStepSeq: string;
}
