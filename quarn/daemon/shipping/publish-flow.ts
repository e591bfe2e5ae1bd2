import { isFinalStatus, isReadyStatus } from '@/common/apps/deploy-status.pure';
import type { QuarnErrorCode } from '@/common/daemon/envelope';
import { Deployment } from '@/common/records/deployment';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { CloudParts } from '@/quarn/daemon/server/types';
import { begin, finish, isAlreadyDeployed, type PublishRequest, refusalNow } from './deploy-budget';
import { startDeployPoller } from './deploy-poller';
import { PUBLISHED_BRANCH } from './git-adopt';
import { syncPublish, syncPull } from './git-sync';
import { emitDeployFailed, emitDeployPhase, emitDeployProgress, type PublishSubject } from './progress';
import { writePublishRecord } from './publish-record';
import { GitSourceError } from './repository';
import { latestReady, listDeployments, readDeployment, settledRecord, treeOf } from './ship-status';
import { settleFailedSyncs } from './tracked-sync';

/**
 * Publishing, from the wish to the deployment. A preview is built from the app's folder on this computer. What goes live is
 * the newest preview that works, so that customers get what somebody has seen.
 */

export interface Publish extends PublishSubject {
  /** The app's, for what its owner is told. */
  name: string;
  prod: boolean;
  /** The app's folder on this computer. Only a preview needs one. */
  cwd?: string;
}

export type PublishOutcome =
  | { ok: true; data: Partial<Deployment> & { id: string; warn?: string; skipped?: true } }
  | { ok: false; code: QuarnErrorCode; message: string; status: number; details?: unknown };

/** Going live needs the owner. Gives nothing when `isAllowed` said no: whoever asked has answered already. */
export async function publishApp(
  cloud: CloudParts,
  publish: Publish,
  isAllowed: () => Promise<boolean>,
): Promise<PublishOutcome | undefined> {
  const { upstream } = cloud;
  const { prod, cwd, name: _, ...subject } = publish;
  const { projectId, webAppId } = subject;
  const request: PublishRequest = { webAppId, prod };
  // Nobody is asked about what can't be done now, and while the owner thinks about it they can publish themselves.
  const refusal = prod ? refusalNow(request) : undefined;
  if (prod && !refusal && !(await isAllowed())) return undefined;
  const verdict = refusal ?? begin(request);
  if (!verdict.allow) {
    const { code, message, retryAfterSeconds } = verdict;
    return { ok: false, code, message, status: 429, details: retryAfterSeconds && { retryAfterSeconds } };
  }

  let deploymentId: string | undefined;
  const fail = (code: QuarnErrorCode, message: string, status: number): PublishOutcome => {
    emitDeployFailed({ ...subject, message });
    return { ok: false, code, message, status };
  };
  try {
    const source = prod ? await previewedSource(upstream, publish) : await sendSource(upstream, publish);
    request.tree = cwd && source.localRef && (await treeOf(cwd, source.localRef));
    const standing = await findStanding(upstream, publish, request);
    if (standing) return { ok: true, data: standing };

    emitDeployPhase({ ...subject, phase: 'starting' });
    const answer = await upstream.call({
      method: 'POST',
      path: `${upstreamPath('projects', projectId)}/deploy`,
      body: { prod, webAppId, ref: source.ref },
      changes: [],
      reads: Deployment,
    });
    if (!answer.ok) return fail(answer.errorCode, answer.errorMessage, answer.status);

    const { data: deployment } = answer;
    const { id, status, url } = deployment;
    deploymentId = id;
    const environment = prod ? 'production' : 'preview';
    if (source.localRef) {
      await writePublishRecord(cwd, webAppId, environment, {
        localRef: source.localRef,
        ref: source.ref ?? deployment.git_sha ?? undefined,
        deploymentId: id,
        status,
        url: url ?? undefined,
      });
    }
    startDeployPoller(cloud, { deployId: id, projectId, webAppId, environment, cwd });
    const warn = [source.warn, verdict.warn].filter(Boolean).join(' ');
    return { ok: true, data: { ...deployment, ...(warn && { warn }) } };
  } catch (error) {
    if (error instanceof GitSourceError) return fail('bad_request', error.message, 400);
    fail('internal', 'Publishing stopped because of a fault in Brimlet. Try again.', 500);
    throw error;
  } finally {
    finish(request, { ok: deploymentId !== undefined, deploymentId });
  }
}

interface Source {
  /** The commit here. Unknown for what another computer has published. */
  localRef?: string;
  /** The cloud's commit of an upload. */
  ref?: string;
  /** What its owner has to know although it can be published. */
  warn?: string;
}

async function sendSource(
  upstream: UpstreamLike,
  { prod: _, cwd = '', name, ...subject }: Publish,
): Promise<Source> {
  const { projectId, webAppId } = subject;
  // What another computer has sent since would otherwise be replaced, and be missing online.
  const pulled = hasAppSource(cwd)
    ? await syncPull({ upstream, projectId, cwd, branch: PUBLISHED_BRANCH, target: webAppId })
    : undefined;
  if (pulled?.state === 'error') throw new GitSourceError(pulled.message);
  const uploaded = await syncPublish(cwd, upstream, projectId, webAppId, (phase, detail) =>
    emitDeployPhase({ ...subject, phase, detail }),
  );
  settleFailedSyncs(projectId, webAppId);
  return { ...uploaded, ...(pulled?.state === 'diverged' && { warn: `${name}: ${pulled.message}` }) };
}

/** What goes live is what the test site shows; that is from here unless somebody has published there since. */
async function previewedSource(upstream: UpstreamLike, app: Publish): Promise<Source> {
  const record = await settledRecord(upstream, app, 'preview');
  if (!record || !isReadyStatus(record.status)) return {};
  const shown = await latestReady(upstream, app, 'preview');
  return shown?.sha === record.ref ? { localRef: record.localRef } : {};
}

/** The deployment that has this very content, when it is the environment's newest and works or is being built. */
async function findStanding(
  upstream: UpstreamLike,
  { prod, cwd: _cwd, name: _name, ...subject }: Publish,
  request: PublishRequest,
): Promise<{ id: string; skipped: true } | undefined> {
  const { deployed, deploymentId: id } = isAlreadyDeployed(request);
  if (!deployed || !id) return undefined;
  const [newest] = (await listDeployments(upstream, subject, prod ? 'production' : 'preview')) ?? [];
  const seen = newest?.id === id ? await readDeployment(upstream, id) : undefined;
  if (!seen) return undefined;
  if (isReadyStatus(seen.status)) {
    const message = 'This version is online already.';
    emitDeployProgress({ deployId: id, ...subject, ...seen, message, terminal: true });
  } else if (isFinalStatus(seen.status)) {
    return undefined;
  } else {
    // Its own row goes on; the one that began with this publish ends here.
    const message = 'This version is being published already.';
    emitDeployProgress({ deployId: '', ...subject, status: 'cancelled', message, terminal: true });
  }
  return { ...seen, id, skipped: true };
}
