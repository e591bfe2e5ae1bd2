import type { PageOutline } from './page-outline.pure';

/**
 * What a page in a frame and the app around it say to each other. The frame has an origin of its own, so neither can
 * touch the other: everything crosses as window messages. Each carries the frame's `nonce`, which tells the frames of
 * one page apart. It proves nothing, since the framed page can read it; whatever a frame sends is read as a stranger's.
 */

/** Added to the address of a page to have the inspector, or the bridge of its links, come with it. */
export const INSPECT_PARAMETER = 'bm-inspect';
export const FLOW_PARAMETER = 'bm-flow';

const MAX_NONCE = 64;

/** Whether it can be one: it ends up inside a script. */
export const isNonce = (text: string): boolean => text.length <= MAX_NONCE && /^[\w-]+$/.test(text);

/** The nonce in a request's address. */
export function nonceIn(url: string, parameter: typeof INSPECT_PARAMETER | typeof FLOW_PARAMETER) {
  const [, query = ''] = /\?(.*)$/s.exec(url) ?? [];
  const nonce = new URLSearchParams(query).get(parameter)?.slice(0, MAX_NONCE) ?? '';
  return isNonce(nonce) ? nonce : null;
}

/**
 * An element by its place: the positions from `html` down, each among its parent's elements, such as "1.0.3". `html`
 * itself is "". It is the same in the page as in the file that the page was read from.
 */
export type ElementAddress = string;

export interface LayerNode {
  id: ElementAddress;
  tag: string;
  /** Empty when the element has nothing to be called by. */
  label: string;
  /** Has no elements in it. */
  leaf: boolean;
  children: LayerNode[];
}

export interface InspectedNode {
  id: ElementAddress;
  tag: string;
  /** What one reads in it. */
  text: string;
  editableText: boolean;
  /** In the frame's viewport. */
  rect: { x: number; y: number; width: number; height: number };
  attrs: Record<string, string>;
  /** As computed, for each of `REPORTED_STYLES`. */
  styles: Record<string, string>;
  /** The element's own declarations. */
  inline: Record<string, string>;
  /** From the outermost ancestor to the element itself. */
  path: { id: ElementAddress; tag: string; label: string }[];
}

/** A change that the page shows and its file doesn't have yet. Only what differs is in it. */
export interface DesignEdit {
  nodeId: ElementAddress;
  tag: string;
  /** The element's fingerprint in the file; null to not compare it. */
  originalText: string | null;
  /** The whole style attribute. */
  style?: string;
  text?: string;
  /** An empty value removes the attribute. */
  attrs?: Record<string, string>;
}

export type CanvasMode = 'pan' | 'use' | 'inspect' | 'connect' | 'draw' | 'note';

export interface ElementPatch {
  /** An empty value removes the property. */
  styles?: Record<string, string>;
  text?: string;
  /** An empty value removes the attribute. */
  attrs?: Record<string, string>;
}

/** Where somebody points, in terms that lead an agent to the code. */
export interface PointedElement {
  /** `file:line:column`, when the app's development build says so. */
  src: string | null;
  /** The same within the script that the server sends, when the build says no more. */
  built: string | null;
  component: string | null;
  /** CSS path. */
  selector: string;
  tag: string;
  text: string;
  rect: InspectedNode['rect'];
}

export type FromFrame = { nonce: string } & (
  | {
      type: 'bm-inspect:ready';
      title: string;
      tree: LayerNode;
      /** The page has more elements than the tree. */
      truncated: boolean;
      size: { width: number; height: number };
      /** Of the file that the page was read from. */
      outline: PageOutline;
    }
  /** `again` is what the board had selected before the page was loaded anew. */
  | { type: 'bm-inspect:select'; node: InspectedNode; again?: true }
  | { type: 'bm-inspect:patched'; before: InspectedNode; node: InspectedNode }
  /** `asked` is the question's own number. */
  | { type: 'bm-inspect:edits'; edits: DesignEdit[]; asked?: number }
  | { type: 'bm-inspect:reset-done' }
  /** Sent along with every selection. */
  | ({ type: 'bm-canvas:select' } & PointedElement)
  | { type: 'bm-flow:ready'; path: string }
  | { type: 'bm-flow:navigate'; path: string; search: string; hash: string }
);

export type ToFrame = { nonce: string } /** Elements are selected while the mode is "inspect". */ & (
  | { type: 'bm-inspect:mode'; mode: CanvasMode }
  /** Selects an element as if it had been clicked. */
  | { type: 'bm-inspect:pick'; nodeId: ElementAddress; again?: true }
  | ({ type: 'bm-inspect:patch'; nodeId: ElementAddress } & ElementPatch)
  /** Asks for all changes since the last save. */
  | { type: 'bm-inspect:collect'; asked?: number }
  | { type: 'bm-inspect:saved'; nodeIds: ElementAddress[] }
  /** Takes all changes since the last save back. */
  | { type: 'bm-inspect:reset' }
  /** Nothing else shows where the link leads: the frame follows it. */
  | { type: 'bm-flow:unhandled'; href: string }
);

/** A curated list: a page's full computed style has several hundred properties. */
export const REPORTED_STYLES: readonly string[] = [
  'display',
  'flex-direction',
  'align-items',
  'justify-content',
  'gap',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'margin-top',
  'margin-right',
  'margin-bottom',
  'margin-left',
  'width',
  'height',
  'max-width',
  'min-width',
  'position',
  'top',
  'right',
  'bottom',
  'left',
  'z-index',
  'font-family',
  'font-size',
  'font-weight',
  'font-style',
  'line-height',
  'letter-spacing',
  'text-align',
  'text-transform',
  'text-decoration-line',
  'color',
  'background-color',
  'background-image',
  'border-radius',
  'border-top-width',
  'border-top-style',
  'border-top-color',
  'opacity',
  'overflow',
  'box-shadow',
  'filter',
  'transform',
];

/**
 * The fingerprint by which an element is known again in its file, made of the text that stands directly in it. The
 * inspector makes it the same way.
 */
export const fingerprintOf = (ownText: string): string => ownText.replace(/\s+/g, ' ').trim().slice(0, 200);
