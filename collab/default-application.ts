/*
 * Finds the name and icon of the application that opens a file. Answers are kept for a few
 * minutes; otherwise a script in a separate process asks the system, and its output is checked
 * before the icon is fetched. The cache holds promises, so requests that arrive while the first
 * still runs share its process.
 */
import { basename, extname, resolve } from 'node:path';
import type { DefaultApplication } from '@/common/channels/files';
import { isRecent } from '@/common/time-limit';
import { app } from '@/desktop/runtime';
import { runProcess } from '@/system/run-process';

const DEFAULT_APPLICATION_CACHE_TTL_MS = 5 * 60_000;

/** By file ending: asking takes a process of its own. */
const cache = new Map<string, { readAt: number; value: Promise<DefaultApplication | null> }>();

export const forgetDefaultApplications = (): void => cache.clear();

/** The application that macOS would open a file with. Null elsewhere, and whenever its name or icon can't be had. */
export async function defaultApplicationForFile(target: unknown): Promise<DefaultApplication | null> {
  if (process.platform !== 'darwin' || typeof target !== 'string' || target.trim() === '') return null;
  const path = resolve(target);
  // `Report.PDF` is kept under `.pdf`, while `Makefile` has no ending and is kept under its full
  // path.
  const key = extname(path).toLowerCase() || path;
  const known = cache.get(key);
  if (known && isRecent(known.readAt, DEFAULT_APPLICATION_CACHE_TTL_MS)) return known.value;
  // Caught before it is cached, so a failure is remembered as null for just as long.
  const value = ask(path).catch(() => null);
  cache.set(key, { readAt: Date.now(), value });
  return value;
}

/**
 * The path comes in as an argument, so quotes in it can't break the script.
 */
const SCRIPT = `ObjC.import('AppKit');
function run(argv) {
  const file = $.NSURL.fileURLWithPath(argv[0]);
  const app = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL(file);
  if (app.isNil()) return '';
  const name = $.NSFileManager.defaultManager.displayNameAtPath(app.path);
  return JSON.stringify({ path: ObjC.unwrap(app.path), name: ObjC.unwrap(name) });
}`;

async function ask(file: string): Promise<DefaultApplication | null> {
  const { ok, stdout } = await runProcess('osascript', ['-l', 'JavaScript', '-e', SCRIPT, file], {
    timeoutMs: 5_000,
    maxChars: 65_536,
  });
  if (!ok) return null;
  // Empty output, for a file without an application, throws here and becomes null in the caller.
  const { path, name } = JSON.parse(stdout) as { path?: unknown; name?: unknown };
  if (typeof path !== 'string' || !/\.app$/i.test(path)) return null;
  const icon = await app.getFileIcon(path, { size: 'normal' });
  if (icon.isEmpty()) return null;
  const shown = typeof name === 'string' ? name.trim() : '';
  return { name: shown || basename(path).replace(/\.app$/i, ''), iconDataUrl: icon.toDataURL() };
}
