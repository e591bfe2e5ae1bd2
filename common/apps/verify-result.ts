import { plural } from '@/common/text/title-case.pure';

/** What the checks of a folder found, as the gate produced it and as cards show it. */
export interface VerifyResult {
  /** Nothing that ran has failed; also true when there was nothing to run. */
  ok: boolean;
  /** The folder, as it was named. */
  cwd: string;
  checks: VerifyCheck[];
  /** At least one check ran. */
  ran: boolean;
  /** There is code, but no check of it, or no way to run one: nothing proves that a change works. */
  unverifiable?: boolean;
  note?: string;
}

export interface VerifyCheck {
  name: string;
  command: string;
  ok: boolean;
  exitCode: number;
  durationMs: number;
  /** The end of what it printed. */
  output: string;
  /** Of a check that the app's manifest declares. */
  id?: string;
  kind?: 'static' | 'command' | 'live';
}

/** A check to run: a command line for the user's own shell. */
export type CheckSpec = Pick<VerifyCheck, 'name' | 'command'>;

/** A look at a running page. */
export interface PageCheckResult {
  ok: boolean;
  url: string;
  /** Also of a page that counts as sound: what may be older than the change is only mentioned. */
  issues: PageIssue[];
  title?: string;
  screenshotPath?: string;
  /** Why the page could not be opened at all. */
  unavailable?: string;
}

export interface PageIssue {
  kind: 'console' | 'load' | 'request';
  text: string;
}

/** What the checks found, for people to read. */
export interface VerifyView {
  ran: boolean;
  ok: boolean;
  passed: number;
  total: number;
  /** `output` only where a check failed and said something. */
  checks: { name: string; ok: boolean; output: string | null }[];
  headline: string;
  note: string | null;
}

/** Null for anything but a whole result: half a list of checks must never stand for all of them. */
export function verifyViewOf(data: unknown): VerifyView | null {
  if (typeof data !== 'object' || data === null || Array.isArray(data)) return null;
  const result = data as Partial<Record<keyof VerifyResult, unknown>>;
  if (!Array.isArray(result.checks)) return null;
  const checks: VerifyView['checks'] = [];
  for (const check of result.checks as (Partial<VerifyCheck> | null)[]) {
    if (typeof check?.name !== 'string' || typeof check.ok !== 'boolean') return null;
    const output = typeof check.output === 'string' && !check.ok ? check.output.trim() : '';
    checks.push({ name: check.name, ok: check.ok, output: output || null });
  }
  const ran = result.ran === true;
  const note = typeof result.note === 'string' ? result.note.trim() : '';
  return {
    ran,
    ok: result.ok === true,
    passed: checks.filter(({ ok }) => ok).length,
    total: checks.length,
    checks,
    headline: ran
      ? checksHeadline(checks)
      : result.unverifiable === true
        ? 'Nothing here could be checked, so nothing proves this works.'
        : 'There was nothing here to check.',
    note: note || null,
  };
}

function checksHeadline(checks: VerifyView['checks']): string {
  const all = plural(checks.length, 'check');
  const failed = checks.filter(({ ok }) => !ok).map(({ name }) => name);
  if (failed.length === 0) return `All ${all} passed.`;
  const last = failed.at(-1);
  const names = failed.length === 1 ? last : `${failed.slice(0, -1).join(', ')} and ${last}`;
  return `${failed.length} of ${all} failed: ${names}.`;
}
