/*
 * Checks the pure helpers that name actions, turn form input into arguments and sort out connected
 * accounts, and also the loop that follows a sign-in. The helpers run on small literal lists, so
 * each expectation can be worked out by hand. Only the sign-in test needs more: fake timers and a
 * mocked cloud module, whose functions are shared and therefore cleared before each run.
 */
import { expect, test, vi } from 'vitest';
import { argumentsOf, formatComposioActionName, parameterLine } from './composio-action.pure';
import { accountsIn, accountsToShow, connectedApps, waitingIn } from './connections.pure';
import { followSignIn } from './follow-sign-in';

/**
 * Vitest moves `vi.mock` above the imports, so what its factory returns has to be hoisted too, or
 * it wouldn't exist yet.
 */
const cloud = vi.hoisted(() => ({
  getConnectedAccount: vi.fn(),
  finishReauthorization: vi.fn(async () => true),
  deleteComposioConnectedAccount: vi.fn(async () => {}),
}));
vi.mock('@/src/actions/composio', () => cloud);

// Only whole words of the app's name are dropped: "GOOGLE_SHEETS" counts as "googlesheets", but
// "GMAILER" keeps its beginning. An action that is nothing but the app's name keeps it, so that
// the label is never empty.
test.each([
  ['GOOGLESHEETS_BATCH_UPDATE', 'googlesheets', 'Batch Update'],
  ['GOOGLE_SHEETS_ADD_ROW', 'googlesheets', 'Add Row'],
  ['GMAIL', 'gmail', 'Gmail'],
  ['GMAILER_SEND', 'gmail', 'Gmailer Send'],
  ['SEND_MAIL', '', 'Send Mail'],
])('calls the action %s of %j “%s”', (action, toolkit, name) => {
  expect(formatComposioActionName(action, toolkit)).toBe(name);
});

test('names the first parameters of an action', () => {
  expect(parameterLine(['to'])).toBe('1 parameter: to');
  // Four names are shown at most, while the count still tells all five.
  expect(parameterLine(['a', 'b', 'c', 'd', 'e'])).toBe('5 parameters: a, b, c, d…');
});

test('sends what was filled in, each value as what it is', () => {
  // Above 2^53, where a JavaScript number can no longer hold each integer exactly.
  const LONG = '1234567890123456789';
  const properties = {
    count: { type: 'integer', default: 10 },
    max: { type: 'number' },
    weight: { type: 'number' },
    page: { type: 'integer' },
    html: { type: 'boolean' },
    quiet: { type: 'boolean' },
    filter: { type: 'object' },
    ids: { type: 'array' },
    account: { type: 'integer' },
    text: { type: 'string' },
    note: {},
  };
  const form = {
    page: '2',
    weight: '12,5',
    html: 'true',
    filter: '{broken',
    ids: `[1, ${LONG}]`,
    account: LONG,
    note: '',
  };
  const required = ['count', 'max', 'quiet', 'text'];
  // Untouched fields differ: `count` takes its default, the required `quiet` and `text` become
  // false and "", and the required number `max` gets no value, since none could be made up. The
  // comma in "12,5" is read as a decimal point, and broken JSON goes out as it was typed.
  expect(argumentsOf({ properties, required }, form)).toEqual({
    count: 10,
    page: 2,
    weight: 12.5,
    html: true,
    quiet: false,
    filter: '{broken',
    // A number would be rounded, and name another account.
    ids: [1, LONG],
    account: LONG,
    text: '',
  });
});

test('a sign-in that nobody answered stands behind the account that its app has', () => {
  const account = (id: string, toolkit: string, status: string) => ({ id, toolkit, status });
  const all = [
    account('begun', 'notion', 'INITIATED'),
    account('old', 'notion', 'EXPIRED'),
    account('second', 'gmail', 'INITIATED'),
    account('first', 'gmail', 'INITIATED'),
    account('mine', 'slack', 'ACTIVE'),
    account('ours', 'slack', 'ACTIVE'),
  ];
  // Notion has an expired account, so "begun" is hidden. Gmail has only unanswered sign-ins, of
  // which the first in the list stands for the newest. Accounts that were answered all stay, as
  // both of Slack's do.
  expect(accountsToShow(all).map(({ id }) => id)).toEqual(['old', 'second', 'mine', 'ours']);
  // Hidden from the list above, "begun" is still found here, and the app's name may come in
  // capitals.
  expect(waitingIn('NOTION', all)).toEqual(['begun']);
});

test('lists each app that can be used once, by the name people know', () => {
  const rows = [
    { id: '1', toolkit: 'gmail', status: 'active' },
    { id: '2', toolkit: ' GMAIL ', status: 'ACTIVE' },
    { id: '3', toolkit: 'slack', status: 'INITIATED' },
    { id: '4', slug: 'acme_crm', name: 'ACME', status: 'ENABLED' },
    { id: '5', toolkit: 'linear', name: 'Linear', status: 'EXPIRED' },
    { id: '6', toolkit: '', status: 'ACTIVE' },
  ];
  // Row 2 is Gmail again once trimmed and lowercased, rows 3 and 5 can't be used, and row 6 has no
  // slug at all. Row 4 has no toolkit, so its slug steps in.
  expect(connectedApps(rows)).toEqual([
    { slug: 'gmail', name: 'Gmail' },
    { slug: 'acme_crm', name: 'ACME' },
  ]);
});

test.each([
  [['ACTIVE'], null],
  [['EXPIRED', 'ACTIVE'], null],
  [['EXPIRED', 'FAILED'], 'The sign-in to Google Sheets has expired. Renew it under Connections.'],
  [['INITIATED'], 'Google Sheets isn’t connected to this project. Connect it under Connections.'],
  [[], 'Google Sheets isn’t connected to this project. Connect it under Connections.'],
])('with accounts that are %j, what is wrong with an app is %j', (statuses, problem) => {
  const own = statuses.map((status) => ({ id: status, toolkit: 'googlesheets', status }));
  // The working Gmail account would turn each problem into null if accounts of other apps were
  // counted.
  const all = [...own, { id: 'other', toolkit: 'gmail', status: 'ACTIVE' }];
  expect(accountsIn('google_sheet', all)).toEqual({ accounts: own, problem });
});

test('an account goes only once the one in its place can be used', async () => {
  vi.useFakeTimers();
  // Each run first meets a failed look, then one status per look, two seconds apart. With 7
  // seconds of patience the looks fall at 0, 2, 4 and 6 seconds; at 8 the loop is over, well
  // within the 10 that are advanced.
  const follow = async (...statuses: string[]) => {
    vi.clearAllMocks();
    cloud.getConnectedAccount.mockRejectedValueOnce(new Error('offline'));
    for (const status of statuses) cloud.getConnectedAccount.mockResolvedValueOnce({ status });
    const end = followSignIn('new', { replaces: ['old'], patience: 7_000 });
    await vi.advanceTimersByTimeAsync(10_000);
    const gone = cloud.deleteComposioConnectedAccount.mock.calls;
    return [await end, cloud.finishReauthorization.mock.calls.length, gone];
  };
  // No deletion is seen here, because the replaced account is handed to `finishReauthorization`.
  // After a refusal only the new account is deleted, and when nobody answers nothing is touched.
  expect(await follow('INITIATED', 'ACTIVE')).toEqual(['connected', 1, []]);
  expect(await follow('INITIATED', 'FAILED')).toEqual(['refused', 0, [[{ connectionId: 'new' }]]]);
  expect(await follow('INITIATED', 'INITIATED', 'INITIATED')).toEqual(['unanswered', 0, []]);
  vi.useRealTimers();
});
