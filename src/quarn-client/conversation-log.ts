import type { ApiFetchResult } from '@/common/daemon/envelope';
import {
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
  StepPage,
} from '@/common/records/conversation';
import { listOf, type Schema } from '@/common/records/schema';
import { isSettledStep } from '@/common/steps/conversation-records';
import type { DaemonRequest } from './ask-daemon';
import { type Log, merge } from './use-log';

/** What is known of a conversation. */
export interface ConversationRecords {
  messages: readonly ConversationMessage[];
  steps: readonly ConversationStep[];
  artifacts: readonly ConversationArtifact[];
  hasEarlier: boolean;
}

type Call = <T>(request: DaemonRequest<T>) => Promise<ApiFetchResult<T>>;

const MESSAGE_LIST = listOf(ConversationMessage);
const ARTIFACT_LIST = listOf(ConversationArtifact);

const MESSAGES = 100;
const STEPS = 500;
/** A page of messages has rarely more steps than this many pages of them. */
const MOST_STEP_PAGES = 10;
/** An open step further back was left behind by a run that died. */
const STILL_CHANGING = 200;

const bySeq = (a: ConversationMessage, b: ConversationMessage) => (a.seq ?? 0) - (b.seq ?? 0);
const byTime = (a: { created_at?: string | null }, b: { created_at?: string | null }) =>
  (a.created_at ?? '').localeCompare(b.created_at ?? '');

/** Reads a conversation from its end, then only what is new or still changing, and older pages when asked. */
export class ConversationLog implements Log<ConversationRecords> {
  readonly #call: Call;
  readonly #path: string;

  constructor(id: string, call: Call) {
    this.#path = `/conversations/${encodeURIComponent(id)}`;
    this.#call = call;
  }

  open = async (): Promise<ConversationRecords> => {
    const [messages, artifacts] = await Promise.all([
      this.#get(MESSAGE_LIST, 'messages', { limit: MESSAGES }),
      this.#get(ARTIFACT_LIST, 'artifacts'),
    ]);
    const hasEarlier = messages.length === MESSAGES;
    const steps = await this.#stepsSince(hasEarlier ? messages[0]!.created_at : null);
    return { messages, steps, artifacts, hasEarlier };
  };

  news = async ({ messages, steps, artifacts }: ConversationRecords) => {
    const open = steps.slice(-STILL_CHANGING).find((step) => !isSettledStep(step)) ?? steps.at(-1);
    // The cursor leaves its own moment out, and two steps can share one.
    const after = open && new Date(Date.parse(open.created_at) - 1).toISOString();
    const [newMessages, newSteps] = await Promise.all([
      this.#get(MESSAGE_LIST, 'messages', { after: messages.at(-1)?.seq ?? 0, limit: MESSAGES }),
      this.#get(StepPage, 'steps', { after, limit: STEPS }),
    ]);
    const moved =
      merge(messages, newMessages, bySeq) !== messages || merge(steps, newSteps.data, byTime) !== steps;
    const made = moved ? await this.#get(ARTIFACT_LIST, 'artifacts') : artifacts;
    return {
      add: (known: ConversationRecords): ConversationRecords => ({
        ...known,
        messages: merge(known.messages, newMessages, bySeq),
        steps: merge(known.steps, newSteps.data, byTime),
        artifacts: merge(known.artifacts, made, byTime),
      }),
      isMore: moved && (newMessages.length === MESSAGES || newSteps.data.length === STEPS),
    };
  };

  earlier = async ({ messages: [first], hasEarlier }: ConversationRecords) => {
    if (!first || !hasEarlier) return undefined;
    const older = await this.#get(MESSAGE_LIST, 'messages', { before: first.seq, limit: MESSAGES });
    const isMore = older.length === MESSAGES;
    const steps = await this.#stepsSince(isMore ? older[0]!.created_at : null, first.created_at);
    return (known: ConversationRecords): ConversationRecords => ({
      ...known,
      messages: merge(known.messages, older, bySeq),
      steps: merge(known.steps, steps, byTime),
      hasEarlier: isMore,
    });
  };

  /** One step with its output, which lists leave out. */
  loadStep = (step: Pick<ConversationStep, 'id'>): Promise<ConversationStep> =>
    this.#get(ConversationStep, `steps/${encodeURIComponent(step.id)}`);

  /** The steps of a stretch of time, page by page from its end. */
  async #stepsSince(start: string | null, end?: string): Promise<ConversationStep[]> {
    let steps: ConversationStep[] = [];
    let before = end;
    for (let page = 0; page < MOST_STEP_PAGES; page++) {
      const { data } = await this.#get(StepPage, 'steps', { before, limit: STEPS });
      steps = [...data, ...steps];
      before = data[0]?.created_at;
      if (data.length < STEPS || !before || (start && before < start)) break;
    }
    return start ? steps.filter((step) => step.created_at >= start) : steps;
  }

  async #get<T>(reads: Schema<T>, part: string, query?: Record<string, unknown>): Promise<T> {
    const answer = await this.#call<T>({ path: `${this.#path}/${part}`, reads, ...(query && { query }) });
    if (answer.ok && answer.data !== undefined && answer.data !== null) return answer.data;
    throw Object.assign(new Error(answer.error?.message || 'The conversation couldn’t be read.'), {
      status: answer.status,
    });
  }
}
