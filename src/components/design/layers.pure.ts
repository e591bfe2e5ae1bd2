import type { LayerNode } from '@/common/design/frame-messages';

export interface LayerRow {
  layer: LayerNode;
  depth: number;
  open: boolean;
}

const MOST_ROWS = 600;

/** The rows of the list: an element's own stand below it while it is open. */
export function layerRows(tree: LayerNode, expanded: ReadonlySet<string>): LayerRow[] {
  const rows: LayerRow[] = [];
  const list = (layer: LayerNode, depth: number) => {
    if (rows.length >= MOST_ROWS) return;
    const open = expanded.has(layer.id);
    rows.push({ layer, depth, open });
    if (open) for (const child of layer.children) list(child, depth + 1);
  };
  list(tree, 0);
  return rows;
}

/** The tree with another name for one element, which says something else now. */
export function relabelled(tree: LayerNode, id: string, label: string): LayerNode {
  if (tree.id === id) return { ...tree, label: label.slice(0, 60) || tree.tag };
  const isAbove = tree.id === '' || id.startsWith(`${tree.id}.`);
  return isAbove ? { ...tree, children: tree.children.map((child) => relabelled(child, id, label)) } : tree;
}

/** "1.0.3" stands in "1.0", in "1", and in the page itself. */
export function withAncestors(expanded: ReadonlySet<string>, id: string): ReadonlySet<string> {
  const steps = id === '' ? [] : id.split('.');
  const above = ['', ...steps.map((_, i) => steps.slice(0, i + 1).join('.'))];
  return above.every((one) => expanded.has(one)) ? expanded : new Set([...expanded, ...above]);
}
