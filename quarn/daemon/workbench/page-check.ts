import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageCheckResult, PageIssue } from '@/common/apps/verify-result';
import type { RouteShot } from '@/common/apps/walkthrough';
import { messageOf } from '@/common/text/error-message.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { plural } from '@/common/text/title-case.pure';
import type { Desktop, PageWindow, PageWindowEvents } from '@/quarn/daemon/server/types';

/**
 * Looks at a running app the way a developer would: does it open, what does its console say, what fails to load. A person who
 * says that a button does nothing doesn't know that a console exists.
 */

const LOAD_TIMEOUT_MS = 20_000;
/** What goes wrong while an app starts comes just after its page has loaded. */
const SETTLE_MS = 1_500;
/** A page that draws itself again and again can say the same thing a thousand times. */
const MAX_ISSUES = 25;
const MAX_TEXT = 2_000;
const PICTURE_TIMEOUT_MS = 5_000;
const VIEWPORT = { width: 1280, height: 900 };

const NO_DESKTOP = 'not running inside the desktop app';

export interface PageCheckOptions {
  timeoutMs?: number;
  /** Where the picture is kept; a new temporary folder when absent. */
  screenshotDir?: string;
  signal?: AbortSignal;
}

/** Opens a page out of sight and tells how it fared. Never fails. */
export async function checkPage(
  { openPageWindow: open }: Desktop,
  url: string,
  options: PageCheckOptions = {},
): Promise<PageCheckResult> {
  const { timeoutMs = LOAD_TIMEOUT_MS, screenshotDir, signal } = options;
  const unavailable = (why: string): PageCheckResult => ({ ok: false, url, issues: [], unavailable: why });
  if (!open) return unavailable(NO_DESKTOP);
  let page: PageWindow | undefined;
  try {
    signal?.throwIfAborted();
    const issues: PageIssue[] = [];
    page = open(VIEWPORT, collectInto(issues));
    const isLoaded = await loads(page, url, timeoutMs, signal);
    if (!isLoaded && issues.length === 0) {
      const text = `The page did not load within ${Math.round(timeoutMs / 1000)}s.`;
      issues.push({ kind: 'load', text });
    }
    await sleep(SETTLE_MS, undefined, { signal });
    const title = page.title();
    const screenshotPath = isLoaded ? await photograph(page, screenshotDir) : undefined;
    return {
      ok: isLoaded && issues.length === 0,
      url,
      issues: [...issues],
      ...(title && { title }),
      ...(screenshotPath && { screenshotPath }),
    };
  } catch (error) {
    return unavailable(messageOf(error));
  } finally {
    page?.close();
  }
}

/** What every development server says and asks for; nothing about the app. */
const NOISE = /\/__nextjs|\/_next\/webpack-hmr|\/@vite\/|\/favicon\.ico$/;
/** How a browser says what is told as a request already. */
const REFUSED_REQUEST = 'Failed to load resource: the server responded with a status of';
/** The page led to another one, or was told to. */
const ABORTED = -3;

function collectInto(issues: PageIssue[]): PageWindowEvents {
  const add = (kind: PageIssue['kind'], text: string) => {
    if (issues.length < MAX_ISSUES) issues.push({ kind, text: beginningOf(text, MAX_TEXT) });
  };
  return {
    // Warnings are left out: an agent that is handed some mends what was never broken.
    console({ level, text, source, line }) {
      if (level !== 'error' || text.startsWith(REFUSED_REQUEST)) return;
      const file = source?.split('/').pop();
      const place = file ? `${file}:${line}` : `line ${line} of the page`;
      add('console', source ? `${text} (${place})` : text);
    },
    loadFailed({ code, description, url, isMainFrame }) {
      if (isMainFrame && code !== ABORTED) add('load', `${description || 'load failed'} (${code}) at ${url}`);
    },
    requestDone({ status, url }) {
      if (status >= 400 && !NOISE.test(url)) add('request', `${status} ${url}`);
    },
  };
}

/** Whether the page loads in time. A stop breaks the waiting off. */
async function loads(
  page: PageWindow,
  url: string,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<boolean> {
  const loaded = page.load(url).then(
    () => true,
    () => false,
  );
  return within(loaded, timeoutMs, false, signal);
}

/** The result, or `late` when it isn't there in time. */
async function within<T>(work: Promise<T>, timeoutMs: number, late: T, signal?: AbortSignal): Promise<T> {
  const over = new AbortController();
  const ends = signal ? AbortSignal.any([signal, over.signal]) : over.signal;
  try {
    return await Promise.race([work, sleep(timeoutMs, late, { signal: ends })]);
  } finally {
    over.abort();
  }
}

/** A picture that can't be taken is none: what the page said counts. */
async function photograph(page: PageWindow, folder: string | undefined): Promise<string | undefined> {
  try {
    const png = await within(page.capture(), PICTURE_TIMEOUT_MS, undefined);
    if (!png) return undefined;
    if (folder) await mkdir(folder, { recursive: true });
    const path = join(folder ?? (await mkdtemp(join(tmpdir(), 'brimlet-page-'))), `page-${Date.now()}.png`);
    await writeFile(path, png);
    return path;
  } catch {
    return undefined;
  }
}

/** The issues as lines for an agent, each said once. */
export function describeIssues({ issues }: PageCheckResult): string {
  const taken = new Set<string>();
  return issues
    .flatMap(({ kind, text }) => {
      const said = text.trim();
      if (!said || taken.has(said)) return [];
      taken.add(said);
      return [`- [${kind}] ${said}`];
    })
    .join('\n');
}

/** One sentence for a person. */
export function summarizePage({ ok, issues, unavailable }: PageCheckResult): string {
  const count = (wanted: PageIssue['kind']) => issues.filter(({ kind }) => kind === wanted).length;
  if (unavailable) return "Couldn't open the app to check it.";
  if (ok) return 'The app opened with no errors.';
  if (count('load') > 0) return "The app didn't open.";
  const errors = count('console');
  const requests = count('request');
  const parts = [
    ...(errors > 0 ? [`${plural(errors, 'error')} on the page`] : []),
    ...(requests > 0 ? [`${plural(requests, 'thing')} failed to load`] : []),
  ];
  return parts.length > 0 ? `Opened, but ${parts.join(' and ')}.` : 'Opened with problems.';
}

// Photographs of several pages

const SHOT_WIDTH = 640;
const SHOT_TIMEOUT_MS = 12_000;
/** Fonts and a first paint. */
const SHOT_SETTLE_MS = 700;

export async function captureRoutes(
  desktop: Desktop,
  base: string,
  routes: readonly string[],
): Promise<RouteShot[]> {
  const addresses = routes.map((route) => async () => joinUrl(base, route));
  // All of them travel in one answer.
  const shots = await photographPages(desktop, addresses, VIEWPORT, (page) => page.capture(SHOT_WIDTH));
  return shots.map((shot, i) => ({
    route: routes[i]!,
    ...('png' in shot ? { dataUri: `data:image/png;base64,${shot.png.toString('base64')}` } : shot),
  }));
}

export type PageShot = { png: Buffer } | { error: string };

/**
 * Photographs pages one after another in one window: the later ones are quick because the first has woken the server. Each
 * address is asked for when its turn comes; one that can't be had fails alone, with its reason.
 */
export async function photographPages(
  { openPageWindow: open }: Desktop,
  addresses: readonly (() => Promise<string>)[],
  size: { width: number; height: number },
  capture: (page: PageWindow) => Promise<Buffer>,
): Promise<PageShot[]> {
  const without = (error: string) => addresses.map(() => ({ error }));
  if (!open) return without(NO_DESKTOP);
  let page: PageWindow | undefined;
  const take = async (address: () => Promise<string>) => {
    page ??= open(size);
    const shot = await photographPage(page, address, capture);
    if ('png' in shot) return shot;
    // A page that loops for ever holds its window.
    page.close();
    page = undefined;
    return shot;
  };
  const shots: PageShot[] = [];
  try {
    for (const address of addresses) {
      const isUsed = page !== undefined;
      const shot = await take(address);
      // It may be the page before that began to loop, once its own picture was taken.
      shots.push('png' in shot || !isUsed ? shot : await take(address));
    }
    return shots;
  } catch (error) {
    return addresses.map((_, i) => shots[i] ?? { error: messageOf(error) });
  } finally {
    page?.close();
  }
}

async function photographPage(
  page: PageWindow,
  address: () => Promise<string>,
  capture: (page: PageWindow) => Promise<Buffer>,
): Promise<PageShot> {
  const failed = { error: 'The page did not open.' };
  try {
    if (!(await loads(page, await address(), SHOT_TIMEOUT_MS))) return failed;
    await sleep(SHOT_SETTLE_MS);
    const png = await within(capture(page), PICTURE_TIMEOUT_MS, undefined);
    return png ? { png } : failed;
  } catch (error) {
    return { error: messageOf(error) };
  }
}

export const joinUrl = (base: string, route: string): string =>
  `${base.replace(/\/+$/, '')}/${route.replace(/^\/+/, '')}`;
