'use client';

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { isFinalStatus } from '@/common/apps/deploy-status.pure';
import type { Environment, ShipStatus } from '@/common/apps/ship-status';
import type { ApiFetchResult, QuarnError } from '@/common/daemon/envelope';
import { linesSince } from './log-lines.pure';
import { type LogLine, useDeployProgress, useLogStream } from './use-progress';
import { useQuarnAction, useQuarnFetch } from './use-quarn';

/** One build of an app for the test site or the live one, as the cloud lists it. */
export interface DeploymentRow {
  id: string;
  environment: Environment;
  status: string;
  version?: number | string;
  url?: string | null;
  git_sha?: string | null;
  /** Why it failed. */
  message?: string | null;
  created_at?: string;
  updated_at?: string;
  web_app_id?: string | null;
  webAppName?: string | null;
  /** What began it, and who. */
  trigger_type?: string | null;
  triggered_by?: string | null;
}

/** A publish from this page, until the cloud has a build of it. */
export interface Sending {
  webAppId: string;
  environment: Environment;
  /** It goes on by itself then: an app can be published once a minute. */
  waitsUntil?: number;
  error?: QuarnError;
}

const LOOK_MS = 15_000;
/** More of a log than anybody reads on a page. */
const MAX_LINES = 500;
const LISTED = 30;

const projectPath = (projectId: string) => `/projects/${encodeURIComponent(projectId)}`;

/** What was published of an app lately, the newest first. */
export function useDeployments(projectId: string, webAppId: string | null | undefined) {
  return useQuarnFetch<{ deployments: DeploymentRow[] }>(
    webAppId ? `${projectPath(projectId)}/deployments` : null,
    { query: { webAppId, limit: LISTED }, refreshMs: LOOK_MS },
  );
}

/** The same of all apps of a project, or of some deployments only; read again with each piece of news. */
export function useProjectDeployments(
  projectId: string | null,
  { webAppId, environment }: { webAppId?: string; environment?: Environment } = {},
) {
  const list = useQuarnFetch<{ deployments: DeploymentRow[] }>(
    projectId ? `${projectPath(projectId)}/deployments` : null,
    { query: { webAppId, environment, limit: LISTED }, refreshMs: LOOK_MS },
  );
  const { reload } = list;
  const { deployId, status } = useDeployProgress(projectId) ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: a deployment's new state is news
  useEffect(() => {
    if (deployId) reload();
  }, [deployId, status, reload]);
  return list;
}

interface StoredLog {
  events: { type: string; text: string }[];
}

/**
 * What one build printed. One that runs grows line by line as the lines are pushed; what came before this page was there
 * is read once.
 */
export function useBuildLog(
  projectId: string,
  webAppId: string | null | undefined,
  build: Pick<DeploymentRow, 'id' | 'environment' | 'status' | 'created_at'> | null | undefined,
): LogLine[] {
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
  const { data: earlier } = useQuarnFetch<{ entries: LogLine[] }>(
    watching ? `${projectPath(projectId)}/logs` : null,
    { query: { ...source, lines: MAX_LINES } },
  );
  const { data: stored } = useQuarnFetch<StoredLog>(
    id && !watching ? `${projectPath(projectId)}/deployments/${encodeURIComponent(id)}/logs` : null,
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

/** Publishes an app, as soon as that is possible. */
export function usePublish(
  projectId: string,
  webAppId: string | null,
  cwd: string | null,
  /** Something may be on its way now. */
  onSent: () => void,
) {
  const call = useQuarnAction();
  const [sending, setSending] = useState<Sending | null>(null);
  const turn = useRef(0);
  const forget = useCallback(() => {
    turn.current++;
    setSending(null);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was begun for one app says nothing of another
  useEffect(() => forget, [webAppId, forget]);

  /** Answers what came of it, or nothing when it was called off while it waited. */
  const send = useCallback(
    async (environment: Environment): Promise<ApiFetchResult<DeploymentRow> | undefined> => {
      if (!webAppId) return undefined;
      const mine = ++turn.current;
      const started: Sending = { webAppId, environment };
      const prod = environment === 'production';
      const body = { prod, webAppId, ...(!prod && cwd && { cwd }) };
      for (;;) {
        setSending(started);
        const reply = await call<DeploymentRow>({
          path: `${projectPath(projectId)}/deploy`,
          method: 'POST',
          body,
        });
        if (mine !== turn.current) return undefined;
        const seconds = secondsToWait(reply);
        if (!seconds) {
          setSending(reply.ok ? null : { ...started, error: reply.error });
          onSent();
          return reply;
        }
        setSending({ ...started, waitsUntil: Date.now() + seconds * 1000 });
        await new Promise((done) => setTimeout(done, seconds * 1000));
        if (mine !== turn.current) return undefined;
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
  const base = projectPath(projectId);
  const { data: ship, reload: reloadShip } = useQuarnFetch<ShipStatus>(
    webAppId ? `${base}/git/ship-status` : null,
    { query: { webAppId, cwd: cwd ?? undefined }, refreshMs: LOOK_MS },
  );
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
