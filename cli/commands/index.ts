import type { Group } from '@/cli/command';
import { search, status, whoami } from './account';
import { agent } from './agent';
import { board } from './board';
import { decision } from './decision';
import { business } from './business';
import { deploy, deployments, versions } from './deploy';
import { design } from './design';
import { doc } from './doc';
import { env } from './env';
import { goal } from './goal';
import { memory } from './memory';
import { note } from './note';
import { project } from './project';
import { requirement } from './requirement';
import { artifact, ask } from './run';
import { skills } from './skills';
import { task } from './task';
import { tool } from './tool';
import { urls } from './urls';
import { verify } from './verify';
import { versionControl } from './version-control';

/** Everything the tool can do, in the order its help lists it. */
export const GROUPS: readonly Group[] = [
  whoami,
  status,
  search,
  project,
  urls,
  env,
  verify,
  versionControl,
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
  note,
  business,
  design,
  artifact,
  ask,
  agent,
  skills,
  tool,
];
