import type { Cloud } from '@/stand-ins/cloud/cloud';
import type { Routes } from '@/stand-ins/cloud/router';
import { accountRoutes } from './account';
import { authRoutes } from './auth';
import { bridgeRoutes } from './bridge';
import { desktopAuthRoutes } from './desktop-auth';
import { developmentRoutes } from './development';
import { projectRoutes } from './projects';

/** Everything this server answers, one table per family. */
export const families = (cloud: Cloud): Routes[] => [
  authRoutes,
  desktopAuthRoutes,
  accountRoutes,
  projectRoutes,
  bridgeRoutes,
  ...(cloud.testing ? [developmentRoutes] : []),
];
