import type { McpConnection } from '@/common/agents/agent-config';
import { toDetectorId } from '@/common/agents/agent-ids.pure';
import { isForeignModel } from '@/common/agents/model-ids.pure';
import { changesFiles } from '@/common/agents/role-capabilities';
import { detectAgents } from '@/quarn/cli/agent-detector';
import type { SkillIndexEntry } from '@/quarn/cli/prompt-blocks/tools';
import { buildPrompt, type PromptOptions, type PromptRole } from '@/quarn/cli/role-prompt.pure';
import { enabledMcp } from '@/quarn/cli/role-runner';
import { LOOKOUTS } from '@/quarn/cli/role-spawn.pure';
import { type AgentAdapter, getAdapter } from '@/quarn/daemon/agents/agent-adapters';
import { readAppEnv } from '@/quarn/daemon/apps/env-file';
import { projectApps } from '@/quarn/daemon/apps/resolve-app';
import { fetchProjectDescription } from '@/quarn/daemon/context/business-context';
import { projectMemoryBlock } from '@/quarn/daemon/context/project-memory';
import { preambleFingerprint } from '@/quarn/daemon/context/run-journal';
import { ownFoldersOf } from './agent-spawn';
import type { LiveTurn } from './live-turn';
import type { RunTurnOpts } from './turn-options';

/** One of the agents a turn can run on, with what the owner set up for it. */
export interface AgentSlot {
  agentId: string;
  adapter: AgentAdapter;
  model?: string;
  effort?: string;
  role: PromptRole;
  servers: McpConnection[];
}

/** The turn's own agent, or its backup. Nothing when no tool answers to that name. */
export function slotFor(opts: RunTurnOpts, which: 'main' | 'backup'): AgentSlot | undefined {
  const isMain = which === 'main';
  const agentId = isMain ? opts.agentType : opts.backupAgentType;
  const adapter = agentId ? getAdapter(agentId) : undefined;
  if (!agentId || !adapter) return undefined;
  const card = opts.roleConfig;
  const isTeammate = card !== undefined && card.role !== 'pm';
  const manager = isMain ? opts.mainAgentConfig : opts.backupAgentConfig;
  const own = isTeammate ? undefined : manager;

  // What was chosen for this turn was chosen for its own agent; another tool wouldn't know it.
  const chosen = isMain ? opts : undefined;
  const model = chosen?.model || own?.model || (isMain ? card?.model : card?.backupModel);
  const effort = chosen?.effort || own?.effort || (isMain ? card?.effort : undefined);
  const servers = [...enabledMcp(manager ?? {}), ...enabledMcp(card ?? {})];
  return {
    agentId,
    adapter,
    ...(!isForeignModel(model, agentId) && { model, effort }),
    role: {
      instructions: [own?.instructions, card?.instructions].filter(Boolean).join('\n\n'),
      apps: card?.apps ?? opts.connectedApps,
      skills: [...new Set([...(manager?.skills ?? []), ...(card?.skills ?? [])].filter(Boolean))],
      references: card?.references,
    },
    servers: [...new Map(servers.map((server) => [server.name, server])).values()],
  };
}

/** Descriptions of a slot's skills; without them their names alone. */
async function readSkillIndexFor(
  { services, opts }: LiveTurn,
  { role }: AgentSlot,
): Promise<SkillIndexEntry[]> {
  const names = role.skills ?? [];
  if (names.length === 0) return [];
  const described = await services.skillIndex?.(names, opts.cwd).catch(() => undefined);
  return described ?? names.map((name) => ({ name }));
}

export interface Briefing {
  /**
   * The whole text for one agent. `unwired` are the servers that could not be loaded into it; one that `goesOn` in its
   * session knows what was said there.
   */
  compose(
    slot: AgentSlot,
    task: string,
    how: { unwired: readonly McpConnection[]; goesOn: boolean },
  ): Promise<string>;
  /** Names the version of the instructions: without the task, and without what changes from turn to turn. */
  fingerprint(slot: AgentSlot): string;
}

/** Gathers what a turn is told. What can't be had is left out. */
export async function prepareBriefing(turn: LiveTurn): Promise<Briefing> {
  const { daemon, services, opts, run } = turn;
  const folder = opts.cwd || undefined;
  const isManager = managesWork(opts);
  const [projectMemory, projectDescription, appPort, agents, apps, manager] = await Promise.all([
    folder && projectMemoryBlock(folder),
    fetchProjectDescription(daemon.upstream, opts.projectId),
    opts.webAppId ? services.appPort?.(opts.webAppId) : undefined,
    opts.subtaskId ? detectAgents() : [],
    projectApps(daemon, opts.projectId, folder),
    isManager ? services.managerBriefing?.(daemon.upstream, opts).catch(() => undefined) : undefined,
  ]);
  // Whoever is told of an app may read its settings aloud.
  for (const { path } of apps) readAppEnv(path);
  const { orchestration, ...planning } = manager ?? {};
  const constant: PromptOptions = {
    ...surfaceOf(opts),
    appType: opts.appType,
    framework: opts.framework,
    // Nobody chose "Auto" for the steps of a plan.
    autonomy: opts.subtaskId && run.autonomy === 'auto' ? undefined : run.autonomy,
    businessContext: opts.businessContext,
    workingDirectory: folder,
    projectApps: apps,
    appPort,
    ...(isManager && { delegation: true, roles: opts.roles, ...planning }),
    connectedAgents: LOOKOUTS.filter((lookout) =>
      agents.some(
        ({ id, installed, authed }) => installed && authed !== false && id === toDetectorId(lookout),
      ),
    ),
  };
  const changing: PromptOptions = {
    projectMemory: projectMemory || undefined,
    projectBrief: opts.projectBrief,
    projectDescription,
    // It says how much of each agent's plan is left.
    orchestration,
    ownFolders: ownFoldersOf(opts),
  };
  return {
    async compose(slot, task, { unwired, goesOn }) {
      const skillIndex = await readSkillIndexFor(turn, slot);
      const taskHistory = goesOn ? opts.missedTalk : opts.taskHistory;
      const own = { skillIndex, taskHistory, mcpInPreamble: unwired };
      return buildPrompt(slot.role, task, { ...constant, ...changing, ...own });
    },
    fingerprint: (slot) => preambleFingerprint(buildPrompt(slot.role, '', constant)),
  };
}

/** The manager's own turns; a step, a teammate and a task on the computer do the work themselves. */
const managesWork = ({ subtaskId, taskId, role }: Partial<RunTurnOpts>) =>
  !subtaskId && !taskId && (!role || role === 'pm');

const DRAWS = new Set(['web', 'mobile', 'desktop', 'designer', 'architect']);

/** What each kind of turn is taught: a turn pays for every block, so it gets those it can act on. */
export function surfaceOf(opts: Partial<RunTurnOpts>): PromptOptions {
  const heldTo = opts.cliRole || opts.role;
  const builds = !heldTo || changesFiles(heldTo);
  if (managesWork(opts)) {
    return {
      changesFiles: builds,
      computerUse: false,
      managerTaskApproval: Boolean(opts.projectTaskId),
      // In a channel the manager files work and builds nothing.
      ...(opts.projectChannelId && { designTokens: false, payments: false }),
    };
  }
  const step = { inspection: true, phases: false };
  if (!opts.role) return opts.subtaskId ? step : {};
  return {
    ...(opts.subtaskId && step),
    changesFiles: builds,
    designTokens: DRAWS.has(opts.role),
    proposalCanvas: opts.role === 'designer',
    mobileExpoGuard: opts.role === 'mobile',
    payments: builds,
    computerUse: builds ? 'sparing' : true,
  };
}
