import type { GatedActionId } from '@/common/daemon/gated-actions.pure';
import { passGate } from '@/quarn/daemon/server/approvals';
import { filterProjectsForScope, scopeOrg } from '@/quarn/daemon/server/project-scope.pure';
import { pickQuery, relay, relayed } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Answer, Call } from '@/quarn/daemon/server/types';
import { placeOfQuestion } from './question-place';

/** A file of 8 MiB as Base64, with its name and folder. */
const MAX_UPLOAD_CHARS = 12 * 1024 * 1024;

/** The account's projects, and what of one the cloud answers by itself. */
export const projectRoutes = routes({
  'GET /projects': listProjects,
  'GET /projects/:projectId': relayed('*'),
  'GET /projects/:projectId/versions': relayed('*'),
  'GET /projects/:projectId/databases': relayed('*'),
  'POST /projects/:projectId/databases': relayed('*'),
  'GET /projects/:projectId/web-apps/:appId/web-info': relayed('*'),
  // Outside the daemon's part of the cloud API.
  'GET /projects/:projectId/web-apps/:appId/pages': (call) =>
    relay(call, { query: pickQuery(call.query), absolute: true }),

  'GET /projects/:projectId/auth': relayed('*'),
  'PATCH /projects/:projectId/auth': relayed('*'),
  'GET /projects/:projectId/auth/mode': relayed('*'),
  'GET /projects/:projectId/auth/oauth-providers': relayed('*'),
  'POST /projects/:projectId/auth/oauth-providers': relayed('*'),
  'DELETE /projects/:projectId/auth/oauth-providers/:provider': relayed('*'),
  'GET /projects/:projectId/auth/sessions': relayed('*'),
  'DELETE /projects/:projectId/auth/sessions/:sessionId': relayed('*'),
  'POST /projects/:projectId/auth/transfer-ownership': {
    ownerOnly: 'hand the accounts over',
    answer: relayed('*'),
  },
  'GET /projects/:projectId/auth/users': relayed('*'),
  'POST /projects/:projectId/auth/users': relayed('*'),
  'DELETE /projects/:projectId/auth/users/:userId': relayed('*'),
  'POST /projects/:projectId/auth/users/:userId/password': relayed('*'),
  'POST /projects/:projectId/auth/users/:userId/revoke-sessions': relayed('*'),

  'GET /projects/:projectId/storage': relayed('*'),
  'POST /projects/:projectId/storage': relayed('*'),
  'GET /projects/:projectId/storage/hierarchy': relayed('*'),
  'GET /projects/:projectId/storage/stats': relayed('*'),
  'POST /projects/:projectId/storage/upload': { limit: MAX_UPLOAD_CHARS, answer: relayed('*') },
  'PATCH /projects/:projectId/storage/object': relayed('*'),
  'DELETE /projects/:projectId/storage/object': relayed('*'),

  'GET /projects/:projectId/neon-backend/status': relayed('*'),
  'PATCH /projects/:projectId/neon-backend/toggle': relayed('*'),
  'GET /projects/:projectId/neon-functions': relayed('*'),
  'DELETE /projects/:projectId/neon-functions/:name': deleting('neon.function.delete', 'the function'),
  'GET /projects/:projectId/neon-storage/buckets': relayed('*'),
  'DELETE /projects/:projectId/neon-storage/buckets/:name': deleting(
    'neon.bucket.delete',
    'the storage bucket',
  ),
  'GET /projects/:projectId/neon-storage/buckets/:name/objects': relayed('*'),
  'DELETE /projects/:projectId/neon-storage/buckets/:name/objects': deleting(
    'neon.object.delete',
    'a stored file of the bucket',
  ),
});

/** The pages see the whole account, a shell the organization it stands in. */
async function listProjects({ response, upstream, query, scope, orgOf }: Call): Promise<void> {
  const result = await upstream.call({ path: '/projects', query: pickQuery(query) });
  if (!result.ok || !Array.isArray(result.data)) return relayUpstream(response, result);
  const data = filterProjectsForScope(scope, result.data, await scopeOrg(scope, orgOf));
  relayUpstream(response, { ...result, data });
}

/** A deletion that the owner is asked about first. */
function deleting(action: GatedActionId, what: string): Answer<'projectId' | 'name'> {
  return async (call) => {
    const { query, projectId, name } = call;
    const question = {
      action,
      projectId,
      summary: `Delete ${what} "${name}" of this project`,
      details: pickQuery(query, 'key'),
      where: placeOfQuestion(call, projectId),
    };
    if (await passGate(call, question)) await relay(call, { query: pickQuery(query) });
  };
}
