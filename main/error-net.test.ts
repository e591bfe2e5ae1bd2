/*
 * Checks which errors count as a mere failed connection, how often a fault reaches the user, and
 * that the process handlers go on and come off. Faults already shown are remembered in the tested
 * module, across tests. That memory is therefore emptied before each one, or the order of the
 * tests would decide their outcome.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  handleMainProcessError,
  installMainProcessErrorHandlers,
  resetFatalPresentationBudget,
} from './error-net';
import { networkErrorCode } from './error-net.pure';

const coded = (code: string, more: object = {}) => Object.assign(new Error(code), { code, ...more });
const endless: { code: string; cause?: unknown } = { code: 'NOPE' };
// A search along the causes that kept no limit and no memory of what it saw would hang on this
// one.
endless.cause = endless;

beforeEach(resetFatalPresentationBudget);

test.each([
  [
    'one failure per address',
    new AggregateError([coded('ECONNREFUSED'), coded('ECONNREFUSED')]),
    'ECONNREFUSED',
  ],
  ['a fetch that hides its cause', new TypeError('fetch failed', { cause: coded('ENOTFOUND') }), 'ENOTFOUND'],
  ['a fault among the failures', new AggregateError([coded('ECONNREFUSED'), new TypeError('x')]), undefined],
  ['a certificate', coded('CERT_HAS_EXPIRED'), undefined],
  ['a bare text', 'ECONNREFUSED', undefined],
  ['a cause that is itself', endless, undefined],
])('finds the transport code: %s', (_name, error, code) => {
  expect(networkErrorCode(error)).toBe(code);
});

test('shows each fault once, three at most, and never a failed connection', () => {
  const presentFatal = vi.fn();
  const log = vi.fn();
  const meet = (error: unknown) => handleMainProcessError(error, 'promise rejection', { presentFatal, log });

  for (let i = 0; i < 50; i++) expect(meet(coded('ECONNRESET'))).toBe(true);
  expect(presentFatal).not.toHaveBeenCalled();

  const boom = new Error('boom');
  for (let i = 0; i < 20; i++) expect(meet(boom)).toBe(false);
  expect(presentFatal).toHaveBeenCalledOnce();
  expect(presentFatal.mock.calls[0]).toEqual(['A problem occurred', expect.stringMatching(/^Error: boom/)]);

  for (let i = 0; i < 10; i++) meet(new Error(`fault ${i}`));
  // `boom` took the first of three places, so only `fault 0` and `fault 1` still got a box.
  expect(presentFatal).toHaveBeenCalledTimes(3);
  // 20 times `boom` and 10 other faults: the limit holds for boxes, not for the log.
  expect(log.mock.calls.filter(([line]) => line.startsWith('[main] uncaught'))).toHaveLength(30);
});

test('a terminal that is gone is no fault, or telling it there would be the next one', () => {
  // Node throws an `error` event that has no listener, so the installed one has to take it.
  const lose = () => process.stderr.emit('error', coded('EPIPE'));
  const remove = installMainProcessErrorHandlers({ presentFatal: () => {} });
  expect(lose).not.toThrow();
  remove();
});

test('installs one handler for each event and takes both back', () => {
  const count = () => [
    process.listenerCount('uncaughtException'),
    process.listenerCount('unhandledRejection'),
  ];
  // The test runner may listen as well, so only the difference counts.
  const before = count();
  const remove = installMainProcessErrorHandlers({ presentFatal: () => {} });
  expect(count()).toEqual(before.map((n) => n + 1));
  remove();
  expect(count()).toEqual(before);
});
