'use client';

import type { AgentInstallStatus } from '@/common/agents/detection';
import { desktopApi, quarnApi } from '@/src/quarn-client/desktop-api';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';

/** What the user chose while they set up their first agent. It stays in this window's storage. */

const CHOSEN_AGENTS = ['claude', 'codex', 'opencode'] as const;

export type WorkType = 'general' | 'app-builder';

/** Storage can be missing, as on the page server, or closed to us. */
function read(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function write(key: string, value: string | null | undefined): void {
  try {
    if (value) localStorage.setItem(key, value);
    else localStorage.removeItem(key);
  } catch {
    // The user chooses again next time.
  }
}

export const getChosenAgent = () => CHOSEN_AGENTS.find((agent) => agent === read('quarn.agent')) ?? null;
export const setChosenAgent = (agent: string) => write('quarn.agent', agent);

export const getWorkType = (): WorkType => (read('quarn.workType') === 'general' ? 'general' : 'app-builder');
export const setWorkType = (type: WorkType) => write('quarn.workType', type);

export const getProjectDir = () => read('quarn.projectDir');
export const setProjectDir = (path: string | null | undefined) => write('quarn.projectDir', path);

/** What the app has put on this computer for the agents. */
export function useAgentInstallStatus() {
  const available = useQuarnAvailable();
  const { data, error, loading, refreshing, reload } = useSharedRead<AgentInstallStatus>(
    available ? 'agent install status' : null,
    async () => ({ ok: true, data: (await quarnApi()?.agentInstallStatus()) ?? null }),
  );
  return { loading: loading || refreshing, status: error ? null : data, refresh: reload };
}

/** Whether this computer is signed in to the account. A sign-in elsewhere shows after one interval. */
export function useBrimletSignIn(intervalMs = 3000) {
  const available = useQuarnAvailable();
  const { data, error, loading, reload } = useSharedRead(
    available ? 'bridge status' : null,
    async () => ({ ok: true, data: (await desktopApi()?.bridgeGetStatus()) ?? null }),
    { refreshMs: intervalMs },
  );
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
