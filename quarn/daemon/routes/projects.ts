import type { GatedActionId } from '@/common/daemon/gated-actions.pure';
import { passGate } from '@/quarn/daemon/server/approvals';
import { filterProjectsForScope, scopeOrg } from '@/quarn/daemon/server/project-scope.pure';
import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { placeOf } from './question-place';
import { refuseAgent } from './record-scope';

/** What of a project the cloud answers by itself: the paths below it, "*" for any one part. */
const RELAYED: Record<string, readonly string[]> = {
  GET: [
    '',
    'auth',
    'auth/mode',
    'auth/oauth-providers',
    'auth/sessions',
    'auth/users',
    'databases',
    'deployments/latest',
    'neon-backend/status',
    'neon-functions',
    'neon-storage/buckets',
    'neon-storage/buckets/*/objects',
    'storage',
    'storage/hierarchy',
    'storage/stats',
    'versions',
    'web-apps/*/pages',
    'web-apps/*/web-info',
  ],
  POST: [
    'auth/oauth-providers',
    'auth/transfer-ownership',
    'auth/users',
    'auth/users/*/password',
    'auth/users/*/revoke-sessions',
    'databases',
    'storage',
    'storage/upload',
  ],
  PATCH: ['auth', 'neon-backend/toggle', 'storage/object'],
  DELETE: [
    'auth/oauth-providers/*',
    'auth/sessions/*',
    'auth/users/*',
    'neon-functions/*',
    'neon-storage/buckets/*',
    'neon-storage/buckets/*/objects',
    'storage/object',
  ],
};

/** The deletions that the owner is asked about, with what they say is deleted. */
const GATED_DELETIONS: Record<string, [action: GatedActionId, what: string]> = {
  'neon-functions/*': ['neon.function.delete', 'the function'],
  'neon-storage/buckets/*': ['neon.bucket.delete', 'the storage bucket'],
  'neon-storage/buckets/*/objects': ['neon.object.delete', 'a stored file of the bucket'],
};

/** A file of 8 MiB as Base64, with its name and folder. */
const MAX_UPLOAD_CHARS = 12 * 1024 * 1024;

/**
 * The account's projects, and whatever of one project no other family answers. It stands last: a path below
 * a project that isn't listed above doesn't exist.
 */
export const handleProjects: RouteHandler = async (request, response, context) => {
  const [family, projectId, ...rest] = context.segments;
  if (family !== 'projects') return false;
  if (!projectId) return context.method === 'GET' && listProjects(response, context);

  const path = RELAYED[context.method]?.find((pattern) => matches(pattern, rest));
  if (path === undefined) {
    sendError(response, 'bad_request', `Unknown route: /v1/${context.segments.join('/')}`, 404);
    return true;
  }
  if (path === 'auth/transfer-ownership' && !context.internal)
    return refuseAgent(response, 'hand the accounts over');
  const gate = context.method === 'DELETE' ? GATED_DELETIONS[path] : undefined;
  if (gate) {
    const [action, what] = gate;
    const name = rest[path.split('/').indexOf('*')];
    const details = pickQuery(context.query, 'key');
    const where = placeOf(context, projectId);
    const summary = `Delete ${what} "${name}" of this project`;
    if (!(await passGate(response, context, { action, projectId, summary, details, where }))) return true;
  }
  // The pages of an app are answered outside the daemon's part of the cloud API.
  const absolute = path === 'web-apps/*/pages';
  return relay(request, response, context, { query: pickQuery(context.query), absolute });
};

handleProjects.maxBodyChars = (method, [family, , area, action]) =>
  method === 'POST' && family === 'projects' && area === 'storage' && action === 'upload'
    ? MAX_UPLOAD_CHARS
    : undefined;

/** The pages see the whole account, a shell the organization it stands in. */
async function listProjects(
  response: Parameters<RouteHandler>[1],
  { upstream, query, scope, orgOf }: RouteContext,
): Promise<true> {
  const result = await upstream.call({ path: '/projects', query: pickQuery(query) });
  if (result.ok && Array.isArray(result.data)) {
    const data = filterProjectsForScope(scope, result.data, await scopeOrg(scope, orgOf));
    relayUpstream(response, { ...result, data });
  } else {
    relayUpstream(response, result);
  }
  return true;
}

function matches(pattern: string, parts: readonly string[]): boolean {
  const expected = pattern === '' ? [] : pattern.split('/');
  return expected.length === parts.length && expected.every((part, i) => part === '*' || part === parts[i]);
}
