import { withChanges } from '@/common/daemon/json-changes.pure';
import { commonPlaces } from '@/common/text/common-places.pure';
import { joinLists } from '@/common/text/join-lists.pure';

/** A block as the editor keeps it. Its id says nothing: every editor gives its own. */
export type Block = object;

/** What a person writes of a document. */
export interface DocumentText {
  title: string;
  kind: string | null;
  labels: readonly string[];
  blocks: readonly Block[];
}

const withoutId = (key: string, value: unknown) => (key === 'id' ? undefined : value);
const asText = (value: unknown) => JSON.stringify(value, withoutId);

const isEmptyLine = (block: Block) => {
  const { type, content, children } = block as { type: string; content?: unknown[]; children?: unknown[] };
  return type === 'paragraph' && !content?.length && !children?.length;
};

/** The editor ends each document with an empty line, also one that is only read. */
const written = (text: DocumentText): DocumentText => ({
  ...text,
  blocks: text.blocks.slice(0, text.blocks.findLastIndex((block) => !isEmptyLine(block)) + 1),
});

export const isSameText = (a: DocumentText, b: DocumentText) =>
  a === b || asText(written(a)) === asText(written(b));

/**
 * What two people made of the same document, in one. Blocks that only one of them changed are as that one left them; of
 * a block that both rewrote, both versions stay, so that no sentence is lost.
 */
export function mergeTexts(base: DocumentText, mine: DocumentText, theirs: DocumentText): DocumentText {
  const pick = <K extends keyof DocumentText>(field: K) =>
    asText(mine[field]) === asText(base[field]) ? theirs[field] : mine[field];
  return {
    title: pick('title'),
    kind: pick('kind'),
    labels: withChanges(theirs.labels, base.labels, mine.labels),
    blocks: joinLists(base.blocks, mine.blocks, theirs.blocks, asText).joined,
  };
}

/** The places of the longest row of blocks that both lists have, in order. */
export const commonBlocks = (a: readonly Block[], b: readonly Block[]) =>
  commonPlaces(a.map(asText), b.map(asText));
