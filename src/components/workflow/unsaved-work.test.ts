// @vitest-environment jsdom
import { toast } from 'sonner';
import { beforeEach, expect, test, vi } from 'vitest';
import { CloudError } from '@/src/actions/cloud-error';
import { belongTo } from '@/src/quarn-client/remembered-person';
import { RecordSaver } from './record-saver';
import { allSaved, keepSaving } from './unsaved-work';

/**
 * Room for some 30 of keepSaving's pauses of 2 seconds, well beyond the three refusals after which
 * it gives up.
 */
const MINUTE_MS = 60_000;
const refuse = vi.spyOn(toast, 'error').mockReturnValue('');
/**
 * Read at each save, so changing it midway lets the service fail or recover while a saver is still
 * trying.
 */
let failure: CloudError | null;
let stored: object[];

/** An editor that is left with a text that isn't saved. */
function leave(workflowId: string): void {
  const saver = new RecordSaver<{ text: string }>(
    async (_id, changes) => {
      if (failure) throw failure;
      stored.push(changes);
    },
    () => {},
  );
  saver.change('node', { text: 'Good morning' });
  // Not awaited: keepSaving has to go on while the test moves the clock. The saver may stop only
  // after that.
  void keepSaving(workflowId, saver).finally(() => saver.stop());
}

beforeEach(() => {
  vi.useFakeTimers();
  refuse.mockClear();
  stored = [];
  // Vitest runs a function returned from beforeEach once the test is over.
  return () => vi.useRealTimers();
});

test('what an editor was left with is saved however long nobody answers, and its workflow alone waits for it', async () => {
  failure = new CloudError('Nobody answers.');
  leave('mail');
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(await allSaved('another')).toBe(true);
  expect(await allSaved('mail')).toBe(false);

  failure = null;
  // The clock isn't moved here: allSaved flushes by itself and doesn't wait for keepSaving's next
  // try.
  expect([await allSaved('mail'), stored]).toEqual([true, [{ text: 'Good morning' }]]);
  expect(refuse).not.toHaveBeenCalled();
});

test('what is refused is given up with a word, and its workflow opens again', async () => {
  failure = new CloudError('It is too long.', 400);
  leave('mail');
  // Started before the clock moves and awaited after: it keeps pausing until keepSaving gives up
  // and drops the saver.
  const opened = allSaved('mail');
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(refuse).toHaveBeenCalledOnce();
  expect(await opened).toBe(true);
  // The service would take the text now, but giving up is final, so nothing arrives.
  failure = null;
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(stored).toEqual([]);
});

test('what somebody was signed out with is saved once they are back, and never in another’s name', async () => {
  const meetSomebody = async (id: string | null) => {
    belongTo(id);
    failure = id ? null : new CloudError('Not signed in.', 401);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
  };
  await meetSomebody('ada');
  failure = new CloudError('Not signed in.', 401);
  leave('mail');
  await meetSomebody(null);
  await meetSomebody('ada');
  expect(stored).toEqual([{ text: 'Good morning' }]);

  failure = new CloudError('Not signed in.', 401);
  leave('mail');
  await meetSomebody(null);
  // Grace's sign-in clears the failure, yet Ada's second text isn't sent: keepSaving ends as soon
  // as somebody else is here.
  await meetSomebody('grace');
  expect(stored).toHaveLength(1);
  expect(refuse).not.toHaveBeenCalled();
});
