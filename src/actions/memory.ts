import { pageActions } from './page-actions';
import type * as server from './server/memory';

export const { addMemory, searchMemories, searchDocuments } = pageActions<typeof server>('memory');
