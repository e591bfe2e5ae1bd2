import type { PageCheckResult, VerifyResult } from '@/common/apps/verify-result';
import { plural } from '@/common/text/title-case.pure';
import { ownFiles } from '@/quarn/daemon/shipping/own-files';
import { runGit } from '@/quarn/daemon/shipping/run-git';
import { filesNow } from '@/quarn/daemon/shipping/turn-record';
import type { RestorePoint } from '@/quarn/daemon/shipping/undo';
import type { RunSink } from './run-sink';

/**
 * What a turn has changed, told once: the record, the owner's card, and what undo offers to take back. Only measured
 * figures count, never what an agent says it did.
 */
export interface DiffStat {
  files: number;
  insertions: number;
  deletions: number;
}

const NO_CHANGE: DiffStat = { files: 0, insertions: 0, deletions: 0 };

/** How a folder differs from one of its commits, new files included. */
export async function diffStat(folder: string, ref: string): Promise<DiffStat> {
  const now = await filesNow(folder);
  if (!now) return NO_CHANGE;
  const diff = await runGit(folder, ['diff', '--numstat', ref, now, ...ownFiles(folder)]);
  return diff.ok ? sumOf(diff.stdout) : NO_CHANGE;
}

function sumOf(numstat: string): DiffStat {
  const sum = { ...NO_CHANGE };
  for (const line of numstat.split('\n')) {
    if (line.trim() === '') continue;
    const [added = '', removed = ''] = line.split('\t');
    sum.files++;
    // A picture has no lines to count.
    sum.insertions += Number.parseInt(added, 10) || 0;
    sum.deletions += Number.parseInt(removed, 10) || 0;
  }
  return sum;
}

export const addDiffs = (diffs: readonly DiffStat[]): DiffStat =>
  diffs.reduce(
    (sum, { files, insertions, deletions }) => ({
      files: sum.files + files,
      insertions: sum.insertions + insertions,
      deletions: sum.deletions + deletions,
    }),
    NO_CHANGE,
  );

function changeTitle({ files, insertions, deletions }: DiffStat): string {
  const counted = [`${plural(files, 'file')} changed`];
  if (insertions > 0) counted.push(`${insertions} added`);
  if (deletions > 0) counted.push(`${deletions} removed`);
  return counted.join(', ');
}

/** A look at the page as the owner's card shows it; a page that could not be opened proves nothing. */
export function toCardPageCheck(page: PageCheckResult | undefined) {
  if (!page || page.unavailable) return undefined;
  const issues = [...new Set(page.issues.map(({ text }) => text.trim()).filter(Boolean))];
  return { ok: page.ok, issues, screenshotPath: page.screenshotPath };
}

export interface ChangeRecord {
  point: RestorePoint;
  diff: DiffStat;
  /** Absent when this turn was to run no checks. */
  verify?: VerifyResult;
  page?: PageCheckResult;
  decision?: { id: string; title: string };
}

/** Writes the summary as a step, and as a card when there is something to show on it. */
export async function recordChangeSummary(
  sink: RunSink,
  folder: string,
  { point, diff, verify, page, decision }: ChangeRecord,
): Promise<void> {
  const pageCheck = toCardPageCheck(page);
  const isFine = (verify?.ok ?? true) && (pageCheck?.ok ?? true);
  await sink.createStep({
    type: 'tool_call',
    messageId: sink.lastMessageId?.(),
    title: 'Change summary',
    status: isFine ? 'completed' : 'failed',
    agent: 'brimlet',
    refType: 'change_summary',
    output: {
      verify: verify ?? { ok: true, cwd: folder, checks: [], ran: false },
      diff,
      restorePoint: { ref: point.ref, label: point.label },
      ...(decision && { decisionRef: decision }),
      ...(pageCheck && { pageCheck }),
    },
  });
  if (diff.files === 0) return;
  const whatChanged = changeTitle(diff);
  await sink.createArtifact({
    kind: 'document',
    location: 'local',
    title: whatChanged,
    refType: 'change_summary',
    data: { whatChanged, howItWorks: howItWorks(point, verify), ...diff },
  });
}

function howItWorks({ label, ref }: RestorePoint, verify: VerifyResult | undefined): string {
  const proof = !verify
    ? 'No checks were run after it.'
    : verify.ran
      ? `The project's own checks ${verify.ok ? 'passed' : 'did not pass'} afterwards.`
      : verify.unverifiable
        ? 'This project has no checks I can run, so nothing here proves the change works.'
        : 'There was nothing here to verify — no build, tests or checks to run.';
  return `Measured against ${label || ref}, the point this turn started from. ${proof}`;
}
