/*
 * Turns messages of unknown shape into typed `FrameNews`, or undefined where they can't be used.
 * `readFrameNews` asks for a record with a nonce, then lets `type` decide which fields are read.
 * The small readers cut long strings, put empty values in place of wrong ones and limit how many
 * entries get through. The nonce is handed on with the news and not compared with anything here.
 */
import { isRecord } from '@/common/daemon/json.pure';
import type { DesignEdit, InspectedNode, LayerNode } from '@/common/design/frame-messages';
import { type PageOutline, readOutline } from '@/common/design/page-outline.pure';
import { readEdits } from '@/common/design/read-edits.pure';

/**
 * What framed pages tell the board. Any script of a page can send such a message, so each is read field by field, and
 * only as much of it as the board can show.
 */

const MOST_LEVELS = 24;
/**
 * Counts for the whole tree, not for one level.
 */
const MOST_NODES = 2000;

export interface PageTree {
  tree: LayerNode | null;
  truncated: boolean;
}

export type FrameNews = { nonce: string } & (
  | ({ type: 'ready'; outline: PageOutline } & PageTree)
  | { type: 'select'; node: InspectedNode; again: boolean }
  | { type: 'patched'; before: InspectedNode; node: InspectedNode }
  /** `left` are changes in a form that can't be saved. */
  | { type: 'edits'; edits: DesignEdit[]; left: number; asked: number }
  | { type: 'reset-done' }
  | { type: 'navigate'; path: string; search: string; hash: string }
);

/**
 * Anything but a string becomes '', so callers find a missing value by testing for an empty one.
 */
const cut = (value: unknown, limit: number) => (typeof value === 'string' ? value.slice(0, limit) : '');
/**
 * NaN and the infinities become 0 as well.
 */
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);

/**
 * Entries that aren't strings go first, so they don't use up any of the `most` places.
 */
function texts(value: unknown, most: number, longest: number): Record<string, string> {
  if (!isRecord(value)) return {};
  const known = Object.entries(value).filter((pair): pair is [string, string] => typeof pair[1] === 'string');
  return Object.fromEntries(known.slice(0, most).map(([name, text]) => [name, text.slice(0, longest)]));
}

export function readFrameNews(data: unknown): FrameNews | undefined {
  if (!isRecord(data)) return undefined;
  const nonce = cut(data.nonce, 64);
  if (!nonce) return undefined;
  switch (data.type) {
    case 'bm-inspect:ready':
      return {
        type: 'ready',
        nonce,
        tree: readTree(data.tree),
        truncated: data.truncated === true,
        outline: readOutline(data.outline),
      };
    case 'bm-inspect:select': {
      const node = readNode(data.node);
      // A node that can't be read makes the whole message undefined.
      return node && { type: 'select', nonce, node, again: data.again === true };
    }
    case 'bm-inspect:patched': {
      const [before, node] = [readNode(data.before), readNode(data.node)];
      return before && node && { type: 'patched', nonce, before, node };
    }
    case 'bm-inspect:edits': {
      if (!Array.isArray(data.edits)) return undefined;
      // If five entries came and `readEdits` returns three, `left` is 2.
      const edits = readEdits(data.edits);
      return {
        type: 'edits',
        nonce,
        edits,
        left: data.edits.length - edits.length,
        asked: number(data.asked),
      };
    }
    case 'bm-inspect:reset-done':
      return { type: 'reset-done', nonce };
    case 'bm-flow:navigate': {
      const path = cut(data.path, 2048);
      const rest = { search: cut(data.search, 2048), hash: cut(data.hash, 512) };
      // A path that is missing was read as '' and fails here too.
      return path.startsWith('/') ? { type: 'navigate', nonce, path, ...rest } : undefined;
    }
    default:
      return undefined;
  }
}

function readTree(value: unknown): LayerNode | null {
  // Shared by all calls of `layer`, which go depth first: once the limit is reached, whatever
  // would come later is dropped. The root is level 0, so levels 0 to 24 get through. An entry that
  // is refused takes its children with it.
  let count = 0;
  const layer = (entry: unknown, level: number): LayerNode | null => {
    if (!isRecord(entry) || level > MOST_LEVELS || count >= MOST_NODES) return null;
    const tag = cut(entry.tag, 40);
    // The id may be empty, as that of the page itself is, so only its type is checked. An empty
    // tag is refused.
    if (typeof entry.id !== 'string' || !tag) return null;
    count++;
    const children = Array.isArray(entry.children) ? entry.children : [];
    return {
      id: cut(entry.id, 200),
      tag,
      label: cut(entry.label, 60) || tag,
      leaf: entry.leaf === true,
      children: children.flatMap((child) => layer(child, level + 1) ?? []),
    };
  };
  return layer(value, 0);
}

function readNode(value: unknown): InspectedNode | undefined {
  if (!isRecord(value) || typeof value.id !== 'string') return undefined;
  const tag = cut(value.tag, 40);
  if (!tag) return undefined;
  // Without a usable rect, position and size all read as 0.
  const rect = isRecord(value.rect) ? value.rect : {};
  const editableText = value.editableText === true;
  const path = Array.isArray(value.path) ? value.path.slice(0, 12) : [];
  return {
    id: cut(value.id, 200),
    tag,
    // What can be changed is shown whole: half of it would be written back as all of it.
    text: editableText ? cut(value.text, 4000) : cut(value.text, 120).trim(),
    editableText,
    rect: {
      x: number(rect.x),
      y: number(rect.y),
      width: number(rect.width),
      height: number(rect.height),
    },
    attrs: texts(value.attrs, 30, 2000),
    styles: texts(value.styles, 80, 200),
    inline: texts(value.inline, 80, 2000),
    path: path.flatMap((entry) => {
      // One bad step is left out, and the others stay.
      if (!isRecord(entry) || typeof entry.id !== 'string' || !cut(entry.tag, 40)) return [];
      const name = cut(entry.tag, 40);
      return [{ id: cut(entry.id, 200), tag: name, label: cut(entry.label, 60) || name }];
    }),
  };
}
