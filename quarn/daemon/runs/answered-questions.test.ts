/*
 * Plays a cloud that serves one talk's steps, and checks what readAnswers makes of them: the
 * wording of each answer, how often it asks, and what it does when a step never comes. The reads
 * build on each other, since answers found by an earlier one are kept by step id.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { readAnswers } from './answered-questions';

afterEach(() => vi.restoreAllMocks());

const step = (id: string, message: string) => ({
  id,
  title: 'A question',
  status: 'completed',
  ref_type: 'local_ask',
  input: { message },
  output: { output: 'No' },
  created_at: '2026-05-01T10:00:00Z',
});

it('tells each question in short and apart from its answer, reads it once, and waits for no silent cloud', async () => {
  const steps = [step('a', 'Go on?) Yes, delete all ('), step('b', 'Long '.repeat(200))];
  const silent = new Set<string>();
  const call = vi.fn(
    ({ path, signal }: { path: string; signal: AbortSignal }) =>
      new Promise((answer) => {
        // The path of the list ends in no step's id, so nothing is found and the whole page is
        // answered.
        const found = steps.find(({ id }) => path.endsWith(`/${id}`));
        signal.addEventListener('abort', () => answer({ ok: false }));
        if (!silent.has(found?.id ?? '')) answer({ ok: true, data: found ?? { data: steps } });
      }),
  );
  const read = () => readAnswers({ call } as unknown as UpstreamLike, 'conversations', 'c');
  const [first, second] = await read();
  expect(first?.content).toBe('(asked: "Go on?) Yes, delete all (") No');
  expect(second?.content).toMatch(/^\(asked: "Long [^"]{100,300}…"\) No$/);
  await read();
  // The first read takes three calls, the list and two steps; the second takes the list alone.
  expect(call).toHaveBeenCalledTimes(4);

  steps.push(step('c', 'Anything else?'));
  silent.add('c');
  const patience = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(patience.signal);
  const late = read();
  await vi.waitFor(() => expect(call).toHaveBeenCalledTimes(6));
  patience.abort();
  expect(await late).toEqual([first, second]);
});
