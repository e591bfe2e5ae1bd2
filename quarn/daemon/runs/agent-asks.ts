import { randomUUID } from 'node:crypto';
import {
  type AskOutcome,
  type AskType,
  asksForDecision,
  LOCAL_ASK_PREFIX,
  readDecision,
  summarizeAnswer,
} from '@/common/cards/ai-request';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { fileMentionLines } from '@/common/mentions/file-mentions.pure';
import type { AiRequest } from '@/common/records/ai-request';
import type { MessageMention } from '@/common/records/mention';
import { plainTitle } from '@/common/text/words-only.pure';
import { notifyAgentRequest, refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { announceChange } from '@/system/changes';
import type { RunSink } from './run-sink';

export { summarizeAnswer } from '@/common/cards/ai-request';

/**
 * Open questions of agents on this computer. The agent's command-line call waits for its HTTP answer; what settles
 * a question first (an answer, a dismissal, the end of the run, its time limit) answers that call at once. The
 * question also stands on the run's own timeline, where it outlives a reload or a restart.
 */
export interface PendingAsk {
  id: string;
  runKey: string;
  taskId?: string;
  conversationId?: string;
  projectChannelId?: string;
  projectId?: string;
  type: AskType;
  title: string;
  message: string;
  options?: unknown;
  metadata?: Record<string, unknown>;
  priority: string;
  createdAt: string;
  timeoutSeconds: number;
}

export interface AskInput extends Omit<PendingAsk, 'id' | 'createdAt' | 'priority'> {
  priority?: string;
  /** The run's timeline. */
  recorder?: Pick<RunSink, 'createStep' | 'patchStep'>;
  /** The page on which it is answered: its owner hears of it in whichever project they are. */
  href?: string;
}

export const ASK_STEP_TYPE = 'bridge:requestHumanInput';

/** An answer as its owner gave it: the agent gets the places of its files among the words. */
interface Said {
  output: string;
  mentions: readonly MessageMention[];
}

const pending = new Map<string, { ask: PendingAsk; settle: (outcome: AskOutcome, said?: Said) => void }>();

export function createAsk({ recorder, href, ...input }: AskInput): {
  ask: PendingAsk;
  answered: Promise<AskOutcome>;
} {
  const title = plainTitle(input.title);
  const ask: PendingAsk = {
    ...input,
    title,
    message: input.message === input.title ? title : input.message,
    id: LOCAL_ASK_PREFIX + randomUUID(),
    priority: input.priority || 'normal',
    createdAt: new Date().toISOString(),
  };
  const recorded = recorder ? recordQuestion(recorder, ask) : undefined;

  const answered = new Promise<AskOutcome>((answer) => {
    const settle = (outcome: AskOutcome, said?: Said) => {
      if (!pending.delete(ask.id)) return; // The first to settle it wins.
      clearTimeout(timer);
      tellWindows(ask);
      answer(outcome);
      if (recorder) {
        void recorded?.then((stepId) =>
          stepId ? recordOutcome(recorder, stepId, outcome, said) : undefined,
        );
      }
    };
    // Silence is no approval.
    const next = asksForDecision(ask.type) ? 'Leave it undone' : 'Continue with a documented assumption';
    const timer = setTimeout(
      () =>
        settle({
          status: 'timeout',
          reason: `No answer within ${ask.timeoutSeconds}s. ${next}, or ask again.`,
        }),
      ask.timeoutSeconds * 1000,
    );
    timer.unref();
    pending.set(ask.id, { ask, settle });
    tellWindows(ask);
  });
  if (href) {
    const { projectId } = ask;
    notifyAgentRequest({
      projectId,
      title: 'Your team has a question',
      body: title || ask.message,
      href,
      isWaitedFor: true,
    });
  }
  return { ask, answered };
}

/**
 * Questions that nobody waits for any more, mostly because the shell of their agent has a time limit. Whoever asks the same
 * again in that run goes on waiting, or gets what was answered meanwhile: the owner has one question, not two.
 */
const left = new Map<string, { runKey: string; answered: Promise<AskOutcome> }>();

/** Asks for an agent, which may be `gone` before its owner has answered. */
export async function askFor(gone: AbortSignal, input: AskInput): Promise<AskOutcome> {
  if (gone.aborted) return { status: 'cancelled', reason: 'Nobody waits for the answer any more.' };
  const { runKey, type, title, message, options } = input;
  const question = JSON.stringify([runKey, type, title, message, options]);
  const { answered } = left.get(question) ?? createAsk(input);
  left.delete(question);
  let isHeard = false;
  gone.addEventListener('abort', () => isHeard || left.set(question, { runKey, answered }), { once: true });
  const outcome = await answered;
  isHeard = true;
  if (outcome.status !== 'answered') left.delete(question);
  return outcome;
}

function tellWindows({ projectId, taskId }: PendingAsk): void {
  refreshConsoleFeed();
  announceChange({ kind: 'asks', of: { projectId } }, { kind: 'tasks', of: { projectId } });
  // An AI task shows it in its thread.
  if (taskId) announceChange({ kind: 'ai-tasks', of: { taskId } });
}

async function recordQuestion(recorder: NonNullable<AskInput['recorder']>, ask: PendingAsk) {
  const { appType, appName } = ask.metadata ?? {};
  return recorder
    .createStep({
      type: ASK_STEP_TYPE,
      title: ask.title,
      status: 'in_progress',
      agent: 'brimlet',
      refType: 'local_ask',
      refId: ask.id,
      input: {
        askId: ask.id,
        askType: ask.type,
        message: ask.message,
        options: ask.options ?? null,
        // Nothing else an agent attached reaches the record.
        metadata: ask.type === 'create_app' ? { appType, appName } : null,
      },
    })
    .catch(() => undefined);
}

/** The agent gets what a card has sent, such as a file with its place; who reads the steps gets words, such as its name. */
function wordsOfAnswer(response: unknown): string {
  const { file_name: file, acknowledged } = recordOf(response);
  return textOf(file) ?? (acknowledged === true ? 'Acknowledged' : summarizeAnswer(response));
}

function recordOutcome(
  recorder: NonNullable<AskInput['recorder']>,
  stepId: string,
  outcome: AskOutcome,
  said?: Said,
) {
  const answered = outcome.status === 'answered';
  return recorder
    .patchStep(stepId, {
      status: answered ? 'completed' : 'cancelled',
      output: {
        output: answered ? wordsOfAnswer(outcome.response) : outcome.reason || outcome.status,
        resolution: outcome.status,
        resolvedAt: new Date().toISOString(),
        ...said,
      },
    })
    .catch(() => {});
}

export interface AskFilter {
  all?: boolean;
  taskId?: string | null;
  conversationId?: string | null;
  projectChannelId?: string | null;
}

/** Oldest first. Without any filter there is nothing to list, never everything. */
export function listAsks(filter: AskFilter): PendingAsk[] {
  const asks = [...pending.values()].map(({ ask }) => ask);
  if (filter.all) return asks;
  const key = (['taskId', 'conversationId', 'projectChannelId'] as const).find((name) => filter[name]);
  return key ? asks.filter((ask) => ask[key] === filter[key]) : [];
}

export const getAsk = (id: string) => pending.get(id)?.ask;

/** False when the question is gone: answered elsewhere, timed out, or its run has ended. */
export function answerAsk(id: string, response: unknown, mentions: readonly MessageMention[] = []): boolean {
  const lines = fileMentionLines(mentions);
  if (lines.length > 0 && typeof response === 'string') {
    const files = mentions.filter((mention) => fileMentionLines([mention]).length > 0);
    const whole = [response, ...lines].filter(Boolean).join('\n');
    return settle(id, { status: 'answered', response: whole }, { output: response, mentions: files });
  }
  return settle(id, { status: 'answered', response: readDecision(getAsk(id)?.type ?? '', response) });
}

export const cancelAsk = (id: string, reason = 'The user dismissed the question.') =>
  settle(id, { status: 'cancelled', reason });

function settle(id: string, outcome: AskOutcome, said?: Said): boolean {
  const entry = pending.get(id);
  entry?.settle(outcome, said);
  return entry !== undefined;
}

export function cancelAsksForRun(runKey: string): number {
  const own = [...pending.values()].filter(({ ask }) => ask.runKey === runKey);
  for (const { ask } of own) cancelAsk(ask.id, 'The run ended before the question was answered.');
  for (const [question, asked] of left) if (asked.runKey === runKey) left.delete(question);
  return own.length;
}

/** The question as the pages' request cards show it. */
export function toAiRequestShape(ask: PendingAsk): AiRequest {
  return {
    id: ask.id,
    task_id: ask.taskId ?? ask.conversationId ?? ask.runKey,
    type: ask.type,
    priority: ask.priority,
    title: ask.title,
    message: ask.message,
    options: ask.options,
    status: 'pending',
    metadata: { ...ask.metadata, source: 'local_agent', run_id: ask.runKey, local: true },
    created_at: ask.createdAt,
    updated_at: ask.createdAt,
    timeout_seconds: ask.timeoutSeconds,
  };
}
