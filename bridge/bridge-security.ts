import { lstatSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, normalize, resolve, sep } from 'node:path';
import type { SecurityPolicy } from '@/common/bridge/bridge-types';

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

  validateFilePath(filePath: string): Verdict {
    const path = resolve(expandHome(filePath));
    const blocked = this.blockingPattern(path);
    if (blocked !== undefined) return refused(`Path is blocked: ${blocked}`);
    const { allowedPaths } = this.policy;
    if (allowedPaths.length === 0) return { valid: true };
    const real = realForm(path);
    // The allowed folder must hold the path as written and also where its links lead.
    const allowed =
      real !== undefined &&
      allowedPaths.some((pattern) => matchesPattern(path, pattern)) &&
      allowedPaths.some((pattern) => matchesReal(real, pattern));
    return allowed ? { valid: true } : refused(`Path not in allowed list: ${filePath}`);
  }

  /** For shell command lines and for the source text of scripts. */
  validateCommand(command: string): Verdict {
    const text = command.trim().toLowerCase();
    const blocked = this.policy.blockedCommands.find((entry) => text.includes(entry.toLowerCase()));
    if (blocked !== undefined) return refused(`Command contains blocked pattern: ${blocked}`);
    const token = this.findBlockedPathReference(command);
    if (token !== undefined) return refused(`Command references a protected path: ${token}`);
    const { allowedCommands } = this.policy;
    if (allowedCommands.length === 0) return { valid: true };
    return allowedCommands.some((entry) => text.startsWith(entry.toLowerCase()))
      ? { valid: true }
      : refused(`Command not in allowed list: ${command}`);
  }

  /**
   * The first thing in the text that looks like a path and is protected. This scans, it doesn't parse
   * a shell; allowed paths play no part, since commands rightly touch much more than those.
   */
  findBlockedPathReference(command: string): string | undefined {
    const tokens = command.replace(/["'`]/g, ' ').match(/[~/][^\s()<>|;&]*/g) ?? [];
    return tokens.find((token) => this.blockingPattern(resolve(expandTilde(token))) !== undefined);
  }

  /** Counts the request when it is allowed. */
  checkRateLimit(now = Date.now()): RateVerdict {
    this.accepted = this.accepted.filter((time) => now - time < RATE_WINDOW_MS);
    const limit = this.policy.rateLimitPerMinute;
    if (this.accepted.length >= limit)
      return { allowed: false, reason: `Rate limit exceeded: ${limit} requests per minute` };
    this.accepted.push(now);
    return { allowed: true };
  }

  requiresApproval(capability: string, method: string): boolean {
    return this.policy.requireApprovalFor.includes(`${capability}.${method}`);
  }

  validateFileSize(sizeBytes: number): Verdict {
    const limit = this.policy.maxFileSizeBytes;
    return sizeBytes <= limit
      ? { valid: true }
      : refused(`File size exceeds limit of ${Math.round(limit / MEBIBYTE)}MB`);
  }

  /** Judged as written and by where links lead, so that neither a link nor another case opens a protected file. */
  private blockingPattern(path: string): string | undefined {
    const real = realForm(path);
    return this.policy.blockedPaths.find(
      (pattern) => matchesPattern(path, pattern) || (real !== undefined && matchesReal(real, pattern)),
    );
  }
}

/** A path as a person or agent writes it, with the home folder put in. Capabilities open the same form. */
export function expandHome(path: string): string {
  if (path === '~') return homedir();
  if (path.startsWith('~/') || path.startsWith('~\\')) return join(homedir(), path.slice(2));
  const windowsHome = '%USERPROFILE%';
  if (path.startsWith(windowsHome)) return join(homedir(), path.slice(windowsHome.length + 1));
  return path;
}

const expandTilde = (text: string) => (text.startsWith('~') ? join(homedir(), text.slice(1)) : text);

/**
 * `folder/**` is everything beneath the folder, `prefix*` one level of names that begin so,
 * anything else a plain beginning of the path.
 */
export function matchesPattern(path: string, pattern: string): boolean {
  const { prefix, oneLevel } = readPattern(pattern);
  return startsWithin(path, prefix, oneLevel);
}

function matchesReal(realPath: string, pattern: string): boolean {
  const { prefix, oneLevel } = readPattern(pattern);
  if (prefix === '') return true;
  const realPrefix = realForm(prefix);
  if (realPrefix === undefined) return false;
  const withEnd = prefix.endsWith(sep) && !realPrefix.endsWith(sep) ? realPrefix + sep : realPrefix;
  return startsWithin(realPath, withEnd, oneLevel);
}

function readPattern(pattern: string): { prefix: string; oneLevel: boolean } {
  const text = pattern.startsWith('~') ? normalize(expandTilde(pattern)) : pattern;
  if (text.endsWith('**')) return { prefix: text.slice(0, -2), oneLevel: false };
  if (text.endsWith('*')) return { prefix: text.slice(0, -1), oneLevel: true };
  return { prefix: text, oneLevel: false };
}

function startsWithin(path: string, prefix: string, oneLevel: boolean): boolean {
  return path.startsWith(prefix) && !(oneLevel && path.slice(prefix.length).includes(sep));
}

/** The path with links followed, as far as it exists. A link that leads nowhere yet has no real form. */
function realForm(path: string): string | undefined {
  const missing: string[] = [];
  for (let at = resolve(path); ; at = dirname(at)) {
    try {
      return join(realpathSync.native(at), ...missing);
    } catch {
      if (isLink(at) || dirname(at) === at) return undefined;
      missing.unshift(basename(at));
    }
  }
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink();
  } catch {
    return false;
  }
}
