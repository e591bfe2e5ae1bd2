/*
 * Checks which root `shippedFile` picks as `process.resourcesPath` goes from missing, to a folder
 * without `quarn`, to one that has it.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { shippedFile } from './installation';

test('an installed app finds its files among its resources alone, a development run in its checkout', () => {
  const inCheckout = join(process.cwd(), 'resources/instructions');
  const resourcesPath = mkdtempSync(join(tmpdir(), 'resources-'));
  expect(shippedFile('instructions')).toBe(inCheckout);
  Object.assign(process, { resourcesPath });
  expect(shippedFile('instructions')).toBe(inCheckout);
  const shipped = join(resourcesPath, 'quarn/agent-docs');
  mkdirSync(shipped, { recursive: true });
  // `instructions` exists in the checkout, yet an installed app doesn't fall back to it.
  expect([shippedFile('agent-docs'), shippedFile('instructions')]).toEqual([shipped, undefined]);
  Object.assign(process, { resourcesPath: undefined });
  rmSync(resourcesPath, { recursive: true });
});
