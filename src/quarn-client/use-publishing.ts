'use client';

import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { toast } from 'sonner';
import { isFinalStatus } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { ApiFetchResult, QuarnError } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import {
  AppLog,
  BuildLog,
  type BuildLogLine,
  type Deployment,
  DeploymentList,
  SentDeployment,
} from '@/common/records/deployment';
import { linesSince } from './log-lines.pure';
import { whenPersonLeaves } from './remembered-person';
import { unsavedHolder } from './unsaved';
import { useDeployProgress, useLogStream } from './use-progress';
import { useQuarnAction, useQuarnFetch } from './use-quarn';

/** A publish from this page, until the cloud has a build of it. */
interface Sending {
  environment: ShipEnvironment;
  /** It goes on by itself then: an app can be published once a minute. */
  waitsUntil?: number;
  error?: QuarnError;
}

/** The cloud builds, and teammates publish, too. */
const BUILDING_MS = 15_000;
const RESTING_MS = 60_000;
/** More of a log than anybody reads on a page. */
const MAX_LINES = 500;
const LISTED = 30;
/** Long enough for what says how another computer's work is kept; whoever has read it puts it away. */
const WARNING = { duration: 60_000, cancel: { label: 'Close', onClick: () => {} } };

const howOften = (list: DeploymentList | null) =>
  list?.deployments.some(({ status }) => !isFinalStatus(status)) ? BUILDING_MS : RESTING_MS;

/** What was published of an app lately, the newest first. */
export function useDeployments(projectId: string, webAppId: string | null | undefined) {
  return useQuarnFetch(webAppId && to('/projects/:projectId/deployments', { projectId }), {
    reads: DeploymentList,
    query: { webAppId, limit: LISTED },
    refreshMs: howOften,
  });
}

/** The same of all apps of a project, or of some deployments only; read again with each piece of news. */
export function useProjectDeployments(
  projectId: string | null,
  { webAppId, environment }: { webAppId?: string; environment?: ShipEnvironment } = {},
) {
  const list = useQuarnFetch(projectId && to('/projects/:projectId/deployments', { projectId }), {
    reads: DeploymentList,
    query: { webAppId, environment, limit: LISTED },
    refreshMs: howOften,
  });
  const { reload } = list;
  const { deployId, status } = useDeployProgress(projectId) ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: a deployment's new state is news
  useEffect(() => {
    if (deployId) reload();
  }, [deployId, status, reload]);
  return list;
}

/**
 * What one build printed. One that runs grows line by line as the lines are pushed; what came before this page was there
 * is read once.
 */
export function useBuildLog(
  projectId: string,
  webAppId: string | null | undefined,
  build: Pick<Deployment, 'id' | 'environment' | 'status' | 'created_at'> | null | undefined,
): BuildLogLine[] {
  const { id = null, environment, created_at: begun } = build ?? {};
  const running = id !== null && !isFinalStatus(build?.status);
  /** The build that was seen running: its lines stay as they are when it is through. */
  const [watched, setWatched] = useState<string | null>(null);
  useEffect(() => {
    if (running) setWatched(id);
  }, [running, id]);
  const watching = id !== null && (running || watched === id);

  const source = { webAppId: webAppId ?? undefined, environment };
  const pushed = useLogStream(watching ? projectId : null, source, MAX_LINES);
  const { data: earlier } = useQuarnFetch(watching && to('/projects/:projectId/logs', { projectId }), {
    reads: AppLog,
    query: { ...source, lines: MAX_LINES },
  });
  const { data: stored } = useQuarnFetch(
    id &&
      !watching &&
      to('/projects/:projectId/deployments/:deploymentId/logs', { projectId, deploymentId: id }),
    { reads: BuildLog },
  );
  return useMemo(() => {
    if (!watching) return (stored?.events ?? []).map(({ type, text }) => ({ level: type, message: text }));
    return linesSince(begun, earlier?.entries ?? [], pushed);
  }, [watching, stored, begun, earlier, pushed]);
}

/** Seconds until an app can be published again, when that is all that is in the way. */
function secondsToWait({ error }: ApiFetchResult): number {
  const { retryAfterSeconds } = (error?.details ?? {}) as { retryAfterSeconds?: number };
  return error?.code === 'too_soon' ? (retryAfterSeconds ?? 0) : 0;
}

/** What this window is publishing, by app. It goes on when the app's page is left. */
const underWay = new Map<string, Sending>();
const watchers = new Map<string, Set<() => void>>();
const tellUnsaved = unsavedHolder('publish');

function show(webAppId: string, sending: Sending | null): void {
  if (sending) underWay.set(webAppId, sending);
  else underWay.delete(webAppId);
  // Only this page knows of one that waits for its turn.
  tellUnsaved([...underWay.values()].some(({ waitsUntil }) => waitsUntil !== undefined));
  for (const tell of watchers.get(webAppId) ?? []) tell();
}

// What waits for its turn would go out in the name of whoever is here by then.
whenPersonLeaves(() => {
  for (const webAppId of [...underWay.keys()]) show(webAppId, null);
});

function watch(webAppId: string, tell: () => void): () => void {
  const others = watchers.get(webAppId) ?? new Set();
  watchers.set(webAppId, others.add(tell));
  return () => {
    others.delete(tell);
    // What went wrong was read there.
    if (others.size === 0 && underWay.get(webAppId)?.error) underWay.delete(webAppId);
  };
}

/** Publishes an app, as soon as that is possible. */
export function usePublish(
  projectId: string,
  webAppId: string | null,
  cwd: string | null,
  /** Something may be on its way now. */
  onSent: () => void,
) {
  const call = useQuarnAction();
  const sending = useSyncExternalStore(
    useCallback((tell) => (webAppId ? watch(webAppId, tell) : () => {}), [webAppId]),
    () => (webAppId && underWay.get(webAppId)) || null,
    () => null,
  );
  const forget = useCallback(() => webAppId && show(webAppId, null), [webAppId]);

  /** Answers what came of it, or nothing when it was called off while it waited. */
  const send = useCallback(
    async (environment: ShipEnvironment): Promise<ApiFetchResult<SentDeployment> | undefined> => {
      if (!webAppId) return undefined;
      const prod = environment === 'production';
      const body = { prod, webAppId, ...(!prod && cwd && { cwd }) };
      for (;;) {
        const asked: Sending = { environment };
        show(webAppId, asked);
        const reply = await call({
          reads: SentDeployment,
          path: to('/projects/:projectId/deploy', { projectId }),
          method: 'POST',
          body,
        });
        if (underWay.get(webAppId) !== asked) return undefined;
        const seconds = secondsToWait(reply);
        if (!seconds) {
          show(webAppId, reply.ok ? null : { ...asked, error: reply.error });
          // The command center tells of every other failure.
          if (reply.status === 429 && !watchers.get(webAppId)?.size) {
            toast.error(`An app couldn’t be published. ${reply.error?.message}`);
          }
          if (reply.ok && reply.data.warn) toast.warning(reply.data.warn, WARNING);
          onSent();
          return reply;
        }
        const waiting: Sending = { ...asked, waitsUntil: Date.now() + seconds * 1000 };
        show(webAppId, waiting);
        await new Promise((done) => setTimeout(done, seconds * 1000));
        if (underWay.get(webAppId) !== waiting) return undefined;
      }
    },
    [call, projectId, webAppId, cwd, onSent],
  );

  return {
    sending,
    send,
    /** Ends the wait for a publish that hasn't begun, or puts its failure away. */
    forget,
  };
}

/** How far an app's work has come, and the way to send it on. */
export function usePublishing(projectId: string, webAppId: string | null, cwd: string | null) {
  const { data: ship, reload: reloadShip } = useQuarnFetch(
    webAppId && to('/projects/:projectId/git/ship-status', { projectId }),
    { query: { webAppId, cwd: cwd ?? undefined } },
  );
  // Whoever comes back from an editor or a terminal may have changed the app there.
  useEffect(() => {
    window.addEventListener('focus', reloadShip);
    return () => window.removeEventListener('focus', reloadShip);
  }, [reloadShip]);
  const list = useDeployments(projectId, webAppId);
  const reload = useCallback(() => {
    reloadShip();
    list.reload();
  }, [reloadShip, list.reload]);

  const progress = useDeployProgress(webAppId ? projectId : null, webAppId ?? undefined);
  const { deployId, status } = progress ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever happened to a build changes what is online
  useEffect(() => {
    if (deployId) reload();
  }, [deployId, status, reload]);

  const sender = usePublish(projectId, webAppId, cwd, reload);
  const { sending, forget } = sender;
  const isOnTestSite = ship?.state === 'live' || ship?.state === 'not_published';
  const isTakenBack = isOnTestSite && sending?.environment === 'preview' && sending.error !== undefined;
  // Nobody could try again what went wrong, and it says nothing of the next change.
  useEffect(() => {
    if (isTakenBack) forget();
  }, [isTakenBack, forget]);
  return {
    /** Null until it was read. */
    ship,
    deployments: list.data?.deployments ?? null,
    /** The cloud can't be asked. */
    error: list.error,
    progress,
    ...sender,
    reload,
  };
}

export type Publishing = ReturnType<typeof usePublishing>;
