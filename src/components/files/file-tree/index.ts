export { buildFileTree, type FileTreeNode } from './build-file-tree.pure';
