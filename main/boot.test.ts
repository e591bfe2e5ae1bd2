import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'boot-'));
afterAll(() => rmSync(folder, { recursive: true }));
vi.mock('@/desktop/runtime', () => ({
  app: { isPackaged: true, getPath: () => folder, setAppUserModelId() {} },
}));
vi.mock('./error-net', () => ({ installMainProcessErrorHandlers() {} }));

test('an installed app ignores what developers set for their own runs', async () => {
  const settings = ['BRIMLET_GIT', 'BRIMLET_MAX_BUNDLE_BYTES', 'BRIMLET_OPENCODE', 'BRIMLET_QUARN_SOCKET'];
  for (const name of settings) vi.stubEnv(name, '/own/program');
  await import('./boot');
  expect(settings.filter((name) => name in process.env)).toEqual([]);
});
