import type { ElementPatch, InspectedNode } from '@/common/design/frame-messages';
import { changeBetween, type ElementChange } from './edit-history.pure';

export interface SentChange {
  pageId: string;
  nodeId: string;
  /** `edit` is new, `step` moves through the history, `again` restores what a page held before it was loaded anew. */
  kind: 'edit' | 'step' | 'again';
  patch: ElementPatch;
  /** The element as it was when it was chosen, of an edit. */
  chosen?: InspectedNode;
  /** Known before the page answers, of a step. */
  change?: ElementChange;
}

export interface ChangeMade {
  kind: SentChange['kind'];
  pageId: string;
  /** The element as it is now. */
  node: InspectedNode;
  /** What the element was called before. */
  label: string;
  /** Undefined when the element is as it was. */
  change: ElementChange | undefined;
  /** In milliseconds since 1970. */
  madeAt: number;
}

/** The changes that pages were asked for and haven't made yet. Only what was sent can come back as done. */
export class ChangesUnderway {
  private sent: SentChange[] = [];

  add(change: SentChange): void {
    this.sent.push(change);
  }

  /** A page says that it has changed an element. Undefined when it wasn't asked to. */
  finish(pageId: string, before: InspectedNode, node: InspectedNode): ChangeMade | undefined {
    const place = this.sent.findIndex((one) => one.pageId === pageId && one.nodeId === node.id);
    if (place < 0) return undefined;
    const [sent] = this.sent.splice(place, 1) as [SentChange];
    return changeMade(sent, before, node);
  }

  /** For pages that go before they can answer: what is new counts as done. */
  finishUnheard(): ChangeMade[] {
    const { sent } = this;
    this.sent = sent.filter(({ chosen }) => !chosen);
    return sent.flatMap((one) => {
      const { chosen, patch } = one;
      if (!chosen) return [];
      const text = patch.text ?? chosen.text;
      const inline = { ...chosen.inline, ...patch.styles };
      const attrs = { ...chosen.attrs, ...patch.attrs };
      return changeMade(one, chosen, { ...chosen, text, inline, attrs });
    });
  }

  /** What was typed last may still be on its way to its page and back. */
  isChanging(pageId: string): boolean {
    return this.sent.some((one) => one.pageId === pageId && one.kind !== 'again');
  }

  /** A page that is loaded anew knows nothing of what it was sent: this has to be sent again. */
  takeBack(pageId: string): SentChange[] {
    const lost = this.sent.filter((one) => one.pageId === pageId && one.kind !== 'again');
    this.sent = this.sent.filter((one) => one.pageId !== pageId);
    return lost;
  }

  forgetAll(): void {
    this.sent = [];
  }
}

const changeMade = (
  { pageId, kind, change }: SentChange,
  before: InspectedNode,
  node: InspectedNode,
): ChangeMade => ({
  kind,
  pageId,
  node,
  label: before.path.at(-1)?.label ?? node.tag,
  madeAt: Date.now(),
  change: kind === 'edit' ? changeBetween(pageId, before, node) : change,
});
