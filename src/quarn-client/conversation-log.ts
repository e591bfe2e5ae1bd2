import { type QueryOf, to } from '@/common/daemon/routes';
import { ConversationMessage, ConversationStep, StepPage } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { mayChange } from '@/common/steps/conversation-records';
import { messageOf } from '@/common/text/error-message.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { askDaemon, dataOf } from './ask-daemon';
import { type Log, merge } from './use-log';

/** What is known of a conversation. */
export interface ConversationRecords {
  messages: readonly ConversationMessage[];
  steps: readonly ConversationStep[];
  hasEarlier: boolean;
  /** Why the steps aren't there. The next reading brings them. */
  unread?: string;
}

const MESSAGE_LIST = listOf(ConversationMessage);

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
  constructor(readonly conversationId: string) {}

  open = async (): Promise<ConversationRecords> => {
    const messages = await this.#messages({ limit: MESSAGES });
    const hasEarlier = messages.length === MESSAGES;
    try {
      const steps = await this.#stepsSince(hasEarlier ? messages[0]!.created_at : null);
      return { messages, steps, hasEarlier };
    } catch (error) {
      // What was said can be read without them.
      return { messages, steps: [], hasEarlier, unread: messageOf(error) };
    }
  };

  news = async ({ messages, steps }: ConversationRecords) => {
    const open = steps.slice(-STILL_CHANGING).find(mayChange) ?? steps.at(-1);
    // The cursor leaves its own moment out, and two steps can share one.
    const after = open && new Date(readTime(open.created_at) - 1).toISOString();
    const [newMessages, newSteps] = await Promise.all([
      this.#messages({ after: messages.at(-1)?.seq ?? 0, limit: MESSAGES }),
      this.#steps({ after, limit: STEPS }),
    ]);
    const moved =
      merge(messages, newMessages, bySeq) !== messages || merge(steps, newSteps.data, byTime) !== steps;
    return {
      add: (known: ConversationRecords): ConversationRecords => ({
        ...known,
        messages: merge(known.messages, newMessages, bySeq),
        steps: merge(known.steps, newSteps.data, byTime),
        unread: undefined,
      }),
      isMore: moved && (newMessages.length === MESSAGES || newSteps.data.length === STEPS),
    };
  };

  earlier = async ({ messages: [first], hasEarlier }: ConversationRecords) => {
    if (!first || !hasEarlier) return undefined;
    const older = await this.#messages({ before: first.seq, limit: MESSAGES });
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
    dataOf(
      askDaemon({
        reads: ConversationStep,
        path: to('/conversations/:conversationId/steps/:stepId', {
          conversationId: this.conversationId,
          stepId: step.id,
        }),
      }),
    );

  /** The steps of a stretch of time, page by page from its end. */
  async #stepsSince(start: string | null, end?: string): Promise<ConversationStep[]> {
    let steps: ConversationStep[] = [];
    let before = end;
    for (let page = 0; page < MOST_STEP_PAGES; page++) {
      const { data } = await this.#steps({ before, limit: STEPS });
      steps = [...data, ...steps];
      before = data[0]?.created_at;
      if (data.length < STEPS || !before || (start && before < start)) break;
    }
    return start ? steps.filter((step) => step.created_at >= start) : steps;
  }

  #messages(query: QueryOf<'GET /conversations/:conversationId/messages'>) {
    const path = to('/conversations/:conversationId/messages', this);
    return dataOf(askDaemon({ reads: MESSAGE_LIST, path, query }));
  }

  #steps(query: QueryOf<'GET /conversations/:conversationId/steps'>) {
    const path = to('/conversations/:conversationId/steps', this);
    return dataOf(askDaemon({ reads: StepPage, path, query }));
  }
}
