import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { chromium, type Locator, type Page } from 'playwright-core';
import { ensureBrowser } from '@/scripts/tools/browser.mjs';
import { killTree } from '@/system/child-registry';
import { type DrivenApp, startApp } from '@/test/app-driver';
import type { Figure } from './daemon';

const ROUNDS = 5;

/** How fast the app is there, beside a bare browser window, and what it costs while nobody uses it. */
export async function measureStart(): Promise<Figure[]> {
  const fresh = await startApp();
  const known = await startApp();
  try {
    await fresh.quit();
    await known.signUp();
    await known.page.waitForURL('**/home');
    const idle = await idleCost(known);
    await known.quit();

    const bare: number[] = [];
    const signIn: number[] = [];
    const signedIn: number[] = [];
    // In turns, so that other work on this computer slows all of them alike.
    for (let round = 0; round < ROUNDS; round++) {
      bare.push(await bareWindow());
      signIn.push(await launch(fresh.home, (page) => page.getByRole('heading').first()));
      signedIn.push(await launch(known.home, (page) => page.locator('nav').first()));
    }
    return [
      {
        name: `Launch to the painted sign-in page, against a bare window (${Math.round(median(bare))} ms)`,
        value: median(signIn) / median(bare),
        limit: 2,
        unit: 'times',
      },
      {
        name: 'Launch to the signed-in frame, longer than to the sign-in page by',
        value: median(signedIn) - median(signIn),
        limit: 500,
        unit: 'ms',
      },
      ...idle,
    ];
  } finally {
    await Promise.all([fresh.stop(), known.stop()]);
  }
}

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

/** When the page painted what it shows, in milliseconds since the epoch. */
const paintedAt = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>((done) => {
        new PerformanceObserver((list) => {
          const last = list.getEntries().at(-1);
          if (last) done(performance.timeOrigin + last.startTime);
        }).observe({ type: 'largest-contentful-paint', buffered: true });
      }),
  );

async function launch(home: string, sign: (page: Page) => Locator): Promise<number> {
  const app = await startApp({ home });
  try {
    await sign(app.page).waitFor();
    const time = (await paintedAt(app.page)) - app.startedAt;
    await app.quit();
    return time;
  } catch (error) {
    await app.stop();
    throw error;
  }
}

async function bareWindow(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-window-'));
  const page = join(folder, 'page.html');
  writeFileSync(
    page,
    '<!doctype html><title>Static</title><h1>Welcome</h1><p>A page without any script.</p>',
  );
  const startedAt = Date.now();
  const args = ['--headless', '--no-sandbox', '--disable-gpu', '--no-first-run', '--remote-debugging-port=0'];
  const child = spawn(
    await ensureBrowser(),
    [...args, `--user-data-dir=${folder}/profile`, pathToFileURL(page).href],
    {
      stdio: 'ignore',
      detached: true,
    },
  );
  const port = await debuggerPort(join(folder, 'profile/DevToolsActivePort'));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [window] = browser.contexts().flatMap((context) => context.pages());
  if (!window) throw new Error('The bare browser opened no window.');
  const time = (await paintedAt(window)) - startedAt;
  await browser.close();
  await killTree(child);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  return time;
}

async function debuggerPort(file: string): Promise<string> {
  for (;;) {
    try {
      const [port] = readFileSync(file, 'utf8').split('\n');
      if (port) return port;
    } catch {
      // Not written yet.
    }
    await sleep(10);
  }
}

/** The part of its time that the desktop process works, from now on. */
async function workOf(app: DrivenApp, ms: number) {
  const before = await app.desktop.usage();
  await sleep(ms);
  const after = await app.desktop.usage();
  return { after, busy: (after.cpuMs - before.cpuMs) / (after.at - before.at) };
}

/** Memory and processor time of the desktop process once nobody has touched it for a while. */
async function idleCost(app: DrivenApp): Promise<Figure[]> {
  // After a sign-in it still fetches the pages that its menu leads to. One that never rests is measured as it is.
  for (let i = 0; i < 10 && (await workOf(app, 5_000)).busy > 0.01; i++);
  // As long as it takes until all that pages ask by the clock has been asked.
  const { after, busy } = await workOf(app, 15_000);
  return [
    { name: 'Memory of the idle desktop process', value: after.memory / 2 ** 20, limit: 250, unit: 'MB' },
    { name: 'Processor time of the idle desktop process', value: busy * 100, limit: 1, unit: '%' },
  ];
}
