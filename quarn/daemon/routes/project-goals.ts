import { relay, relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { guarded, routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';

/** A project's development plans, which group its tasks into phases. The cloud keeps them. */
export const projectGoalRoutes = {
  ...routes({
    'GET /project-goals': relayed('projectId'),
    'POST /project-goals': relayed('projectId'),
    'GET /project-goals/active': relayed('limit'),
  }),
  ...guarded(passGoal, {
    'GET /project-goals/:goalId': relayed(),
    'PATCH /project-goals/:goalId': relayed(),
    'GET /project-goals/:goalId/evidence': relayed(),
    'POST /project-goals/:goalId/criteria/:criterionId': relayed(),
    // Whatever else stands below a plan means the plan itself.
    'GET /project-goals/:goalId/*': (call) => relay(call, { path: pathOf(call) }),
    'PATCH /project-goals/:goalId/*': (call) => relay(call, { path: pathOf(call) }),
  }),
};

const pathOf = ({ goalId }: Call<'goalId'>) => upstreamPath('project-goals', goalId);

function passGoal(call: Call<'goalId'>): Promise<boolean> {
  return passScope(call, () => call.upstream.call({ path: pathOf(call) }));
}
