import type { Group } from '@/cli/command';
import { search, status, whoami } from './account';
import { agent } from './agent';
import { goal } from './goal';
import { note } from './note';
import { project } from './project';
import { artifact, ask } from './run';
import { task } from './task';

/** Everything the tool can do, in the order its help lists it. */
export const GROUPS: readonly Group[] = [
  whoami,
  status,
  search,
  project,
  task,
  goal,
  note,
  artifact,
  ask,
  agent,
];
