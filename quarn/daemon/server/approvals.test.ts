/*
 * Exercises the approval rules alone, then a real `Approvals` under fake timers, with a mocked
 * window and a page channel that writes each broadcast into `pushed`. A question stays pending
 * until it is answered, times out or loses its caller, and the tests find its random id through
 * `listPendingApprovals`. The last tests go through `passGate`, which tries a recorded press
 * before it asks.
 */
import { EventEmitter } from 'node:events';
import type { ServerResponse } from 'node:http';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageChannels } from '@/system/page-channels';
import { isGated, requiresInteractiveApproval, sanitizePreview } from './approval-rules.pure';
import { Approvals, passGate } from './approvals';

const pushed: [string, unknown][] = [];
const presenter = { show: vi.fn(), hide: vi.fn() };
let approvals: Approvals;
beforeEach(() => {
  vi.useFakeTimers();
  pushed.length = 0;
  setPageChannels({
    handle: () => () => {},
    broadcast: (channel, payload) => pushed.push([channel, payload]),
    sendTo: () => {},
  });
  approvals = new Approvals(presenter);
});
afterEach(() => {
  vi.useRealTimers();
  vi.resetAllMocks();
  setPageChannels(undefined);
});

// `payment.status` has no entry among the gated actions, so it passes even with no autonomy given.
// `deploy.prod` asks under `auto` because its entry sets `auto` to false. A missing autonomy
// counts like `ask`.
test.each([
  ['env.get', 'auto', false],
  ['env.get', 'plan', true],
  ['env.get', undefined, true],
  ['db.query.destructive', 'auto', false],
  ['deploy.prod', 'auto', true],
  ['neon.bucket.delete', 'auto', true],
  ['payment.status', undefined, false],
] as const)('%s in autonomy %s asks: %s', (action, autonomy, asks) => {
  expect(isGated(action, autonomy)).toBe(asks);
});

// Without an action, `auto` alone is enough to go on. Where nothing is required the answer is
// false at once, even with `deploy.prod` named.
test('a tool’s own policy follows the run’s autonomy', () => {
  expect(requiresInteractiveApproval(true, 'auto')).toBe(false);
  expect(requiresInteractiveApproval(true)).toBe(true);
  expect(requiresInteractiveApproval(false, 'ask', 'deploy.prod')).toBe(false);
});

// The key is judged before the value: `DB_PASSWORD` is named although null, while `gone` is
// dropped. `url` has a harmless key, so only the password within its text is replaced.
test('pages learn what is at stake and never the values', () => {
  const details = {
    DB_PASSWORD: null,
    apiKey: 'k',
    'access-token': 't',
    connectionString: 'c',
    host: 'db.host',
    url: 'postgres://me:secret@db',
    gone: null,
    text: 'x'.repeat(5000),
    config: { password: 'nested' },
    hosts: ['a', 'b'],
    count: 3,
  };
  expect(sanitizePreview(details)).toEqual({
    DB_PASSWORD: '[hidden]',
    apiKey: '[hidden]',
    'access-token': '[hidden]',
    connectionString: '[hidden]',
    host: 'db.host',
    url: 'postgres://me:[redacted]@db',
    text: `${'x'.repeat(200)}…`,
    config: '[object]',
    hosts: '[2 items]',
    count: 3,
  });
  expect([sanitizePreview(), sanitizePreview({}), sanitizePreview({ a: null })]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

test('two questions wait side by side; one is answered, one runs out', async () => {
  presenter.show.mockRejectedValue(new Error('no display'));
  const first = approvals.requestApproval({
    action: 'db.delete',
    summary: 'Delete it.',
    details: { name: 'main' },
  });
  // The explicit undefined must not overwrite the `high` that `actionMeta` supplies.
  const second = approvals.requestApproval(
    { action: 'tool.shell.run', summary: 'Run it.', risk: undefined },
    5_000,
  );
  const [one, two] = approvals.listPendingApprovals();
  expect(one).toMatchObject({ risk: 'high', reversible: false, preview: { name: 'main' } });
  expect(one).not.toHaveProperty('details');
  expect(two).toMatchObject({ risk: 'high', reversible: 'unknown' });
  expect(two!.expiresAt - two!.createdAt).toBe(5_000);

  expect(approvals.resolveApproval(one!.id, true)).toBe(true);
  expect(await first).toBe('allow');
  expect(presenter.hide).not.toHaveBeenCalled();
  // Five seconds reach only the second question's timer. With nothing left pending, the window is
  // hidden.
  vi.advanceTimersByTime(5_000);
  expect(await second).toBe('deny');
  expect(presenter.hide).toHaveBeenCalledOnce();
  expect(approvals.resolveApproval(two!.id, true)).toBe(false);
  expect(pushed).toEqual([
    ['quarn:approval:request', one],
    ['quarn:approval:request', two],
    ['quarn:approval:resolved', { id: one!.id, decision: 'allow' }],
    ['quarn:approval:resolved', { id: two!.id, decision: 'deny', reason: 'timeout' }],
  ]);
});

function fakeResponse() {
  const writeHead = vi.fn();
  const response = Object.assign(new EventEmitter(), { writeHead, end: vi.fn() });
  return { response: response as unknown as ServerResponse, writeHead };
}

test('a press of the app’s button lets one call through: the app’s own, for that project, while it runs', async () => {
  const { response, writeHead } = fakeResponse();
  // Without a `where`, `passGate` reaches `requestApproval` before its first await, so the
  // question is already listed when the loop refuses it. A call that a press lets through lists
  // nothing.
  const deploy = (internal: boolean, projectId = 'p1') => {
    const question = { action: 'deploy.prod', projectId, summary: 'Deploy.' } as const;
    const passed = passGate({ response, internal, daemon: { approvals } }, question);
    for (const { id } of approvals.listPendingApprovals()) approvals.resolveApproval(id, false);
    return passed;
  };
  approvals.preApprove('deploy.prod', 'p1');
  // The first two calls leave the press unused: one isn't internal, the other names `p2`. The
  // third uses it up, so the fourth is asked and refused.
  expect([await deploy(false), await deploy(true, 'p2'), await deploy(true), await deploy(true)]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  expect(writeHead).toHaveBeenCalledWith(423, expect.anything());

  const over = approvals.preApprove('deploy.prod', 'p1');
  over();
  expect(await deploy(true)).toBe(false);
  // Pressed at 0 and checked at 600,000 ms, past the 300,000 it lasts. That check also deletes it,
  // so the one at 1,000 finds nothing.
  approvals.preApprove('deploy.prod', 'p1', 0);
  expect([600_000, 1_000].map((now) => approvals.consumePreApproval('deploy.prod', 'p1', now))).toEqual([
    false,
    false,
  ]);
});

test.each([
  ['by then', (response: ServerResponse) => Object.assign(response, { destroyed: true }), () => {}],
  ['meanwhile', () => {}, (response: ServerResponse) => response.emit('close')],
])('nobody is asked for a caller who has gone %s', async (_, before, meanwhile) => {
  const { response } = fakeResponse();
  const question = { action: 'deploy.prod', summary: 'Deploy.' } as const;
  before(response);
  const passed = passGate({ response, internal: false, daemon: { approvals } }, question);
  meanwhile(response);
  // Read before awaiting: the question has to be gone at once, not some ticks later.
  expect(approvals.listPendingApprovals()).toEqual([]);
  expect(await passed).toBe(false);
});
