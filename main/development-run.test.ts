/*
 * Checks two guards that act on the whole process: one takes over `process.exit`, the other makes
 * Next's server start do nothing. Their effect lasts beyond the call, so the order of steps
 * matters in both tests.
 */
import { createRequire } from 'node:module';
import { expect, test, vi } from 'vitest';
import { enforceExternalPageServer } from './external-page-server';
import { ignoreRestartForMemory } from './restart-guard';

test('the page server may not end the app when it asks for a restart', () => {
  // Mocked first, so that the guard passes code 1 on to this mock and not to the real exit.
  const exit = vi.spyOn(process, 'exit').mockImplementation((() => {}) as never);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const original = process.exit;
  ignoreRestartForMemory();
  process.exit(77);
  expect(exit).not.toHaveBeenCalled();
  expect(warn).toHaveBeenCalledOnce();
  process.exit(1);
  expect(exit).toHaveBeenCalledExactlyOnceWith(1);
  process.exit = original;
});

test('only "1" in a development run blocks a second page server, and for good', async () => {
  // The refused values come first, since the block that "1" sets stays in place.
  for (const value of ['0', 'true', '']) {
    vi.stubEnv('BRIMLET_EXTERNAL_PAGE_SERVER', value);
    expect(enforceExternalPageServer(true).requested).toBe(false);
  }
  vi.stubEnv('BRIMLET_EXTERNAL_PAGE_SERVER', '1');
  expect(enforceExternalPageServer(false).requested).toBe(false);
  expect(enforceExternalPageServer(true)).toEqual({ requested: true, enforced: true });

  const require = createRequire(`${process.cwd()}/package.json`);
  const inert = require('next/dist/server/lib/start-server');
  expect(await inert.startServer({ dir: '.', port: 3333 })).toBeUndefined();
  enforceExternalPageServer(true);
  // The same object again: a repeated call must not put a second replacement over the first.
  expect(require('next/dist/server/lib/start-server')).toBe(inert);
});
