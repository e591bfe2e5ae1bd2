import { expect, vi } from 'vitest';
import { PATIENCE_MS } from './patience';

// Every wait of every test has the same patience.
const { poll } = expect;
expect.poll = (read, options) => poll(read, { timeout: PATIENCE_MS, ...options });

const { waitFor, waitUntil } = vi;
const patient = (options?: number | object) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

// Tests of pages.
if ('document' in globalThis) {
  const { configure } = await import('@testing-library/react');
  configure({ asyncUtilTimeout: PATIENCE_MS });
  // Nothing has a size there.
  globalThis.ResizeObserver = class {
    observe() {}
    unobserve() {}
    disconnect() {}
  };
}
