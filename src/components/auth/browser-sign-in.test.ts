/*
 * Runs the sign-in against a made-up desktop bridge and cancels it at one of two moments, during
 * the poll or while the tokens are fetched.
 */
import { expect, test, vi } from 'vitest';
import { CANCELLED, signInThroughBrowser } from './browser-sign-in';

test.each(['asked', 'signing in'])(
  'whoever cancels while the service is %s is not signed in',
  async (when) => {
    const attempt = new AbortController();
    const desktopApi = {
      desktopAuthStart: async () => ({
        transactionId: 't',
        verificationUri: '',
        expiresAt: new Date(Date.now() + 60_000).toISOString(),
        intervalSeconds: 0,
      }),
      // Answers "approved" even when it has just cancelled, so only the check after the poll can
      // stop the sign-in.
      desktopAuthPoll: async () => {
        if (when === 'asked') attempt.abort();
        return { status: 'approved', consumeToken: 'c' };
      },
      desktopAuthConsume: vi.fn(async () => attempt.abort()),
      desktopAuthCancel: vi.fn(async () => {}),
    };
    vi.stubGlobal('window', { desktopApi });
    await expect(signInThroughBrowser(attempt.signal)).rejects.toThrow(CANCELLED);
    // A cancel during the poll must keep the token from being used at all; the later one comes
    // when it already was.
    expect(desktopApi.desktopAuthConsume).toHaveBeenCalledTimes(when === 'asked' ? 0 : 1);
    expect(desktopApi.desktopAuthCancel).toHaveBeenCalledWith('t');
  },
);
