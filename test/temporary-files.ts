import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** What tests write for a moment lies in one folder, which goes when they have run. */
export default function keepTogether() {
  const folder = mkdtempSync(join(tmpdir(), 'tests-'));
  process.env[process.platform === 'win32' ? 'TEMP' : 'TMPDIR'] = folder;
  return () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    } catch (error) {
      console.warn(`Could not remove ${folder}:`, error);
    }
  };
}
