import { isRecord } from '@/common/daemon/json.pure';
import type { Area, ScreenPoint } from './desktop-types';

/** An element of a Windows window as UI Automation tells it, with those inside it. */
export interface UiaTreeNode {
  /** "w" and its number, counted from the top. */
  ref: string;
  name: string;
  controlType: string;
  bounds: Area;
  children?: UiaTreeNode[];
}

export type UiaElement = Omit<UiaTreeNode, 'children'>;

/** All elements that take up room, each before those inside it. */
export function flattenUIATree(root: UiaTreeNode | undefined): UiaElement[] {
  if (!root) return [];
  const { children = [], ref, name, controlType, bounds } = root;
  const own = bounds.width > 0 && bounds.height > 0 ? [{ ref, name, controlType, bounds }] : [];
  return [...own, ...children.flatMap(flattenUIATree)];
}

/**
 * The middle of an element that an agent has seen. Numbers are counted anew each time, so what has that number now counts
 * only when it still is what the agent saw: "Save" may have become "Delete everything".
 */
export function findUIAElementByRef(
  root: UiaTreeNode | undefined,
  ref: string,
  seen: readonly UiaElement[],
): ScreenPoint | undefined {
  const hasRef = (element: UiaElement) => element.ref === ref;
  const [before, found] = [seen.find(hasRef), flattenUIATree(root).find(hasRef)];
  if (!found || before?.name !== found.name || before.controlType !== found.controlType) return undefined;
  const { x, y, width, height } = found.bounds;
  return { x: x + Math.round(width / 2), y: y + Math.round(height / 2) };
}

/** Whether the script has printed a tree. */
export const isUiaTree = (value: unknown): value is UiaTreeNode => isRecord(value) && isRecord(value.bounds);
