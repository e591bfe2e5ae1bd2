/*
 * Publishes an app as a preview or to customers, promotes earlier previews, and passes on the
 * cloud's lists and logs of deployments. Both publishing routes first settle which app is meant
 * and check that it belongs to the project in the path; the owner's gate stands before going live.
 * A publish made for a run is recorded as a step of it, and that step turns to failed later if the
 * build does. Where a helper or the gate gives nothing, the answer has already been sent and the
 * caller just returns.
 */
import { firstText } from '@/common/daemon/json.pure';
import { AppRecord } from '@/common/records/app';
import { Deployment } from '@/common/records/deployment';
import { readAs } from '@/common/records/schema';
import { resolveAppForFolder } from '@/quarn/daemon/apps/resolve-app';
import { consoleRunTaskId } from '@/quarn/daemon/console/console-payload';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { recordRunStep } from '@/quarn/daemon/runs/structured-turn';
import { passGate } from '@/quarn/daemon/server/approvals';
import { pickQuery, relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { followUnfinished, startDeployPoller, whenDeployFails } from '@/quarn/daemon/shipping/deploy-poller';
import { type PublishOutcome, publishApp } from '@/quarn/daemon/shipping/publish-flow';
import { folderOfApp } from '@/quarn/daemon/shipping/tracked-sync';
import { withoutFolder } from './dev-server';

/** Puts an app online: as a preview from its folder, or live for customers once the owner allows it. */
export const deployRoutes = routes({
  'POST /projects/:projectId/deploy': publish,
  'POST /projects/:projectId/deployments/promote': promote,
  async 'GET /projects/:projectId/deployments'({ response, daemon, upstream, query, projectId }) {
    const path = upstreamPath('projects', projectId, 'deployments');
    const list = await upstream.call({ path, query: pickQuery(query) });
    relayUpstream(response, list);
    // Listing does more than read: once the answer is out, the same list is used to follow the
    // deployments in it that haven't ended.
    followUnfinished(daemon, projectId, list.data);
  },
  'GET /projects/:projectId/deployments/latest': relayed('*'),
  'GET /projects/:projectId/deployments/:deploymentId/logs': relayed(),
});

interface Meant {
  webAppId: string;
  /** As in "Publish Shop". */
  name: string;
  /**
   * Missing when no folder for the app was found here. A preview can't do without it, going live
   * can.
   */
  cwd?: string;
}

/** The app that the request is about, and its folder here. When it gives nothing, the request has been answered. */
async function meantApp(
  call: Call<'projectId'>,
  body: { webAppId?: unknown; cwd?: unknown },
): Promise<Meant | undefined> {
  const { response, upstream, projectId } = call;
  const given = { webAppId: firstText(body.webAppId), cwd: firstText(body.cwd) };
  const { webAppId, error } = await resolveAppForFolder(call, projectId, { ...given, verb: 'publish' });
  if (!webAppId) throw new Refusal(error ?? '');
  const app = await upstream.call({ path: upstreamPath('apps', webAppId), reads: AppRecord });
  if (!app.ok) {
    relayUpstream(response, app);
    return undefined;
  }
  // The app was fetched by its id alone, so nothing before this line ties it to the project in the
  // path. Without the check an app could be published under a project that isn't its own.
  if (app.data.projectId !== projectId) {
    const message = 'That app belongs to another project. Name the project it is in, or an app of this one.';
    throw new Refusal(message, 403, 'out_of_scope');
  }
  const cwd = await folderOfApp(call, webAppId, given.cwd);
  return { webAppId, name: app.data.name, cwd };
}

async function publish(call: Call<'POST /projects/:projectId/deploy'>): Promise<void> {
  const { response, daemon, projectId } = call;
  const body = await sentFields(call);
  const app = await meantApp(call, body);
  if (!app) return;
  const { webAppId, name, cwd } = app;
  // Only the boolean counts: `"true"` or `1` gives a preview, so a malformed field doesn't lead to
  // customers.
  const prod = body.prod === true;
  if (!prod && !cwd) throw withoutFolder();

  const run = call.run && getActiveRun(call.run.id);
  const taskId = run && consoleRunTaskId(run);
  // The gate is handed over as a function, so `publishApp` settles when the owner is asked, and
  // the question doesn't come up before it is called.
  const result = await publishApp(daemon, { projectId, webAppId, name, prod, cwd, taskId }, () =>
    passGate(call, {
      action: 'deploy.prod',
      projectId,
      summary: `Make ${name} live for customers?`,
    }),
  );
  // Nothing comes back when the gate didn't let it through, and the refusal has been sent by then.
  // A second answer must not follow.
  if (!result) return;
  if (result.ok) sendData(response, result.data);
  else sendError(response, result.code, result.message, result.status, result.details);
  // A publish that came too soon leaves no step, so an agent that tries again and again doesn't
  // fill its run with failures.
  if (!result.ok && result.status === 429) return;
  // Not awaited, so that the watcher below is set up at once; it waits for the step's id itself.
  // The id is missing when there is no run or the recording failed, and then there is nothing to
  // patch.
  const recorded = recordPublish(call, { name, prod, result });
  if (!result.ok) return;
  // The agent may have ended by then, or have looked at a part of what was printed.
  whenDeployFails(result.data.id, async (error) => {
    const stepId = await recorded;
    if (stepId) await run?.sink.patchStep(stepId, { status: 'failed', error }).catch(() => {});
  });
}

function recordPublish(
  { daemon, run, projectId }: Call<'projectId'>,
  { name, prod, result }: { name: string; prod: boolean; result: PublishOutcome },
): Promise<string | null | undefined> {
  // The closing `catch` turns a failed recording into undefined: the publish has been answered
  // already and must not fail over its own record.
  return recordRunStep(daemon.outbox, run?.id, projectId, {
    type: 'deployment',
    // How the build ends is not known yet.
    title: `Start publishing ${name} to the ${prod ? 'live' : 'test'} site`,
    status: result.ok ? 'completed' : 'failed',
    agent: 'brimlet',
    refType: 'deployment',
    ...(result.ok
      ? { refId: result.data.id, output: { status: result.data.status, url: result.data.url } }
      : { error: result.message }),
  }).catch(() => undefined);
}

/** Makes an earlier preview what customers see. */
async function promote(call: Call<'POST /projects/:projectId/deployments/promote'>): Promise<void> {
  const { response, daemon, upstream, projectId } = call;
  const body = await sentFields(call);
  const app = await meantApp(call, body);
  if (!app) return;
  const { webAppId, name } = app;
  // Version 3 gives "Make version 3 of Shop live for customers?", and no version gives "Make Shop
  // live for customers?". The owner thus sees which version the approval covers, and the same
  // value is sent on.
  const version = body.version === undefined ? undefined : String(body.version);
  const what = version ? `version ${version} of ${name}` : name;
  const summary = `Make ${what} live for customers?`;
  if (!(await passGate(call, { action: 'deploy.prod', projectId, summary }))) return;
  const answer = await upstream.call({
    method: 'POST',
    path: `${upstreamPath('projects', projectId, 'deployments')}/promote`,
    body: { webAppId, version },
    changes: [],
  });
  relayUpstream(response, answer);
  // The cloud's answer is relayed whatever it says. Only when it reads as a deployment with an id
  // is there something to follow.
  const deployId = readAs(Deployment, answer.data)?.id;
  if (deployId) startDeployPoller(daemon, { deployId, projectId, webAppId, environment: 'production' });
}
