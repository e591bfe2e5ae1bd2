import type { Cloud } from '@/stand-ins/cloud/cloud';
import type { Routes } from '@/stand-ins/cloud/router';
import { accountRoutes } from './account';
import { agentCloudRoutes } from './agent-cloud';
import { agentRoutes } from './agents';
import { aiRequestRoutes } from './ai-requests';
import { aiTaskRoutes } from './ai-tasks';
import { appRoutes } from './apps';
import { attemptRoutes } from './attempts';
import { authRoutes } from './auth';
import { automationRoutes } from './automations';
import { bridgeRoutes } from './bridge';
import { buildRoutes } from './builds';
import { businessRoutes } from './business';
import { channelRoutes } from './channels';
import { chatProviderRoutes } from './chat-providers';
import { conversationRoutes } from './conversations';
import { databaseRoutes } from './database';
import { deploymentRoutes } from './deployments';
import { designRoutes } from './design';
import { desktopAuthRoutes } from './desktop-auth';
import { developmentRoutes } from './development';
import { endUserRoutes } from './end-users';
import { gatewayRoutes } from './gateway';
import { goalRoutes } from './goals';
import { integrationRoutes } from './integrations';
import { jobRunRoutes } from './job-runs';
import { knowledgeRoutes } from './knowledge';
import { memoryRoutes } from './memory';
import { paymentRoutes } from './payments';
import { projectStorageRoutes } from './project-storage';
import { projectTaskRoutes } from './project-tasks';
import { projectRoutes } from './projects';
import { questionnaireRoutes } from './questionnaire';
import { sourceRoutes } from './source';
import { storageRoutes } from './storage';
import { usageRoutes } from './usage';
import { variableRoutes } from './variables';
import { voiceRoutes } from './voice';
import { workflowRoutes } from './workflows';

/** Everything this server answers, one table per family. */
export const families = (cloud: Cloud): Routes[] => [
  authRoutes,
  desktopAuthRoutes,
  accountRoutes,
  projectRoutes,
  bridgeRoutes,
  conversationRoutes,
  jobRunRoutes,
  aiTaskRoutes,
  aiRequestRoutes,
  agentRoutes,
  agentCloudRoutes,
  gatewayRoutes,
  projectTaskRoutes,
  attemptRoutes,
  goalRoutes,
  channelRoutes,
  appRoutes,
  sourceRoutes,
  workflowRoutes,
  designRoutes,
  voiceRoutes,
  automationRoutes,
  knowledgeRoutes,
  memoryRoutes,
  variableRoutes,
  storageRoutes,
  usageRoutes,
  integrationRoutes,
  chatProviderRoutes,
  businessRoutes,
  paymentRoutes,
  buildRoutes,
  questionnaireRoutes,
  databaseRoutes,
  endUserRoutes,
  projectStorageRoutes,
  deploymentRoutes,
  ...(cloud.testing ? [developmentRoutes] : []),
];
