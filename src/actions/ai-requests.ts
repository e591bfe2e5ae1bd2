import { pageActions } from './page-actions';
import type * as server from './server/ai-requests';

export const {
  getAiRequestsByTaskId,
  getAiRequestsByProjectId,
  getAiRequestById,
  respondToAiRequest,
  cancelAiRequest,
} = pageActions<typeof server>('ai-requests');
