import { firstText } from '@/common/daemon/json.pure';
import type { AiRequest } from '@/common/records/ai-request';
import { plainTitle } from '@/common/text/words-only.pure';
import type { AgentAsk, AskKind } from './agent-blocks.pure';

export const ASK_TYPES = [
  'approval',
  'input',
  'choice',
  'file_upload',
  'confirmation',
  'create_app',
  'information',
] as const;
export type AskType = (typeof ASK_TYPES)[number];

/** What an agent is told that waits for its owner's answer. */
export type AskOutcome =
  { status: 'answered'; response: unknown } | { status: 'cancelled' | 'timeout'; reason: string };

export const LOCAL_ASK_PREFIX = 'local-ask:';
export const isLocalAskId = (id: string) => id.startsWith(LOCAL_ASK_PREFIX);

/** How a yes or no is offered where answers are words. */
export const YES_OR_NO = [
  { value: 'yes', label: 'Yes, go ahead' },
  { value: 'no', label: 'No, don’t do that' },
] as const;

const DECISIONS: Readonly<Record<string, string>> = { approval: 'approved', confirmation: 'confirmed' };

/** Whether a yes or a no is wanted. */
export const asksForDecision = (type: string) => type in DECISIONS;

/**
 * An answer in words as the decision that was asked for. Agents go on at a yes, so only a plain one counts; anything
 * else reaches them as what the owner wants instead.
 */
export function readDecision(type: string, answer: unknown): unknown {
  const decision = DECISIONS[type];
  if (!decision || typeof answer !== 'string') return answer;
  const said = answer.trim();
  const picked = YES_OR_NO.find(({ value, label }) => said.toLowerCase() === value || said.startsWith(label));
  const message = picked ? said.slice(picked.label.length).replace(/^ — /, '') : said;
  return { [decision]: picked?.value === 'yes', ...(message && { message }) };
}

const NO = { approved: 'Declined', confirmed: 'Not confirmed' };

/** Whether a command that asked the owner printed their no. It ends like a failure, so that a script stops there. */
export const printsNo = (output: string): boolean =>
  output.split('\n').some((line) => Object.values(NO).some((no) => line.startsWith(no)));

/** An answer in one line. */
export function summarizeAnswer(response: unknown): string {
  if (response === null || response === undefined) return '(no answer)';
  if (typeof response === 'string') return response;
  if (typeof response === 'object') {
    const answer = response as Record<string, unknown>;
    const more = firstText(answer.message);
    const decided = (words: string) => (more ? `${words}: ${more}` : words);
    if (typeof answer.approved === 'boolean') return decided(answer.approved ? 'Approved' : NO.approved);
    if (typeof answer.confirmed === 'boolean') return decided(answer.confirmed ? 'Confirmed' : NO.confirmed);
    if (Array.isArray(answer.selected)) return answer.selected.join(', ');
    for (const key of ['value', 'text', 'answer', 'choice', 'input']) {
      const text = answer[key];
      if (typeof text === 'string') return text;
    }
  }
  return JSON.stringify(response);
}

const KIND_OF_TYPE = new Map<string, AskKind>([
  ['approval', 'confirm'],
  ['confirmation', 'confirm'],
  ['choice', 'choice'],
  ['file_upload', 'pick_file'],
  ['create_app', 'create_app'],
]);

/** A notice asks for nothing, but its agent waits until it was read. */
const NOTED = [{ value: 'noted', label: 'Got it' }];

/** The request in the shape the question cards understand. */
export function toAgentAsk(request: Partial<AiRequest> | null | undefined): AgentAsk | undefined {
  if (!request?.id) return undefined;
  const choices = readChoices(request.options) ?? (request.type === 'information' ? NOTED : undefined);
  const appType = firstText(request.metadata?.appType);
  const appName = firstText(request.metadata?.appName);
  let kind = KIND_OF_TYPE.get(request.type ?? 'input') ?? 'question';
  if (kind === 'create_app' && !appType) kind = 'question';
  if (kind === 'question' && choices) kind = 'choice';
  const written = firstText(request.title);
  const title = written && plainTitle(written);
  const why = firstText(request.message);
  return {
    id: request.id,
    kind,
    multiple: false,
    ...(title ? { title } : {}),
    ...(why && why !== written ? { why } : {}),
    ...(choices ? { choices } : {}),
    ...(kind === 'create_app' ? { appType, ...(appName ? { appName } : {}) } : {}),
  };
}

export const toAgentAsks = (requests: readonly AiRequest[]): AgentAsk[] =>
  requests.flatMap((request) => toAgentAsk(request) ?? []);

function readChoices(options: unknown): { value: string; label: string }[] | undefined {
  if (!Array.isArray(options)) return undefined;
  const choices = options.flatMap((option: unknown) => {
    if (typeof option === 'string')
      return option.trim() ? [{ value: option.trim(), label: option.trim() }] : [];
    const { value, label } = (option ?? {}) as { value?: unknown; label?: unknown };
    const chosen = typeof value === 'string' ? value : label;
    return typeof chosen === 'string'
      ? [{ value: chosen, label: typeof label === 'string' ? label : chosen }]
      : [];
  });
  return choices.length > 0 ? choices : undefined;
}
