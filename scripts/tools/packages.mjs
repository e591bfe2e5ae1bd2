import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Obstacle, root, run } from './run.mjs';

const readJson = (...path) => JSON.parse(readFileSync(join(root, ...path), 'utf8'));

/** The packages that package.json names and that aren't there in that version. */
function missingPackages() {
  const { dependencies, devDependencies } = readJson('package.json');
  return Object.entries({ ...dependencies, ...devDependencies }).filter(([name, version]) => {
    try {
      return readJson('node_modules', name, 'package.json').version !== version;
    } catch {
      return true;
    }
  });
}

/** Installs the project's packages where some are missing. Needs nothing but Node.js itself. */
export async function ensurePackages() {
  const { engines } = readJson('package.json');
  const [least = 0, leastMinor = 0] = engines.node.match(/\d+/g).map(Number);
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < least || (major === least && minor < leastMinor)) {
    throw new Obstacle(
      `Brimlet needs Node.js ${least}.${leastMinor} or newer; this is ${process.version}. Install it from nodejs.org.`,
    );
  }
  const missing = missingPackages();
  if (missing.length === 0) return;

  console.log(`Installing ${missing.length} packages with npm. This happens once.`);
  const fresh = !existsSync(join(root, 'node_modules'));
  if (await offline()) throw new Obstacle(NOT_INSTALLED);
  const { code } = await run('npm', [
    fresh ? 'ci' : 'install',
    '--no-audit',
    '--no-fund',
    '--loglevel=error',
  ]);
  if (code !== 0) throw new Obstacle(NOT_INSTALLED);
}

const NOT_INSTALLED =
  'npm could not install the packages. Check the network connection, then run the same command again.';

/** Without a network npm tries each package several times, for minutes. */
async function offline() {
  const { code, output } = await run('npm', ['ping', '--fetch-retries=0'], { quiet: true });
  return code !== 0 && /EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ENETUNREACH|EHOSTUNREACH/.test(output);
}
