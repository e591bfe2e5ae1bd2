/*
 * Connects a project to outside apps through the backend's Composio proxy: it starts connections,
 * looks up and removes connected accounts, and lists or runs an app's tools. Requests go through
 * `cloudRequest`, so a failed one arrives as a `CloudError`. The project id is sent as the user
 * id, which is how accounts are told apart by project. Starting a connection first needs the
 * toolkit's auth config, whose id is kept as a setting. Replacing an account takes two steps: the
 * new connection is started first, and the old accounts go only once the new one reads `ACTIVE`.
 */
import { authConfigKey, normalizeToolkitName } from '@/common/connections/toolkits.pure';
import {
  ActionVersions,
  AuthConfig,
  ComposioTool,
  ConnectedAccount,
  ConnectedAccounts,
  CredentialField,
  StartedConnection,
  ToolkitEvent,
} from '@/common/records/connection';
import { listOf, orNull, record, shaped, text } from '@/common/records/schema';
import { CloudError, unlessMissing } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment } from './core-api';

/** Connections to other companies' apps. A project's accounts are kept under the project's id. */
const ROOT = '/proxy/composio';
const ACCOUNTS = `${ROOT}/connected-accounts`;

const Setting = orNull(record({ value: text() }));
/**
 * Each tool arrives wrapped as `{ function: tool }`. The wrapper is taken off here, so callers get
 * a plain list of tools.
 */
const ACTIONS = listOf(shaped(record({ function: ComposioTool }), ({ function: action }) => action));

interface ToolkitOfProject {
  projectId: string;
  toolkit: string;
}

export async function getBrimletConfig(key: string): Promise<string> {
  const setting = await cloudRequest(`/brimlet-config/${pathSegment(key)}`, { reads: Setting });
  // An empty value counts as missing too, so callers never get an empty string as a config.
  if (!setting?.value) throw new CloudError(`Config ${key} not found`, 404);
  return setting.value;
}

async function authConfig(slug: string): Promise<AuthConfig> {
  // The slug goes into the key unchanged, case included: `GMAIL` asks for
  // `COMPOSIO_GMAIL_AUTH_CONFIG_ID`, while `gmail` would ask for another key.
  const id = await getBrimletConfig(`COMPOSIO_${slug}_AUTH_CONFIG_ID`).catch(unlessMissing);
  if (!id) {
    throw new CloudError(
      `No auth config found for toolkit slug ${slug}. Please create an auth config in the Composio dashboard first.`,
      404,
    );
  }
  return cloudRequest(`${ROOT}/auth-configs/${pathSegment(id)}`, { reads: AuthConfig });
}

export async function getAllUserConnections(projectId: string): Promise<ConnectedAccount[]> {
  const query = { userIds: projectId };
  return (await cloudRequest(ACCOUNTS, { reads: ConnectedAccounts, query })).items;
}

export function getConnectedAccount(connectionId: string): Promise<ConnectedAccount> {
  return cloudRequest(`${ACCOUNTS}/${pathSegment(connectionId)}`, { reads: ConnectedAccount });
}

async function accountsOf({ projectId, toolkit }: ToolkitOfProject): Promise<ConnectedAccount[]> {
  // Both sides are lowercased, so case doesn't matter in the comparison. The request names only
  // the project, so picking out one toolkit's accounts happens here, after all the listed ones
  // have arrived.
  const slug = authConfigKey(toolkit).toLowerCase();
  const accounts = await getAllUserConnections(projectId);
  return accounts.filter((account) => account.toolkit.toLowerCase() === slug);
}

export async function checkComposioCredentialForToolkit(target: ToolkitOfProject): Promise<{
  hasCredentials: boolean;
  connections: ConnectedAccount[];
  connectedAccountId?: string;
}> {
  try {
    const connections = await accountsOf(target);
    // Each account is read again by its id, one at a time, and the first `ACTIVE` one ends the
    // search. With three accounts of which the second is active, two are read and the third is
    // not. `connections` still holds all three.
    for (const { id } of connections) {
      const account = await getConnectedAccount(id);
      if (account.status === 'ACTIVE') return { hasCredentials: true, connections, connectedAccountId: id };
    }
    return { hasCredentials: false, connections, connectedAccountId: '' };
  } catch {
    // A failed request also answers `false`, with an empty list. A caller can't tell it from a
    // toolkit without accounts by these two fields.
    return { hasCredentials: false, connections: [] };
  }
}

export async function getAuthConfigByToolkitSlug(slug: string): Promise<AuthConfig | null> {
  return authConfig(slug).catch(unlessMissing);
}

export function getToolkitInitiationFields(toolkit: string, authScheme: string): Promise<CredentialField[]> {
  return cloudRequest(`${ROOT}/toolkits/initiation-fields`, {
    reads: listOf(CredentialField),
    query: { toolkit, authScheme },
  });
}

async function startConnection({
  projectId,
  toolkit,
  credentials,
  callbackUrl,
}: ToolkitOfProject & {
  credentials?: Record<string, string>;
  callbackUrl?: string;
}): Promise<StartedConnection> {
  // This comes first because the config gives both the id and the scheme for the request. If the
  // toolkit has none, `authConfig` throws and nothing is started.
  const { id, authScheme } = await authConfig(authConfigKey(toolkit));
  // `credentials` and `callbackUrl` drop out of the JSON when they are undefined.
  const body = { userId: projectId, authConfigId: id, authScheme, credentials, callbackUrl };
  return cloudRequest(`${ACCOUNTS}/initiate`, { reads: StartedConnection, method: 'POST', body });
}

export async function authorizeComposioToolkit(
  request: ToolkitOfProject & { credentials?: Record<string, string>; callbackUrl?: string },
): Promise<{ redirectUrl?: string; connectionId: string }> {
  const { id, redirectUrl } = await startConnection(request);
  return { redirectUrl, connectionId: id };
}

/**
 * Connects an app anew, in place of one account or, unless that is named, of all it has. They go on working until the new
 * one does: the page calls `finishReauthorization` with `replaces` while the user agrees in the browser.
 */
export async function reauthorizeComposioToolkit(
  request: ToolkitOfProject & { credentials?: Record<string, string>; connectionId?: string },
): Promise<{ redirectUrl?: string; connectionId: string; replaces: string[] }> {
  // Gathered before the new connection starts, so that the list holds the accounts that were there
  // before it.
  const replaces = request.connectionId
    ? [request.connectionId]
    : (await accountsOf(request)).map(({ id }) => id);
  const { id: connectionId, redirectUrl } = await startConnection(request);
  // Without a redirect there is no step in the browser to wait for, so the swap is tried at once.
  // If the new account isn't `ACTIVE` yet, nothing is removed and the old ones stay.
  if (!redirectUrl) await finishReauthorization({ connectionId, replaces });
  return { redirectUrl, connectionId, replaces };
}

/** Removes the accounts that a new one replaces, once it is active. Answers whether it is. */
export async function finishReauthorization({
  connectionId,
  replaces,
}: {
  connectionId: string;
  replaces: string[];
}): Promise<boolean> {
  const { status } = await getConnectedAccount(connectionId);
  if (status !== 'ACTIVE') return false;
  for (const id of replaces) {
    // Skipping the new account's own id keeps the swap from removing the connection it was made
    // for. A deletion that fails stops the loop and throws; calling again with the same list is
    // fine, since accounts that are already gone count as removed.
    if (id !== connectionId) await deleteComposioConnectedAccount({ connectionId: id });
  }
  return true;
}

export async function deleteComposioConnectedAccount({
  connectionId,
}: {
  connectionId: string;
}): Promise<unknown> {
  // No `reads` is given, so `cloudRequest` answers null instead of throwing when the account is
  // already gone (404).
  return cloudRequest(`${ACCOUNTS}/${pathSegment(connectionId)}`, { method: 'DELETE' });
}

/** What agents can do in an app. */
export function getAllComposioToolsForToolkit(toolkit: string, projectId?: string): Promise<ComposioTool[]> {
  const toolkits = normalizeToolkitName(toolkit.toUpperCase()).toLowerCase();
  // One request with a limit of 100; no further page is asked for. Without a project, `default`
  // stands in for its id.
  return cloudRequest(`${ROOT}/tools`, {
    reads: ACTIONS,
    query: { projectId: projectId || 'default', toolkits, limit: '100' },
  });
}

export function getToolkitEvents(toolkit: string): Promise<ToolkitEvent[]> {
  return cloudRequest(`${ROOT}/triggers`, {
    reads: listOf(ToolkitEvent),
    query: { toolkit: normalizeToolkitName(toolkit.toUpperCase()) },
  });
}

export function getRawToolsByToolSlug(toolSlug: string): Promise<ActionVersions> {
  return cloudRequest(`${ROOT}/tools/${pathSegment(toolSlug)}`, { reads: ActionVersions });
}

/** Does it for real, in the project's account. */
export function executeComposioTool({
  projectId,
  toolSlug,
  payload,
  toolkitSlug,
  toolkitVersion,
}: {
  projectId: string;
  toolSlug: string;
  payload: Record<string, unknown>;
  toolkitSlug: string;
  toolkitVersion: string;
}): Promise<unknown> {
  const body = { userId: projectId, arguments: payload, toolkitSlug, toolkitVersion };
  // Waiting ends after the 60 seconds that `cloudRequest` allows by default. A timeout therefore
  // doesn't tell whether the tool ran, and repeating the call may do the work twice.
  return cloudRequest(`${ROOT}/tools/${pathSegment(toolSlug)}/execute`, { method: 'POST', body });
}
