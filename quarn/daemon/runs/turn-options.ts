import type { MainAgentSettings, RoleConfig } from '@/common/agents/agent-config';
import type { RunOutcome } from '@/common/steps/run-records';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import type { RunIds } from './run-identity.pure';
import type { RunSink } from './run-sink';
import type { TurnServices } from './turn-services';

export interface OtherFolder {
  folder: string;
  /** The app whose code it holds. */
  webAppId?: string;
}

/** One turn of an agent: what is asked, for which piece of work, by which teammate, on which tool. */
export interface RunTurnOpts extends RunIds {
  /** The request, with whatever the caller adds to it (mentions, attached files). */
  prompt: string;
  /** What of it the owner wrote, where the rest isn't for their eyes. */
  request?: string;
  /** It was asked before and broke off, so that part of it may be done. */
  isAgain?: boolean;
  /** Where the turn reports. Absent: the conversation `conversationId`. */
  sink?: RunSink;

  projectId?: string;
  /** The task row this turn settles; for a step of a plan the step's own. */
  projectTaskId?: string;
  /** The plan that a step belongs to. */
  parentTaskId?: string;
  /** For an AI task, the first one of its thread. */
  threadTaskId?: string;
  projectChannelId?: string;
  projectChannelMessageId?: string;
  /** The app the turn is about, when it is one app. */
  webAppId?: string;
  appName?: string;
  cwd?: string;
  /** Where the agent may write beside `cwd`. */
  otherFolders?: readonly OtherFolder[];
  /** The files and folders that a step has to itself while others work beside it. */
  claims?: readonly string[];

  agentType: string;
  backupAgentType?: string;
  /** Each falls back to the setting of the slot that runs. */
  model?: string;
  effort?: string;
  autonomy?: string;
  /** A session that the agent itself confirmed on an earlier turn. */
  resumeSessionId?: string;
  /** False where the conversation's own session belongs to another folder, in which this turn doesn't work. */
  keepsSession?: boolean;

  mainAgentConfig?: MainAgentSettings;
  backupAgentConfig?: MainAgentSettings;
  /** The teammate this turn runs as. */
  roleConfig?: RoleConfig;
  /** The project's team. */
  roles?: RoleConfig[];
  role?: string;
  /** The role that the product's command-line tool enforces; outranks `role`. */
  cliRole?: string;
  stepTitle?: string;
  /** How long a step may run, from its estimate. */
  ceilingMs?: number;

  businessContext?: string;
  connectedApps?: string[];
  /** What was said before, for an agent that has no session to go on in, or loses it. */
  taskHistory?: string;
  /** What was said since, for the one that goes on in `resumeSessionId`. */
  missedTalk?: string;
  /** Where the project stands. */
  projectBrief?: string;
  /** The kind of the app, for its contract. */
  appType?: string;
  framework?: string;
  /** "board-dispatch" or "schedule": whatever needs approval waits for the owner. */
  origin?: string;

  /** False for a turn that only plans: there is nothing to check. */
  verify?: boolean;

  /** Called with the session of each agent that did some work, to be resumed later. */
  onSession?: (agentId: string, sessionId: string) => unknown;
  /** Called once, after the run has left the registry. */
  onFinished?: (end: TurnEnd) => unknown;
}

/** How a turn ended. */
export interface TurnEnd {
  outcome: RunOutcome;
  /** What the checks said, when there were any. A failed gate doesn't change the outcome. */
  checked?: { gateFailed: boolean; summary: string };
  /** The agent's last words. */
  completionSummary?: string;
  /** Who did it in the end, which may have been the backup. */
  ranOn?: Pick<RunTurnOpts, 'agentType' | 'model' | 'effort'>;
  /** Ids of the tasks to whose plans it has added steps. */
  filed?: readonly string[];
}

/**
 * What a job's record keeps of a turn, to run it again. The team's settings stay out, because they hold keys of
 * the owner's; a retry reads them again and finds the teammate by `role`.
 */
export type TurnSnapshot = Omit<
  RunTurnOpts,
  'sink' | 'onFinished' | 'onSession' | 'roles' | 'roleConfig' | 'mainAgentConfig' | 'backupAgentConfig'
>;

/**
 * `runStructuredTurn`. The run is registered before the call returns, so a caller that looks at `isRunActive` right
 * before can't start a second one. Resolves when the turn is over, with nothing when it could not start (its key is
 * taken, or there is nothing to key it on); never rejects.
 */
export type RunStructuredTurn = (
  daemon: DaemonParts,
  options: RunTurnOpts,
  services?: TurnServices,
) => Promise<TurnEnd | undefined>;

/**
 * `stopStructuredTurn`. False when nothing runs under that key. The run stays active until its last process is
 * gone, ten seconds at most.
 */
export type StopStructuredTurn = (runKey: string) => boolean;
