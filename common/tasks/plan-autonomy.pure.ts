/** What happens once a plan is filed: the owner decides, or it starts by itself. */
export const AUTONOMY_LEVELS = ['approve', 'smart', 'auto'] as const;
export type AutonomyLevel = (typeof AUTONOMY_LEVELS)[number];

export const toAutonomyLevel = (value: unknown): AutonomyLevel =>
  AUTONOMY_LEVELS.includes(value as AutonomyLevel) ? (value as AutonomyLevel) : 'approve';

const SMALL_PLAN = 2;

/** Whether a filed plan of that many steps starts without being asked about. */
export const startsByItself = (level: AutonomyLevel, steps: number) =>
  steps > 0 && (level === 'auto' || (level === 'smart' && steps <= SMALL_PLAN));
