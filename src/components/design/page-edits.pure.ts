import type { InspectedNode } from '@/common/design/frame-messages';
import type { ChangeMade } from './changes-underway';
import {
  addChange,
  dropElements,
  type EditHistory,
  type findAgain,
  NO_HISTORY,
  record,
  type Unsaved,
  withoutPage,
} from './edit-history.pure';
import type { PageTree } from './inspector.pure';
import { relabelled } from './layers.pure';
import type { SaveStatus } from './save-status.pure';

export interface SelectedElement {
  pageId: string;
  node: InspectedNode;
}

/** What the board knows of its pages while they are edited. */
export interface PageEdits {
  /** The layers of every page that has loaded. */
  trees: Readonly<Record<string, PageTree>>;
  selection: SelectedElement | null;
  unsaved: Unsaved;
  history: EditHistory;
  saving: boolean;
  status: SaveStatus | null;
}

export const editsFrom = (unsaved: Unsaved): PageEdits => ({
  trees: {},
  selection: null,
  unsaved,
  history: NO_HISTORY,
  saving: false,
  status: null,
});

/** The page has loaded, perhaps anew: what was selected on it is another element now. */
export function withLoaded(edits: PageEdits, pageId: string, tree: PageTree): PageEdits {
  const { trees, selection } = edits;
  return {
    ...edits,
    trees: { ...trees, [pageId]: tree },
    selection: selection?.pageId === pageId ? null : selection,
  };
}

/** Of the changes on a page that was loaded anew, only those whose elements were found again are left. */
export function withFoundAgain(
  edits: PageEdits,
  page: { id: string; title: string },
  { found, lost }: ReturnType<typeof findAgain>,
): PageEdits {
  const { [page.id]: _, ...others } = edits.unsaved;
  const unsaved = Object.keys(found).length > 0 ? { ...others, [page.id]: found } : others;
  if (lost.length === 0) return { ...edits, unsaved };
  const status: SaveStatus = {
    tone: 'warn',
    message: `"${page.title}" was changed elsewhere, and not all of your changes fit it any more.`,
    reasons: lost.map(
      ({ tag, label, after }) =>
        `${label} (${tag})${after.text === undefined ? '' : `, which you changed to: ${after.text}`}`,
    ),
  };
  return { ...edits, unsaved, status };
}

/** An element looks as it was asked to. */
export function withChange(edits: PageEdits, made: ChangeMade): PageEdits {
  const { pageId, node, kind, change } = made;
  const { trees, selection, unsaved, history } = edits;
  const isSelected = selection?.pageId === pageId && selection.node.id === node.id;
  const next: PageEdits = {
    ...edits,
    status: null,
    // Whoever has gone on to another element stays there.
    selection: isSelected || kind === 'step' ? { pageId, node } : selection,
  };
  if (!change) return next;
  return {
    ...next,
    trees: change.after.text === undefined ? trees : withLabel(trees, pageId, node),
    unsaved: addChange(unsaved, change, { tag: node.tag, label: made.label }),
    history: kind === 'edit' ? record(history, change) : history,
  };
}

/** An element is called by its text in the list of layers. */
function withLabel(trees: PageEdits['trees'], pageId: string, { id, text }: InspectedNode) {
  const layers = trees[pageId];
  return layers?.tree
    ? { ...trees, [pageId]: { ...layers, tree: relabelled(layers.tree, id, text) } }
    : trees;
}

/** What was saved is in the files. Once all of it is, there is no way back. */
export function withSaved(
  edits: PageEdits,
  landed: readonly { pageId: string; nodeIds: readonly string[] }[],
  status: SaveStatus,
): PageEdits {
  const unsaved = landed.reduce(
    (left, { pageId, nodeIds }) => dropElements(left, pageId, nodeIds),
    edits.unsaved,
  );
  const history = Object.keys(unsaved).length === 0 ? NO_HISTORY : edits.history;
  return { ...edits, unsaved, history, status, saving: false };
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
