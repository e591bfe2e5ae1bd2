import { wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import { AskReply, type ConversationMessage } from '@/common/records/conversation';
import { listOf, readAs } from '@/common/records/schema';

/** AI tasks have no messages: what an agent says is a step too. */
export const isSaid = ({ type, description }: Pick<TaskStep, 'type' | 'description'>) =>
  type === 'ai-message' && Boolean(description?.trim());

/** In a task that came to its end all is done that didn't fail: of what was left open only the record of its end is missing. */
export const countDone = (steps: readonly TaskStep[], { status: end }: Pick<AiAgentTask, 'status'>): number =>
  steps.filter(({ status }) => status === 'completed' || (end === 'completed' && status !== 'failed')).length;

/** The thread as a talk: what its owner asked for, and what the agents said. */
export const messagesOfThread = (
  entries: readonly {
    task: Pick<AiAgentTask, 'id' | 'task' | 'created_at' | 'metadata'>;
    steps: readonly TaskStep[];
  }[],
): ConversationMessage[] =>
  entries.flatMap(({ task, steps }) => [
    {
      id: task.id,
      role: 'user',
      sender: 'user',
      content: wordsOfPrompt(task.task),
      created_at: task.created_at,
      ask_replies: readAs(listOf(AskReply), task.metadata?.ask_replies),
    },
    ...steps.filter(isSaid).map(({ id, name, description, created_at }) => ({
      id,
      role: 'assistant',
      sender: name,
      content: description!,
      created_at,
    })),
  ]);
