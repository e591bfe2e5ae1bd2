import { appendFile, mkdir, readFile, rename, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { parseRecord } from '@/common/daemon/json.pure';
import {
  count,
  flag,
  id,
  optionalText,
  type Read,
  readAs,
  record,
  textOr,
  wordOf,
} from '@/common/records/schema';
import { djb2 } from '@/common/text/hash.pure';
import { brimletFile } from '@/system/home-paths';
import { serialQueue } from '@/system/serial-queue';

/**
 * One line for every finished turn, filed under the version of the instructions it was given, so that a change to
 * them can be judged by how the runs went before and after. It holds figures only: no prompt, no code. The file may
 * be read and deleted at will.
 */
const RunJournalEntry = record({
  /** When the turn ended, in milliseconds since 1970. */
  at: count(),
  /** The fingerprint of the instructions, without the turn's own task. */
  preamble: id(),
  role: textOr(''),
  agent: textOr(''),
  model: optionalText(),
  effort: optionalText(),
  ms: count(),
  /** `unproven`: a project without any check; `skipped`: nothing there to check. */
  gate: wordOf('skipped', 'passed', 'failed', 'unproven'),
  /** How often the work was handed back for a fix. */
  fixes: count(),
  /** The turn ran a step of a plan. */
  step: flag(),
});
export type RunJournalEntry = Read<typeof RunJournalEntry>;

export interface BriefingStats {
  preamble: string;
  runs: number;
  /** Of the runs that had something to check. */
  passRate: number;
  unprovenRate: number;
  meanMs: number;
  meanFixes: number;
  firstSeen: number;
  lastSeen: number;
}

const MAX_BYTES = 2 * 1024 * 1024;
const file = () => brimletFile('run-journal.jsonl');
const oneAtATime = serialQueue();

/** Names a version of the instructions. The length shows at a glance that they grew. */
export const preambleFingerprint = (preamble: string) =>
  `${(djb2(preamble) >>> 0).toString(36)}-${preamble.length}`;

/** Never fails a run. */
export function recordRun(entry: RunJournalEntry): Promise<void> {
  const path = file();
  return oneAtATime(path, async () => {
    await mkdir(dirname(path), { recursive: true });
    const size = await stat(path).then(
      (found) => found.size,
      () => 0,
    );
    if (size > MAX_BYTES) await rename(path, `${path}.1`);
    await appendFile(path, `${JSON.stringify(entry)}\n`);
  }).catch(() => {});
}

/** Oldest first. A line that can't be read costs itself only. */
export async function readJournal(): Promise<RunJournalEntry[]> {
  const texts = await Promise.all(
    [`${file()}.1`, file()].map((path) => readFile(path, 'utf8').catch(() => '')),
  );
  return texts
    .join('\n')
    .split('\n')
    .flatMap((line) => readAs(RunJournalEntry, parseRecord(line)) ?? []);
}

/** How each version of the instructions did, the latest first. */
export function compareByPreamble(
  entries: readonly RunJournalEntry[],
  { role, minRuns = 1 }: { role?: string; minRuns?: number } = {},
): BriefingStats[] {
  const byPreamble = new Map<string, RunJournalEntry[]>();
  for (const entry of entries) {
    if (role && entry.role !== role) continue;
    const runs = byPreamble.get(entry.preamble);
    if (runs) runs.push(entry);
    else byPreamble.set(entry.preamble, [entry]);
  }
  return [...byPreamble]
    .filter(([, runs]) => runs.length >= minRuns)
    .map(([preamble, runs]) => statsOf(preamble, runs))
    .sort((a, b) => b.lastSeen - a.lastSeen);
}

function statsOf(preamble: string, runs: readonly RunJournalEntry[]): BriefingStats {
  const gated = (gate: RunJournalEntry['gate']) => runs.filter((run) => run.gate === gate).length;
  const mean = (figure: (run: RunJournalEntry) => number) =>
    runs.reduce((sum, run) => sum + figure(run), 0) / runs.length;
  const checked = runs.length - gated('skipped');
  const times = runs.map(({ at }) => at);
  return {
    preamble,
    runs: runs.length,
    passRate: checked > 0 ? gated('passed') / checked : 0,
    unprovenRate: gated('unproven') / runs.length,
    meanMs: Math.round(mean((run) => run.ms)),
    meanFixes: mean((run) => run.fixes),
    firstSeen: Math.min(...times),
    lastSeen: Math.max(...times),
  };
}
