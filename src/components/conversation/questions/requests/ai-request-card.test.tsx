// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { AiRequest } from '@/common/records/ai-request';
import { AiRequestCard } from './ai-request-card';

vi.mock('@/src/actions/storage', () => ({ uploadFile: async () => ({ url: 'https://store.example/a' }) }));
afterEach(() => {
  // Unmounting comes first, so that the bodies clear their intervals while the fake clock that
  // issued them is still in place.
  cleanup();
  vi.useRealTimers();
});

/**
 * Resolves to true unless a test queues a false, which stands for an answer that did not arrive.
 */
const onRespond = vi.fn(async (_id: string, _answer: { response: unknown }) => true);
const answers = () => onRespond.mock.calls.map(([, { response }]) => response);

function show(type: string, options: unknown = null) {
  // The mock is shared by the tests, so earlier calls have to go before answers() can be compared
  // as a whole.
  onRespond.mockClear();
  const request: AiRequest = {
    id: 'r1',
    task_id: 't1',
    type,
    options,
    priority: 'normal',
    status: 'pending',
    title: 'Your word',
    message: '',
    created_at: '',
    updated_at: '',
  };
  const card = (now: AiRequest) => <AiRequestCard request={now} onRespond={onRespond} />;
  const { rerender } = render(card(request));
  // Each change is laid over the first request, not over the previous change. The element type and
  // place stay the same, so the card keeps its state.
  return (change: Partial<AiRequest>) => rerender(card({ ...request, ...change }));
}

test('an answer counts once; one that fails leaves what was written, to be sent again', async () => {
  const change = show('approval');
  onRespond.mockResolvedValueOnce(false);
  await userEvent.type(screen.getByRole('textbox'), ' Too dear ');
  await userEvent.click(screen.getByRole('button', { name: 'Reject' }));
  await userEvent.dblClick(screen.getByRole('button', { name: 'Reject' }));
  await userEvent.click(screen.getByRole('button', { name: 'Approve' }));
  // Two answers come of four presses: the failed one and the first half of the double click. Its
  // second half and Approve are dropped, because a settled answer keeps the reply taken.
  expect(answers()).toEqual(Array(2).fill({ approved: false, message: 'Too dear' }));
  change({ status: 'expired' });
  screen.getByText('Expired');
  expect(screen.queryByRole('button')).toBeNull();
});

test('a file that was stored but not sent needs no second upload', async () => {
  show('file_upload');
  onRespond.mockResolvedValueOnce(false);
  const input = document.querySelector<HTMLInputElement>('input[type=file]')!;
  await userEvent.upload(input, new File(['x'], 'a.txt'));
  // The button appears only once the first send has failed, hence the waiting query.
  await userEvent.click(await screen.findByRole('button', { name: 'Send again' }));
  expect(answers()).toEqual(Array(2).fill({ file_url: 'https://store.example/a', file_name: 'a.txt' }));
});

test('what was picked goes with the pressed action, in the order of picking', async () => {
  const choices = ['a', 'b', 'c'].map((id) => ({ id, label: id }));
  show('decision', {
    choices,
    allow_multiple: true,
    secondary_actions: [{ type: 'go', value: 'x', label: 'Go' }],
  });
  for (const name of ['c', 'a', 'b', 'a']) await userEvent.click(screen.getByRole('checkbox', { name }));
  await userEvent.click(screen.getByRole('button', { name: 'Go' }));
  // The list grows to c, a, b, and the second press on a takes it out again, which leaves c, b.
  expect(answers()).toEqual([{ action: 'go', value: 'x', selected: ['c', 'b'] }]);
});

test.each([
  ['information', null, 2_000, { acknowledged: true }],
  ['info', { auto_dismiss_seconds: 5 }, 5_000, { action: 'auto_dismiss', value: 'acknowledged' }],
])(
  'a notice of type %s answers by itself, again until that arrives',
  async (type, options, after, answer) => {
    vi.useFakeTimers();
    show(type, options);
    onRespond.mockResolvedValueOnce(false);
    // The async variant lets promises settle between timers, so the failed send has freed the
    // reply before the next attempt is due.
    const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
    await pass(after - 100);
    expect(answers()).toEqual([]);
    await pass(100);
    expect(answers()).toEqual([answer]);
    await pass(60_000);
    // Attempts fall due every 15 seconds. The first of them arrives, and the later ones within
    // this minute are refused by send.
    expect(answers()).toEqual([answer, answer]);
  },
);

test('a report that stays is put away by whoever has read it', async () => {
  show('info', { result_summary: { stats: [{ label: 'Sent', value: '12' }] } });
  await userEvent.click(screen.getByRole('button', { name: 'Got it' }));
  expect(answers()).toEqual([{ action: 'auto_dismiss', value: 'acknowledged' }]);
});

test.each(['auth', 'decision', 'verification', 'sensitive', 'error', 'info'])(
  'a request of type %s shows whatever its agent left out or got wrong',
  (type) => {
    // The options are broken on purpose: a number for an object, a null among the choices, a table
    // without columns or rows. A body that read them unchecked would throw while rendering.
    show(type, {
      progress: {},
      result_summary: {},
      details: 3,
      choices: [null],
      content_preview: { type: 'table' },
    });
    screen.getByRole('region', { name: 'Your word' });
  },
);
