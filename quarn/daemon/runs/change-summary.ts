import type { RestorePoint } from '@/common/apps/restore-point';
import type { PageCheckResult, VerifyResult } from '@/common/apps/verify-result';
import type { ChangedFile } from '@/common/steps/changed-file';
import { plural } from '@/common/text/title-case.pure';
import { isWrittenByBrimlet } from '@/quarn/daemon/apps/app-source';
import { isFromPack } from '@/quarn/daemon/memory/skill-pack-install';
import { ownFiles } from '@/quarn/daemon/shipping/own-files';
import { runGit } from '@/quarn/daemon/shipping/run-git';
import { filesNow, filesOf } from '@/quarn/daemon/shipping/turn-record';
import type { RunSink } from './run-sink';

/**
 * What a turn has changed, told once: the record, the owner's card, and what undo offers to take back. Only measured
 * figures count, never what an agent says it did.
 */
interface DiffStat {
  files: number;
  insertions: number;
  deletions: number;
}

/** How a folder differs from one of its commits, file by file, new ones included. */
export async function changedFiles(folder: string, ref: string): Promise<ChangedFile[]> {
  const now = await filesNow(folder);
  if (!now || now === (await filesOf(folder, ref).catch(() => undefined))) return [];
  const args = ['diff', '--raw', '--numstat', '--relative', '--find-renames', '-z'];
  const diff = await runGit(folder, [...args, ref, now, ...ownFiles(folder)]);
  const files = diff.ok ? readDiff(diff.stdout) : [];
  return files.filter(({ path }) => !isWrittenByBrimlet(path) && !isFromPack(folder, path));
}

const STATUS: Readonly<Record<string, string>> = { A: 'added', D: 'deleted', R: 'renamed' };

/** Git tells first what became of each file, then the lines of each, in the same order. */
function readDiff(output: string): ChangedFile[] {
  const words = output.split('\0');
  let at = 0;
  const next = () => words[at++] ?? '';
  const files: ChangedFile[] = [];
  while (words[at]?.startsWith(':')) {
    const letter = next().split(' ').at(-1)?.[0] ?? '';
    // The old name comes first.
    if (letter === 'R') next();
    files.push({ path: next(), status: STATUS[letter] ?? 'modified' });
  }
  return files.map((file) => {
    const [additions, deletions] = next().split('\t').map(Number);
    // Here its names follow by themselves.
    if (file.status === 'renamed') at += 2;
    // A picture has no lines to count.
    return Number.isInteger(additions) ? { ...file, additions, deletions } : file;
  });
}

const diffStat = (files: readonly ChangedFile[]): DiffStat => ({
  files: files.length,
  insertions: files.reduce((sum, { additions = 0 }) => sum + additions, 0),
  deletions: files.reduce((sum, { deletions = 0 }) => sum + deletions, 0),
});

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
  files: readonly ChangedFile[];
  /** Absent when this turn was to run no checks. */
  verify?: VerifyResult;
  page?: PageCheckResult;
  decision?: { id: string; title: string };
}

/** A new app can have thousands of files, which nobody reads one by one. */
const MOST_LISTED = 500;

/** Writes the summary as a step, and as a card when there is something to show on it. */
export async function recordChangeSummary(
  sink: RunSink,
  folder: string,
  { point, files, verify, page, decision }: ChangeRecord,
): Promise<void> {
  const diff = diffStat(files);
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
      changedFiles: files.slice(0, MOST_LISTED),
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
