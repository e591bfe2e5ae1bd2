import { relay, relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** A project's development plans, which group its tasks into phases. The cloud keeps them. */
export const projectGoalRoutes = routes({
  'GET /project-goals': relayed('projectId'),
  'POST /project-goals': relayed('projectId'),
  'GET /project-goals/active': relayed('limit'),
  'GET /project-goals/:goalId': relayed(),
  'PATCH /project-goals/:goalId': relayed(),
  'GET /project-goals/:goalId/evidence': relayed(),
  'POST /project-goals/:goalId/criteria/:criterionId': relayed(),
  // Whatever else stands below a plan means the plan itself.
  'GET /project-goals/:goalId/*': (call) => relay(call, { path: pathOf(call) }),
  'PATCH /project-goals/:goalId/*': (call) => relay(call, { path: pathOf(call) }),
});

const pathOf = ({ goalId }: Call<'goalId'>) => upstreamPath('project-goals', goalId);
