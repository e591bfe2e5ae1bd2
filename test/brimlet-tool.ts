import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { publishHandshake } from '@/quarn/host/handshake';
import type { TestDaemon } from './daemon-client';
import type { FakeAgents } from './fake-agents';

/** Puts the real `brimlet` command beside the fake agents. What they run with it reaches the daemon. */
export async function addBrimletTool({ bin }: FakeAgents, { daemon }: TestDaemon): Promise<void> {
  const outfile = join(bin, 'brimlet.cjs');
  await build({ entryPoints: ['cli/index.ts'], bundle: true, platform: 'node', format: 'cjs', outfile });
  const launcher = `#!/bin/sh\nexec '${process.execPath}' '${outfile}' "$@"\n`;
  writeFileSync(join(bin, 'brimlet'), launcher, { mode: 0o755 });
  await publishHandshake(daemon.getSession());
}
