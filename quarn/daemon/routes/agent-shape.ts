import type { AgentShapeAnswer } from '@/common/apps/agent-shape';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sendData } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { readAgentFiles } from '@/quarn/daemon/workbench/agent-files';
import { readAgentShape } from '@/quarn/daemon/workbench/agent-shape';
import { passAppHere } from './apps';

const NO_FOLDER =
  "We do not have this app's code on this computer, so we cannot say what the agent can do yet.";

/** What an app that is an AI agent can do, read anew each time, so that it follows every edit. */
export const handleAgentShape: RouteHandler = async (_request, response, context) => {
  const [family, appId = '', part, ...more] = context.segments;
  if (context.method !== 'GET' || family !== 'apps' || part !== 'agent-shape' || more.length > 0)
    return false;
  if (!(await passAppHere(response, context, appId))) return true;
  const folder = await resolveAppFolder(context, appId);
  const shape = readAgentShape(folder ? await readAgentFiles(folder) : { paths: [] });
  const answer: AgentShapeAnswer = { appId, folder: folder ?? null, ...shape };
  sendData(response, folder ? answer : { ...answer, notes: [NO_FOLDER] });
  return true;
};
