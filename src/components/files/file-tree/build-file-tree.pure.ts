/*
 * Nests a flat listing in one pass by looking up the parent path of each entry. A folder must come
 * before its contents: an entry whose parent hasn't been seen yet becomes a root.
 */
import type { FileTreeEntry } from '@/common/channels/files';

export interface FileTreeNode extends FileTreeEntry {
  children: FileTreeNode[];
}

/** A listing as a tree, in its order. */
export function buildFileTree(entries: readonly FileTreeEntry[]): FileTreeNode[] {
  const roots: FileTreeNode[] = [];
  const nodes = new Map<string, FileTreeNode>();
  for (const entry of entries) {
    const { relativePath } = entry;
    const node = { ...entry, children: [] };
    nodes.set(relativePath, node);
    const parent = nodes.get(relativePath.slice(0, relativePath.lastIndexOf('/')));
    // The test for a slash matters: for "ab", lastIndexOf gives -1 and the slice yields "a", so a
    // root entry could end up inside an unrelated folder "a".
    (relativePath.includes('/') && parent ? parent.children : roots).push(node);
  }
  return roots;
}
