/** What happens once a plan is filed: the owner decides, or it starts by itself. */
export const AUTONOMY_LEVELS = ['approve', 'smart', 'auto'] as const;
export type AutonomyLevel = (typeof AUTONOMY_LEVELS)[number];

const WORDS: Readonly<Record<AutonomyLevel, [label: string, hint: string]>> = {
  approve: ['Ask me first', 'You read each plan and approve it.'],
  smart: ['Start small plans', 'A plan of one or two steps starts by itself; you approve larger ones.'],
  auto: ['Start every plan', 'Each plan starts as soon as it is filed.'],
};

export const toAutonomyLevel = (value: unknown): AutonomyLevel =>
  AUTONOMY_LEVELS.includes(value as AutonomyLevel) ? (value as AutonomyLevel) : 'approve';

export const channelModeLabel = (level: AutonomyLevel) => WORDS[level][0];
export const channelModeHint = (level: AutonomyLevel) => WORDS[level][1];

const SMALL_PLAN = 2;

/** Whether a filed plan of that many steps starts without being asked about. */
export const startsByItself = (level: AutonomyLevel, steps: number) =>
  steps > 0 && (level === 'auto' || (level === 'smart' && steps <= SMALL_PLAN));
