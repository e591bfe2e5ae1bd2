import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DesignOptionShots, DesignOptionsAnswer } from '@/common/design/design-records';
import { messageOf } from '@/common/text/error-message.pure';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { placeInside, readText } from '@/quarn/daemon/design/board-files';
import { OPTIONS_FILE, readDesignOptions, withChoice } from '@/quarn/daemon/design/design-options.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { captureRoutes } from '@/quarn/daemon/workbench/page-check';
import { writeWholeFileSync } from '@/system/whole-file';
import { passAppHere } from './apps';
import { textField } from './record-fields';
import { refuseAgent } from './record-scope';

const DOORS: ReadonlySet<string> = new Set(['GET', 'POST capture', 'PUT choice']);
const NOT_HERE = "We do not have this app's code on this computer, so";

/** The variants of an app that its team offers, pictures of them, and the owner's choice. */
export const handleDesignOptions: RouteHandler = async (request, response, context) => {
  const [family, appId = '', part, ...more] = context.segments;
  const door = [context.method, ...more].join(' ');
  if (family !== 'apps' || part !== 'design-options' || !DOORS.has(door)) return false;
  if (door === 'PUT choice' && !context.internal) return refuseAgent(response, 'choose a design');
  if (!(await passAppHere(response, context, appId))) return true;

  const folder = (await resolveAppFolder(context, appId)) ?? null;
  const text = folder ? readText(join(folder, OPTIONS_FILE)) : undefined;
  const refuse = (message: string, status = 400) => {
    sendError(response, 'bad_request', message, status);
    return true;
  };
  const answer = async (read: string | undefined): Promise<true> => {
    const set = readDesignOptions(read);
    const notes = folder ? set.notes : [`${NOT_HERE} we cannot see what the designer proposed.`];
    const previewUrl = (await getLiveDevServer(appId))?.url ?? null;
    sendData(response, { appId, folder, previewUrl, ...set, notes } satisfies DesignOptionsAnswer);
    return true;
  };

  if (door === 'GET') return answer(text);

  if (door === 'POST capture') {
    const { options } = readDesignOptions(text);
    if (options.length === 0)
      return refuse(`There are no design options to photograph. The team writes them to ${OPTIONS_FILE}.`);
    const previewUrl = (await getLiveDevServer(appId))?.url;
    if (!previewUrl)
      return refuse(
        'The app is not running on this computer, so there is nothing to photograph. Open the preview first.',
        409,
      );
    const shots = await captureRoutes(
      previewUrl,
      options.map(({ route }) => route),
    );
    sendData(response, { appId, previewUrl, shots } satisfies DesignOptionShots);
    return true;
  }

  if (!folder) return refuse(`${NOT_HERE} the choice cannot be recorded.`, 404);
  const id = textField((await readFields(request)).id)?.trim();
  if (!id) return refuse('Which option? `id` is required.');
  // Read again: the team may have written it while the request came in.
  const chosen = withChoice(readText(join(folder, OPTIONS_FILE)), id);
  if (!chosen) return refuse(`No design option called "${id}" is declared in ${OPTIONS_FILE}.`);
  try {
    const place = placeInside(folder, OPTIONS_FILE);
    mkdirSync(dirname(place), { recursive: true });
    writeWholeFileSync(place, chosen);
  } catch (error) {
    return refuse(`Could not write ${OPTIONS_FILE}: ${messageOf(error)}`, 500);
  }
  return answer(chosen);
};
