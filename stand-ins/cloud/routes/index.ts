import type { Cloud } from '@/stand-ins/cloud/cloud';
import type { Routes } from '@/stand-ins/cloud/router';
import { accountRoutes } from './account';
import { agentRoutes } from './agents';
import { aiRequestRoutes } from './ai-requests';
import { aiTaskRoutes } from './ai-tasks';
import { appRoutes } from './apps';
import { attemptRoutes } from './attempts';
import { authRoutes } from './auth';
import { bridgeRoutes } from './bridge';
import { channelRoutes } from './channels';
import { conversationRoutes } from './conversations';
import { desktopAuthRoutes } from './desktop-auth';
import { developmentRoutes } from './development';
import { gatewayRoutes } from './gateway';
import { goalRoutes } from './goals';
import { jobRunRoutes } from './job-runs';
import { projectTaskRoutes } from './project-tasks';
import { projectRoutes } from './projects';
import { sourceRoutes } from './source';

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
  gatewayRoutes,
  projectTaskRoutes,
  attemptRoutes,
  goalRoutes,
  channelRoutes,
  appRoutes,
  sourceRoutes,
  ...(cloud.testing ? [developmentRoutes] : []),
];
