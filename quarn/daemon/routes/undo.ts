import { realpath } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { firstText } from '@/common/daemon/json.pure';
import { letGoOfData, noteChangedCode } from '@/quarn/daemon/apps/dev-servers';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { activeRuns } from '@/quarn/daemon/runs/active-runs';
import { sendWork } from '@/quarn/daemon/runs/unsent-work';
import { APP_MARKER, PROJECT_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import { passScope } from '@/quarn/daemon/server/record-scope';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { gitBin, NO_GIT_MESSAGE } from '@/quarn/daemon/shipping/git-bin';
import { changedCode, filesNow, replacedPictures } from '@/quarn/daemon/shipping/turn-record';
import {
  DISK_FULL,
  differInData,
  keepPresent,
  lastRestorePoint,
  listPoint,
  listRestorePoints,
  listWaysBack,
  managedFolder,
  type Unkept,
  undoTo,
} from '@/quarn/daemon/shipping/undo';

/** The restore points of a folder: what one can go back to, and going there. */
export const undoRoutes = routes({
  'GET /undo': listWays,
  'GET /checkpoints': listPoints,
  'POST /undo': goBack,
  'POST /checkpoints': markPoint,
});

/** The folder that is meant, for whom it may be. */
async function passMeant(call: Call, fields: Record<string, unknown> = {}) {
  const cwd = firstText(fields.cwd, call.query.get('cwd'));
  const root = managedFolder(cwd);
  const marker = root && (readMarker(root, APP_MARKER) ?? readMarker(root, PROJECT_MARKER));
  const isAllowed = !marker || (await passScope(call, firstText(marker.projectId)));
  return { isAllowed, cwd };
}

async function listPoints(call: Call<'GET /checkpoints'>): Promise<void> {
  const { isAllowed, cwd } = await passMeant(call);
  if (!isAllowed) return;
  const limit = Number(call.query.get('limit')) || undefined;
  const [points, last] = await Promise.all([listRestorePoints(cwd, limit), lastRestorePoint(cwd)]);
  sendData(call.response, { points, last });
}

async function listWays(call: Call<'GET /undo'>): Promise<void> {
  const { isAllowed, cwd } = await passMeant(call);
  if (!isAllowed) return;
  sendData(call.response, await listWaysBack(cwd, Number(call.query.get('limit')) || undefined));
}

/** When it gives nothing, the request has been answered. */
async function passSent(call: Call, fields: Record<string, unknown>): Promise<string | undefined> {
  const { isAllowed, cwd } = await passMeant(call, fields);
  if (!isAllowed) return undefined;
  if (!cwd) throw new Refusal('cwd is required.');
  if (!gitBin()) throw new Refusal(NO_GIT_MESSAGE, 409);
  return cwd;
}

async function goBack(call: Call<'POST /undo'>): Promise<void> {
  const { response } = call;
  const fields = await sentFields(call);
  const cwd = await passSent(call, fields);
  if (!cwd) return;
  const ref = firstText(fields.ref) ?? (await lastRestorePoint(cwd))?.ref;
  if (!ref) throw new Refusal("There's nothing to undo yet for this app.", 409);
  const folder = managedFolder(cwd);
  const runs = [...activeRuns.values()];
  // What an agent in the middle of its work has changed isn't its owner's.
  if (folder) await Promise.all(runs.map((run) => run.noteWork?.(folder)));
  const result = await putBack(cwd, ref);
  const isWorkedOn = runs.some((run) => run.autonomy !== 'plan' && managedFolder(run.cwd) === folder);
  sendData(response, { ...result, ...(isWorkedOn && { isWorkedOn }) });
  // What can't be sent now is kept for later.
  void sendAlong(call, cwd, result.restoredTo ?? result.savedAs).catch(() => {});
}

/** Puts the files back, and has the app's servers and pages go on with them. */
async function putBack(cwd: string, ref: string) {
  let startAgain = () => {};
  try {
    const result = await undoTo(cwd, ref, async () => {
      startAgain = await letGoOfData(cwd);
    });
    if (!result.ok) throw new Refusal(result.error, 409);
    const { savedAs, restoredTo } = result;
    const withPictures = await replacedPictures(cwd, savedAs, restoredTo);
    noteChangedCode(cwd, { withPictures, withData: await differInData(cwd, savedAs, restoredTo) });
    return result;
  } finally {
    // Last, or they would begin anew a second time for the same change.
    startAgain();
  }
}

const LOOK_AGAIN_MS = 1_000;

/** The cloud's copy is what other computers go on from, so it goes back as well. */
async function sendAlong(call: Call<'POST /undo'>, cwd: string, restored: string): Promise<void> {
  const folder = managedFolder(cwd);
  const marker = folder ? readMarker(folder, APP_MARKER) : undefined;
  const [webAppId, projectId] = [firstText(marker?.appId), firstText(marker?.projectId)];
  if (!folder || !webAppId || !projectId) return;
  // Who works on another app sends that one only.
  const isWorkedOn = () =>
    [...activeRuns.values()].some(
      (run) => run.projectId === projectId && (run.webAppId ?? webAppId) === webAppId,
    );
  if (isWorkedOn()) {
    // An agent that has just finished may still be sending what was taken back here.
    while (isWorkedOn()) await sleep(LOOK_AGAIN_MS, undefined, { ref: false });
    const now = await filesNow(folder);
    // What was changed since is sent with the work that it belongs to, or not at all where that was stopped.
    if (!now || (await changedCode(folder, restored, now)).length > 0) return;
  }
  // A copy that somebody has put aside says that it is the app's, too.
  const linked = await resolveAppFolder(call, webAppId);
  if (!linked || (await realpath(linked)) !== (await realpath(folder))) return;
  await sendWork(call.upstream, { projectId, webAppId, folder: linked });
}

async function markPoint(call: Call<'POST /checkpoints'>): Promise<void> {
  const { response } = call;
  const fields = await sentFields(call);
  const cwd = await passSent(call, fields);
  if (!cwd) return;
  const point = await keepPresent(cwd, firstText(fields.label) ?? 'a manual checkpoint');
  if (point === 'nothing' && !managedFolder(cwd)) throw new Refusal(OTHERS_FOLDER, 409);
  if (typeof point === 'string') throw new Refusal(WHY_NONE[point], 409);
  await listPoint(cwd, point);
  sendData(response, { point });
}

const OTHERS_FOLDER = 'This folder is not part of a Brimlet app, so Brimlet keeps no checkpoints of it.';

const WHY_NONE: Readonly<Record<Unkept, string>> = {
  nothing: "There's no folder here to checkpoint.",
  unfinished: 'This folder is so large that not all of it could be kept yet. Try again to go on.',
  full: `The state of this folder couldn’t be kept. ${DISK_FULL}`,
  failed: 'The state of this folder couldn’t be kept. Try again.',
};
