import { expect, test, vi } from 'vitest';
import { CANCELLED, signInThroughBrowser } from './browser-sign-in';

test('whoever cancels while the service is being asked is not signed in', async () => {
  const attempt = new AbortController();
  const desktopApi = {
    desktopAuthStart: async () => ({
      transactionId: 't',
      verificationUri: '',
      expiresAt: new Date(Date.now() + 60_000).toISOString(),
      intervalSeconds: 0,
    }),
    desktopAuthPoll: async () => {
      attempt.abort();
      return { status: 'approved', consumeToken: 'c' };
    },
    desktopAuthConsume: vi.fn(),
    desktopAuthCancel: vi.fn(async () => {}),
  };
  vi.stubGlobal('window', { desktopApi });
  await expect(signInThroughBrowser(attempt.signal)).rejects.toThrow(CANCELLED);
  expect(desktopApi.desktopAuthConsume).not.toHaveBeenCalled();
  expect(desktopApi.desktopAuthCancel).toHaveBeenCalledWith('t');
});
