import type { PageCheckResult, VerifyResult } from '@/common/apps/verify-result';
import type { RunOutcome } from '@/common/steps/run-records';
import type { RunError } from '@/quarn/daemon/agents/adapter-types';
import type { RunTurnOpts } from './turn-options';

/**
 * What a turn calls of other areas, each member one door. The areas connect themselves when the daemon is put
 * together; where one is absent the turn leaves that part out, and claims nothing in its place.
 */
export interface TurnServices {
  /** The port on which an app's dev server is expected, kept for it from then on. */
  appPort?(webAppId: string): number | Promise<number>;
  /** Where an app that runs on this computer shows its page; nothing for one that has none. */
  localAppUrl?(webAppId: string): string | undefined;

  /** Leaves the folder as it is when the signal ends before the code has arrived. */
  syncPull?(
    target: SyncTarget,
    signal: AbortSignal,
  ): Promise<{ ok: boolean; state?: string; message?: string }>;
  syncPush?(target: SyncTarget): Promise<unknown>;

  /** The checks that a folder and its app's manifest declare, as one result. */
  verify?(folder: string, webAppId: string | undefined, signal: AbortSignal): Promise<VerifyResult>;
  checkPage?(url: string, signal: AbortSignal): Promise<PageCheckResult>;

  latestDecision?(
    conversationId: string,
    projectId?: string,
  ): Promise<{ id: string; title: string } | undefined>;
  /** Descriptions of installed skills, by name. */
  skillIndex?(names: readonly string[], folder?: string): Promise<SkillEntry[]>;
  /** What a turn that plans and hands out work is taught about it. */
  managerBriefing?(
    turn: Pick<RunTurnOpts, 'projectId' | 'roles' | 'projectChannelId'>,
  ): Promise<ManagerBriefing>;

  /** Tells the planner how an agent fared, so that it lets one rest that hit its limit. */
  noteAgentRun?(agentId: string, outcome: RunOutcome, error?: RunError): void;
}

export interface SyncTarget {
  projectId: string;
  webAppId: string;
  folder: string;
}

export interface SkillEntry {
  name: string;
  description?: string;
  path?: string;
}

interface ManagerBriefing {
  orchestration?: string;
  playbook?: string;
  agentRouting?: string;
}

export const turnServices: TurnServices = {};

/** Connects one or more of them; `undefined` disconnects. */
export function provideTurnServices(services: TurnServices): void {
  Object.assign(turnServices, services);
}
