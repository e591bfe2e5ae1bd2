/*
 * Checks the retry loop and the failure text against stubbed renewals. The stubbed `wait` records
 * the pauses asked for and returns at once, so the tests take no real time.
 */
import { expect, test, vi } from 'vitest';
import { formatSessionRefreshFailureAlert, refreshSessionWithRetry } from './session-refresh.pure';

const session = { access_token: 'secret-token', expires_at: 2000 };
const answer = (found: typeof session | null, error: unknown = null) => ({ data: { session: found }, error });

test('a session is renewed after pauses, but a refused token is not tried again', async () => {
  const waits: number[] = [];
  const wait = async (ms: number) => void waits.push(ms);
  // Fails once by rejection and once by an answer without a session, so both ways have to lead to
  // another attempt.
  const flaky = vi
    .fn()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce(answer(null))
    .mockResolvedValueOnce(answer(session));
  expect(await refreshSessionWithRetry(flaky, { wait })).toMatchObject({ session, attempts: 3 });
  // The first delay is 0 and skips `wait`.
  expect(waits).toEqual([1000, 3000]);

  const refused = vi.fn().mockResolvedValue(answer(null, { code: 'refresh_token_not_found' }));
  expect(await refreshSessionWithRetry(refused, { wait })).toMatchObject({
    session: null,
    invalidRefreshToken: true,
    attempts: 1,
  });
  // Still the two pauses of the first run: the refusal asked for none.
  expect(waits).toHaveLength(2);
});

test('what is logged about a failed renewal tells the reason and no token', () => {
  const outcome = { error: { status: 503, message: 'away' }, invalidRefreshToken: false, attempts: 3 };
  // Expiry 2000 is 2,000,000 ms, which leaves 1000 seconds.
  const text = formatSessionRefreshFailureAlert({ outcome, session, now: 1_000_000 });
  expect(text).toContain('errorStatus: 503');
  expect(text).toContain('accessRemainingSeconds: 1000');
  expect(text).toContain('errorCode: unknown');
  expect(text).not.toContain('secret-token');
});
