'use client';

import type { AgentInstallStatus } from '@/common/agents/detection';
import { desktopApi, quarnApi } from '@/src/quarn-client/desktop-api';
import { keepInBrowser, recall, rememberedText } from '@/src/quarn-client/remembered';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';

/** What the user chose while they set up their first agent. It stays in this window's storage. */

const CHOSEN_AGENTS = ['claude', 'codex', 'opencode'] as const;

export type WorkType = 'general' | 'app-builder';

/**
 * The stored text counts only if it is one of the listed ids. Anything else, or nothing, gives
 * null, and the caller picks its own default.
 */
export const getChosenAgent = () =>
  CHOSEN_AGENTS.find((agent) => agent === recall('quarn.agent', rememberedText)) ?? null;
export const setChosenAgent = (agent: string) => keepInBrowser('quarn.agent', agent);

/**
 * Only the exact text 'general' gives 'general'. Null, or a value that is no longer known, reads
 * as 'app-builder', the same default that the onboarding page starts with.
 */
const workTypeOf = (stored: string | null): WorkType => (stored === 'general' ? 'general' : 'app-builder');
export const getWorkType = () => recall('quarn.workType', workTypeOf);
export const setWorkType = (type: WorkType) => keepInBrowser('quarn.workType', type);

/**
 * An empty text also reads as null, so callers have just one value for "no folder".
 */
export const getProjectDir = () => recall('quarn.projectDir', rememberedText) || null;
export const setProjectDir = (path: string | null) => keepInBrowser('quarn.projectDir', path);

const AUTONOMY = ['ask', 'plan', 'auto'] as const;
/**
 * Derived from the list, so a mode added there is accepted by the type and by the reading below
 * alike.
 */
export type DefaultAutonomy = (typeof AUTONOMY)[number];

/**
 * Checked on reading, since the setter takes any string: a stored 'plan' comes back as 'plan', an
 * unknown word or null as 'auto'.
 */
const autonomyOf = (stored: string | null): DefaultAutonomy =>
  AUTONOMY.find((mode) => mode === stored) ?? 'auto';
export const getDefaultAutonomy = () => recall('quarn.autonomyDefault', autonomyOf);
export const setDefaultAutonomy = (mode: string) => keepInBrowser('quarn.autonomyDefault', mode);

/** Whether agents here can reach the account. */
export const isToolConnected = (
  status: AgentInstallStatus | null | undefined,
  isSignedIn: boolean,
): boolean => Boolean(status?.cliInstalled && status.sessionPresent && isSignedIn);

/** What the app has put on this computer for the agents. */
export function useAgentInstallStatus() {
  const available = useQuarnAvailable();
  // The key names the read and is null until the desktop side is available. An API that isn't
  // there gives null as data, not undefined.
  const { data, error, loading, refreshing, reload } = useSharedRead<AgentInstallStatus>(
    available ? 'agent install status' : null,
    async () => (await quarnApi()?.agentInstallStatus()) ?? null,
    { about: { kind: 'agent-tools' } },
  );
  // After an error the status is null even if older data is still held, so nobody acts on a stale
  // answer. A refresh counts as loading here, unlike in `useBrimletSignIn`.
  return { loading: loading || refreshing, status: error ? null : data, refresh: reload };
}

/** Whether this computer is signed in to the account. A sign-in elsewhere shows after one interval. */
export function useBrimletSignIn(intervalMs = 3000) {
  const available = useQuarnAvailable();
  // Read again every `intervalMs`, which is how a sign-in made outside this window gets noticed.
  const { data, error, loading, reload } = useSharedRead(
    available ? 'bridge status' : null,
    async () => (await desktopApi()?.bridgeGetStatus()) ?? null,
    { about: { kind: 'bridge' }, refreshMs: intervalMs },
  );
  // A failed read counts as not signed in, and the ids and project name go with it. `isSignedIn`
  // needs an explicit true, so a null status is false as well.
  const status = error ? null : data;
  return {
    loading,
    isSignedIn: status?.isLoggedIn === true,
    userId: status?.userId,
    projectId: status?.projectId,
    projectName: status?.projectName,
    refresh: reload,
  };
}
