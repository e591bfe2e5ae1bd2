/*
 * Starts a sign-in over the desktop bridge, opens its address in the browser and polls until it is
 * approved, refused or out of time. The transaction id from the start and the token from an
 * approved poll are both needed to fetch the tokens.
 */
import type { DesktopAuthTokens } from '@/common/channels/shell';
import { readTime } from '@/common/text/relative-time.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** The user's own decision, which needs no words. */
export const CANCELLED = 'Authentication cancelled';

/** Signs in through the system browser, where the user may be signed in to Google already. */
export async function signInThroughBrowser(signal: AbortSignal): Promise<DesktopAuthTokens> {
  const desktop = desktopApi();
  if (!desktop) {
    throw new Error('The desktop bridge is not available. Open Brimlet’s own window to sign in with Google.');
  }
  const { transactionId, verificationUri, expiresAt, intervalSeconds } = await desktop.desktopAuthStart();
  openExternalUrl(verificationUri);
  const expires = readTime(expiresAt);
  const leaveIfCancelled = () => {
    if (!signal.aborted) return;
    // Not awaited, and its failure is ignored: the caller gets `CANCELLED` either way.
    desktop.desktopAuthCancel(transactionId).catch(() => {});
    throw new Error(CANCELLED);
  };
  while (Date.now() < expires) {
    await pause(intervalSeconds * 1000, signal);
    leaveIfCancelled();
    const { status, consumeToken } = await desktop.desktopAuthPoll(transactionId);
    leaveIfCancelled();
    // An approval without a token doesn't count, and polling goes on.
    if (status === 'approved' && consumeToken) {
      const tokens = await desktop.desktopAuthConsume(transactionId, consumeToken);
      // Tokens that arrive after a cancel are dropped here instead of being returned.
      leaveIfCancelled();
      return tokens;
    }
    if (status === 'cancelled' || status === 'expired') {
      throw new Error('Desktop sign-in expired or was cancelled');
    }
  }
  throw new Error('Desktop sign-in expired');
}

/**
 * An abort ends the wait early by resolving, not rejecting; `leaveIfCancelled` right after it does
 * the throwing.
 */
function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((done) => {
    const timer = setTimeout(done, ms);
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      done();
    });
  });
}
