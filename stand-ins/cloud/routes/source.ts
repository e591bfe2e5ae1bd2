/*
 * Reads and writes the code of one app or agent workspace, chosen by the query. Both handlers
 * settle the target through `repositoryOf`; a write also records a version row for the new head.
 */
import { prepareRepository } from '@/stand-ins/cloud/apps';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import { created } from '@/stand-ins/cloud/reply';
import { WORKING_BRANCH } from '@/stand-ins/cloud/repositories';
import type { CloudRoutes } from '@/stand-ins/cloud/router';

/** The server's copy of each app's code. */

const BUNDLE_LIMIT = 100 * 1024 * 1024;

/** The app or agent workspace that is meant. A request that names neither would hit the primary app. */
function repositoryOf(call: CloudCall): { kind: 'app' | 'hosted_agent'; id: string } {
  const [app, agent] = [call.asked('webAppId'), call.asked('agentId')];
  // The two negations are equal when both names are given or neither is, and both cases are
  // refused. An empty name counts as not given.
  if (!app === !agent)
    throw badRequest('Name the app or the agent whose code is meant, and only one of them.');
  const kind = app ? 'app' : 'hosted_agent';
  const { id } = call.needBelow(kind, call.project, (app ?? agent)!) as { id: string };
  return { kind, id };
}

function read(call: CloudCall) {
  const { kind, id } = repositoryOf(call);
  const { repositories, store } = call.cloud;
  // A repository that a stopped server left unmade is taken up by its next reader.
  if (!repositories.isReady(id)) {
    // Only an app can be prepared on reading. An agent workspace that is not ready is answered as
    // a missing branch.
    if (kind !== 'app') throw notFound('branch');
    prepareRepository(call.cloud, store.get('app', id)!);
  }
  return repositories.read(id, call.asked('branch'));
}

async function write(call: CloudCall) {
  const { kind, id } = repositoryOf(call);
  const { repositories, store } = call.cloud;
  const branch = call.asked('branch') ?? WORKING_BRANCH;
  // Awaited first, because the write needs a repository to go into.
  await repositories.prepare(id, {});
  // `baseSha` is lowercased so that the same hash in capitals does not count as a different one.
  const { ref, head } = await repositories.write(
    id,
    branch,
    call.bytes,
    call.asked('baseSha')?.toLowerCase(),
  );
  // Recorded only once the write has succeeded, with the head it returned, so a failed write
  // leaves no version behind.
  const version = store.insert('version', id, {
    ref,
    head,
    branch,
    message: await repositories.messageOf(id, head),
    owner_kind: kind,
  });
  const { message, created_at: createdAt } = version;
  return created({ ref, branch, version: { ref, branch, message, createdAt } });
}

export const cloudSourceRoutes: CloudRoutes = {
  'GET /projects/:project/source': read,
  'POST /projects/:project/source': { takes: 'bytes', limit: BUNDLE_LIMIT, answer: write },
};
