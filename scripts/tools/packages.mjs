import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { claimFolder, oneAtATime } from './one-at-a-time.mjs';
import { failureOf, Obstacle, root, run } from './run.mjs';

const readJson = (name) => JSON.parse(readFileSync(join(root, name), 'utf8'));

/**
 * Names what an installation was made of, and is written when that is complete. An interrupted one looks whole, and npm
 * itself takes it for that.
 */
const MARK = join(root, 'node_modules/.complete');

/** Systems differ in their packages. */
const fingerprint = () =>
  createHash('sha256')
    .update(`${process.platform} ${process.arch}\n`)
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');

/** The folders of packages that every system has, and that aren't there in the right version. */
function missingPackages() {
  const { packages } = readJson('package-lock.json');
  return Object.keys(packages).filter((folder) => {
    if (folder === '' || packages[folder].optional) return false;
    try {
      return readJson(`${folder}/package.json`).version !== packages[folder].version;
    } catch {
      return true;
    }
  });
}

const isComplete = () =>
  existsSync(MARK) && readFileSync(MARK, 'utf8') === fingerprint() && missingPackages().length === 0;

/** Installs the project's packages unless all of them are there. Needs nothing but Node.js itself. */
export async function ensurePackages() {
  const { engines } = readJson('package.json');
  const [least = 0, leastMinor = 0] = engines.node.match(/\d+/g).map(Number);
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < least || (major === least && minor < leastMinor)) {
    throw new Obstacle(
      `Brimlet needs Node.js ${least}.${leastMinor} or newer; this is ${process.version}. Install it from nodejs.org.`,
    );
  }
  if (isComplete()) return;
  await oneAtATime(async (lock) => {
    // Whoever was waited for may have done it.
    if (!isComplete()) await install(lock);
  });
}

/** Whatever npm is set to leave out: the build needs it. */
const EVERYTHING = ['--include=dev', '--include=optional', '--include=peer'];

async function install(lock) {
  if (await offline()) {
    // npm has been run by hand, perhaps for a computer that has no network.
    if (missingPackages().length === 0) return;
    throw new Obstacle(NO_NETWORK);
  }
  // npm begins by deleting all packages.
  const claim = claimFolder();
  if (!claim) {
    throw new Obstacle(
      'Brimlet is running from this folder, and other packages have to be installed in it. Close Brimlet, then run the same command again.',
    );
  }
  claim.release();
  console.log('Installing the packages with npm. This takes a minute or more, and happens once.');
  rmSync(MARK, { force: true });
  const quietly = ['--no-audit', '--no-fund', '--loglevel=error'];
  const { code, output } = await run('npm', ['ci', ...EVERYTHING, '--prefer-offline', ...quietly], {
    quiet: true,
    lock,
  });
  if (code !== 0) {
    if (NETWORK_FAULT.test(output)) throw new Obstacle(NO_NETWORK);
    throw failureOf(output, 'npm could not install the packages.');
  }
  const [missing] = missingPackages();
  if (missing) {
    throw new Obstacle(
      `npm has left out ${missing}. Look for the setting that makes it do so with "npm config list", remove it, then run the same command again.`,
    );
  }
  writeFileSync(MARK, fingerprint());
}

const NO_NETWORK =
  'npm could not install the packages. Check the network connection, then run the same command again.';
const NETWORK_FAULT =
  /EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ECONNRESET|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT|ERR_SOCKET_TIMEOUT/;

/** Without a network npm tries each package several times, for minutes. */
async function offline() {
  const ping = ['ping', '--fetch-retries=0', '--fetch-timeout=10000'];
  const { code, output } = await run('npm', ping, { quiet: true });
  return code !== 0 && NETWORK_FAULT.test(output);
}
