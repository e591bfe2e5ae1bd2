import type { RestorePoint } from '@/common/apps/restore-point';
import type { ParsedUsage } from '@/quarn/daemon/agents/adapter-types';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import type { ActiveRun, RunControl } from './active-runs';
import type { FinishReason } from './run-errors.pure';
import type { RunSink } from './run-sink';
import type { RunTurnOpts } from './turn-options';
import type { TurnServices } from './turn-services';

/** What a turn has spent on managed models: checked against the credit on the way, charged once at the end. */
export interface ManagedAccount {
  /** Adds a round, and stops the agent when the credit doesn't cover another. */
  spend(turn: LiveTurn, usage: ParsedUsage): Promise<void>;
  /** Measurements of an attempt that has ended. */
  took(latencyMs: number, ttftMs?: number): void;
  settle(finishReason: FinishReason): Promise<void>;
}

/** A repository as it was before the agent touched it. */
export interface Restorable {
  folder: string;
  point: RestorePoint;
  /** The files as they were last taken for the turn's work. */
  files?: string;
}

/** What the parts of one turn share while it runs. */
export interface LiveTurn {
  daemon: DaemonParts;
  services: TurnServices;
  key: string;
  opts: RunTurnOpts;
  /** The entry in the registry; its agent, model and effort are those that really run. */
  run: ActiveRun;
  control: RunControl;
  sink: RunSink;
  /** Where it works, once that is kept as it was. */
  before: readonly Restorable[];
  /** Files that were already handed over as artifacts, each with the mark that it keeps under another name. */
  delivered: Map<string, string | undefined>;
  /** The agent said or did something. */
  worked?: boolean;
  /** Files that the agent says it has changed. */
  edited: Set<string>;
  /** The account of the managed models, once one was used. */
  managed?: ManagedAccount;
}

/** A word from the app itself to the owner. */
export const tell = ({ sink }: Pick<LiveTurn, 'sink'>, content: string): Promise<void> =>
  sink.createMessage({ role: 'system', sender: 'brimlet', content });

/** How a turn ended whose agent can't tell it any more. It stands by itself, and what the agent said stays the answer. */
export const tellEnd = ({ sink }: Pick<LiveTurn, 'sink'>, content: string): Promise<void> =>
  sink.createMessage({ role: 'system', sender: 'brimlet', content, messageType: 'status' });

/** The task that a turn's cost belongs to; that of a step belongs to its plan. */
export const chargedTask = ({ parentTaskId, projectTaskId, taskId }: RunTurnOpts) =>
  parentTaskId ?? projectTaskId ?? taskId;
