/*
 * Runs ensurePackages in a small project that each test gets anew in a temporary folder, with a
 * script in place of npm that comes first in PATH. Each start is a process of its own, so nothing
 * but files carries over from one to the next. The script takes its faults from NPM_FAULTS and
 * notes its calls in a file outside node_modules, where they outlast an installation and can be
 * counted.
 */
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { takeLock } from '@/stand-ins/process-lock.mjs';
import { runProcess } from '@/system/run-process';

let project: string;
const inProject = (path: string) => join(project, path);

function write(path: string, text: string): void {
  mkdirSync(dirname(inProject(path)), { recursive: true });
  writeFileSync(inProject(path), text);
}

/**
 * The npm script below skips the optional package, and missingPackages passes over it too, so an
 * installation without it counts as complete.
 */
const lockPackages = (versions: Record<string, string>) =>
  write(
    'package-lock.json',
    JSON.stringify({
      packages: {
        '': {},
        ...Object.fromEntries(
          Object.entries(versions).map(([name, version]) => [`node_modules/${name}`, { version }]),
        ),
        'node_modules/for-another-system': { version: '1.0.0', optional: true },
      },
    }),
  );

/** Installs as npm does: all that stands in the lock file, after it has deleted what was there. */
const NPM = `#!/usr/bin/env node
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
const [command] = process.argv.slice(2);
const faults = JSON.parse(process.env.NPM_FAULTS ?? '{}');
if (command !== 'ping') appendFileSync('calls', process.argv.slice(2).join(' ') + '\\n');
if (faults[command]) { console.error(faults[command]); process.exit(1); }
if (command === 'ping') process.exit();
rmSync('node_modules', { recursive: true, force: true });
for (const [folder, { version, optional }] of Object.entries(JSON.parse(readFileSync('package-lock.json')).packages)) {
  if (!folder || optional) continue;
  mkdirSync(folder, { recursive: true });
  writeFileSync(folder + '/package.json', JSON.stringify({ version }));
  if (faults.dies) process.kill(process.pid, 'SIGKILL');
}`;

beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'project-'));
  // The paths are read from the current folder, so the tests have to be run from the project's
  // root.
  for (const path of ['scripts/tools', 'stand-ins/process-lock.mjs']) {
    cpSync(path, inProject(path), { recursive: true });
  }
  // The type also has Node read bin/npm, which has no file extension, as a module.
  write('package.json', JSON.stringify({ type: 'module', engines: { node: '>=20.19' } }));
  lockPackages({ direct: '1.0.0', indirect: '1.0.0' });
  write('bin/npm', NPM);
  chmodSync(inProject('bin/npm'), 0o755);
});

/** What a start says, and how often npm has installed by then. */
async function start(faults: Record<string, string> = {}) {
  // Imports of a script given with -e start from the working folder, so the project's copies run.
  const script = `
    import { ensurePackages } from './scripts/tools/packages.mjs';
    import { main } from './scripts/tools/run.mjs';
    await main(ensurePackages);`;
  const { stdout, stderr } = await runProcess(process.execPath, ['--input-type=module', '-e', script], {
    cwd: project,
    env: {
      ...process.env,
      NODE_ENV: 'production',
      PATH: `${inProject('bin')}${delimiter}${process.env.PATH}`,
      NPM_FAULTS: JSON.stringify(faults),
    },
  });
  const calls = existsSync(inProject('calls')) ? readFileSync(inProject('calls'), 'utf8') : '';
  // Each call ends its line, so one call splits into two parts and counts as 1, and no file counts
  // as 0. Pings aren't noted.
  return { said: `${stdout}${stderr}`, installed: calls.split('\n').length - 1, calls };
}

async function killInstallation() {
  // The mark of the first installation goes too. The script then dies after its first package, so
  // direct is there and indirect isn't.
  rmSync(inProject('node_modules'), { recursive: true });
  expect((await start({ dies: 'yes' })).said).toContain('could not install');
}

test.each([
  ['a pull changed an indirect one', () => lockPackages({ direct: '1.0.0', indirect: '2.0.0' })],
  ['one was deleted', () => rmSync(inProject('node_modules/indirect'), { recursive: true })],
  ['an installation was killed', killInstallation],
])('packages are installed with those that only the build needs, and anew when %s', async (_, happens) => {
  // With NODE_ENV set to production, npm would leave out development packages unless told to
  // include them.
  expect((await start()).calls).toMatch(/^ci .*--include=dev/);
  await happens();
  const { installed } = await start();
  // The count differs by case, 2 after a pull but 3 after a killed installation, so what matters
  // is that another start adds none and stays silent.
  expect(await start()).toMatchObject({ said: '', installed });
  expect(readFileSync(inProject('node_modules/indirect/package.json'), 'utf8')).toContain('version');
});

test.each([
  [{ ping: 'ENOTFOUND' }, 'npm could not install the packages. Check the network connection'],
  [{ ci: 'npm error code ENOSPC' }, 'The disk with PROJECT is full. Make room on it'],
  [{ ci: "EROFS: read-only file system, mkdir 'PROJECT/node_modules'" }, 'The disk with PROJECT can only be'],
  [{ ci: "EACCES: permission denied, open 'PROJECT/node_modules/a/b'" }, "sudo chown -R $(id -u) 'PROJECT',"],
  [{ ci: 'lock file is not in sync' }, 'lock file is not in sync\n\nnpm could not install the packages. The'],
])('an installation that fails with %o says what to do', async (faults, sentence) => {
  // PROJECT stands in the table because the folder is made only after the table has been read.
  const here = (text: string) => text.replaceAll('PROJECT', project);
  expect((await start(JSON.parse(here(JSON.stringify(faults))))).said).toContain(here(sentence));
});

test('packages that npm was told to install by hand will do without a network, and none are deleted under a running app', async () => {
  // Run by hand, npm leaves no mark. Offline, the packages themselves are enough; with a network,
  // the next start wants to install them again.
  await runProcess(inProject('bin/npm'), ['ci'], { cwd: project });
  expect(await start({ ping: 'ENOTFOUND' })).toMatchObject({ said: '', installed: 1 });

  // This is the name that claimFolder locks, so the test counts as a running app and keeps npm
  // from deleting packages until it lets go.
  const running = takeLock(`running from ${project}`)!;
  expect(await start()).toMatchObject({ said: expect.stringContaining('Close Brimlet, then'), installed: 1 });
  running.release();
  expect((await start()).installed).toBe(2);
});
