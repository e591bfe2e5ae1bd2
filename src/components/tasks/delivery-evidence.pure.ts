/*
 * Turns the raw step outputs, subtasks and artifacts of a delivery into the facts and sentences an
 * owner decides by. `readEvidence` collects the check runs and sorts the subtasks; the headline,
 * the summary and the change request are then worded from its result. They go through
 * `foldChecks`, which reduces repeated runs to the last one, so steps must be passed in the order
 * they ran. The later functions work apart from that, on the attempts of plan steps: how often a
 * step was sent back, and which finished steps have been outdated by a redone dependency. Nothing
 * here keeps state or changes its input.
 */
import { isRecord } from '@/common/daemon/json.pure';
import { leafOf } from '@/common/files/extensions.pure';
import { folderLabel } from '@/common/files/path-text.pure';
import type { ProjectTask } from '@/common/records/project-task';
import type { StepAttempt } from '@/common/records/step-attempt';
import { hasBrokenOff, isFinished } from '@/common/tasks/task-status.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';

/** What there is to go by when the owner accepts a delivery or sends it back. */

export interface CheckResult {
  name: string;
  ok: boolean;
}

type PlanStep = Pick<ProjectTask, 'id' | 'title' | 'status' | 'dependsOn' | 'resultSummary'>;

export interface Evidence {
  /**
   * One entry per run, not per check: a check that ran twice is in here twice.
   */
  checks: CheckResult[];
  passed: number;
  /**
   * Counts runs, so a check that failed and later passed adds one here and one to `passed`, and
   * `verified` can still be true.
   */
  failed: number;
  verified: boolean;
  /**
   * There was output from checking, but none of it counts as having run. Without such output this
   * is false.
   */
  nothingToCheck: boolean;
  unprovenProject: boolean;
  done: PlanStep[];
  outstanding: PlanStep[];
  stopped: PlanStep[];
  artifacts: { kind: string; count: number }[];
}

export function readEvidence({
  steps,
  subtasks,
  artifacts,
}: {
  steps: readonly { ref_type?: string | null; output?: unknown }[];
  subtasks: readonly PlanStep[];
  artifacts: readonly { kind: string }[];
}): Evidence {
  // Each step gives at most one record, from the first source that fits: a `verify` step's output,
  // then a nested `brimlet_verify` record, then check lines in printed output.
  const outputs = steps.flatMap(({ ref_type, output }): Record<string, unknown>[] => {
    // Output that is no record becomes an empty one. A `verify` step without usable output thus
    // still counts as an output, which is what can make `nothingToCheck` true.
    const found = isRecord(output) ? output : {};
    if (ref_type === 'verify') return [found];
    // What an agent has checked itself. In most plans nobody else does.
    if (isRecord(found.brimlet_verify)) return [found.brimlet_verify];
    const checks = printedChecks(found.output);
    return checks.length > 0 ? [{ checks }] : [];
  });
  const listOf = ({ checks }: Record<string, unknown>): unknown[] => (Array.isArray(checks) ? checks : []);
  // An explicit `ran` decides; where it is missing, as with printed checks, having any checks
  // listed is enough. `ran: false` doesn't count even with checks beside it.
  const ran = outputs.some(
    (output) => output.ran === true || (output.ran === undefined && listOf(output).length > 0),
  );
  // The build of one app says nothing about that of another.
  const folders = new Set(outputs.flatMap(({ cwd }) => (typeof cwd === 'string' ? cwd : [])));
  // Kept as a list, not a Set, so that two folders with the same label show up as a duplicate in
  // `nameIn`.
  const labels = [...folders].map((folder) => folderLabel(leafOf(folder)));
  const nameIn = (folder: unknown, name: string) => {
    // With fewer than two folders the plain name is clear enough. Otherwise the folder becomes
    // part of the name, which also keeps `foldChecks` from merging equally named checks of two
    // apps.
    if (folders.size < 2 || typeof folder !== 'string') return name;
    const label = folderLabel(leafOf(folder));
    const isShared = labels.indexOf(label) !== labels.lastIndexOf(label);
    return `${name} in ${isShared ? leafOf(folder) : label}`;
  };
  // Entries without a string as name are dropped. Anything but a literal `true` in `ok` counts as
  // failed.
  const checks = outputs.flatMap((output) =>
    listOf(output).flatMap((check) =>
      isRecord(check) && typeof check.name === 'string'
        ? [{ name: nameIn(output.cwd, check.name), ok: check.ok === true }]
        : [],
    ),
  );
  const passed = checks.filter(({ ok }) => ok).length;
  const counts = new Map<string, number>();
  for (const { kind } of artifacts) counts.set(kind, (counts.get(kind) ?? 0) + 1);
  return {
    checks,
    passed,
    failed: checks.length - passed,
    verified: ran && checks.length > 0 && foldChecks(checks).every(({ ok }) => ok),
    nothingToCheck: outputs.length > 0 && !ran,
    unprovenProject: outputs.some(({ unverifiable }) => unverifiable === true),
    done: subtasks.filter(({ status }) => isFinished(status)),
    stopped: subtasks.filter(({ status }) => hasBrokenOff(status)),
    outstanding: subtasks.filter(({ status }) => !isFinished(status) && !hasBrokenOff(status)),
    artifacts: [...counts].map(([kind, count]) => ({ kind, count })).sort((a, b) => b.count - a.count),
  };
}

/** As `brimlet verify` says it to an agent that reads, and not to a program. */
function printedChecks(output: unknown): CheckResult[] {
  // The word must start the line and be followed by exactly two spaces; a bracketed ending is cut
  // off. "passed  lint (3 files)" gives the name "lint" with `ok` true.
  const lines = typeof output === 'string' ? output.matchAll(/^(passed|FAILED) {2}(.+?)(?: \(.*\))?$/gm) : [];
  return [...lines].map(([, word, name = '']) => ({ name, ok: word === 'passed' }));
}

export interface FoldedCheck extends CheckResult {
  runs: number;
}

/** All runs of a check as one: the last one tells how the work stands, since what failed is mended. Failing ones first. */
export function foldChecks(checks: readonly CheckResult[]): FoldedCheck[] {
  const folded = new Map<string, FoldedCheck>();
  for (const { name, ok } of checks) {
    // Setting a key again replaces its result and keeps the count going: "test" failing and then
    // passing ends as `ok: true, runs: 2`.
    folded.set(name, { name, ok, runs: (folded.get(name)?.runs ?? 0) + 1 });
  }
  // `false` turns into 0 and sorts before 1, which brings the failing checks to the front; equal
  // results go by name.
  return [...folded.values()].sort((a, b) => Number(a.ok) - Number(b.ok) || a.name.localeCompare(b.name));
}

/** How many checks of some steps there were, and how they ended. */
export function checkCounts(steps: readonly { ref_type?: string | null; output?: unknown }[]) {
  // Checks are read from the steps alone, so the empty lists for subtasks and artifacts don't
  // affect the counts.
  const folded = foldChecks(readEvidence({ steps, subtasks: [], artifacts: [] }).checks);
  const passed = folded.filter(({ ok }) => ok).length;
  return { passed, total: folded.length, failed: folded.length - passed };
}

export function checksHeadline({ checks, failed, nothingToCheck, unprovenProject }: Evidence): string {
  const folded = foldChecks(checks);
  const failing = folded.filter(({ ok }) => !ok).length;
  if (unprovenProject) return 'This project has no checks I can run — nothing here proves it works.';
  if (nothingToCheck) return 'A check ran but had nothing to test.';
  if (folded.length === 0) return 'Nothing has been checked yet.';
  if (failing > 0) return `${failing} of ${folded.length} checks failed.`;
  // `failed` counts runs, so it can be above zero though all checks pass by now; the sentence then
  // leaves out the repetitions. `folded` isn't empty here, so `Math.max` has something to compare.
  const most = failed > 0 ? 1 : Math.max(...folded.map(({ runs }) => runs));
  return `All ${plural(folded.length, 'check')} passed${most > 1 ? `, ${most} times over` : ''}.`;
}

export function evidenceSummary(evidence: Evidence): string {
  const { checks, done, outstanding, nothingToCheck, unprovenProject } = evidence;
  const folded = foldChecks(checks);
  const failing = folded.filter(({ ok }) => !ok).length;
  // Failed checks come first here, even in a project marked as unproven, while the headline puts
  // that mark first.
  if (failing > 0) return `${failing} of ${folded.length} checks failed. Accepting this ships it anyway.`;
  if (outstanding.length > 0) {
    // Three done and two outstanding give "2 of 5". Stopped steps are in neither number.
    return `${outstanding.length} of ${done.length + outstanding.length} steps haven't finished yet.`;
  }
  if (unprovenProject) {
    return 'This project has no checks I can run, so nothing proves this works — read it yourself before accepting.';
  }
  if (nothingToCheck || folded.length === 0) {
    return 'Nothing here could be checked automatically — read it yourself before accepting.';
  }
  return `All ${plural(folded.length, 'check')} passed.`;
}

/**
 * Limits the step titles and the delivered results in a change request. The names of checks are
 * listed in full.
 */
const MOST = 6;

/** The owner's wish, with what the team needs to know about the delivery it is about. */
export function changeRequestMessage(text: string, evidence: Evidence): string {
  const folded = foldChecks(evidence.checks);
  const names = (ok: boolean) => folded.filter((check) => check.ok === ok).map(({ name }) => name);
  const titles = (steps: readonly PlanStep[]) => steps.slice(0, MOST).map(({ title }) => title);
  // Gives an empty list when there is nothing to name, so the spread below adds no line with a
  // bare label.
  const listed = (label: string, entries: readonly string[]) =>
    entries.length > 0 ? [`${label}: ${entries.join(', ')}.`] : [];
  // Filtering before cutting lets steps without a summary take up no place. It is also what makes
  // `resultSummary!` hold below.
  const delivered = evidence.done.filter(({ resultSummary }) => resultSummary?.trim()).slice(0, MOST);
  const lines = [
    ...listed('Checks that did NOT pass', names(false)),
    ...listed('Checks that passed', names(true)),
    ...(folded.length === 0 && evidence.nothingToCheck ? ['Nothing was checked on this delivery.'] : []),
    ...(delivered.length > 0 ? ['What was delivered:'] : []),
    ...delivered.map(({ title, resultSummary }) => `- ${title}: ${resultSummary!.trim()}`),
    ...listed('Steps that did not finish', titles(evidence.stopped)),
    ...listed('Steps not started', titles(evidence.outstanding)),
  ];
  // Without anything to add, the wish goes out alone, without the dividing line.
  if (lines.length === 0) return text.trim();
  return [text.trim(), '', '--- the delivery I am asking you to change ---', ...lines].join('\n');
}

const NOUNS: Readonly<Record<string, string>> = {
  video: 'recording',
  code: 'file',
};

/**
 * Kinds that `NOUNS` doesn't list are counted under their own word.
 */
export const artifactLabel = (kind: string, count: number) => plural(count, NOUNS[kind] ?? kind);

export type StepTry = Omit<StepAttempt, 'id' | 'subtask_id'>;

const SETTLED = ['passed', 'completed', 'accepted', 'ready'];

const ordinal = (count: number) => {
  // 11, 12 and 13 take "th", also at the end of a longer number such as 112. Otherwise the last
  // digit picks: 22 gives "nd", and 4 to 9 lie past the list and fall back to "th".
  const ending = /1[123]$/.test(String(count)) ? 'th' : (['th', 'st', 'nd', 'rd'][count % 10] ?? 'th');
  return `${count}${ending}`;
};

/** How a step of the plan got where it is. */
export function attemptHistory(attempts: readonly StepTry[]) {
  // Sorting a copy leaves the caller's list alone. The order matters, as the last entry is taken
  // for the present state.
  const sorted = [...attempts].sort((a, b) => a.attempt - b.attempt);
  const statuses = sorted.map(({ status }) => status.toLowerCase());
  const latest = statuses.at(-1);
  const settled = SETTLED.includes(latest ?? '');
  const interrupted = latest === 'interrupted';
  const asked = statuses.filter((status) => status === 'changes_requested').length;
  // Earlier attempts that were interrupted or cancelled were not judged, so they don't count as
  // sent back.
  const before = statuses.slice(0, -1).filter((status) => status !== 'interrupted' && status !== 'cancelled');
  // Explicit requests for changes win; without any, each judged attempt before the last stands for
  // one. "failed", "interrupted", "passed" gives one send-back.
  const sendBacks = asked || before.length;
  // Used once there is more than one attempt: a second attempt that passed reads "2nd run passed".
  const ending = interrupted ? 'was interrupted' : settled ? 'passed' : 'did not pass';
  return {
    attempts: sorted.length,
    sendBacks,
    interrupted,
    settled,
    sendBackLine:
      sendBacks > 0 ? `${plural(sendBacks, 'send-back')}, ${settled ? 'fixed' : 'still open'}` : null,
    outcomeLine:
      sorted.length > 1
        ? `${ordinal(sorted.at(-1)!.attempt)} run ${ending}`
        : interrupted
          ? 'interrupted before it finished'
          : null,
  };
}

export interface StaleStep {
  id: string;
  /** The steps it depends on that were done again after it had finished. */
  behind: string[];
}

export function staleSteps(
  subtasks: readonly PlanStep[],
  attempts: ReadonlyMap<string, readonly StepTry[]>,
): StaleStep[] {
  const times = (id: string, key: 'started_at' | 'ended_at') =>
    (attempts.get(id) ?? []).map((attempt) => readTime(attempt[key]));
  return subtasks.flatMap(({ id, status, dependsOn }) => {
    const ends = times(id, 'ended_at');
    // A step is judged when it is finished and all its end times can be read. One unreadable time
    // leaves it out, since `Math.max` would give NaN.
    if (!isFinished(status) || ends.length === 0 || ends.some(Number.isNaN)) return [];
    const finished = Math.max(...ends);
    // One later start is enough. A step that ended at 10:00 is behind a dependency started at 9:00
    // and again at 11:00. An unreadable start compares as false and doesn't count.
    const behind = dependsOn.filter((needed) =>
      times(needed, 'started_at').some((start) => start > finished),
    );
    return behind.length > 0 ? [{ id, behind }] : [];
  });
}

export const staleLine = ({ behind }: StaleStep) =>
  `Finished before ${behind.length === 1 ? 'a step it depends on was' : `${behind.length} steps it depends on were`} redone. Worth a look.`;
