import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { resolveEnv } from '@/common/service-urls.pure';

const folder = mkdtempSync(join(tmpdir(), 'boot-'));
afterAll(() => rmSync(folder, { recursive: true }));
vi.mock('@/desktop/runtime', () => ({
  app: { isPackaged: true, getPath: () => folder, setAppUserModelId() {} },
}));
vi.mock('./error-net', () => ({ installMainProcessErrorHandlers() {} }));

test('an installed app ignores what developers set for their own runs', async () => {
  const settings = ['BRIMLET_GIT', 'BRIMLET_MAX_BUNDLE_BYTES', 'BRIMLET_OPENCODE', 'BRIMLET_QUARN_SOCKET'];
  for (const name of settings) vi.stubEnv(name, '/own/program');
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('BRIMLET_ENV', '');
  await import('./boot');
  expect(settings.filter((name) => name in process.env)).toEqual([]);
  expect(resolveEnv()).toBe('prod');
});
