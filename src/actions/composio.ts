import { pageActions } from './page-actions';
import type * as server from './server/composio';

export type { AuthConfig, ConnectedAccount } from './server/composio';

export const {
  getBrimletConfig,
  getAllUserConnections,
  getConnectedAccount,
  checkComposioCredentialForToolkit,
  getAuthConfigByToolkitSlug,
  getToolkitInitiationFields,
  authorizeComposioToolkit,
  reauthorizeComposioToolkit,
  finishReauthorization,
  deleteComposioConnectedAccount,
} = pageActions<typeof server>('composio');
