import { relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { guarded, routes } from '@/quarn/daemon/server/route';
import type { Call, Routes } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';

/** A project's development plans, which group its tasks into phases. The cloud keeps them. */
export const projectGoalRoutes: Routes = {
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
  }),
};

function passGoal(call: Call<'goalId'>): Promise<boolean> {
  return passScope(call, () => call.upstream.call({ path: upstreamPath('project-goals', call.goalId) }));
}
