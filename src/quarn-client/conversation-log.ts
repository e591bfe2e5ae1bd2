import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import type {
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
} from '@/common/steps/conversation-records';
import { isSettledStep } from '@/common/steps/conversation-records';

/** What is known of a conversation. Unchanged records stay the same objects from one reading to the next. */
export interface ConversationState {
  messages: readonly ConversationMessage[];
  steps: readonly ConversationStep[];
  artifacts: readonly ConversationArtifact[];
  /** The first page is on its way. */
  loading: boolean;
  /** Why the last reading failed. What was read before stays. */
  error: string | null;
  hasEarlier: boolean;
}

type Call = <T>(request: ApiFetchRequest) => Promise<ApiFetchResult<T>>;

const MESSAGES = 100;
const STEPS = 500;
/** A page of messages has rarely more steps than this many pages of them. */
const MOST_STEP_PAGES = 10;
/** An open step further back was left behind by a run that died. */
const STILL_CHANGING = 200;

const EMPTY: ConversationState = {
  messages: [],
  steps: [],
  artifacts: [],
  loading: true,
  error: null,
  hasEarlier: false,
};

/** Reads a conversation from its end, then only what is new or still changing, and older pages when asked. */
export class ConversationLog {
  state: ConversationState = EMPTY;
  readonly #call: Call;
  readonly #path: string;
  readonly #listeners = new Set<() => void>();
  #opened = false;
  #reading: Promise<void> | null = null;
  #again = false;

  constructor(id: string, call: Call) {
    this.#path = `/conversations/${encodeURIComponent(id)}`;
    this.#call = call;
  }

  subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  get isWatched(): boolean {
    return this.#listeners.size > 0;
  }

  /** Reads what is new. Asked while a reading is under way, it reads once more after it, and answers then. */
  reload = (): Promise<void> => {
    if (this.#reading) {
      this.#again = true;
      return this.#reading.then(() => this.#reading ?? undefined);
    }
    this.#reading = this.#read().finally(() => {
      this.#reading = null;
      if (!this.#again) return;
      this.#again = false;
      void this.reload();
    });
    return this.#reading;
  };

  /** A message that this page has just posted needn't wait for the next reading. */
  add = (message: ConversationMessage): void => {
    this.#set({ messages: merge(this.state.messages, [message], bySeq) });
  };

  loadEarlier = async (): Promise<void> => {
    const [first] = this.state.messages;
    if (!first || !this.state.hasEarlier) return;
    const older = await this.#get<ConversationMessage[]>('messages', { before: first.seq, limit: MESSAGES });
    const hasEarlier = older.length === MESSAGES;
    const steps = await this.#stepsSince(hasEarlier ? older[0]!.created_at : null, first.created_at);
    this.#set({
      messages: merge(older, this.state.messages, bySeq),
      steps: merge(steps, this.state.steps, byTime),
      hasEarlier,
    });
  };

  /** One step with its output, which lists leave out. */
  loadStep = (step: Pick<ConversationStep, 'id'>): Promise<ConversationStep> =>
    this.#get<ConversationStep>(`steps/${encodeURIComponent(step.id)}`);

  async #read(): Promise<void> {
    try {
      if (this.#opened) await this.#readNews();
      else await this.#readFirst();
    } catch (failure) {
      this.#set({ loading: false, error: (failure as Error).message });
    }
  }

  async #readFirst(): Promise<void> {
    const [messages, artifacts] = await Promise.all([
      this.#get<ConversationMessage[]>('messages', { limit: MESSAGES }),
      this.#get<ConversationArtifact[]>('artifacts'),
    ]);
    const hasEarlier = messages.length === MESSAGES;
    const steps = await this.#stepsSince(hasEarlier ? messages[0]!.created_at : null);
    this.#opened = true;
    this.#set({ messages, steps, artifacts, hasEarlier, loading: false, error: null });
  }

  async #readNews(): Promise<void> {
    const { messages, steps, artifacts } = this.state;
    const open = steps.slice(-STILL_CHANGING).find((step) => !isSettledStep(step)) ?? steps.at(-1);
    // The cursor leaves its own moment out, and two steps can share one.
    const after = open && new Date(Date.parse(open.created_at) - 1).toISOString();
    const [newMessages, newSteps] = await Promise.all([
      this.#get<ConversationMessage[]>('messages', { after: messages.at(-1)?.seq ?? 0, limit: MESSAGES }),
      this.#get<{ data: ConversationStep[] }>('steps', { after, limit: STEPS }),
    ]);
    const next = {
      messages: merge(messages, newMessages, bySeq),
      steps: merge(steps, newSteps.data, byTime),
    };
    const moved = next.messages !== messages || next.steps !== steps;
    const made = moved ? await this.#get<ConversationArtifact[]>('artifacts') : artifacts;
    this.#set({ ...next, artifacts: merge(artifacts, made, byTime), error: null });
    // More than fits one answer: the rest is read at once.
    if (newMessages.length === MESSAGES || newSteps.data.length === STEPS) this.#again = moved;
  }

  /** The steps of a stretch of time, page by page from its end. */
  async #stepsSince(start: string | null, end?: string): Promise<ConversationStep[]> {
    let steps: ConversationStep[] = [];
    let before = end;
    for (let page = 0; page < MOST_STEP_PAGES; page++) {
      const { data } = await this.#get<{ data: ConversationStep[] }>('steps', { before, limit: STEPS });
      steps = [...data, ...steps];
      before = data[0]?.created_at;
      if (data.length < STEPS || !before || (start && before < start)) break;
    }
    return start ? steps.filter((step) => step.created_at >= start) : steps;
  }

  async #get<T>(part: string, query?: Record<string, unknown>): Promise<T> {
    const answer = await this.#call<T>({ path: `${this.#path}/${part}`, ...(query && { query }) });
    if (answer.ok && answer.data !== undefined && answer.data !== null) return answer.data;
    throw new Error(answer.error?.message || 'The conversation couldn’t be read.');
  }

  #set(change: Partial<ConversationState>): void {
    const changed = Object.entries(change).some(
      ([name, value]) => this.state[name as keyof ConversationState] !== value,
    );
    if (!changed) return;
    this.state = { ...this.state, ...change };
    for (const listener of [...this.#listeners]) listener();
  }
}

interface Row {
  id: string;
  seq?: number;
  created_at?: string | null;
}

const bySeq = (a: Row, b: Row) => (a.seq ?? 0) - (b.seq ?? 0);
const byTime = (a: Row, b: Row) => (a.created_at ?? '').localeCompare(b.created_at ?? '');

/** Both lists as one in order. Rows that say the same as before stay the objects they were. */
function merge<T extends Row>(
  known: readonly T[],
  read: readonly T[],
  order: (a: T, b: T) => number,
): readonly T[] {
  const places = new Map(known.map((row, index) => [row.id, index]));
  let merged: T[] | null = null;
  let ordered = true;
  for (const row of read) {
    const place = places.get(row.id);
    const held = place === undefined ? undefined : known[place];
    if (held && JSON.stringify(held) === JSON.stringify(row)) continue;
    merged ??= [...known];
    if (place !== undefined) merged[place] = row;
    else {
      const last = merged.at(-1);
      ordered &&= !last || order(last, row) <= 0;
      merged.push(row);
    }
  }
  if (!merged) return known;
  return ordered ? merged : merged.sort(order);
}
