import type { AttentionItem, ConsolePayload } from '@/common/daemon/console';
import { attentionWords, isNewToOwner } from '@/common/tasks/attention-words.pure';

export interface AttentionNotice {
  /** Empty when none is known. */
  projectId: string;
  /** What is new, of all that waits. */
  fresh: string[];
  total: number;
  /** The most urgent of what is new. */
  kind: 'approval' | 'ask' | 'handover';
  /** What it says, and which work it is about. */
  title?: string;
  body?: string;
  /** The page that answers an agent's own request. */
  href?: string;
}

/** One thing that waits, as far as a notice of it is concerned. */
interface Pending {
  id: string;
  kind: AttentionNotice['kind'];
  /** Changes when there is something new to say of it. */
  state: string;
  words?: Pick<AttentionNotice, 'title' | 'body'>;
}

/** Tells what a project's owner has to hear of, each thing once. */
export class AttentionNews {
  /** What waited before anybody looked is a backlog, not news. */
  #known: ReadonlySet<string> | undefined;
  /** Tasks whose question was announced in its own words, as it was asked; and whether it stands among what waits. */
  readonly #asked = new Map<string, boolean>();
  /** Nobody needs to hear of what they have accepted themselves. */
  readonly #accepted = new Set<string>();

  noteQuestion(taskId: string): void {
    this.#asked.set(taskId, false);
  }

  noteAccepted(taskId: string): void {
    this.#accepted.add(taskId);
  }

  fresh(projectId: string, payload: Partial<ConsolePayload>): AttentionNotice | undefined {
    const attention = payload.attention && this.#untold(payload.attention);
    const handedOver = payload.handedOver?.filter(({ taskId }) => !this.#accepted.has(taskId));
    const pending = pendingIn({ ...payload, attention, handedOver });
    const known = this.#known;
    this.#known = new Set(pending.map(({ state }) => state));
    const fresh = known ? pending.filter(({ state }) => !known.has(state)) : [];
    const [first] = fresh;
    if (!first) return undefined;
    const ids = fresh.map(({ id }) => id);
    return { projectId, fresh: ids, total: pending.length, kind: first.kind, ...first.words };
  }

  #untold(attention: readonly AttentionItem[]): AttentionItem[] {
    const asking = new Set(attention.flatMap(({ taskId, proposal }) => (proposal === 'asks' ? taskId : [])));
    for (const [taskId, stands] of this.#asked) {
      if (asking.has(taskId)) this.#asked.set(taskId, true);
      else if (stands) this.#asked.delete(taskId);
    }
    return attention.filter(({ taskId }) => !(asking.has(taskId) && this.#asked.has(taskId)));
  }
}

/** The most urgent come first. */
function pendingIn({ attention = [], asks = [], handedOver = [] }: Partial<ConsolePayload>): Pending[] {
  const pending: Pending[] = [
    ...attention.filter(isNewToOwner).map((item) => ({
      id: item.id,
      kind: 'approval' as const,
      state: `${item.id} ${item.proposal}`,
      words: { title: attentionWords(item).title, body: item.title },
    })),
    // What an agent wrote down was announced as it did so.
    ...asks
      .filter(({ href }) => !href)
      .map(({ id, title, message }) => ({
        id,
        kind: 'ask' as const,
        state: id,
        words: { body: title || message },
      })),
    ...handedOver.map(({ taskId, title }) => {
      const id = `handover:${taskId}`;
      return { id, kind: 'handover' as const, state: id, words: { body: title } };
    }),
  ];
  return pending.filter(({ id }) => id);
}
