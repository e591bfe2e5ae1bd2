import type { Group } from '@/cli/command';
import { searchCommands, status, whoamiCommands } from './account';
import { agent } from './agent';
import { agentApp } from './agent-app';
import { agentCloud } from './agent-cloud';
import { analysis } from './analysis';
import { auth } from './auth';
import { board } from './board';
import { business } from './business';
import { connection } from './connection';
import { db } from './db';
import { decision } from './decision';
import { deploy, deployments, versions } from './deploy';
import { design } from './design';
import { doc } from './doc';
import { env } from './env';
import { evidence } from './evidence';
import { goal } from './goal';
import { image } from './image';
import { memory } from './memory';
import { note } from './note';
import { payments } from './payments';
import { project } from './project';
import { requirement } from './requirement';
import { artifact, ask } from './run';
import { skillsCommands } from './skills';
import { storage } from './storage';
import { task } from './task';
import { toolCommands } from './tool';
import { urls } from './urls';
import { verify } from './verify';
import { versionControlCommands } from './version-control';

/** Everything the tool can do, in the order its help lists it. */
export const COMMAND_GROUPS: readonly Group[] = [
  whoamiCommands,
  status,
  searchCommands,
  project,
  urls,
  env,
  db,
  auth,
  storage,
  payments,
  verify,
  versionControlCommands,
  deploy,
  deployments,
  versions,
  task,
  goal,
  decision,
  requirement,
  doc,
  memory,
  board,
  business,
  connection,
  note,
  design,
  image,
  evidence,
  analysis,
  artifact,
  ask,
  agent,
  agentApp,
  agentCloud,
  skillsCommands,
  toolCommands,
];
