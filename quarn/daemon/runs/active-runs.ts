import type { ChildProcess } from 'node:child_process';
import type { ActiveRunSummary } from '@/common/daemon/active-run';
import type { RunStep } from '@/common/steps/run-records';
import type { Autonomy } from '@/quarn/daemon/server/approval-rules.pure';
import { killTree } from '@/system/child-registry';
import { notePlans } from './half-plans';
import type { RunSink } from './run-sink';
import type { SubtaskTrace } from './subtask-trace';

/**
 * The structured turns alive on this computer. This is the daemon's answer to "does it still run?";
 * only the turn itself adds, changes and removes its entries, and a restart empties them.
 */
export interface ActiveRun extends Omit<ActiveRunSummary, 'key' | 'traceRunId'> {
  autonomy: Autonomy;
  origin?: string;
  /** The folders that the owner chose for it, which Brimlet doesn't keep. */
  ownFolders: string[];
  /** The files and folders that its step has to itself. */
  claims: readonly string[];
  /** Those of the steps that have been at work beside it. */
  othersClaims: string[];
  /** The tasks to whose plans it has added steps. */
  filed?: readonly string[];
  /** For routes that record onto the run's own timeline. */
  sink: RunSink;
  /** The steps that those routes have recorded. */
  told: ToldStep[];
  /** Has what it changed in a folder until now count as its work. Absent until its folders are kept as they were. */
  noteWork?: (folder: string) => Promise<void>;
}

interface ToldStep extends Pick<RunStep, 'type' | 'status'> {
  stepId: ReturnType<RunSink['createStep']>;
}

/** What a stop, the watchdog and the managed model's credit tell the turn. */
export interface RunControl {
  stopped?: boolean;
  /** Brimlet ends with it: what became of the turn is told at the next start, as after a crash. */
  left?: boolean;
  timedOut?: 'idle' | 'ceiling';
  creditStopped?: boolean;
  /** The agent at work. */
  proc?: ChildProcess;
  /** Set while the agent is being ended; resolves when nothing of it is left. */
  ending?: Promise<void>;
  /** Aborted by a stop, for whatever the turn waits for beside its agent. */
  readonly abort: AbortController;
}

/** The turn is to end, whatever its agent still says. */
export const isHalted = (control: RunControl) =>
  Boolean(control.stopped || control.timedOut || control.creditStopped);

const KILL_GRACE_MS = 10_000;

/** Ends the agent with everything it started: asked first, forced after ten seconds. */
export function endAgent(control: RunControl, graceMs = KILL_GRACE_MS): Promise<void> {
  if (control.proc) control.ending ??= killTree(control.proc, graceMs);
  return control.ending ?? Promise.resolve();
}

export const activeRuns = new Map<string, ActiveRun>();
export const controls = new Map<string, RunControl>();
/** By subtask id. */
export const activeTraces = new Map<string, SubtaskTrace>();

export const getActiveRun = (key: string) => activeRuns.get(key);
export const isRunActive = (key: string) => activeRuns.has(key);

/** The one live run, for callers that don't say which; nothing when there are several. */
export function getSoleActiveRun(): { key: string; run: ActiveRun } | undefined {
  const [only] = activeRuns;
  return activeRuns.size === 1 && only ? { key: only[0], run: only[1] } : undefined;
}

export function notePlanning(key: string | undefined, taskId: string, isNewStep: boolean): void {
  const run = activeRuns.get(key ?? '');
  if (!run) return;
  if (isNewStep) run.filed = [...new Set(run.filed).add(taskId)];
  if (run.plans?.includes(taskId)) return;
  run.plans = [...(run.plans ?? []), taskId];
  // A step works on a plan that is decided.
  if (!run.subtaskId) notePlans([taskId], false);
}

export const conversationHasActiveRun = (conversationId: string) =>
  [...activeRuns.values()].some((run) => run.conversationId === conversationId);

function traceForRun(key: string): SubtaskTrace | undefined {
  const subtaskId = activeRuns.get(key)?.subtaskId;
  return subtaskId ? activeTraces.get(subtaskId) : undefined;
}

export function listActiveRuns(): ActiveRunSummary[] {
  return [...activeRuns].map(([key, run]) => {
    const { sink, told, noteWork, autonomy, origin, claims, othersClaims, filed, ...summary } = run;
    return { key, ...summary, traceRunId: traceForRun(key)?.runId };
  });
}
