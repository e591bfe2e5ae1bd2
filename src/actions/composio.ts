import { pageActions } from './page-actions';
import type * as server from './server/composio';

export const {
  getAllUserConnections,
  getConnectedAccount,
  checkComposioCredentialForToolkit,
  getAuthConfigByToolkitSlug,
  getToolkitInitiationFields,
  authorizeComposioToolkit,
  reauthorizeComposioToolkit,
  finishReauthorization,
  deleteComposioConnectedAccount,
  getAllComposioToolsForToolkit,
  getToolkitEvents,
  getRawToolsByToolSlug,
  executeComposioTool,
} = pageActions<typeof server>('composio');
