import type { RouteHandler, Routes } from '@/quarn/daemon/server/types';
import { activityRoutes } from './activity';
import { agentChatRoutes } from './agent-chat';
import { agentCloudRoutes } from './agent-cloud';
import { handleAgentScheduleScaffold } from './agent-schedule-scaffold';
import { agentShapeRoutes } from './agent-shape';
import { teamRoutes } from './agents-config';
import { handleAnalysis } from './analysis';
import { handleApiCatalog } from './api-catalog';
import { handleApiConsole } from './api-console';
import { appEnvRoutes } from './app-env';
import { appFolderRoutes } from './app-folders';
import { handleAppKeys } from './app-keys';
import { handleAppTypes } from './app-types';
import { handleAppVerify } from './app-verify';
import { handleApps } from './apps';
import { askRoutes } from './asks';
import { authorityRoutes } from './authority';
import { handleBilling } from './billing';
import { handleBusiness } from './business';
import { handleChannelScaffold } from './channel-scaffold';
import { handleChannelSim } from './channel-sim';
import { handleChannels } from './channels';
import { handleCloud } from './cloud';
import { handleConsole } from './console';
import { handleConversations } from './conversations';
import { handleCreative } from './creative';
import { handleDeploy } from './deploy';
import { handleDesignFiles } from './design-files';
import { handleDesignImport } from './design-import';
import { handleDesignOptions } from './design-options';
import { handleDesignPages } from './design-pages';
import { handleDesignShot } from './design-shot';
import { handleDesignSync } from './design-sync';
import { handleDesktop } from './desktop';
import { handleDevServer } from './dev-server';
import { handleDocuments } from './documents';
import { handleDomains } from './domains';
import { handleEnv } from './env';
import { handleEvalRun } from './eval-run';
import { handleGit } from './git';
import { handleHealth } from './health';
import { handleImages } from './images';
import { handleIntegrations } from './integrations';
import { handleJobs } from './jobs';
import { handleLabels } from './labels';
import { handleLocalAgents } from './local-agents';
import { logRoutes } from './logs';
import { handleManifests } from './manifests';
import { handleMediaUnderstanding } from './media-understanding';
import { handleMemory } from './memory';
import { handleMemoryEntities } from './memory-entities';
import { handleMemoryScaffold } from './memory-scaffold';
import { handleMeta } from './meta';
import { handleMobile } from './mobile';
import { handlePayments } from './payments';
import { handlePreview } from './preview';
import { handleProjectActivity } from './project-activity';
import { handleProjectChannels } from './project-channels';
import { handleProjectGoals } from './project-goals';
import { handleProjectTasks } from './project-tasks';
import { handleProjects } from './projects';
import { handleReports } from './reports';
import { handleRunJournal } from './run-journal';
import { handleRuns } from './runs';
import { handleSchedule } from './schedule';
import { handleSimulators } from './simulators';
import { handleSkills } from './skills';
import { handleSubagentScaffold } from './subagent-scaffold';
import { handleSubtaskTrace } from './subtask-trace';
import { handleTasks } from './tasks';
import { handleTeamNotes } from './team-notes';
import { handleTool } from './tool';
import { handleUndo } from './undo';
import { handleUnfurl } from './unfurl';
import { handleVerify } from './verify';
import { handleVoiceTalks } from './voice-talks';
import { handleWalkthrough } from './walkthrough';
import { handleWorkItems } from './work-items';
import { handleWorkflow } from './workflow';

/** What the daemon answers, a table for each family. */
export const ROUTES: readonly Routes[] = [
  activityRoutes,
  agentChatRoutes,
  agentCloudRoutes,
  agentShapeRoutes,
  teamRoutes,
  appEnvRoutes,
  appFolderRoutes,
  askRoutes,
  authorityRoutes,
  logRoutes,
];

/** The others are offered a request one after the other. */
export const ROUTE_HANDLERS: readonly RouteHandler[] = [
  handleConversations,
  handleDesignFiles,
  handleDesignPages,
  handleDesignShot,
  handleDevServer,
  handleJobs,
  handleLocalAgents,
  handlePreview,
  handleProjectActivity,
  handleProjectChannels,
  handleProjectGoals,
  handleRunJournal,
  handleRuns,
  handleSimulators,
  handleSkills,
  handleTasks,
  handleTeamNotes,
  handleTool,
  handleUndo,
  handleUnfurl,
  handleVerify,
  handleVoiceTalks,
  handleMeta,
  handleAgentScheduleScaffold,
  handleAnalysis,
  handleApiConsole,
  handleAppKeys,
  handleAppVerify,
  handleChannelScaffold,
  handleChannelSim,
  handleDesignOptions,
  handleDesktop,
  handleEvalRun,
  handleHealth,
  handleManifests,
  handleMemoryScaffold,
  handleMobile,
  handleReports,
  handleSchedule,
  handleSubagentScaffold,
  handleWalkthrough,
  handleAppTypes,
  handleApps,
  handleSubtaskTrace,
  handleProjectTasks,
  handleApiCatalog,
  handleBilling,
  handleBusiness,
  handleChannels,
  handleCloud,
  handleConsole,
  handleCreative,
  handleDeploy,
  handleDesignImport,
  handleDesignSync,
  handleDocuments,
  handleDomains,
  handleEnv,
  handleGit,
  handleImages,
  handleIntegrations,
  handleLabels,
  handleMediaUnderstanding,
  handleMemory,
  handleMemoryEntities,
  handlePayments,
  handleWorkItems,
  handleWorkflow,
  handleProjects,
];
