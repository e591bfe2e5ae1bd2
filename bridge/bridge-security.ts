import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import type { SecurityPolicy } from '@/common/bridge/bridge-types';
import type { OperationRecord } from '@/common/bridge/operations.pure';
import { escapeRegExp } from '@/common/text/escape-reg-exp.pure';
import { isRecent } from '@/common/time-limit';
import { appsRoot, atHome, workspaceRoot } from '@/system/home-paths';
import { isPlain } from './trusted-tool.pure';

export type Verdict = { valid: true; reason?: undefined } | { valid: false; reason: string };
export type RateVerdict = { allowed: true; reason?: undefined } | { allowed: false; reason: string };

const RATE_WINDOW_MS = 60_000;
const MEBIBYTE = 1024 * 1024;

const refused = (reason: string): Verdict => ({ valid: false, reason });

/** Applies the security policy to what agents ask of this computer. Its answers are values, never exceptions. */
export class BridgeSecurity {
  private accepted: number[] = [];

  constructor(private policy: SecurityPolicy) {}

  getPolicy(): SecurityPolicy {
    return structuredClone(this.policy);
  }

  /** The next check follows the new policy; requests already counted stay counted. */
  updatePolicy(policy: SecurityPolicy): void {
    this.policy = policy;
  }

  /** Who wants only `names` gets those of a folder whose files may be read, and so no name of what is closed. */
  validateFilePath(filePath: string, names?: OperationRecord['names']): Verdict {
    const path = resolvePath(filePath);
    const blocked = this.blockingPattern(path);
    if (blocked !== undefined) return refused(`Path is blocked: ${blocked}`);
    const { allowedPaths } = this.policy;
    if (allowedPaths.length === 0) return { valid: true };
    const patterns = allowedPaths.flatMap(placesMeantBy).map(readPattern);
    const real = realForm(path);
    // The allowed folder must hold the path as written and also where its links lead.
    const ends = ['', ...(names ? [names === 'tree' ? sep + sep : sep] : [])];
    const isOpen = (place: string, prefixOf: (pattern: Pattern) => string | undefined) =>
      patterns.some((pattern) => ends.some((end) => opensPath(place + end, prefixOf(pattern), pattern)));
    const allowed =
      real !== undefined &&
      isOpen(path, ({ prefix }) => prefix) &&
      isOpen(real, ({ realPrefix }) => realPrefix);
    return allowed ? { valid: true } : refused(`Path not in allowed list: ${filePath}`);
  }

  /** Whether a folder is protected, and with it all that a command finds there without a path. */
  isProtected(folder: string): boolean {
    return this.protection()(folder);
  }

  /** The same for whoever looks at many folders: the list is read once. */
  protection(): (folder: string) => boolean {
    const patterns = this.policy.blockedPaths.map(readPattern);
    return (folder) => this.blockingPattern(folder, patterns) !== undefined;
  }

  /** What lies in a folder, however deep, and is protected. */
  protectedInside(folder: string): string | undefined {
    const path = resolvePath(folder);
    const roots = [path, realForm(path) ?? path].map((root) => join(root, sep));
    return this.policy.blockedPaths
      .map(readPattern)
      .find(({ prefix, realPrefix = prefix }) =>
        [prefix, realPrefix].some((place) => roots.some((root) => place.startsWith(root)) && isTaken(place)),
      )?.text;
  }

  /** For shell command lines and for the source text of scripts. `folder` is where they run. */
  validateCommand(command: string, folder = homedir()): Verdict {
    const text = command.trim().toLowerCase();
    const words = evenlySpaced(text);
    const blocked = this.policy.blockedCommands.find((entry) =>
      words.includes(evenlySpaced(entry.toLowerCase())),
    );
    if (blocked !== undefined) return refused(`Command contains blocked pattern: ${blocked}`);
    const token = this.findBlockedPathReference(command, folder);
    if (token !== undefined) return refused(`Command references a protected path: ${token}`);
    const allowed = this.policy.allowedCommands.map((entry) => entry.toLowerCase());
    const isAllowed = (line: string): boolean =>
      allowed.some(
        (entry) => opensCommand(line, entry) && furtherCommands(line.slice(entry.length)).every(isAllowed),
      );
    return allowed.length === 0 || isAllowed(text)
      ? { valid: true }
      : refused(`Command not in allowed list: ${command}`);
  }

  /**
   * The first thing in the text that looks like a path and is protected. This scans, it doesn't parse
   * a shell; allowed paths play no part, since commands rightly touch much more than those.
   */
  findBlockedPathReference(command: string, folder = homedir()): string | undefined {
    const patterns = this.policy.blockedPaths.map(readPattern);
    const isBlocked = (path: string) =>
      this.blockingPattern(inOneForm(resolve(folder, expandInShell(path))), patterns) !== undefined;
    for (const word of wordsOf(command, patterns)) {
      // Without a slash it is rarely a file: `.env` is also a part of much code. So it counts only where it is one.
      if (!/[~/\\]/.test(word) && !(word && existsSync(join(folder, word)))) continue;
      const fromRoot = word.slice(Math.max(0, word.search(/[~/]|\$HOME\b|\$\{HOME\}|%USERPROFILE%/i)));
      const found = [fromRoot, word].find(isBlocked);
      if (found !== undefined) return found;
    }
    return undefined;
  }

  /** Counts the request when it is allowed. */
  checkRateLimit(now = Date.now()): RateVerdict {
    this.accepted = this.accepted.filter((time) => isRecent(time, RATE_WINDOW_MS, now));
    const limit = this.policy.rateLimitPerMinute;
    if (this.accepted.length >= limit)
      return { allowed: false, reason: `Rate limit exceeded: ${limit} requests per minute` };
    this.accepted.push(now);
    return { allowed: true };
  }

  requiresApproval(key: string): boolean {
    return this.policy.requireApprovalFor.includes(key);
  }

  validateFileSize(sizeBytes: number): Verdict {
    const limit = this.policy.maxFileSizeBytes;
    return sizeBytes <= limit
      ? { valid: true }
      : refused(`File size exceeds limit of ${Math.round(limit / MEBIBYTE)}MB`);
  }

  /**
   * What protects the path, or the folder that it is. Judged as written and by where links lead, so that neither a link
   * nor another case opens a protected file.
   */
  private blockingPattern(
    path: string,
    patterns = this.policy.blockedPaths.map(readPattern),
  ): string | undefined {
    const real = realForm(path);
    const blocks = (pattern: Pattern, end: string) =>
      matchesPattern(path + end, pattern.prefix, pattern) ||
      (real !== undefined && matchesPattern(real + end, pattern.realPrefix, pattern));
    return patterns.find((pattern) => blocks(pattern, '') || blocks(pattern, sep))?.text;
  }
}

/** For a shell it makes no difference how far its words stand apart. */
const evenlySpaced = (text: string) => text.replace(/[ \t]+/g, ' ');

/** Whether the line begins with just these words: `git` is not `gitk`. */
const opensCommand = (line: string, words: string): boolean =>
  line.startsWith(words) && (/[\s/\\]$/.test(words) || /^(?:[\s;&|<>]|$)/.test(line.slice(words.length)));

/** What a line may run behind its first command. Where quotes are hard to follow, they protect nothing. */
const furtherCommands = (rest: string): string[] =>
  isPlain(rest, process.platform)
    ? []
    : rest
        .replace(/[<>]&\d/g, '')
        .split(/[$<>]\(|[\n;|&`]/)
        .slice(1)
        .map((part) => part.trim())
        .filter(Boolean);

/** The path that a person or agent means, without `~` and `..`: in this form it is judged and then opened. */
export const resolvePath = (path: string): string => inOneForm(resolve(expandHome(path)));

/** An "ü" can be one sign or two. Where folders are chosen macOS gives it as two, agents write one, and its disks take both. */
const inOneForm = (path: string): string => (process.platform === 'darwin' ? path.normalize() : path);

/** `~notes` is a file of that name. */
const expandHome = (path: string): string => (/^~[^\\/]/.test(path) ? path : atHome(path));

/**
 * The places that an entry of a list of allowed folders means. Brimlet's own folder has two names, `Brimlet` for the workspace
 * and `brimlet` for projects: its owner means both by either, also where the system tells them apart.
 */
export function placesMeantBy(entry: string): string[] {
  const path = atHome(entry);
  const own = [workspaceRoot(), appsRoot()];
  const ending = own
    .filter((folder) => path.startsWith(folder))
    .map((folder) => path.slice(folder.length))
    .find((rest) => /^(?:[\\/]+\*{0,2})?$/.test(rest));
  return ending === undefined ? [entry] : own.map((folder) => folder + ending);
}

/** What a shell takes for a part of a name only where it is quoted. */
const NEEDS_QUOTES = /[^\p{L}\p{M}\p{N}_.:-]/u;
/** Signs that no text has, one for each name. */
const FIRST_SIGN = 0xe000;
const SIGNS = /[\ue000-\uf8ff]/g;

/**
 * All that may be a path in a command or script. A blank or "&" ends one, except in the names that lead to a protected
 * place: `Jean Dupont` is found as a whole, however it is quoted.
 */
function wordsOf(command: string, patterns: readonly Pattern[]): Set<string> {
  const places = patterns.flatMap(({ prefix, realPrefix = prefix }) => [prefix, realPrefix]);
  // The longest first: where `Jean Paul` stands in the way to another place, `Jean Paul Dupont` is still a name of its own.
  const names = [...new Set(places.flatMap((place) => place.split(sep)))]
    .filter((name) => NEEDS_QUOTES.test(name))
    .sort((one, other) => other.length - one.length);
  const signed = names.reduce(
    (text, name, index) => text.replace(quotedAnyhow(name), String.fromCharCode(FIRST_SIGN + index)),
    inOneForm(command),
  );
  // A quote ends a path in a script; for a shell it may stand in the middle of one.
  const texts = [command, signed].flatMap((text) => [' ', ''].map((quote) => text.replace(/["'`]/g, quote)));
  const words = texts.flatMap((text) => text.split(/[\s()<>|;&]+/));
  return new Set(
    words.map((word) => word.replace(SIGNS, (sign) => names[sign.charCodeAt(0) - FIRST_SIGN] ?? sign)),
  );
}

const QUOTING = '["\'`\\\\^]';

/** A name with quotes and escapes anywhere in it. Its own count as one run with those, or long rows of quotes would take forever. */
const quotedAnyhow = (name: string) =>
  new RegExp(
    name
      .split(new RegExp(`${QUOTING}+`))
      .filter(Boolean)
      .map((part) => [...part].map(escapeRegExp).join(`${QUOTING}*`))
      .join(`${QUOTING}+`),
    'giu',
  );

const expandInShell = (text: string) => atHome(text.replace(/^(?:\$HOME|\$\{HOME\})/i, '~'));

interface Pattern {
  /** As the owner wrote it. */
  text: string;
  prefix: string;
  /** Where the prefix really lies, if it isn't a link to nowhere. */
  realPrefix: string | undefined;
  oneLevel: boolean;
  /** Without a `*` at its end. */
  isPlace: boolean;
}

/**
 * `folder/**` is everything beneath the folder, `prefix*` one level of names that begin so. Anything else protects whatever
 * begins like it, but opens only that very file or folder.
 */
function readPattern(text: string): Pattern {
  const path = inOneForm(atHome(text));
  const prefix = path.replace(/\*{1,2}$/, '');
  const real = prefix && realForm(prefix);
  const realPrefix = real && prefix.endsWith(sep) && !real.endsWith(sep) ? real + sep : real;
  const stars = path.length - prefix.length;
  return { text, prefix, realPrefix, oneLevel: stars === 1, isPlace: stars === 0 };
}

/** Whether no file can ever match an entry, such as `*.csv`: it would neither protect nor open anything. */
export function fitsNoFile(entry: string): boolean {
  const { prefix } = readPattern(entry);
  return entry !== '**' && (!isAbsolute(prefix) || prefix.includes('*'));
}

function matchesPattern(path: string, prefix: string | undefined, { oneLevel }: Pattern): boolean {
  return (
    prefix !== undefined && path.startsWith(prefix) && !(oneLevel && path.slice(prefix.length).includes(sep))
  );
}

function opensPath(path: string, prefix: string | undefined, pattern: Pattern): boolean {
  if (prefix === undefined || !matchesPattern(path, prefix, pattern)) return false;
  return !pattern.isPlace || path === prefix || prefix.endsWith(sep) || path[prefix.length] === sep;
}

/** The path with links followed, as far as it exists. A link that leads nowhere yet has no real form. */
export function realForm(path: string): string | undefined {
  const missing: string[] = [];
  for (let at = resolve(path); ; at = dirname(at)) {
    try {
      // Asked first: a script names thousands of paths that aren't there, and each failure would cost time.
      if (existsSync(at)) return inOneForm(join(realpathSync.native(at), ...missing));
    } catch {
      // It is gone by now.
    }
    if (isLink(at) || dirname(at) === at) return undefined;
    missing.unshift(basename(at));
  }
}

/** Whether anything there has a path that begins so. */
function isTaken(prefix: string): boolean {
  if (prefix.endsWith(sep)) return existsSync(prefix);
  try {
    return readdirSync(dirname(prefix)).some((name) => name.startsWith(basename(prefix)));
  } catch {
    return false;
  }
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
  } catch {
    return false;
  }
}
