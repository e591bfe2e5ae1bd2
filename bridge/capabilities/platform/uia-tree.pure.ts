import { isRecord } from '@/common/daemon/json.pure';
import type { Area, Point } from './desktop-types';

/** An element of a Windows window as UI Automation tells it, with those inside it. */
export interface UiaTreeNode {
  /** "w" and its number, counted from the top. */
  ref: string;
  name: string;
  controlType: string;
  bounds: Area;
  children?: UiaTreeNode[];
}

/** All elements that take up room, each before those inside it. */
export function flattenUIATree(root: UiaTreeNode | undefined): Omit<UiaTreeNode, 'children'>[] {
  if (!root) return [];
  const { children = [], ref, name, controlType, bounds } = root;
  const own = bounds.width > 0 && bounds.height > 0 ? [{ ref, name, controlType, bounds }] : [];
  return [...own, ...children.flatMap(flattenUIATree)];
}

/** The middle of an element. */
export function findUIAElementByRef(root: UiaTreeNode | undefined, ref: string): Point | undefined {
  const found = flattenUIATree(root).find((element) => element.ref === ref);
  if (!found) return undefined;
  const { x, y, width, height } = found.bounds;
  return { x: x + Math.round(width / 2), y: y + Math.round(height / 2) };
}

/** Whether the script has printed a tree. */
export const isUiaTree = (value: unknown): value is UiaTreeNode => isRecord(value) && isRecord(value.bounds);
