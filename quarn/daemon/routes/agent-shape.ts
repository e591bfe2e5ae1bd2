import type { AgentShapeAnswer } from '@/common/apps/agent-shape';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { readAgentFiles } from '@/quarn/daemon/workbench/agent-files';
import { readAgentShape } from '@/quarn/daemon/workbench/agent-shape';

const NO_FOLDER =
  "We do not have this app's code on this computer, so we cannot say what the agent can do yet.";

/** What an app that is an AI agent can do, read anew each time, so that it follows every edit. */
export const agentShapeRoutes = routes({
  async 'GET /apps/:appId/agent-shape'(call) {
    const { response, appId } = call;
    const folder = await resolveAppFolder(call, appId);
    const shape = readAgentShape(folder ? await readAgentFiles(folder) : { paths: [] });
    const answer: AgentShapeAnswer = { appId, folder: folder ?? null, ...shape };
    sendData(response, folder ? answer : { ...answer, notes: [NO_FOLDER] });
  },
});
