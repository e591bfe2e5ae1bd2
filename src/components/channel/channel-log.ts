import type { MessageMention } from '@/common/mentions/mention-tokens.pure';
import {
  type ConversationMessage,
  type ConversationStep,
  isSettledStep,
} from '@/common/steps/conversation-records';
import type { ChannelMessage } from '@/src/actions/channel-records';
import {
  getChannelMessageSteps,
  loadChannelMessages,
  loadChannelUpdates,
} from '@/src/actions/project-channels';

/** A message of a channel as conversations have it, with what only channels know of it. */
export interface ChannelEntry extends ConversationMessage {
  seq: number;
  pinned: boolean;
  taskIds: readonly string[];
}

export interface ChannelLogState {
  messages: readonly ChannelEntry[];
  steps: readonly ConversationStep[];
  loading: boolean;
  error: string | null;
  hasEarlier: boolean;
}

const PAGE = 50;
const STEPS = 300;
/** The daemon writes this where an agent chose its model itself. */
const NO_MODEL = 'Agent default';

function toEntry(message: ChannelMessage): ChannelEntry {
  const byUser = message.authorKind === 'user';
  return {
    id: message.id,
    seq: message.seq,
    role: byUser ? 'user' : 'assistant',
    sender: byUser ? 'user' : (message.agentType ?? 'agent'),
    content: message.content,
    created_at: message.createdAt,
    agent_role: message.agentRole,
    agent_type: message.agentType,
    agent_model: message.agentModel === NO_MODEL ? null : message.agentModel,
    mentions: message.mentions as unknown as MessageMention[],
    user_id: message.userId,
    author: message.author,
    ask_replies: message.askReplies,
    pinned: message.pinnedAt !== null,
    taskIds: message.attachments.filter(({ task }) => task).map(({ resourceId }) => resourceId),
  };
}

/** Puts records in their places; those that say nothing new stay the same objects. */
function merge<T extends { id: string }>(
  known: readonly T[],
  more: readonly T[],
  order: (a: T, b: T) => number,
) {
  const byId = new Map(known.map((record) => [record.id, record]));
  let changed = false;
  for (const record of more) {
    const before = byId.get(record.id);
    if (before && JSON.stringify(before) === JSON.stringify(record)) continue;
    byId.set(record.id, record);
    changed = true;
  }
  return changed ? [...byId.values()].sort(order) : known;
}

const bySeq = (a: ChannelEntry, b: ChannelEntry) => a.seq - b.seq;
const byTime = (a: ConversationStep, b: ConversationStep) => a.created_at.localeCompare(b.created_at);

/**
 * The daemon files a step under the message that is being answered; readers find it under the answer. What an agent
 * records after its last word belongs there too, not to the next answer.
 */
function underReplies(
  steps: readonly ConversationStep[],
  messages: readonly ChannelEntry[],
): readonly ConversationStep[] {
  const replyTo = new Map<string, string>();
  let turn: string[] = [];
  for (const { id, role } of messages) {
    if (role === 'user') turn = [];
    turn.push(id);
    if (role !== 'user') for (const said of turn) replyTo.set(said, id);
  }
  let moved = false;
  const placed = steps.map((step) => {
    const reply = step.message_id && replyTo.get(step.message_id);
    if (!reply || reply === step.message_id) return step;
    moved = true;
    return { ...step, message_id: reply };
  });
  return moved ? placed : steps;
}

/** Work on a message further back than the page waits for that message: here it would seem to be the newest. */
function sinceFirst(
  steps: readonly ConversationStep[],
  { messages: [first], hasEarlier }: ChannelLogState,
): readonly ConversationStep[] {
  const start = first?.created_at;
  return hasEarlier && start ? steps.filter(({ created_at }) => created_at >= start) : steps;
}

/** Reads a channel from its end, then only what is new, and older pages when asked. */
export class ChannelLog {
  state: ChannelLogState = { messages: [], steps: [], loading: true, error: null, hasEarlier: false };
  readonly #listeners = new Set<() => void>();
  #steps: readonly ConversationStep[] = [];
  #lastStep = '0';
  #reading: Promise<void> | null = null;
  #again = false;

  constructor(
    readonly projectId: string,
    readonly channelId: string,
  ) {}

  subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  /** Reads what is new. Asked while a reading is under way, it reads once more after it, and answers then. */
  reload = (): Promise<void> => {
    if (this.#reading) {
      this.#again = true;
      return this.#reading.then(() => this.#reading ?? undefined);
    }
    const read = this.state.loading ? this.#open() : this.#catchUp();
    this.#reading = read
      .catch((error: Error) => this.#set({ loading: false, error: error.message }))
      .finally(() => {
        this.#reading = null;
        if (!this.#again) return;
        this.#again = false;
        void this.reload();
      });
    return this.#reading;
  };

  async #open(): Promise<void> {
    const [page, steps] = await Promise.all([
      loadChannelMessages(this.projectId, this.channelId, { limit: PAGE }),
      getChannelMessageSteps(this.projectId, this.channelId, { limit: STEPS }),
    ]);
    if (!page.data) return this.#set({ loading: false, error: page.error });
    this.#lastStep = steps.data?.lastSeq ?? this.#lastStep;
    this.#set({
      messages: page.data.data.map(toEntry),
      steps: merge([], (steps.data?.data ?? []) as ConversationStep[], byTime),
      loading: false,
      error: null,
      hasEarlier: page.data.hasMoreBefore,
    });
  }

  async #catchUp(): Promise<void> {
    const { messages } = this.state;
    const steps = this.#steps;
    const { data, error } = await loadChannelUpdates(this.projectId, this.channelId, {
      // The last request comes again: the tasks that are filed for it are attached to it.
      afterSeq: (messages.findLast(({ role }) => role === 'user')?.seq ?? 1) - 1,
      afterStepSeq: this.#lastStep,
      openStepIds: steps.filter((step) => !isSettledStep(step)).map(({ id }) => id),
    });
    if (!data) return this.#set({ error });
    this.#lastStep = data.lastStepSeq;
    this.#set({
      messages: merge(messages, data.messages.map(toEntry), bySeq),
      steps: merge(steps, data.steps as ConversationStep[], byTime),
      error: null,
    });
  }

  loadEarlier = async (): Promise<void> => {
    const [first] = this.state.messages;
    if (!first) return;
    const { data, error } = await loadChannelMessages(this.projectId, this.channelId, {
      limit: PAGE,
      beforeSeq: first.seq,
    });
    if (!data) throw new Error(error ?? 'Older messages couldn’t be read. Try again.');
    this.#set({
      messages: merge(this.state.messages, data.data.map(toEntry), bySeq),
      hasEarlier: data.hasMoreBefore,
    });
  };

  /** Reads back until a message is there. */
  loadUntil = async (seq: number): Promise<void> => {
    while (this.state.hasEarlier && (this.state.messages[0]?.seq ?? 0) > seq) await this.loadEarlier();
  };

  /** Takes over a message that a request has just answered. */
  take = (message: ChannelMessage): void => {
    this.#set({ messages: merge(this.state.messages, [toEntry(message)], bySeq) });
  };

  #set({ steps, ...given }: Partial<ChannelLogState>): void {
    const next = { ...this.state, ...given };
    this.#steps = underReplies(steps ?? this.#steps, next.messages);
    next.steps = sinceFirst(this.#steps, next);
    const { steps: shown } = this.state;
    if (next.steps.length === shown.length && next.steps.every((step, index) => step === shown[index])) {
      next.steps = shown;
    }
    const keys = Object.keys(next) as (keyof ChannelLogState)[];
    if (keys.every((key) => this.state[key] === next[key])) return;
    this.state = next;
    for (const listener of [...this.#listeners]) listener();
  }
}
