import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './run.mjs';

const folder = join(root, 'node_modules/electron');
const remembered = join(root, 'node_modules/.cache/electron-unavailable');

function program() {
  const names = join(folder, 'path.txt');
  if (!existsSync(names)) return undefined;
  const path = join(folder, 'dist', readFileSync(names, 'utf8'));
  return existsSync(path) ? path : undefined;
}

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/**
 * Electron's program, fetched on first use; nothing where it can't be had or couldn't open a window.
 * BRIMLET_RUNTIME=electron insists on a new attempt, BRIMLET_RUNTIME=browser does without it.
 */
export function findElectron() {
  const wanted = process.env.BRIMLET_RUNTIME;
  if (wanted === 'browser' || !hasDisplay()) return undefined;
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const failedBefore = existsSync(remembered) && readFileSync(remembered, 'utf8') === version;
  if (program() || (failedBefore && wanted !== 'electron')) return program();

  console.log(`Fetching Electron ${version}, which shows Brimlet's windows. This happens once.`);
  spawnSync(process.execPath, [join(folder, 'install.js')], {
    stdio: ['ignore', 'inherit', 'ignore'],
    timeout: 300_000,
  });
  if (!program()) {
    console.log('Electron could not be fetched here; an installed browser shows the windows instead.');
    mkdirSync(join(root, 'node_modules/.cache'), { recursive: true });
    writeFileSync(remembered, version);
  }
  return program();
}
