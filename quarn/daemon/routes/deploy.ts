import type { IncomingMessage, ServerResponse } from 'node:http';
import { readAppRecord } from '@/common/apps/app-record';
import { firstText, recordOf } from '@/common/daemon/json.pure';
import { resolveAppForFolder } from '@/quarn/daemon/apps/resolve-app';
import { consoleRunTaskId } from '@/quarn/daemon/console/console-payload';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { recordRunStep } from '@/quarn/daemon/runs/structured-turn';
import { passGate } from '@/quarn/daemon/server/approvals';
import { readFields } from '@/quarn/daemon/server/read-body';
import { pickQuery, refuseUnreadableBody, relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { followUnfinished, startDeployPoller } from '@/quarn/daemon/shipping/deploy-poller';
import { type PublishResult, publishApp } from '@/quarn/daemon/shipping/publish-flow';
import { folderOfApp } from '@/quarn/daemon/shipping/tracked-sync';
import { refuseWithoutFolder } from './dev-server';

/** Puts an app online: as a preview from its folder, or live for customers once the owner allows it. */
export const handleDeploy: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, ...rest] = segments;
  if (family !== 'projects' || !projectId) return false;
  const verb = [method, area, ...rest].join(' ');
  if (verb === 'POST deploy') await publish(request, response, context, projectId);
  else if (verb === 'POST deployments promote') await promote(request, response, context, projectId);
  else if (verb === 'GET deployments') {
    const list = await context.upstream.call({
      path: upstreamPath('projects', projectId, 'deployments'),
      query: pickQuery(context.query),
    });
    relayUpstream(response, list);
    followUnfinished(context.upstream, projectId, list.data);
  } else if (method === 'GET' && area === 'deployments' && rest.length === 2 && rest[1] === 'logs') {
    await relay(context);
  } else return false;
  return true;
};

interface Meant {
  webAppId: string;
  /** As in "Publish Shop". */
  name: string;
  cwd?: string;
  body: Record<string, unknown>;
}

/** The app that the request is about, and its folder here. When it gives nothing, the request has been answered. */
async function meantApp(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  projectId: string,
): Promise<Meant | undefined> {
  if (await refuseUnreadableBody(context)) return undefined;
  const body = await readFields(request);
  const given = { webAppId: firstText(body.webAppId), cwd: firstText(body.cwd) };
  const { webAppId, error } = await resolveAppForFolder(context, projectId, { ...given, verb: 'publish' });
  if (!webAppId) {
    sendError(response, 'bad_request', error ?? '');
    return undefined;
  }
  const app = await context.upstream.call({ path: upstreamPath('apps', webAppId) });
  if (!app.ok) {
    relayUpstream(response, app);
    return undefined;
  }
  if (readAppRecord(app.data).projectId !== projectId) {
    const message = 'That app belongs to another project. Name the project it is in, or an app of this one.';
    sendError(response, 'out_of_scope', message, 403);
    return undefined;
  }
  const cwd = await folderOfApp(context, webAppId, given.cwd);
  return { webAppId, name: firstText(recordOf(app.data).name) ?? 'your app', cwd, body };
}

async function publish(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  projectId: string,
): Promise<void> {
  const app = await meantApp(request, response, context, projectId);
  if (!app) return;
  const { webAppId, name, cwd } = app;
  const prod = app.body.prod === true;
  if (!prod && !cwd) return refuseWithoutFolder(response);

  const run = context.run && getActiveRun(context.run.id);
  const taskId = run && consoleRunTaskId(run);
  const result = await publishApp(context.upstream, { projectId, webAppId, name, prod, cwd, taskId }, () =>
    passGate(context, {
      action: 'deploy.prod',
      projectId,
      summary: `Make ${name} live for customers?`,
    }),
  );
  if (!result) return;
  if (result.ok) sendData(response, result.data);
  else sendError(response, result.code, result.message, result.status, result.details);
  if (result.ok || result.status !== 429) recordPublish(context, projectId, { name, prod, result });
}

function recordPublish(
  { run }: RouteContext,
  projectId: string,
  { name, prod, result }: { name: string; prod: boolean; result: PublishResult },
): void {
  const { id, status, url } = result.ok ? (result.data as Record<string, string>) : {};
  void recordRunStep(run?.id, projectId, {
    type: 'deployment',
    // How the build ends is not known yet.
    title: `Start publishing ${name} to the ${prod ? 'live' : 'test'} site`,
    status: result.ok ? 'completed' : 'failed',
    agent: 'brimlet',
    refType: 'deployment',
    ...(result.ok ? { refId: id, output: { status, url } } : { error: result.message }),
  }).catch(() => {});
}

/** Makes an earlier preview what customers see. */
async function promote(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
  projectId: string,
): Promise<void> {
  const app = await meantApp(request, response, context, projectId);
  if (!app) return;
  const { webAppId, name } = app;
  const version = app.body.version === undefined ? undefined : String(app.body.version);
  const what = version ? `version ${version} of ${name}` : name;
  const summary = `Make ${what} live for customers?`;
  if (!(await passGate(context, { action: 'deploy.prod', projectId, summary }))) return;
  const answer = await context.upstream.call({
    method: 'POST',
    path: `${upstreamPath('projects', projectId, 'deployments')}/promote`,
    body: { webAppId, version },
  });
  relayUpstream(response, answer);
  const deployId = firstText(recordOf(answer.data).id);
  if (deployId) {
    startDeployPoller(context.upstream, { deployId, projectId, webAppId, environment: 'production' });
  }
}
