/*
 * Describes the traffic of the `workspace:` and `workflow:` channels, in types alone. In the two
 * request maps a key is a channel, its parameters are what the page sends and its return type is
 * the answer, which a page receives through a promise. `WorkspacePushes` holds what arrives
 * unasked, keyed by channel with the payload as value. The table in `window-api.ts` names these
 * same channels, so a renamed key has to be changed there too.
 */
import type {
  CronJobRun,
  GoalHeartbeat,
  GoalStatus,
  WorkspaceCronJob,
  WorkspaceGoal,
  WorkspaceSubAgent,
} from '@/common/records/workspace-agent';
import type { FileTreeEntry } from './files';

/**
 * A project without a workspace is an answer, not a failure: `exists` tells, and the other fields
 * are present either way.
 */
export interface ProjectWorkspaceStatus {
  exists: boolean;
  path: string;
  hasDirectories: boolean;
  coreFilesCount: number;
  totalCoreFiles: number;
}

/**
 * Serves the files of a project's agent and those of a sub-agent alike. An entry may stand for a
 * file that isn't there, so look at `exists` before relying on the rest.
 */
export interface AgentFileInfo {
  filename: string;
  displayName: string;
  description: string;
  exists: boolean;
  /**
   * May be null, as may `lastModified`. The type doesn't tie either to `exists`, so test the value
   * itself.
   */
  size: number | null;
  lastModified: string | null;
  path: string;
}

/**
 * One shape for four lists: installed and local skills, of a project and of a sub-agent. The
 * record doesn't say which list it came from.
 */
export interface WorkspaceSkill {
  name: string;
  category: string;
  version: string;
  description: string;
  emoji: string;
  enabled: boolean;
  installedAt: string;
  configRequired: boolean;
  configComplete: boolean;
  path: string;
  dependencies: string[];
}

/**
 * `success` and `error` aren't linked by the type, unlike in `ScheduleOutcome`: after testing
 * `success`, `error` may still be undefined. `output` is there in both cases.
 */
export interface SkillCommandResult {
  success: boolean;
  output: string;
  error?: string;
}

/**
 * Asked for without a project, so the answer can't be narrowed to one.
 */
export interface CronStatus {
  enabled: boolean;
  jobCount: number;
  nextWake: null;
}

/**
 * Carries the workflow's name and type along with the ids, so a listener needn't ask for them.
 */
export interface WorkflowTriggerFired {
  triggerId: string;
  workflowId: string;
  workflowName: string;
  workflowType: string;
  timestamp: string;
}

/**
 * Shares its first four fields with `WorkflowTriggerFired`; `triggerId` joins a firing to its
 * trigger.
 */
export interface WorkflowTriggerStatus {
  triggerId: string;
  workflowId: string;
  workflowName: string;
  workflowType: string;
  cronExpression: string;
  /**
   * Optional here as in `workflow:registerTrigger`, so a reader must cope with a trigger that
   * names none.
   */
  timezone?: string;
  enabled: boolean;
  lastRunAt: string | null;
  lastRunStatus: 'success' | null;
  lastRunError: string | null;
}

/**
 * Channels that belong to a project take `projectId` first, those of a sub-agent then `agentId`.
 * These are all plain strings, so swapped arguments go unnoticed by the compiler. An answer of
 * `void` has no room for a failure, whereas `workspace:scheduleGoal` reports one as a value that
 * the caller must test. `workspace:updateGoalStatus` can answer `success: true` with a null
 * `goal`.
 */
export interface WorkspaceRequests {
  'workspace:initialize': () => void;
  'workspace:checkNodeAvailable': () => boolean;
  'workspace:clearNodeAvailableCache': () => void;
  'workspace:checkProjectExists': (projectId: string) => ProjectWorkspaceStatus;
  'workspace:initializeProject': (projectId: string) => void;
  'workspace:bootstrapProject': (projectId: string) => void;
  'workspace:listAgentFiles': (projectId: string) => AgentFileInfo[];
  'workspace:readAgentFile': (projectId: string, fileName: string) => string;
  'workspace:writeAgentFile': (projectId: string, fileName: string, content: string) => void;
  'workspace:listCronJobs': (projectId: string) => WorkspaceCronJob[];
  'workspace:saveCronJob': (projectId: string, job: WorkspaceCronJob) => void;
  'workspace:deleteCronJob': (projectId: string, jobId: string) => void;
  'workspace:getCronStatus': () => CronStatus;
  'workspace:runCronJobNow': (projectId: string, jobId: string) => void;
  'workspace:listGoals': (projectId: string) => WorkspaceGoal[];
  'workspace:saveGoal': (projectId: string, goal: WorkspaceGoal) => void;
  'workspace:deleteGoal': (projectId: string, goalId: string) => void;
  'workspace:updateGoalStatus': (
    projectId: string,
    goalId: string,
    status: GoalStatus,
  ) => { success: true; goal: WorkspaceGoal | null };
  'workspace:scheduleGoal': (
    projectId: string,
    goalId: string,
  ) => { success: true } | { success: false; error: string };
  'workspace:unscheduleGoal': (projectId: string, goalId: string) => void;
  'workspace:listInstalledSkills': (projectId: string) => WorkspaceSkill[];
  'workspace:listLocalSkills': (projectId: string) => WorkspaceSkill[];
  'workspace:installSkill': (projectId: string, repository: string, skill: string) => SkillCommandResult;
  'workspace:uninstallSkill': (projectId: string, skill: string) => SkillCommandResult;
  'workspace:listSubAgents': (projectId: string) => WorkspaceSubAgent[];
  'workspace:getSubAgent': (projectId: string, agentId: string) => WorkspaceSubAgent | null;
  'workspace:saveSubAgent': (projectId: string, record: WorkspaceSubAgent) => void;
  'workspace:deleteSubAgent': (projectId: string, agentId: string) => void;
  'workspace:initializeSubAgent': (projectId: string, agentId: string, name: string, domain: string) => void;
  'workspace:listSubAgentFiles': (projectId: string, agentId: string) => AgentFileInfo[];
  'workspace:readSubAgentFile': (projectId: string, agentId: string, fileName: string) => string;
  'workspace:writeSubAgentFile': (
    projectId: string,
    agentId: string,
    fileName: string,
    content: string,
  ) => void;
  'workspace:copySubAgentImage': (projectId: string, agentId: string, sourcePath: string) => string;
  'workspace:readSubAgentImageAsDataUrl': (projectId: string, agentId: string) => string | null;
  'workspace:listSubAgentInstalledSkills': (projectId: string, agentId: string) => WorkspaceSkill[];
  'workspace:listSubAgentLocalSkills': (projectId: string, agentId: string) => WorkspaceSkill[];
  'workspace:installSubAgentSkill': (
    projectId: string,
    agentId: string,
    repository: string,
    skill: string,
  ) => SkillCommandResult;
  'workspace:uninstallSubAgentSkill': (
    projectId: string,
    agentId: string,
    skill: string,
  ) => SkillCommandResult;
  'workspace:listDirectoryFiles': (path: string) => FileTreeEntry[];
  'workspace:readFileContent': (path: string) => string;
}

/**
 * `workflow:registerTrigger` takes five strings in a row, so their order matters and the compiler
 * won't catch a mix-up. In the answer of `workflow:syncTriggers`, `count` is present on failure as
 * well.
 */
export interface WorkflowRequests {
  'workflow:syncTriggers': (projectId: string) => ScheduleOutcome & { count: number };
  'workflow:registerTrigger': (
    triggerId: string,
    workflowId: string,
    workflowName: string,
    workflowType: string,
    cronExpression: string,
    timezone?: string,
  ) => ScheduleOutcome;
  'workflow:unregisterTrigger': (triggerId: string) => { success: true };
  'workflow:setAuthToken': (token: string) => { success: true };
  'workflow:getTriggerStatus': () => WorkflowTriggerStatus[];
}

/**
 * Test `success` first: `error` exists only in the failed case.
 */
type ScheduleOutcome = { success: true } | { success: false; error: string };

/**
 * Each payload is a single object. The two `workspace:` ones name the job or goal by id but not
 * its project.
 */
export interface WorkspacePushes {
  'workspace:cronJobRun': { jobId: string; run: CronJobRun };
  'workspace:goalHeartbeat': { goalId: string; heartbeat: GoalHeartbeat };
  'workflow:triggerFired': WorkflowTriggerFired;
}
