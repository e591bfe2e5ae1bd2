import { vi } from 'vitest';

/**
 * How long a test waits for something to happen. It goes on as soon as it has happened, so only a test that fails
 * takes this long; a busy computer makes none of them fail.
 */
const PATIENCE_MS = 10_000;

const { waitFor, waitUntil } = vi;
const patient = (options?: number | object) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

// Tests of pages.
if ('document' in globalThis) {
  const { configure } = await import('@testing-library/react');
  configure({ asyncUtilTimeout: PATIENCE_MS });
}
