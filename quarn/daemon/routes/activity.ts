import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { listAsks } from '@/quarn/daemon/runs/agent-asks';
import { sendData } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { ownRows } from './record-scope';

/** What runs on this computer, and who of it waits for the owner. What is asked stands where it is answered. */
export const handleActivity: RouteHandler = async (_, response, context) => {
  const { method, segments } = context;
  if (method !== 'GET' || segments[0] !== 'activity' || segments.length > 1) return false;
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
  sendData(response, { runs: ownRows(context, listActiveRuns()), asks: ownRows(context, asks) });
  return true;
};
