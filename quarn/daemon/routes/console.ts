import { readConsole } from '@/quarn/daemon/console/console-payload';
import { stopRunsEverywhere } from '@/quarn/daemon/planning/project-task-runner';
import { recentTalks } from '@/quarn/daemon/runs/runs-elsewhere';
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { stopTurnsToCome } from './turn-start';

/** What goes on in one project, and the owner's way to end all of it. */
export const consoleRoutes = routes({
  'GET /projects/:projectId/console': async ({ response, upstream, query, projectId }) =>
    relayUpstream(response, await readConsole(upstream, projectId, query.get('recent') === '1')),
  async 'POST /projects/:projectId/console/pause'({ response, daemon, upstream, projectId }) {
    const isMeant = (run: { projectId?: string }) => run.projectId === projectId;
    const talks = recentTalks(upstream, { project: projectId });
    // What waits for one of them would begin once that has ended.
    stopTurnsToCome(projectId);
    sendData(response, { stopped: await stopRunsEverywhere(daemon, isMeant, talks) });
  },
});
