/*
 * Reads an app's walkthrough from its folder and answers with it, or with pictures of the pages
 * its steps name. Both routes start from the same lookup; showing works without a folder or a
 * running server, while capturing needs steps and a live address.
 */
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { readAppFile } from '@/quarn/daemon/workbench/app-file';
import { captureRoutes } from '@/quarn/daemon/workbench/page-check';
import { readWalkthrough, WALKTHROUGH_FILE, walkthroughCaption } from '@/quarn/daemon/workbench/walkthrough';
import { APP_NOT_RUNNING } from './design-options';

/** The main way through an app, and pictures of its pages as they are now. */
export const walkthroughRoutes = routes({
  'GET /apps/:appId/walkthrough': show,
  'POST /apps/:appId/walkthrough/capture': capture,
});

/**
 * A missing folder or server becomes null instead of a refusal, so each route decides for itself
 * what it can't do without.
 */
async function find(call: Call<'appId'>) {
  const folder = (await resolveAppFolder(call, call.appId)) ?? null;
  const walkthrough = readWalkthrough(folder ? await readAppFile(folder, WALKTHROUGH_FILE) : undefined);
  const previewUrl = (await getLiveDevServer(call.appId))?.url ?? null;
  return { folder, walkthrough, previewUrl };
}

async function show(call: Call<'GET /apps/:appId/walkthrough'>): Promise<void> {
  const { response, appId } = call;
  const { folder, walkthrough, previewUrl } = await find(call);
  // No picture has been taken here, hence 0.
  const caption = walkthroughCaption(walkthrough, 0);
  sendData(response, { appId, folder, previewUrl, ...walkthrough, caption });
}

async function capture(call: Call<'POST /apps/:appId/walkthrough/capture'>): Promise<void> {
  const { response, appId } = call;
  const { walkthrough, previewUrl } = await find(call);
  // Checked before the server, so an app that lacks both hears first about the missing steps.
  if (walkthrough.steps.length === 0) {
    throw new Refusal(`There is no flow to photograph. The team writes one to ${WALKTHROUGH_FILE}.`);
  }
  if (!previewUrl) throw new Refusal(APP_NOT_RUNNING, 409);
  const shots = await captureRoutes(
    call.daemon.desktop,
    previewUrl,
    walkthrough.steps.map(({ route }) => route),
  );
  // Only shots with a `dataUri` count as pictures: of four steps with one lacking it, the caption
  // is given 3.
  const caption = walkthroughCaption(walkthrough, shots.filter((shot) => 'dataUri' in shot).length);
  sendData(response, { appId, previewUrl, shots, caption });
}
