/** The planner, as its callers know it. */
export { isInOtherHands } from './abandoned-steps';
export { startFiledPlans } from './filed-plan';
export {
  endStoppedElsewhere,
  heldAmong,
  holdLocally,
  releaseLocally,
  stopRuns,
  stopRunsEverywhere,
  stopStep,
  stopsOnRecord,
} from './owner-stops';
export type { DispatchContext, RunnerContext } from './plan-context';
export { getTask, moveTask } from './plan-context';
export { dispatchTask } from './plan-dispatch';
export { resumeLivePlans } from './plan-resume';
export { settlePlan } from './plan-state';
export { withPlannedRunners } from './planned-runners.pure';
export { taskRunnerContext } from './runner-context';
export { isStoppedMovingOn, startingSteps } from './step-liveness';
export { endOfStepElsewhere } from './steps-elsewhere';
export { readTaskRecords, readWorkRecords, withWorkOfTasks, workOf } from './task-work';
