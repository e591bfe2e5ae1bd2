import { withChanges } from '@/common/daemon/json-changes.pure';
import { commonPlaces } from '@/common/text/common-places.pure';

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
    blocks: mergeBlocks(base.blocks, mine.blocks, theirs.blocks),
  };
}

function mergeBlocks(base: readonly Block[], mine: readonly Block[], theirs: readonly Block[]): Block[] {
  const own = changesTo(base, mine);
  const other = changesTo(base, theirs);
  return Array.from({ length: base.length + 1 }, (_, at) => {
    const written = own.added[at] ?? [];
    const known = new Set(written.map(asText));
    const further = (other.added[at] ?? []).filter((block) => !known.has(asText(block)));
    const kept = at < base.length && own.kept.has(at) && other.kept.has(at);
    return [...further, ...written, ...(kept ? [base[at]!] : [])];
  }).flat();
}

/** Which blocks of the base are still there, and what was written before each; a changed block is a new one. */
function changesTo(base: readonly Block[], now: readonly Block[]) {
  const kept = new Set<number>();
  const added: Block[][] = [];
  let [from, gap] = [0, 0];
  for (const [was, is] of [...commonBlocks(base, now), [base.length, now.length] as const]) {
    if (is > from) added[gap] = now.slice(from, is);
    kept.add(was);
    from = is + 1;
    gap = was + 1;
  }
  return { kept, added };
}

/** The places of the longest row of blocks that both lists have, in order. */
export const commonBlocks = (a: readonly Block[], b: readonly Block[]) =>
  commonPlaces(a.map(asText), b.map(asText));
