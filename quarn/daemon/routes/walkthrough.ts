import type { WalkthroughAnswer, WalkthroughShots } from '@/common/apps/walkthrough';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { readAppFile } from '@/quarn/daemon/workbench/app-file';
import { captureRoutes } from '@/quarn/daemon/workbench/page-check';
import { readWalkthrough, WALKTHROUGH_FILE, walkthroughCaption } from '@/quarn/daemon/workbench/walkthrough';
import { passAppHere } from './apps';

const DOORS: ReadonlySet<string> = new Set(['GET', 'POST capture']);

/** The main way through an app, and pictures of its pages as they are now. */
export const handleWalkthrough: RouteHandler = async (_request, response, context) => {
  const [family, appId = '', part, ...more] = context.segments;
  const door = [context.method, ...more].join(' ');
  if (family !== 'apps' || part !== 'walkthrough' || !DOORS.has(door)) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;

  const folder = (await resolveAppFolder(context, appId)) ?? null;
  const walkthrough = readWalkthrough(folder ? await readAppFile(folder, WALKTHROUGH_FILE) : undefined);
  const previewUrl = (await getLiveDevServer(appId))?.url ?? null;
  if (door === 'GET') {
    const caption = walkthroughCaption(walkthrough, 0);
    sendData(response, { appId, folder, previewUrl, ...walkthrough, caption } satisfies WalkthroughAnswer);
    return true;
  }

  const refuse = (message: string, status?: number) => {
    sendError(response, 'bad_request', message, status);
    return true;
  };
  if (walkthrough.steps.length === 0)
    return refuse(`There is no flow to photograph. The team writes one to ${WALKTHROUGH_FILE}.`);
  if (!previewUrl)
    return refuse(
      'The app is not running on this computer, so there is nothing to photograph. Open the preview first.',
      409,
    );
  const shots = await captureRoutes(
    previewUrl,
    walkthrough.steps.map(({ route }) => route),
  );
  const caption = walkthroughCaption(walkthrough, shots.filter((shot) => 'dataUri' in shot).length);
  sendData(response, { appId, previewUrl, shots, caption } satisfies WalkthroughShots);
  return true;
};
