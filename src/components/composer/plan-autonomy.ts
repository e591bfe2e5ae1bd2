import { toAutonomyLevel } from '@/common/tasks/plan-autonomy.pure';
import { recall, useRemembered } from '@/src/quarn-client/remembered';

const KEY = 'brimlet-plan-autonomy:';

/** Whether plans of a project start by themselves; the choice is this browser's. */
export const usePlanAutonomy = (projectId: string) => useRemembered(KEY + projectId, toAutonomyLevel);

/** The same for what is sent now. */
export const planAutonomyOf = (projectId: string) => recall(KEY + projectId, toAutonomyLevel);
