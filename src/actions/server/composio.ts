import { authConfigKey, normalizeToolkitName } from '@/common/connections/toolkits.pure';
import { CloudError, unlessMissing } from '@/src/actions/cloud-error';
import { cloudRequest, segment } from './core-api';

/** Connections to other companies' apps. A project's accounts are kept under the project's id. */
export interface ConnectedAccount {
  id: string;
  /** "ACTIVE" once it can be used. */
  status: string;
  toolkit?: { slug: string };
  appUniqueId?: string;
  isDisabled?: boolean;
  createdAt?: string;
  updatedAt?: string;
}

export interface ToolParameter {
  type?: string;
  description?: string;
  enum?: unknown[];
  default?: unknown;
}

/** Something that can be done in a connected app. */
export interface ComposioTool {
  function: {
    /** The app's name comes first: "GMAIL_SEND_EMAIL". */
    name: string;
    description?: string;
    parameters?: { properties?: Record<string, ToolParameter>; required?: string[] };
  };
}

export interface AuthConfig {
  id: string;
  authScheme: string;
  toolkit: { slug: string };
}

const ROOT = '/proxy/composio';
const ACCOUNTS = `${ROOT}/connected-accounts`;

interface ToolkitOfProject {
  projectId: string;
  toolkit: string;
}

export async function getBrimletConfig(key: string): Promise<string> {
  const { value } = (await cloudRequest<{ value?: string } | null>(`/brimlet-config/${segment(key)}`)) ?? {};
  if (!value) throw new CloudError(`Config ${key} not found`, 404);
  return value;
}

async function authConfig(slug: string): Promise<AuthConfig> {
  const id = await getBrimletConfig(`COMPOSIO_${slug}_AUTH_CONFIG_ID`).catch(unlessMissing);
  if (!id) {
    throw new CloudError(
      `No auth config found for toolkit slug ${slug}. Please create an auth config in the Composio dashboard first.`,
      404,
    );
  }
  return cloudRequest(`${ROOT}/auth-configs/${segment(id)}`);
}

export async function getAllUserConnections(projectId: string): Promise<ConnectedAccount[]> {
  const query = { userIds: projectId };
  return (await cloudRequest<{ items: ConnectedAccount[] }>(ACCOUNTS, { query })).items;
}

export function getConnectedAccount(connectionId: string): Promise<ConnectedAccount> {
  return cloudRequest(`${ACCOUNTS}/${segment(connectionId)}`);
}

async function accountsOf({ projectId, toolkit }: ToolkitOfProject): Promise<ConnectedAccount[]> {
  const slug = authConfigKey(toolkit).toLowerCase();
  const accounts = await getAllUserConnections(projectId);
  return accounts.filter((account) => account.toolkit?.slug.toLowerCase() === slug);
}

export async function checkComposioCredentialForToolkit(target: ToolkitOfProject): Promise<{
  hasCredentials: boolean;
  connections: ConnectedAccount[];
  connectedAccountId?: string;
}> {
  try {
    const connections = await accountsOf(target);
    for (const { id } of connections) {
      const account = await getConnectedAccount(id);
      if (account.status === 'ACTIVE') return { hasCredentials: true, connections, connectedAccountId: id };
    }
    return { hasCredentials: false, connections, connectedAccountId: '' };
  } catch {
    return { hasCredentials: false, connections: [] };
  }
}

export async function getAuthConfigByToolkitSlug(slug: string): Promise<AuthConfig | null> {
  return authConfig(slug).catch(unlessMissing);
}

export function getToolkitInitiationFields(
  toolkit: string,
  authScheme: string,
): Promise<
  {
    name: string;
    displayName: string;
    description?: string;
    type: 'password' | 'string';
    required: boolean;
  }[]
> {
  return cloudRequest(`${ROOT}/toolkits/initiation-fields`, { query: { toolkit, authScheme } });
}

interface Started {
  id: string;
  /** Where the user agrees; absent when nothing is left to agree to. */
  redirectUrl?: string;
}

async function startConnection({
  projectId,
  toolkit,
  credentials,
  callbackUrl,
}: ToolkitOfProject & { credentials?: Record<string, string>; callbackUrl?: string }): Promise<Started> {
  const { id, authScheme } = await authConfig(authConfigKey(toolkit));
  const body = { userId: projectId, authConfigId: id, authScheme, credentials, callbackUrl };
  return cloudRequest(`${ACCOUNTS}/initiate`, { method: 'POST', body });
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
  const replaces = request.connectionId
    ? [request.connectionId]
    : (await accountsOf(request)).map(({ id }) => id);
  const { id: connectionId, redirectUrl } = await startConnection(request);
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
    if (id === connectionId) continue;
    // Its owner may have removed one meanwhile.
    await deleteComposioConnectedAccount({ connectionId: id }).catch((error) => {
      if (error.status !== 404) throw error;
    });
  }
  return true;
}

export async function deleteComposioConnectedAccount({
  connectionId,
}: {
  connectionId: string;
}): Promise<unknown> {
  return cloudRequest(`${ACCOUNTS}/${segment(connectionId)}`, { method: 'DELETE' });
}

/** What agents can do in an app. */
export function getAllComposioToolsForToolkit(toolkit: string, projectId?: string): Promise<ComposioTool[]> {
  const toolkits = normalizeToolkitName(toolkit.toUpperCase()).toLowerCase();
  return cloudRequest(`${ROOT}/tools`, {
    query: { projectId: projectId || 'default', toolkits, limit: '100' },
  });
}

/** Something that happens in a connected app and can start a workflow. */
export interface ToolkitEvent {
  slug?: string;
  enum?: string;
  name: string;
  display_name?: string;
  config?: {
    properties?: Record<
      string,
      { type?: string; description?: string; enum?: unknown[]; nullable?: boolean }
    >;
  };
}

export function getToolkitEvents(toolkit: string): Promise<ToolkitEvent[]> {
  return cloudRequest(`${ROOT}/triggers`, {
    query: { toolkit: normalizeToolkitName(toolkit.toUpperCase()) },
  });
}

export function getRawToolsByToolSlug(
  toolSlug: string,
): Promise<{ toolkit?: { slug?: string }; availableVersions?: string[] }> {
  return cloudRequest(`${ROOT}/tools/${segment(toolSlug)}`);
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
  return cloudRequest(`${ROOT}/tools/${segment(toolSlug)}/execute`, { method: 'POST', body });
}
