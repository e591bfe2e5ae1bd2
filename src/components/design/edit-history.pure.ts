import type { ElementAddress, ElementPatch, InspectedNode } from '@/common/design/frame-messages';

/** What was changed on the pages of the board since their files were last written, and the way back. */

/** One change of one element, to be made and to be taken back. */
export interface ElementChange {
  pageId: string;
  nodeId: string;
  before: ElementPatch;
  after: ElementPatch;
}

interface PastChange extends ElementChange {
  /** In milliseconds since 1970. */
  madeAt: number;
}

export interface EditHistory {
  entries: readonly PastChange[];
  /** How many of them are in force. */
  index: number;
}

export const NO_HISTORY: EditHistory = { entries: [], index: 0 };
const MOST_ENTRIES = 200;

/** What differs between two looks at an element; undefined when nothing does. */
export function changeBetween(
  pageId: string,
  before: InspectedNode,
  after: InspectedNode,
): ElementChange | undefined {
  const [oldStyles, newStyles] = differing(before.inline, after.inline);
  const [oldAttrs, newAttrs] = differing(withoutStyle(before.attrs), withoutStyle(after.attrs));
  const hasText = before.editableText && after.editableText && before.text !== after.text;
  const patch = (styles: Record<string, string>, attrs: Record<string, string>, text: string) => ({
    ...(Object.keys(styles).length > 0 && { styles }),
    ...(Object.keys(attrs).length > 0 && { attrs }),
    ...(hasText && { text }),
  });
  const change = {
    before: patch(oldStyles, oldAttrs, before.text),
    after: patch(newStyles, newAttrs, after.text),
  };
  return Object.keys(change.after).length > 0 ? { pageId, nodeId: after.id, ...change } : undefined;
}

const withoutStyle = ({ style: _, ...attrs }: Record<string, string>) => attrs;

/** Both sides of what is not the same; an empty value stands for one that isn't there. */
function differing(one: Record<string, string>, other: Record<string, string>) {
  const names = Object.keys({ ...one, ...other }).filter((name) => (one[name] ?? '') !== (other[name] ?? ''));
  const pick = (from: Record<string, string>) =>
    Object.fromEntries(names.map((name) => [name, from[name] ?? '']));
  return [pick(one), pick(other)] as const;
}

export function addToHistory({ entries, index }: EditHistory, change: PastChange): EditHistory {
  const kept = [...entries.slice(0, index), change].slice(-MOST_ENTRIES);
  return { entries: kept, index: kept.length };
}

const nextIn = ({ entries, index }: EditHistory, by: 1 | -1) => entries[by < 0 ? index - 1 : index];

/** When the next change on the way back or forth was made: other things on the board can be taken back, too. */
export const timeOfStep = (history: EditHistory, by: 1 | -1) => nextIn(history, by)?.madeAt;

/** The next change on the way back or forth again, and where the history stands once it is made. */
export function stepInHistory(history: EditHistory, by: 1 | -1) {
  const entry = nextIn(history, by);
  if (!entry) return undefined;
  const change: ElementChange = by < 0 ? { ...entry, before: entry.after, after: entry.before } : entry;
  return { change, history: { ...history, index: history.index + by } };
}

/** The way back of the other pages, once one is gone. */
export function withoutPage({ entries, index }: EditHistory, gone: string): EditHistory {
  const stays = ({ pageId }: ElementChange) => pageId !== gone;
  return { entries: entries.filter(stays), index: entries.slice(0, index).filter(stays).length };
}

// What the files don't have yet

export interface UnsavedElement {
  /** By which the element is found again when its page is loaded anew. */
  tag: string;
  label: string;
  before: ElementPatch;
  after: ElementPatch;
}

/** By page, then by element. */
export type UnsavedEdits = Readonly<Record<string, Readonly<Record<string, UnsavedElement>>>>;

/** Of the pages on the board: others can't be saved. */
export const countUnsaved = (unsaved: UnsavedEdits, pages: readonly { id: string }[]): number =>
  pages.reduce((count, { id }) => count + Object.keys(unsaved[id] ?? {}).length, 0);

/** Adds a change to what is unsaved. One that puts the first state back takes the element out again. */
export function addChange(
  unsaved: UnsavedEdits,
  { pageId, nodeId, before, after }: ElementChange,
  { tag, label }: Pick<UnsavedElement, 'tag' | 'label'>,
): UnsavedEdits {
  const known = unsaved[pageId]?.[nodeId];
  const first: ElementPatch = merge(before, known?.before);
  const now = merge(known?.after, after);
  const same = (kind: 'styles' | 'attrs') =>
    Object.entries(now[kind] ?? {}).every(([name, value]) => first[kind]?.[name] === value);
  const elements = { ...unsaved[pageId] };
  if (same('styles') && same('attrs') && now.text === first.text) delete elements[nodeId];
  else elements[nodeId] = { tag: known?.tag ?? tag, label: known?.label ?? label, before: first, after: now };
  return withPage(unsaved, pageId, elements);
}

function merge(one: ElementPatch = {}, other: ElementPatch = {}): ElementPatch {
  const text = other.text ?? one.text;
  return {
    styles: { ...one.styles, ...other.styles },
    attrs: { ...one.attrs, ...other.attrs },
    ...(text !== undefined && { text }),
  };
}

function withPage(
  unsaved: UnsavedEdits,
  pageId: string,
  elements: Record<string, UnsavedElement>,
): UnsavedEdits {
  const { [pageId]: _, ...others } = unsaved;
  return Object.keys(elements).length > 0 ? { ...others, [pageId]: elements } : others;
}

/** What is left of a page's changes once some of its elements are in the file. */
export function dropElements(
  unsaved: UnsavedEdits,
  pageId: string,
  nodeIds: readonly string[],
): UnsavedEdits {
  const left = Object.entries(unsaved[pageId] ?? {}).filter(([id]) => !nodeIds.includes(id));
  return withPage(unsaved, pageId, Object.fromEntries(left));
}

/** Where elements stand after their page was loaded anew, by where they stood. What is missing can't be told any more. */
export type Places = ReadonlyMap<ElementAddress, ElementAddress>;

/** The changed elements of a page at their new places, and those that weren't found again. */
export function findAgain(
  elements: Readonly<Record<string, UnsavedElement>>,
  places: Places,
): { found: Record<string, UnsavedElement>; lost: UnsavedElement[] } {
  const found: Record<string, UnsavedElement> = {};
  const lost: UnsavedElement[] = [];
  for (const [nodeId, element] of Object.entries(elements)) {
    const place = places.get(nodeId);
    if (place === undefined) lost.push(element);
    else found[place] = element;
  }
  return { found, lost };
}

/** The way back on a page that was loaded anew. What can't be found can't be taken back either. */
export function historyAt({ entries, index }: EditHistory, pageId: string, places: Places): EditHistory {
  const moved = (changes: readonly PastChange[]) =>
    changes.flatMap((change) => {
      const nodeId = change.pageId === pageId ? places.get(change.nodeId) : change.nodeId;
      return nodeId === undefined ? [] : [{ ...change, nodeId }];
    });
  return { entries: moved(entries), index: moved(entries.slice(0, index)).length };
}
