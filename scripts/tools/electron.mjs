import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { findBrowser, onPath } from './browser.mjs';
import { oneAtATime } from './one-at-a-time.mjs';
import { root, run } from './run.mjs';

const folder = join(root, 'node_modules/electron');
/** Written when a download failed. */
const remembered = join(root, 'node_modules/.cache/electron-unavailable');
const DAY_MS = 24 * 60 * 60_000;
/** More than 100 MB over a slow line. */
const DOWNLOAD_MS = 30 * 60_000;
const TRIAL_MS = 20_000;

/** The variable is Electron's own: a folder with another build of it. */
const distFolder = () => process.env.ELECTRON_OVERRIDE_DIST_PATH || join(folder, 'dist');

function installed() {
  const names = join(folder, 'path.txt');
  // Written when the program is there as a whole.
  if (!existsSync(names) && !process.env.ELECTRON_OVERRIDE_DIST_PATH) return undefined;
  const path = join(distFolder(), existsSync(names) ? readFileSync(names, 'utf8') : 'electron');
  return existsSync(path) ? path : undefined;
}

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/**
 * Electron's program, fetched on first use; nothing where it can't be had, doesn't start or couldn't open a window.
 * BRIMLET_RUNTIME=electron insists on a new attempt, BRIMLET_RUNTIME=browser does without it.
 */
export async function findElectron() {
  const wanted = process.env.BRIMLET_RUNTIME;
  if (wanted === 'browser' || !hasDisplay()) return undefined;
  const program =
    installed() ?? (await oneAtATime((lock) => installed() ?? fetchProgram(wanted === 'electron', lock)));
  if (!program) return undefined;
  const why = await whyNotRunning(program);
  if (!why || (await mendSandbox(program, why))) return program;
  console.log(`Electron doesn't start here: ${why}${instead()}`);
  return undefined;
}

const instead = () => (findBrowser() ? '\nAn installed browser shows the windows instead.' : '');

async function fetchProgram(insist, lock) {
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  if (!insist && failedLately(version)) return undefined;
  console.log(`Fetching Electron ${version}, which shows Brimlet's windows. This happens once.`);
  const { output } = await run(process.execPath, [join(folder, 'install.js')], {
    env: withProxy(process.env),
    quiet: true,
    timeoutMs: DOWNLOAD_MS,
    lock,
  });
  const program = installed();
  if (program) return program;
  mkdirSync(dirname(remembered), { recursive: true });
  writeFileSync(remembered, version);
  const reason = output.includes('fetch failed')
    ? 'its server can’t be reached. Behind a proxy, name that in HTTPS_PROXY.'
    : (reasonIn(output) ?? 'it took too long.');
  console.log(
    `Electron could not be fetched: ${reason}${instead()}\nBrimlet tries again tomorrow, or at once with BRIMLET_RUNTIME=electron.`,
  );
  return undefined;
}

const failedLately = (version) =>
  existsSync(remembered) &&
  readFileSync(remembered, 'utf8') === version &&
  Date.now() - statSync(remembered).mtimeMs < DAY_MS;

/** The download looks at a proxy only when it is told to. */
export function withProxy(env) {
  const proxy = env.HTTPS_PROXY || env.https_proxy || env.npm_config_https_proxy || env.npm_config_proxy;
  const named = proxy || env.HTTP_PROXY || env.http_proxy;
  return named ? { ...env, ...(proxy && { HTTPS_PROXY: proxy }), ELECTRON_GET_USE_PROXY: '1' } : env;
}

/** Starts a program only to hear its version. Answers why it can't, or nothing when it can. */
export async function whyNotRunning(program, timeoutMs = TRIAL_MS) {
  const { code, output } = await run(program, ['--version'], { quiet: true, timeoutMs });
  return code === 0 ? undefined : (reasonIn(output) ?? 'it gives no sign of life.');
}

/** The line that tells a fault, without the place in Chromium's sources where it was noticed. */
function reasonIn(output) {
  const lines = output.split('\n').filter((line) => line.trim());
  const telling = lines.find((line) => /fatal|error/i.test(line)) ?? lines[0];
  return telling?.replace(/^\[[^\]]*\]\s*/, '').trim();
}

/**
 * Many systems let programs shut themselves in only with the help of one that belongs to root. Without it, what agents
 * write would run unguarded, so Brimlet never starts without.
 */
async function mendSandbox(program, why) {
  const helper = join(dirname(program), 'chrome-sandbox');
  const mayAsk = process.stdin.isTTY && process.getuid?.() !== 0 && onPath('sudo');
  if (!mayAsk || !/sandbox/i.test(why) || !existsSync(helper)) return false;
  const terminal = createInterface({ input: process.stdin, output: process.stdout });
  const answer = await terminal.question(
    `Electron shuts pages in with a helper that has to belong to root. Give it ${helper} with sudo? [Y/n] `,
  );
  terminal.close();
  if (/^\s*n/i.test(answer)) return false;
  const owned = await run('sudo', ['chown', 'root:root', helper]);
  const raised = owned.code === 0 && (await run('sudo', ['chmod', '4755', helper]));
  return raised && raised.code === 0 && !(await whyNotRunning(program));
}
