export { buildFileTree, type FileTreeNode } from './build-file-tree.pure';
export { FileTreeView } from './file-tree-view';
