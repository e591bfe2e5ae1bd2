/*
 * Runs the checks in an app's manifest against its folder and, where one is known, its deployed
 * address. The manifest comes from the cloud and the folder from this computer; without either
 * there is nothing to run and the request ends early. From then on the run is recorded under one
 * id, first as running and then as succeeded or failed, while the caller gets the full result.
 */
import type { VerifyResult } from '@/common/apps/verify-result';
import { anyText } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { plural } from '@/common/text/title-case.pure';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import {
  type CommandActivityInput,
  recordCommandActivity,
} from '@/quarn/daemon/server/command-center-activity';
import { readFields } from '@/quarn/daemon/server/read-body';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError, untilGone } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { installMissing } from '@/quarn/daemon/workbench/check-packages';
import { environmentsFor } from '@/quarn/daemon/workbench/deployment-environments';
import { specsOf } from '@/quarn/daemon/workbench/turn-checks';
import { runManifestVerify } from '@/quarn/daemon/workbench/verify-manifest';

/** Checks an app against what its kind promises, by the manifest that its code was written for. */
export const appVerifyRoutes = routes({
  'POST /apps/:appId/verify': check,
});

async function check(call: Call<'POST /apps/:appId/verify'>): Promise<void> {
  const { request, response, upstream, appId } = call;
  const fields = await readFields(request);
  const checkId = anyText(fields.checkId);
  const manifest = await upstream.call({ path: upstreamPath('apps', appId, 'manifest') });
  // Told apart from a manifest without checks, which is refused below: here it isn't known whether
  // there are any.
  if (!manifest.ok) {
    const message = "Couldn't load this app's contract, so there is nothing to check against.";
    return sendError(response, 'upstream_error', message, 502);
  }
  const specs = specsOf(manifest.data);
  if (specs.length === 0) throw new Refusal('This app has no checks defined.');
  const folder = await resolveAppFolder(call, appId);
  if (!folder) {
    throw new Refusal('This app has no folder on this computer yet — link one so its code can be checked.');
  }

  // Taken once, because the id is built from it: the records of one run share that id, while
  // updatedAt is fresh in each.
  const startedAt = new Date().toISOString();
  const record = (state: Pick<CommandActivityInput, 'status' | 'detail' | 'error'>) =>
    recordCommandActivity({
      id: `verify:${appId}:${Date.parse(startedAt)}`,
      kind: 'verify',
      appId,
      startedAt,
      title: checkId ? 'Run app check' : 'Check the app',
      updatedAt: new Date().toISOString(),
      ...state,
    });
  record({ status: 'running', detail: "Running the app's defined checks. You can wait." });
  try {
    // undefined means all checks.
    const only = checkId ? [checkId] : undefined;
    const { preview, production } = await environmentsFor(upstream, appId);
    // A sent address comes first, then the preview, then production. The last ?? turns a null into
    // undefined.
    const deployUrl = anyText(fields.deployUrl) ?? preview ?? production ?? undefined;
    const signal = untilGone(response);
    // Packages are needed just for checks of the kind 'command'. If 'a' is one and 'b' isn't,
    // asking for 'b' gives false and nothing is installed.
    const runs = specs.some(({ id, kind }) => kind === 'command' && (!checkId || id === checkId));
    // A result from installMissing is already the answer and the checks are skipped; a falsy one
    // lets them run.
    const result =
      (runs && (await installMissing(folder, signal))) ||
      (await runManifestVerify(folder, specs, { only, deployUrl, signal }));
    // Those that were left out might have failed.
    if (signal.aborted) throw new Error('It was stopped before all checks had run.');
    record(outcomeOf(result));
    sendData(response, result);
  } catch (error) {
    // Also reached when the caller has gone. The entry would otherwise stay at running; the error
    // is thrown on for the route to answer.
    const detail = 'Verification stopped and needs review.';
    record({ status: 'failed', detail, error: messageOf(error) });
    throw error;
  }
}

/**
 * ran is looked at before ok, so a run in which nothing was checked can't be recorded as a
 * success. The first failed check gives its name to the message, and an empty name falls back to
 * 'A check'.
 */
function outcomeOf({ ok, ran, checks, note }: VerifyResult) {
  if (!ran) {
    const detail = 'No check ran, so this app is not verified yet.';
    return { status: 'failed' as const, detail, error: note ?? 'No check ran.' };
  }
  if (ok) return { status: 'succeeded' as const, detail: `${plural(checks.length, 'check')} passed.` };
  const name = checks.find((check) => !check.ok)?.name || 'A check';
  const detail = `${name} failed and needs review.`;
  return { status: 'failed' as const, detail, error: note ?? `${name} failed.` };
}
