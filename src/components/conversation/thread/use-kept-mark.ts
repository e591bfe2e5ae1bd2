import { type RefObject, useEffect } from 'react';

/** What somebody has marked in a text, by how that text begins. */
interface Mark {
  /** Where it begins. Once this is gone, the text was drawn anew. */
  node: Node;
  /** The message or the step that the text belongs to. */
  row: Element;
  /** The text up to the end of the mark. */
  upTo: string;
  length: number;
  /** From its end to its beginning, where whoever still draws it goes on. */
  isBackward: boolean;
}

const TEXT = '.markdown-body';

function markNow(log: Element | null): Mark | null {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return null;
  const { startContainer: node, startOffset, endContainer: end, endOffset } = selection.getRangeAt(0);
  const text = node.parentElement?.closest(TEXT);
  const row = text?.closest('article, section[aria-label]');
  if (!text || !row || !log?.contains(row)) return null;
  const before = document.createRange();
  before.selectNodeContents(text);
  // Three clicks mark a paragraph up to the beginning of the next one.
  if (text.contains(end)) before.setEnd(end, endOffset);
  const upTo = before.toString();
  before.setStart(node, startOffset);
  const isBackward = selection.anchorNode !== node || selection.anchorOffset !== startOffset;
  return { node, row, upTo, length: before.toString().length, isBackward };
}

/** The place behind so many letters of a text. */
export function placeIn(text: Element, letters: number): [Node, number] {
  const walk = document.createTreeWalker(text, NodeFilter.SHOW_TEXT);
  let left = letters;
  for (let node = walk.nextNode(); node; node = walk.nextNode()) {
    const { length } = node as Text;
    if (left <= length) return [node, left];
    left -= length;
  }
  return [text, text.childNodes.length];
}

function markAgain({ row, upTo, length, isBackward }: Mark): void {
  const texts = [...row.querySelectorAll(TEXT)];
  const text = texts.findLast(({ textContent }) => textContent.startsWith(upTo));
  if (!text) return;
  const ends = [placeIn(text, upTo.length - length), placeIn(text, upTo.length)] as const;
  const [from, to] = isBackward ? ends.toReversed() : ends;
  getSelection()?.setBaseAndExtent(...from!, ...to!);
}

/**
 * Keeps what somebody has marked in a talk, to copy it. An agent's words are drawn anew when it says more or is done: on the
 * way they stand among its steps, and at the end by themselves.
 */
export function useKeptMark(log: RefObject<Element | null>): void {
  useEffect(() => {
    let mark: Mark | null = null;
    const onMark = () => {
      mark = markNow(log.current);
    };
    const drawn = new MutationObserver(() => {
      if (mark && !mark.node.isConnected && mark.row.isConnected) markAgain(mark);
    });
    drawn.observe(log.current!, { childList: true, subtree: true });
    document.addEventListener('selectionchange', onMark);
    return () => {
      drawn.disconnect();
      document.removeEventListener('selectionchange', onMark);
    };
  }, [log]);
}
