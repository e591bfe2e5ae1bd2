import { firstText } from '@/common/daemon/json.pure';
import type { AiAgentTask, TaskArtifact, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import type { AiTaskRequest } from '@/common/tasks/ai-task-record.pure';
import { messageOf } from '@/common/text/error-message.pure';
import type { RequestOutcome } from '@/src/components/conversation/questions/requests/request-routing';

/** The page around a conversation, as it is at the moment of a call. */
export interface VoiceHost {
  projectId: string;
  model: string | null;
  deviceId?: string;
  /** The name of this computer's operating system. */
  platform?: string;
  /** The folder that the conversation is about, when it is held over one. */
  directory?: string;
  /** What the page shows. */
  task: AiAgentTask | null;
  steps: readonly TaskStep[];
  artifacts: readonly TaskArtifact[];
  /** Any task of the account; null for one that there isn't. */
  readTask(taskId: string): Promise<{ task: AiAgentTask; steps: readonly TaskStep[] } | null>;
  readRequests(): Promise<readonly AiRequest[]>;
  respond(requestId: string, response: unknown): Promise<RequestOutcome>;
  /** Hears of the task as soon as it exists, also when its agent then doesn't start. */
  startTask(request: AiTaskRequest, onCreated: (task: AiAgentTask) => void): Promise<AiAgentTask>;
  /** Answers whether nobody works on the task any more. */
  stopTask(taskId: string): Promise<void>;
}

export type ToolParams = Record<string, unknown>;
/** What the voice agent gave as a text, or an empty one. */
export const spoken = (value: unknown) => firstText(value) ?? '';

/** Says what failed before the reason. */
export async function orSay(failure: string, work: () => Promise<string>): Promise<string> {
  try {
    return await work();
  } catch (error) {
    return `${failure}: ${messageOf(error)}`;
  }
}
