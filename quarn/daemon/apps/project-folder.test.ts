/*
 * Runs ensureProjectFolder against a temporary home and a fake cloud whose one mocked call changes
 * its answer between steps. The steps build on each other: the folder made in the second is the
 * one found in the third.
 */
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import { prepareProjectFolder } from './app-workspace';
import { ensureProjectFolder } from './project-folder';

it('makes a project one folder and finds it again, but none while nobody knows whose it is', async () => {
  const home = mkdtempSync(join(tmpdir(), 'brimlet-home-'));
  const call = vi.fn(async () => ({ ok: false }) as object);
  const equipFolder = vi.fn();
  const daemon = partsWith(answeringCloud(call), { equipFolder });
  const ensure = (id = 'p1') => ensureProjectFolder(daemon, id, '', home);
  const nowhere = { ok: false, message: expect.stringContaining('nowhere to put its folder') };
  expect(await ensure()).toEqual(nowhere);
  // The refusal comes from projectTarget, before prepareProjectFolder could make anything.
  expect(existsSync(join(home, 'brimlet'))).toBe(false);

  call.mockResolvedValue({ ok: true, data: { id: 'p1', name: 'Shop', organization_id: 'o1' } });
  const path = join(home, 'brimlet/o1/shop-p1');
  expect(await ensure()).toEqual({ ok: true, path, created: true });
  call.mockClear();
  expect(await ensure()).toEqual({ ok: true, path, created: false });
  // The marker in the folder already names the organization, so lookupProject is skipped.
  expect(call).not.toHaveBeenCalled();
  expect(equipFolder.mock.calls).toEqual([
    [path, true],
    [path, false],
  ]);

  // One that an older version put under the placeholder is not adopted while the organization is unknown.
  prepareProjectFolder(join(home, 'brimlet/no-org/p2'), { projectId: 'p2' });
  // The marker leads to this folder, but its parent is the placeholder, so the cloud is asked and
  // its failure refuses the path.
  call.mockResolvedValue({ ok: false });
  expect(await ensure('p2')).toEqual(nowhere);
});
