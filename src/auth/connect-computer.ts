import { desktopApi } from '@/src/quarn-client/desktop-api';
import { readFailedAgain } from '@/src/quarn-client/reads';
import { browserAccessToken } from './browser-session';

let latest: Promise<{ success: boolean; error?: string }> = Promise.resolve({ success: true });
let wanted = '';

const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 60_000;
let retryMs = FIRST_RETRY_MS;
let retry: ReturnType<typeof setTimeout>;

/**
 * Signs this computer in to the cloud for a project, unless it already is. One sign-in at a time: of
 * several projects chosen in a row only the last one counts. One that fails is tried again by itself.
 */
export function connectComputer(
  userId: string,
  projectId: string,
  /** Also when it is signed in. */
  anew = false,
): Promise<{ success: boolean; error?: string }> {
  const target = `${userId}/${projectId}`;
  wanted = target;
  clearTimeout(retry);
  const tryAgain = () => {
    if (wanted !== target) return;
    retry = setTimeout(() => void connectComputer(userId, projectId), retryMs);
    retryMs = Math.min(2 * retryMs, LONGEST_RETRY_MS);
  };
  latest = latest.then(async () => {
    const desktop = desktopApi();
    if (!desktop || !userId || !projectId || wanted !== target) return { success: true };
    try {
      const status = anew ? null : await desktop.bridgeGetStatus();
      if (status?.isLoggedIn && status.userId === userId && status.projectId === projectId) {
        return { success: true };
      }
      const token = await browserAccessToken();
      if (!token) return { success: false, error: 'No access token available' };
      const outcome = await desktop.bridgeLogin(userId, projectId, token);
      if (!outcome.success) tryAgain();
      else {
        retryMs = FIRST_RETRY_MS;
        // What a page asked before was refused.
        readFailedAgain();
      }
      return outcome;
    } catch (error) {
      tryAgain();
      return { success: false, error: error instanceof Error ? error.message : 'Failed to connect device' };
    }
  });
  return latest;
}

/**
 * For when the owner wants the connection back. Only then a computer that the cloud no longer knows is signed in again:
 * they may have removed it themselves.
 */
export async function reconnectComputer(
  userId: string,
  projectId: string,
): Promise<{ success: boolean; error?: string }> {
  const outcome = await desktopApi()?.bridgeForceReconnect();
  const forgotten = outcome?.success === false && outcome.error === 'device_not_registered';
  if (forgotten) return connectComputer(userId, projectId, true);
  return outcome ?? { success: false };
}
