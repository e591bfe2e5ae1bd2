import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { listAsks } from '@/quarn/daemon/runs/agent-asks';
import { ownRows } from '@/quarn/daemon/server/record-scope';
import { sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';

/** What runs on this computer, and who of it waits for the owner. What is asked stands where it is answered. */
export const activityRoutes = routes({
  'GET /activity': (call) => {
    const asks = listAsks({ all: true }).map(
      ({ id, runKey, taskId, conversationId, projectId, type, title, createdAt }) => ({
        id,
        runKey,
        taskId,
        conversationId,
        projectId,
        type,
        title,
        createdAt,
      }),
    );
    sendData(call.response, { runs: ownRows(call, listActiveRuns()), asks: ownRows(call, asks) });
  },
});
