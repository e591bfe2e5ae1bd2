/*
 * Checks that the name in BRIMLET_ENV, or without one the mode of the run, picks the deployment,
 * and that both addresses follow it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { bridgeWsUrl, coreApiBaseUrl, resolveEnv } from './service-urls.pure';

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['  Staging ', 'production', 'dev'],
  ['PRODUCTION', 'development', 'prod'],
  ['localhost', 'production', 'local'],
  ['   ', 'development', 'local'],
  [undefined, 'development', 'local'],
  [undefined, undefined, 'prod'],
  ['toString', 'development', 'prod'],
])('BRIMLET_ENV %j in a %s run talks to %s', (name, mode, env) => {
  vi.stubEnv('BRIMLET_ENV', name);
  vi.stubEnv('NODE_ENV', mode);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(resolveEnv()).toBe(env);
  // Objects inherit a `toString`, so a bare lookup among the aliases would yield a function
  // instead of the warning and `prod`.
  expect(warn).toHaveBeenCalledTimes(name === 'toString' ? 1 : 0);
  expect(coreApiBaseUrl()).toMatch(env === 'local' ? /^http:\/\/localhost:8000$/ : /^https:\/\/[^/]+$/);
  expect(bridgeWsUrl()).toMatch(env === 'local' ? /^ws:/ : /^wss:/);
});
