/** What the checks of a folder found, as the gate produced it and as cards show it. */
export interface VerifyResult {
  /** Nothing that ran has failed; also true when there was nothing to run. */
  ok: boolean;
  /** The folder, as it was named. */
  cwd: string;
  checks: VerifyCheck[];
  /** At least one check ran. */
  ran: boolean;
  /** A project without a single check: nothing proves that a change works. */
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

/** A look at a running page. */
export interface PageCheckResult {
  ok: boolean;
  url: string;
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
