/*
 * Binds the Composio actions by name. Lookups and running a tool go through looks; what adds,
 * renews or removes a connection goes through changes and names 'connections'.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('composio');

/**
 * Keeps only the project of a larger input: { projectId: 'p1', other: 1 } gives { projectId: 'p1'
 * }. Both authorizing actions share it.
 */
const ofProject = ({ projectId }: { projectId: string }) => ({ projectId });

export const getAllUserConnections = looks('getAllUserConnections');
export const getConnectedAccount = looks('getConnectedAccount');
export const checkComposioCredentialForToolkit = looks('checkComposioCredentialForToolkit');
export const getAuthConfigByToolkitSlug = looks('getAuthConfigByToolkitSlug');
export const getToolkitInitiationFields = looks('getToolkitInitiationFields');
export const getAllComposioToolsForToolkit = looks('getAllComposioToolsForToolkit');
export const getToolkitEvents = looks('getToolkitEvents');
export const getRawToolsByToolSlug = looks('getRawToolsByToolSlug');
export const executeComposioTool = looks('executeComposioTool');
export const authorizeComposioToolkit = changes('authorizeComposioToolkit', ['connections'], ofProject);
export const reauthorizeComposioToolkit = changes('reauthorizeComposioToolkit', ['connections'], ofProject);
/**
 * Unlike the two authorizing actions, this one and the deletion hand over no project.
 */
export const finishReauthorization = changes('finishReauthorization', ['connections']);
export const deleteComposioConnectedAccount = changes('deleteComposioConnectedAccount', ['connections']);
