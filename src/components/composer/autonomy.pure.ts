import type { AutonomyLevel } from '@/common/tasks/plan-autonomy.pure';

const WORDS: Readonly<Record<AutonomyLevel, [label: string, hint: string]>> = {
  approve: ['Ask me first', 'You read each plan and approve it.'],
  smart: ['Start small plans', 'A plan of one or two steps starts by itself; you approve larger ones.'],
  auto: ['Start every plan', 'Each plan starts as soon as it is filed.'],
};

export const channelModeLabel = (level: AutonomyLevel) => WORDS[level][0];
export const channelModeHint = (level: AutonomyLevel) => WORDS[level][1];

const ONCE_PLANNED: Readonly<Record<AutonomyLevel, string>> = {
  approve: 'asks before anything starts',
  smart: 'asks before a larger plan starts',
  auto: 'starts it',
};

/** What the project's manager does with the work once it is planned, for whoever is about to ask for some. */
export const onceWorkIsPlanned = (level: AutonomyLevel) => ONCE_PLANNED[level];
