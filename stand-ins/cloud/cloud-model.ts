/*
 * Sends a conversation and the tools on offer to a chat completions endpoint and brings the reply
 * into one shape, with its cost and token counts. `askModel` keeps nothing between calls, so the
 * caller passes the whole conversation each time. Every failure, from a lost connection to a reply
 * without a message, comes out as a thrown `Error` with a readable text.
 */
import { messageOfRequest } from '@/common/text/error-message.pure';
import { timeLimit } from '@/common/time-limit';
import type { Cloud } from './cloud';

/** The cloud models behind this server's own agents, reached with the key from its environment. */

export interface ModelTool {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
}

interface ToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}

/**
 * `content` may be null in an assistant message, as when the model answers with nothing but tool
 * calls.
 */
export type ModelMessage =
  | { role: 'system' | 'user'; content: string }
  | { role: 'assistant'; content: string | null; tool_calls?: ToolCall[] }
  | { role: 'tool'; tool_call_id: string; content: string };

export interface ModelAnswer {
  message: ModelMessage & { role: 'assistant' };
  costUsd: number;
  inputTokens: number;
  outputTokens: number;
}

export const NO_MODEL =
  'No cloud model is set up on this machine. Start Brimlet with OPENROUTER_API_KEY to have one, or choose an agent on this computer.';
export const DEFAULT_MODEL = 'openrouter/deepseek/deepseek-v4-flash-0731';

export const hasModel = ({ env }: Cloud) => Boolean(env.OPENROUTER_API_KEY);

export async function askModel(
  { env }: Cloud,
  model: string,
  messages: ModelMessage[],
  tools: ModelTool[] = [],
  signal?: AbortSignal,
  settings: { temperature?: number; max_tokens?: number } = {},
): Promise<ModelAnswer> {
  const base = env.OPENROUTER_BASE_URL || 'https://openrouter.ai/api/v1';
  const answer = await fetch(`${base}/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${env.OPENROUTER_API_KEY}` },
    body: JSON.stringify({
      model: model.replace(/^openrouter\//, ''),
      messages,
      ...settings,
      usage: { include: true },
      ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
    }),
    signal: timeLimit(5 * 60_000, signal),
  }).catch((error) => {
    throw new Error(`The cloud model couldn’t be reached: ${messageOfRequest(error)}`);
  });
  // A body that isn't JSON becomes null, so the error below falls back to the HTTP status.
  const body = await answer.json().catch(() => null);
  const message = body?.choices?.[0]?.message;
  // A successful status is not enough: a reply without a message is an error too.
  if (!answer.ok || !message)
    throw new Error(body?.error?.message ?? `The cloud model answered with status ${answer.status}.`);
  // Missing usage figures count as 0.
  return {
    message: { role: 'assistant', content: message.content ?? null, tool_calls: message.tool_calls },
    costUsd: Number(body.usage?.cost ?? 0),
    inputTokens: Number(body.usage?.prompt_tokens ?? 0),
    outputTokens: Number(body.usage?.completion_tokens ?? 0),
  };
}
