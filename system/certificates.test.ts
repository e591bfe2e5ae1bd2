/*
 * Checks, against a stubbed `tls` and a temporary home folder, that certificates known only to the
 * system reach this process and a file for other programs.
 */
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { afterEach, expect, test, vi } from 'vitest';
import { withWayOut } from './way-out';

afterEach(() => vi.unstubAllEnvs());

test('what the system trusts is trusted here, and by programs that read it from a file', async () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  mkdirSync(join(home, '.brimlet'));
  vi.stubEnv(process.platform === 'win32' ? 'USERPROFILE' : 'HOME', home);
  const trusted = { default: ['everybody’s'], system: ['everybody’s', 'the company’s'] };
  const setDefaultCACertificates = vi.fn();
  // The runtime of the tests may lack them.
  Object.assign(tls, {
    getCACertificates: (kind: keyof typeof trusted) => trusted[kind],
    setDefaultCACertificates,
  });

  // Of the two system certificates one is also a default, so the file holds the other alone.
  const { NODE_EXTRA_CA_CERTS: file = '' } = await withWayOut({});
  expect(readFileSync(file, 'utf8')).toBe('the company’s');
  expect(setDefaultCACertificates).toHaveBeenCalledWith(['everybody’s', 'the company’s']);
  // A caller that names its own file keeps it.
  expect(await withWayOut({ NODE_EXTRA_CA_CERTS: '/own.pem' })).toEqual({ NODE_EXTRA_CA_CERTS: '/own.pem' });
});
