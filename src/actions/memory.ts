/*
 * Gives pages two searches that announce nothing, and one write after which readers of notes load
 * again.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('memory');

export const searchMemories = looks('searchMemories');
export const searchDocuments = looks('searchDocuments');
export const addMemory = changes('addMemory', ['notes']);
