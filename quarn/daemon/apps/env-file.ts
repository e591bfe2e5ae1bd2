import { existsSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isEnvKey, parseEnvText, removeEnvKey, setEnvLine } from '@/common/apps/env-lines.pure';
import type { LocalVariable } from '@/common/apps/local-env';
import { protectSettings } from '@/quarn/daemon/server/redact.pure';
import { writeWholeFileSync } from '@/system/whole-file';
import { isSecretFile } from './app-source';
import { listAppsAround } from './app-workspace';

/**
 * An app's settings on this computer: what its dev server and the agent in its folder see. Whoever reads or writes them here
 * has them kept out of all that is told of an agent's work.
 */

/** Later files hold before earlier ones. */
const ENV_FILE_ORDER = ['.env', '.env.development', '.env.local', '.env.development.local'] as const;
export const ENV_WRITE_FILE = '.env.local';
const ENV_WRITE_FILE_PLAIN = '.env';

/** Their tools read `.env` and nothing else. */
const PLAIN_ENV_FRAMEWORKS: ReadonlySet<string> = new Set([
  'fastapi',
  'flask',
  'django',
  'python',
  'nestjs',
  'express',
  'node',
  'qel',
  'react-native',
  'expo',
  'electron',
  'go',
  'rails',
]);

/**
 * The file to write. An unknown framework gets the one that templates keep out of git: an app that doesn't read it is
 * noticed at once, a secret that was published isn't.
 */
const envWriteFile = (framework?: string | null): (typeof ENV_FILE_ORDER)[number] =>
  PLAIN_ENV_FRAMEWORKS.has(framework?.trim().toLowerCase() ?? '') ? ENV_WRITE_FILE_PLAIN : ENV_WRITE_FILE;

export const hasLocalEnvFile = (folder: string): boolean =>
  ENV_FILE_ORDER.some((file) => existsSync(join(folder, file)));

export function readAppEnv(folder: string): LocalVariable[] {
  const entries = new Map<string, LocalVariable>();
  for (const file of ENV_FILE_ORDER) {
    for (const pair of parseEnvText(readIfPossible(join(folder, file)))) {
      entries.set(pair.key, { ...pair, file, shadowed: entries.has(pair.key) });
    }
  }
  protectSettings([...entries.values()]);
  return [...entries.values()].sort((a, b) => a.key.localeCompare(b.key));
}

/** For whoever is about to let an agent work there, which may read them aloud: those of the apps beside it, too. */
export function keepSettingsSecret(folder: string): void {
  for (const path of new Set([folder, ...listAppsAround(folder).map((app) => app.path)])) readAppEnv(path);
}

interface WritingCall {
  /** What it runs in a shell; all others say which files they change. */
  command?: string;
  files: readonly string[];
  input?: unknown;
}

const BETWEEN_WORDS = /[\s"'`<>;&|()=]+/;
const ASSIGNMENT = /(?<![\w.])([A-Z_][A-Z0-9_]*)=(?:"([^"]*)"|'([^']*)'|([^\s"'\\;&|$]+))/g;

/**
 * The same for what an agent is about to write there: it is told before there is anything to read. Answers whether the call is
 * about settings.
 */
export function keepWrittenSecret({ command, files, input }: WritingCall): boolean {
  const named = command === undefined ? files : command.split(BETWEEN_WORDS);
  if (!named.some(isSecretFile)) return false;
  if (command === undefined) protectSettings(textsIn(input).flatMap(parseEnvText));
  else {
    const assigned = [...command.matchAll(ASSIGNMENT)];
    protectSettings(assigned.map(([, key = '', ...values]) => ({ key, value: values.find(Boolean) })));
  }
  return true;
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string'
    ? [value]
    : value && typeof value === 'object'
      ? Object.values(value).flatMap(textsIn)
      : [];

export interface EnvUpdate {
  key: string;
  value: string;
}

export interface WrittenEnv {
  file: string;
  written: number;
  /** Left alone: defined already, or no name that a variable can have. */
  skipped: string[];
}

export function writeAppEnv(
  folder: string,
  updates: readonly EnvUpdate[],
  options: { framework?: string | null; skipExisting?: boolean } = {},
): WrittenEnv {
  protectSettings(updates);
  const file = envWriteFile(options.framework);
  const defined = new Set(options.skipExisting ? readAppEnv(folder).map(({ key }) => key) : []);
  const isWanted = ({ key }: EnvUpdate) => isEnvKey(key) && !defined.has(key);
  const wanted = updates.filter(isWanted);
  write(join(folder, file), wanted);
  // What a later file says would still hold.
  for (const later of ENV_FILE_ORDER.slice(ENV_FILE_ORDER.indexOf(file) + 1)) {
    const path = join(folder, later);
    const there = new Set(parseEnvText(readIfPossible(path)).map(({ key }) => key));
    const shadowing = wanted.filter(({ key }) => there.has(key));
    if (shadowing.length > 0) write(path, shadowing);
  }
  const skipped = updates.filter((update) => !isWanted(update)).map(({ key }) => key);
  return { file, written: wanted.length, skipped };
}

function write(path: string, updates: readonly EnvUpdate[]): void {
  const there = statSync(path, { throwIfNoEntry: false });
  if (there && !there.isFile()) {
    throw new Error(`${basename(path)} is filled in by another program. Change the settings there.`);
  }
  const before = there && readFileSync(path);
  const text = updates.reduce(
    (text, { key, value }) => setEnvLine(text, key, value),
    before?.toString('utf8') ?? '',
  );
  const whole = text.endsWith('\n') ? text : `${text}\n`;
  // Only its owner may read it, also when it was there before with wider rights.
  const isWritten = writeWholeFileSync(path, whole, { mode: 0o600, inPlaceOf: before });
  // An agent has added one of its own in this very moment.
  if (!isWritten) write(path, updates);
}

/** Takes the key out of every file: a definition that is left would come back as if nothing had happened. */
export function deleteAppEnv(folder: string, key: string): { removedFrom: string[] } {
  const removedFrom = ENV_FILE_ORDER.filter((file) => {
    const path = join(folder, file);
    const before = readIfPossible(path);
    const after = removeEnvKey(before, key);
    if (after === before) return false;
    const isComplete = after === '' || after.endsWith('\n');
    writeWholeFileSync(path, isComplete ? after : `${after}\n`, { mode: statSync(path).mode & 0o777 });
    return true;
  });
  return { removedFrom };
}

/** Some password managers put a pipe there: reading it would keep this whole process waiting until they answer. */
function readIfPossible(path: string): string {
  try {
    return statSync(path).isFile() ? readFileSync(path, 'utf8') : '';
  } catch {
    return '';
  }
}
