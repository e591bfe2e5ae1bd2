import type { InspectedNode } from '@/common/design/frame-messages';
import { type PageOutline, sameElements } from '@/common/design/page-outline.pure';
import type { ChangeMade } from './changes-underway';
import {
  addChange,
  addToHistory,
  dropElements,
  type EditHistory,
  findAgain,
  historyAt,
  NO_HISTORY,
  type Places,
  type UnsavedEdits,
  type UnsavedElement,
  withoutPage,
} from './edit-history.pure';
import type { PageTree } from './inspector.pure';
import { relabelled } from './layers.pure';
import { type SaveStatus, withLoss } from './save-status.pure';

export interface SelectedElement {
  pageId: string;
  node: InspectedNode;
  /** Stays the same for as long as it is selected, wherever its page puts it. */
  key: string;
}

export type Outlines = Readonly<Record<string, PageOutline>>;

/** What the board knows of its pages while they are edited. */
export interface PageEdits {
  /** The layers of every page that has loaded. */
  trees: Readonly<Record<string, PageTree>>;
  /** What pages consisted of when their frames were loaded. All addresses here are those of that time. */
  outlines: Outlines;
  selection: SelectedElement | null;
  unsaved: UnsavedEdits;
  history: EditHistory;
  saving: boolean;
  status: SaveStatus | null;
}

export const editsFrom = (unsaved: UnsavedEdits, outlines: Outlines): PageEdits => ({
  trees: {},
  outlines,
  selection: null,
  unsaved,
  history: NO_HISTORY,
  saving: false,
  status: null,
});

interface Titled {
  id: string;
  title: string;
}

/** The page has loaded, perhaps anew: its elements may stand elsewhere now, or be gone. `places` says where. */
export function withLoaded(
  edits: PageEdits,
  page: Titled,
  { outline, ...tree }: PageTree & { outline: PageOutline },
): { edits: PageEdits; places: Places } {
  const { trees, outlines, selection } = edits;
  const places = sameElements(outlines[page.id] ?? [], outline);
  const { found, lost } = findAgain(edits.unsaved[page.id] ?? {}, places);
  const { [page.id]: _, ...others } = edits.unsaved;
  const place = selection?.pageId === page.id ? places.get(selection.node.id) : undefined;
  const next: PageEdits = {
    ...edits,
    trees: { ...trees, [page.id]: withTexts(tree, found) },
    outlines: { ...outlines, [page.id]: outline },
    unsaved: Object.keys(found).length > 0 ? { ...others, [page.id]: found } : others,
    history: historyAt(edits.history, page.id, places),
    selection:
      selection?.pageId !== page.id
        ? selection
        : place === undefined
          ? null
          : { ...selection, node: { ...selection.node, id: place } },
  };
  return { edits: withLost(next, page, lost), places };
}

type LostChange = Pick<UnsavedElement, 'tag' | 'label' | 'after'>;

/** Enough to find the element and make the change again. */
const lossOf = ({ tag, label, after }: LostChange): string =>
  `${label} (${tag})${after.text === undefined ? '' : `, which you changed to: ${after.text}`}`;

/**
 * The changes of pages that were moved or deleted elsewhere, which can't be saved: by page, in words. They stay remembered,
 * because a page may come back.
 */
export const changesWithoutPage = (
  unsaved: UnsavedEdits,
  pages: readonly { id: string }[],
): { pageId: string; reasons: string[] }[] =>
  Object.entries(unsaved)
    .filter(([pageId]) => !pages.some(({ id }) => id === pageId))
    .map(([pageId, elements]) => ({ pageId, reasons: Object.values(elements).map(lossOf) }));

/** Says which changes no longer fit their page. */
export function withLost(edits: PageEdits, { title }: Titled, lost: readonly LostChange[]): PageEdits {
  if (lost.length === 0) return edits;
  const reasons = lost.map(lossOf);
  const status: SaveStatus = {
    tone: 'warn',
    message: `"${title}" was changed elsewhere, and not all of your changes fit it any more.`,
    reasons: [...(edits.status?.isLoss ? edits.status.reasons : []), ...reasons],
    isLoss: true,
  };
  return { ...edits, status };
}

/** An element looks as it was asked to. */
export function withChange(edits: PageEdits, made: ChangeMade): PageEdits {
  const { pageId, node, kind, change } = made;
  const { trees, selection, unsaved, history } = edits;
  const isSelected = selection?.pageId === pageId && selection.node.id === node.id;
  const next: PageEdits = {
    ...edits,
    status: edits.status?.isLoss ? edits.status : null,
    // Whoever has gone on to another element stays there.
    selection: isSelected
      ? { ...selection, node }
      : kind === 'step'
        ? { pageId, node, key: crypto.randomUUID() }
        : selection,
  };
  if (!change) return next;
  return {
    ...next,
    trees: change.after.text === undefined ? trees : withLabel(trees, pageId, node),
    unsaved: addChange(unsaved, change, { tag: node.tag, label: made.label }),
    history: kind === 'edit' ? addToHistory(history, { ...change, madeAt: made.madeAt }) : history,
  };
}

/** An element is called by its text in the list of layers. */
function withLabel(trees: PageEdits['trees'], pageId: string, { id, text }: InspectedNode) {
  const layers = trees[pageId];
  return layers ? { ...trees, [pageId]: withTexts(layers, { [id]: { after: { text } } }) } : trees;
}

/** The layers as they read with changes that their file doesn't have. */
function withTexts(layers: PageTree, changed: Readonly<Record<string, Pick<UnsavedElement, 'after'>>>) {
  const tree = Object.entries(changed).reduce(
    (made, [id, { after }]) => (made && after.text !== undefined ? relabelled(made, id, after.text) : made),
    layers.tree,
  );
  return { ...layers, tree };
}

/** What was saved is in the files, whose pages look as `outlines` say. Once all of it is, there is no way back. */
export function withSaved(
  edits: PageEdits,
  landed: readonly { pageId: string; nodeIds: readonly string[] }[],
  outlines: Outlines,
  status: SaveStatus,
): PageEdits {
  const unsaved = landed.reduce(
    (left, { pageId, nodeIds }) => dropElements(left, pageId, nodeIds),
    edits.unsaved,
  );
  const history = Object.keys(unsaved).length === 0 ? NO_HISTORY : edits.history;
  return {
    ...edits,
    outlines: { ...edits.outlines, ...outlines },
    unsaved,
    history,
    status: withLoss(status, edits.status),
    saving: false,
  };
}

export const withAllDiscarded = (edits: PageEdits): PageEdits => ({
  ...edits,
  unsaved: {},
  history: NO_HISTORY,
  status: null,
});

/** The page was deleted, and its changes with it. */
export function withPageDeleted(edits: PageEdits, pageId: string): PageEdits {
  const { selection, history, unsaved } = edits;
  const { [pageId]: _, ...left } = unsaved;
  return {
    ...edits,
    unsaved: left,
    history: withoutPage(history, pageId),
    selection: selection?.pageId === pageId ? null : selection,
  };
}
