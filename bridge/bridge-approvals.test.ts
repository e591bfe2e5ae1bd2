import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Approvals } from '@/quarn/daemon/server/approvals';
import { BridgeApprovals } from './bridge-approvals';
import { showBox, showNotice } from './capabilities/platform/desktop-services';

vi.mock('./capabilities/platform/desktop-services', () => ({ showBox: vi.fn(), showNotice: vi.fn() }));
const box = vi.mocked(showBox);
const [DENY, ONCE, ALWAYS] = [0, 1, 2];

const command = (params: Record<string, unknown>, id = 1) => ({
  id,
  capability: 'shell',
  method: 'runCommand',
  params,
});
const listing = command({ command: 'ls', args: ['-la'], cwd: '/x' });

let approvals: BridgeApprovals;
beforeEach(() => {
  approvals = new BridgeApprovals(new Approvals());
  box.mockReset();
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

test('asks with everything that will run, and takes only a clear yes', async () => {
  box.mockResolvedValueOnce(ONCE).mockResolvedValueOnce(DENY).mockResolvedValueOnce(9);
  box.mockRejectedValueOnce(new Error('no display'));
  vi.spyOn(console, 'error').mockReturnValueOnce();
  const answers = [];
  for (let i = 0; i < 4; i += 1) answers.push(await approvals.ask(listing, false, ['All is lost.']));
  expect(answers).toEqual(['allow_once', 'deny', 'deny', 'deny']);
  expect(box.mock.calls[0]![0]).toMatchObject({
    detail: expect.stringMatching(
      /^Run shell command: ls -la\n\nIn folder: \/x\n\nAll is lost\.\n\nCapability: shell.runCommand\n/,
    ),
    buttons: ['Deny', 'Allow Once', 'Allow Always'],
    defaultId: DENY,
    cancelId: DENY,
  });
  expect(approvals.getAlwaysAllowRules()).toEqual([]);
});

test('"Allow Always" covers the same request and no other', async () => {
  box.mockResolvedValueOnce(ALWAYS);
  expect(await approvals.ask(listing)).toBe('allow_always');
  expect(await approvals.ask(command({ cwd: '/x', args: ['-la'], command: 'ls' }, 2))).toBe('allow_once');
  expect(box).toHaveBeenCalledTimes(1);
  // Who wants to confirm each time is asked all the same, and not offered what wouldn't hold.
  box.mockResolvedValueOnce(DENY);
  expect(await approvals.ask(listing, true)).toBe('deny');
  expect(box.mock.lastCall![0].buttons).toEqual(['Deny', 'Allow Once']);
  const others = [
    { command: 'ls' },
    { command: 'ls', args: ['-la'], cwd: '/y' },
    { command: 'ls -la', cwd: '/x' },
  ];
  expect(others.filter((params) => approvals.isAlwaysAllowed(command(params)))).toEqual([]);

  // The owner can write a rule with the beginning of its digest.
  const [rule] = approvals.getAlwaysAllowRules();
  approvals.loadAlwaysAllowRules([rule!.slice(0, 'shell.runCommand:'.length + 16)]);
  expect(approvals.isAlwaysAllowed(listing)).toBe(true);
  approvals.loadAlwaysAllowRules([]);
  expect(approvals.isAlwaysAllowed(listing)).toBe(false);
});

test('nobody answering is a no; a late "Allow Always" counts the next time only, and says so', async () => {
  let press: (button: number) => void = () => {};
  box.mockReturnValueOnce(new Promise((done) => (press = done)));
  const answer = approvals.ask(listing);
  await vi.advanceTimersByTimeAsync(90_000);
  expect(await answer).toBe('deny');
  expect(approvals.isAlwaysAllowed(listing)).toBe(false);
  expect(showNotice).not.toHaveBeenCalled();
  press(ALWAYS);
  await vi.advanceTimersByTimeAsync(0);
  expect(approvals.isAlwaysAllowed(listing)).toBe(true);
  expect(showNotice).toHaveBeenCalledWith(
    expect.objectContaining({ body: expect.stringContaining('nothing was done') }),
  );
});
