/*
 * Types the requests about agents: a team's setup, handing out work, the agent programs on this
 * computer, skills, simulators and tools. Each entry ties a method and path to a line begun with
 * looks, shows or changes, and the chained calls add the types of what is asked, taken and given
 * back. Lines with shows name the kind that they read, those with changes the kinds that they make
 * old, and looks names none.
 */
import type { AgentConfig, ResolvedAgents } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import type { AgentHealth, AgentModels, AgentUsage, LocalAgents } from '@/common/agents/detection';
import type { SpendSummary } from '@/common/agents/spend';
import type { ExpoGoInstall, Platform, SimulatorDevice, SimulatorSupport } from '@/common/apps/builds';
import type { ToolListing } from '@/common/bridge/bridge-types';
import type { SkillCommandResult } from '@/common/channels/workspace';
import type { SkillDetail } from '@/common/workspace/skill-detail';
import type { PackProgress, SkillPacks } from '@/common/workspace/skill-packs';
import { changes, looks, shows } from './line';

/**
 * Shared by running a role and spawning an agent; each adds its own field for who does the work.
 * Spawning demands `readOnly: true` and names no changed kind, whereas a run names app-files and
 * app-folders.
 */
interface HandedWork {
  task: string;
  model?: string;
  cwd?: string;
  projectId?: string;
}

/** What came of handing work out. A run that failed is an answer, too. */
export interface WorkResult {
  /**
   * Check this before using `output`. A failed run still has to fill in the output, exit code and
   * duration; only `error` may be left out.
   */
  ok: boolean;
  agent: RoleAgent;
  role: string;
  output: string;
  exitCode: number;
  durationMs: number;
  error?: string;
}

/**
 * A run names app-files, and by isOldAfter that makes reads of skills old as well. Connecting or
 * removing a local agent names team besides agent-tools, so GET /agents, which is filed under
 * team, is read again too.
 */
export const agentsLines = {
  // agents_config
  'GET /agent-config': shows('team').asks<'projectId'>().gives<AgentConfig>(),
  'PUT /agent-config': changes('team').asks<'projectId'>().takes<AgentConfig>().unmasked(),
  'GET /agents': shows('team').asks<'projectId'>().gives<ResolvedAgents>(),
  'POST /agents/run': changes('app-files', 'app-folders')
    .takes<HandedWork & { role: string }>()
    .gives<WorkResult>(),
  'POST /agents/spawn': looks()
    .takes<HandedWork & { agent: string; instructions?: string; readOnly: true }>()
    .gives<WorkResult>(),

  // local_agents
  'GET /local-agents': shows('agent-tools').gives<LocalAgents>(),
  'GET /local-agents/usage': looks().asks<'refresh'>().gives<{ usage: AgentUsage[] }>(),
  'GET /local-agents/spend': shows('runs').gives<{ spend: SpendSummary }>(),
  'DELETE /local-agents/:agent': changes('agent-tools', 'team'),
  'POST /local-agents/:agent/connect': changes('agent-tools', 'team').takes<{
    /**
     * Neither field is required, so an empty object is a valid body.
     */
    model?: string;
    effort?: string;
  }>(),
  'GET /local-agents/:agent/usage': looks().asks<'keychain' | 'refresh'>().gives<AgentUsage>(),
  'GET /local-agents/:agent/health': shows('agent-tools').asks<'untried'>().gives<AgentHealth>(),
  'GET /local-agents/:agent/models': shows('agent-tools').asks<'refresh'>().gives<AgentModels>(),

  // skills
  'GET /skills': shows('skills').asks<'projectDir'>().gives<{ skills: string[] }>(),
  'GET /skills/packs': looks().gives<{ roles: SkillPacks; version: number }>(),
  'GET /skills/detail': shows('skills').asks<'name' | 'projectDir'>().gives<SkillDetail>(),
  'GET /skills/file': shows('skills')
    .asks<'name' | 'rel' | 'projectDir'>()
    .gives<{ image: string; truncated: false } | { text: string; truncated: boolean }>(),
  'GET /skills/pack': shows('skills').asks<'projectDir'>().gives<PackProgress>(),
  'POST /skills/pack': changes('skills').takes<{ projectDir: string }>().gives<PackProgress>(),
  'POST /skills/install': changes('skills')
    .takes<{
      repo: string;
      /** All of the repository's when left out. */
      skill?: string;
      /**
       * Optional, unlike in POST /skills/pack, since an install can also be meant for all
       * projects.
       */
      projectDir?: string;
      /** For every project on this computer. */
      global?: boolean;
    }>()
    .gives<SkillCommandResult>(),

  // simulators
  'GET /simulators': looks().asks<'refresh'>().gives<SimulatorSupport>(),
  'POST /simulators/create': looks().takes<{ platform: Platform }>().gives<{ name: string }>(),
  'POST /simulators/open': looks()
    .takes<{ platform: Platform; url: string; deviceId?: string }>({ deviceId: null })
    .gives<{ device?: SimulatorDevice }>(),
  'POST /simulators/expo-go': looks()
    .takes<{ platform: Platform; deviceId: string; url: string; appId?: string; cwd?: string | null }>({
      appId: 'app',
      deviceId: null,
    })
    .gives<{ jobId: string }>(),
  'GET /simulators/expo-go/:jobId': looks().gives<ExpoGoInstall>(),

  // tool
  'GET /tool/list': looks().gives<ToolListing[]>(),
  'POST /tool/:name': looks().takes<object>(),
  'POST /tool/list': looks().takes<object>(),
};
