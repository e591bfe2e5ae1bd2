import type { Cloud } from '@/stand-ins/cloud/cloud';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import { cloudAccountRoutes } from './account';
import { cloudAgentCloudRoutes } from './agent-cloud';
import { cloudAgentRoutes } from './agents';
import { cloudAiRequestRoutes } from './ai-requests';
import { cloudAiTaskRoutes } from './ai-tasks';
import { cloudAppRoutes } from './apps';
import { cloudAttemptRoutes } from './attempts';
import { cloudAuthRoutes } from './auth';
import { cloudAutomationRoutes } from './automations';
import { cloudBridgeRoutes } from './bridge';
import { cloudBuildRoutes } from './builds';
import { cloudBusinessRoutes } from './business';
import { cloudChannelRoutes } from './channels';
import { cloudChatProviderRoutes } from './chat-providers';
import { cloudConversationRoutes } from './conversations';
import { cloudDatabaseRoutes } from './database';
import { cloudDeploymentRoutes } from './deployments';
import { cloudDesignRoutes } from './design';
import { cloudDesktopAuthRoutes } from './desktop-auth';
import { cloudDevelopmentRoutes } from './development';
import { cloudEndUserRoutes } from './end-users';
import { cloudGatewayRoutes } from './gateway';
import { cloudGoalRoutes } from './goals';
import { cloudIntegrationRoutes } from './integrations';
import { cloudJobRunRoutes } from './job-runs';
import { cloudKnowledgeRoutes } from './knowledge';
import { cloudMemoryRoutes } from './memory';
import { cloudPaymentRoutes } from './payments';
import { cloudProjectStorageRoutes } from './project-storage';
import { cloudProjectTaskRoutes } from './project-tasks';
import { cloudProjectRoutes } from './projects';
import { cloudQuestionnaireRoutes } from './questionnaire';
import { cloudSourceRoutes } from './source';
import { cloudStorageRoutes } from './storage';
import { cloudUsageRoutes } from './usage';
import { cloudVariableRoutes } from './variables';
import { cloudVoiceRoutes } from './voice';
import { cloudWorkflowRoutes } from './workflows';

/** Everything this server answers, one table per family. */
export const families = (cloud: Cloud): CloudRoutes[] => [
  cloudAuthRoutes,
  cloudDesktopAuthRoutes,
  cloudAccountRoutes,
  cloudProjectRoutes,
  cloudBridgeRoutes,
  cloudConversationRoutes,
  cloudJobRunRoutes,
  cloudAiTaskRoutes,
  cloudAiRequestRoutes,
  cloudAgentRoutes,
  cloudAgentCloudRoutes,
  cloudGatewayRoutes,
  cloudProjectTaskRoutes,
  cloudAttemptRoutes,
  cloudGoalRoutes,
  cloudChannelRoutes,
  cloudAppRoutes,
  cloudSourceRoutes,
  cloudWorkflowRoutes,
  cloudDesignRoutes,
  cloudVoiceRoutes,
  cloudAutomationRoutes,
  cloudKnowledgeRoutes,
  cloudMemoryRoutes,
  cloudVariableRoutes,
  cloudStorageRoutes,
  cloudUsageRoutes,
  cloudIntegrationRoutes,
  cloudChatProviderRoutes,
  cloudBusinessRoutes,
  cloudPaymentRoutes,
  cloudBuildRoutes,
  cloudQuestionnaireRoutes,
  cloudDatabaseRoutes,
  cloudEndUserRoutes,
  cloudProjectStorageRoutes,
  cloudDeploymentRoutes,
  ...(cloud.testing ? [cloudDevelopmentRoutes] : []),
];
