import { recordOf } from '@/common/daemon/json.pure';
import { Goal } from '@/common/records/goal';
import { listOf } from '@/common/records/schema';
import { artifactsNow } from '@/quarn/daemon/runs/artifacts-now';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { pickQuery, relay, relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** A project's development plans, which group its tasks into phases. The cloud keeps them. */
export const projectGoalRoutes = routes({
  'GET /project-goals': (call) => relay(call, { query: inProject(call) }),
  'POST /project-goals': (call) =>
    relay(call, {
      body: (sent: unknown) => ({ ...inProject(call), ...recordOf(sent) }),
      stands: { query: inProject(call) },
    }),
  'GET /project-goals/active': listActive,
  'GET /project-goals/:goalId': relayed(),
  'PATCH /project-goals/:goalId': relayed(),
  'GET /project-goals/:goalId/evidence': (call) => relay(call, { told: evidenceNow }),
  'POST /project-goals/:goalId/criteria/:criterionId': relayed(),
  // Whatever else stands below a plan means the plan itself.
  'GET /project-goals/:goalId/*': (call) => relay(call, { path: pathOf(call) }),
  'PATCH /project-goals/:goalId/*': (call) => relay(call, { path: pathOf(call) }),
});

const pathOf = ({ goalId }: Call<'goalId'>) => upstreamPath('project-goals', goalId);

/** Each part of a goal names what was made for it. */
async function evidenceNow(data: unknown): Promise<unknown> {
  const parts = Object.entries(recordOf(data)).map(async ([name, part]) => {
    const work = recordOf(part);
    return [name, { ...work, artifacts: await artifactsNow(work.artifacts) }];
  });
  return Object.fromEntries(await Promise.all(parts));
}

/** Whoever names no project means their own, not the one this computer is linked to. */
const inProject = (call: Call) => ({ projectId: ownProject(call), ...pickQuery(call.query, 'projectId') });

/** What is worked for in any project; an agent or a shell hears of its own. */
async function listActive(call: Call<'GET /project-goals/active'>): Promise<void> {
  const { response, upstream, query } = call;
  const asked = pickQuery(query, 'limit');
  const answer = await upstream.call({ path: '/project-goals/active', query: asked, reads: listOf(Goal) });
  const own = ownProject(call);
  const data = answer.data?.filter(({ project_id }) => !own || project_id === own);
  relayUpstream(response, { ...answer, data });
}
