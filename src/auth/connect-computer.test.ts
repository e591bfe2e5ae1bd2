// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopApi } from '@/common/channels/window-api';
import { connectComputer } from './connect-computer';

const signedInTo = vi.hoisted(() => ({ token: 'token' as string | null }));
vi.mock('./browser-session', () => ({ browserAccessToken: async () => signedInTo.token }));

afterEach(() => {
  vi.useRealTimers();
  delete window.desktopApi;
});

// Follows the retry path of `connectComputer`. The 503 sets a timer for 2 seconds, which fires
// within the 60 that pass here and succeeds as the second call. The third call fails and sets a
// timer again.
test('a computer that the cloud didn’t answer is connected later, and no more once its owner has left', async () => {
  vi.useFakeTimers();
  const answers = [{ success: false, error: 'Login failed: 503' }, { success: true }, { success: false }];
  const bridgeLogin = vi.fn(async () => answers.shift());
  window.desktopApi = { bridgeLogin, bridgeGetStatus: async () => null } as unknown as DesktopApi;
  expect(await connectComputer('ada', 'shop')).toMatchObject({ success: false });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(bridgeLogin).toHaveBeenCalledTimes(2);

  // By then `browserAccessToken` answers null, so that attempt ends before `bridgeLogin` and sets
  // no further timer: the count stays at three.
  await connectComputer('ada', 'blog');
  signedInTo.token = null;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(bridgeLogin).toHaveBeenCalledTimes(3);
});
