/*
 * Reads the options file in an app's folder, photographs the pages it names through the running
 * dev server, and records the owner's choice in the same file. Each request finds the folder anew
 * and works from the text of that file, so nothing is remembered here between requests. Reading
 * and choosing share one answer, which means that a choice returns the whole set again.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { anyText } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { placeInside, readBoardFile } from '@/quarn/daemon/design/board-files';
import { OPTIONS_FILE, readDesignOptions, withChoice } from '@/quarn/daemon/design/design-options.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { captureRoutes } from '@/quarn/daemon/workbench/page-check';
import { writeWholeFileSync } from '@/system/whole-file';

const NOT_HERE = "We do not have this app's code on this computer, so";

/** For whoever wants pictures of an app's pages. */
export const APP_NOT_RUNNING =
  'The app is not running on this computer, so there is nothing to photograph. Open the preview first.';

/** The variants of an app that its team offers, pictures of them, and the owner's choice. */
export const designOptionRoutes = routes({
  async 'GET /apps/:appId/design-options'(call) {
    const folder = (await resolveAppFolder(call, call.appId)) ?? null;
    // An app without a folder here is no error: it goes on with no text, and the answer explains
    // itself in its notes.
    await answerOptions(call, folder, folder ? readBoardFile(join(folder, OPTIONS_FILE)) : undefined);
  },
  'POST /apps/:appId/design-options/capture': capture,
  'PUT /apps/:appId/design-options/choice': { ownerOnly: 'choose a design', answer: choose },
});

async function answerOptions(
  { response, appId }: Call<'GET /apps/:appId/design-options' | 'PUT /apps/:appId/design-options/choice'>,
  folder: string | null,
  text: string | undefined,
): Promise<void> {
  const set = readDesignOptions(text);
  const notes = folder ? set.notes : [`${NOT_HERE} we cannot see what the designer proposed.`];
  const previewUrl = (await getLiveDevServer(appId))?.url ?? null;
  // `notes` stands after the spread so that it replaces the notes of the set. Put before it, the
  // hint about the missing code would be lost.
  sendData(response, { appId, folder, previewUrl, ...set, notes });
}

async function capture(call: Call<'POST /apps/:appId/design-options/capture'>): Promise<void> {
  const { response, appId } = call;
  const folder = await resolveAppFolder(call, appId);
  // Without a folder there is no text and so no options, which ends in the same refusal as a file
  // that declares none.
  const { options } = readDesignOptions(folder && readBoardFile(join(folder, OPTIONS_FILE)));
  if (options.length === 0) {
    throw new Refusal(`There are no design options to photograph. The team writes them to ${OPTIONS_FILE}.`);
  }
  const previewUrl = (await getLiveDevServer(appId))?.url;
  // Checked after the options, so the owner isn't told to open a preview when there would be
  // nothing to photograph in it.
  if (!previewUrl) throw new Refusal(APP_NOT_RUNNING, 409);
  const shots = await captureRoutes(
    call.daemon.desktop,
    previewUrl,
    options.map(({ route }) => route),
  );
  sendData(response, { appId, previewUrl, shots });
}

async function choose(call: Call<'PUT /apps/:appId/design-options/choice'>): Promise<void> {
  const folder = await resolveAppFolder(call, call.appId);
  if (!folder) throw new Refusal(`${NOT_HERE} the choice cannot be recorded.`, 404);
  const id = anyText((await readFields(call.request)).id)?.trim();
  if (!id) throw new Refusal('Which option? `id` is required.');
  // Gives the whole new text of the file, or nothing when the id isn't declared. An unknown id is
  // thus refused before anything is written.
  const chosen = withChoice(readBoardFile(join(folder, OPTIONS_FILE)), id);
  if (!chosen) throw new Refusal(`No design option called "${id}" is declared in ${OPTIONS_FILE}.`);
  try {
    // Finding the place is inside the `try` as well, so a failure there is reported like a failed
    // write.
    const place = placeInside(folder, OPTIONS_FILE);
    mkdirSync(dirname(place), { recursive: true });
    writeWholeFileSync(place, chosen);
  } catch (error) {
    throw new Refusal(`Could not write ${OPTIONS_FILE}: ${messageOf(error)}`, 500);
  }
  // Passes on the text just written instead of reading the file again, so the answer shows exactly
  // this choice.
  await answerOptions(call, folder, chosen);
}
