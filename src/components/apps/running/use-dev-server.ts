'use client';

import { useEffect, useRef } from 'react';
import { create } from 'zustand';
import type { DevServerEnd } from '@/common/apps/dev-server';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

const LOOK_MS = 3_000;

export type MissingRuntime = 'node' | 'python';

interface Failure {
  message: string;
  /** The app needs it, and this computer lacks it. */
  missingRuntime?: MissingRuntime;
  /** What of it is missing, where the rest is there. */
  missingTool?: string;
  /** The app can only be reached from outside once a package is installed. */
  needsTunnelPackage?: boolean;
}

/** What the panels of a page have in common: a press in one of them shows in all. */
interface Doing {
  busy: 'starting' | 'stopping' | 'installing' | null;
  failure: Failure | null;
  /** It has run since the page was opened. */
  hasRun: boolean;
  /** It was started as it is now. */
  isTried: boolean;
}

const IDLE: Doing = { busy: null, failure: null, hasRun: false, isTried: false };
const useDoings = create<Record<string, Doing>>(() => ({}));
const note = (webAppId: string, doing: Partial<Doing>) =>
  useDoings.setState((all) => ({ [webAppId]: { ...(all[webAppId] ?? IDLE), ...doing } }));

/**
 * An app as it runs on this computer, whoever started it, and the way to start and stop it. With `autoStart` it
 * comes up without a press, once: whoever stops it then wants it stopped. What fails is tried again after a change.
 */
export function useDevServer(
  projectId: string,
  app: { id: string; type?: string | null },
  { autoStart = false, folder }: { autoStart?: boolean; folder?: string | null } = {},
) {
  const call = useQuarnAction();
  const webAppId = app.id;
  const { data, loading, reload, change } = useQuarnFetch('/dev-server', {
    query: { webAppId },
    refreshMs: LOOK_MS,
  });
  const { busy, failure, hasRun, isTried } = useDoings((all) => all[webAppId] ?? IDLE);
  const server = data?.server ?? null;
  const runs = server !== null;
  useEffect(() => {
    // An agent may have got it to run in the meantime.
    if (runs) note(webAppId, { failure: null, hasRun: true });
  }, [runs, webAppId]);

  /** With a tunnel, a phone in any network can open it. */
  const start = async ({ tunnel = false } = {}) => {
    note(webAppId, { busy: 'starting', failure: null, isTried: true });
    const reply = await call({
      path: '/dev-server',
      method: 'POST',
      body: { webAppId, projectId, kind: app.type ?? undefined, tunnel },
    });
    if (reply.ok) {
      const { server } = reply.data;
      change((known) => ({ ...known, server, ended: null }));
    } else {
      const { code, message, details } = reply.error;
      const { runtime, tool } = recordOf(details);
      const failure = {
        message: message || 'The app couldn’t be started. Try again.',
        missingRuntime: runtime === 'node' || runtime === 'python' ? runtime : undefined,
        missingTool: textOf(tool),
        needsTunnelPackage: code === 'tunnel_dependency',
      } as const;
      note(webAppId, { failure });
    }
    reload();
    note(webAppId, { busy: null });
  };
  const installTunnelPackage = async () => {
    note(webAppId, { busy: 'installing' });
    const path = '/dev-server/tunnel-dependency';
    const reply = await call({ path, method: 'POST', body: { webAppId, projectId } });
    if (reply.ok) return start({ tunnel: true });
    note(webAppId, {
      busy: null,
      failure: { message: reply.error.message || "Couldn't install @expo/ngrok." },
    });
  };
  const stop = async () => {
    note(webAppId, { busy: 'stopping' });
    const reply = await call({ path: '/dev-server', method: 'DELETE', query: { webAppId } });
    const problem = reply.ok ? null : reply.error.message || 'The app couldn’t be stopped. Try again.';
    reload();
    note(webAppId, { busy: null, ...(problem && { failure: { message: problem } }) });
  };
  const ended = data?.ended ?? null;
  const hasChanged = ended?.changed === true;
  useEffect(() => {
    // What it said was about the old code.
    if (hasChanged) note(webAppId, { isTried: false, failure: null });
  }, [hasChanged, webAppId]);
  // It is off while an agent changes the app, and what comes after that is new.
  useEffect(() => (autoStart ? () => note(webAppId, { isTried: false }) : undefined), [autoStart, webAppId]);
  const last = useRef({ webAppId, folder });
  // Another folder is other code: what became of the old one says nothing of it.
  useEffect(() => {
    const before = last.current;
    if (!folder) return;
    last.current = { webAppId, folder };
    if (before.webAppId === webAppId && before.folder && before.folder !== folder) note(webAppId, IDLE);
  }, [folder, webAppId]);
  const isWanted = ended ? hasChanged : failure !== null || !hasRun;
  const begins = autoStart && data !== null && busy === null && !runs && !isTried && isWanted;
  // biome-ignore lint/correctness/useExhaustiveDependencies: how it is started doesn't matter to when
  useEffect(() => {
    if (begins) void start();
  }, [begins]);
  const output = data?.output ?? '';
  // One that died by itself has said why, and nobody else will.
  const shown =
    failure ?? (ended && !hasChanged && busy === null && !runs ? { message: endOf(ended) } : null);
  const error = shown?.message ?? null;
  return { server, output, loading, busy, hasRun, error, failure: shown, start, installTunnelPackage, stop };
}

const SHOWN_LINES = 20;

function endOf({ exitCode, said }: DevServerEnd): string {
  const what = `The app has stopped by itself${exitCode ? ` (exit code ${exitCode})` : ''}.`;
  const last = said.split('\n').slice(-SHOWN_LINES).join('\n');
  return last ? `${what} It said:\n${last}` : what;
}

export type DevServerHandle = ReturnType<typeof useDevServer>;
