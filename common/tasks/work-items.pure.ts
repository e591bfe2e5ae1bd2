import { roleAgentName } from '@/common/agents/agent-catalogue';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { djb2 } from '@/common/text/hash.pure';

/** The words of the project board, for the pages and for whoever stores its cards. */
export const WORK_ITEM_STATUSES = ['backlog', 'in-progress', 'in-review', 'done'] as const;
export type WorkItemStatus = (typeof WORK_ITEM_STATUSES)[number];

export const STATUS_META: Record<WorkItemStatus, { label: string }> = {
  backlog: { label: 'Backlog' },
  'in-progress': { label: 'In progress' },
  'in-review': { label: 'In review' },
  done: { label: 'Done' },
};

export const WORK_ITEM_PRIORITIES = ['low', 'normal', 'high', 'urgent'] as const;
export type WorkItemPriority = (typeof WORK_ITEM_PRIORITIES)[number];

/** Colours are names; the page that draws them knows their values in light and dark. */
export type ChipColor =
  'blue' | 'purple' | 'teal' | 'green' | 'amber' | 'red' | 'pink' | 'indigo' | 'cyan' | 'brown';

export interface PriorityMeta {
  label: string;
  short: string;
  /** How many of three bars are filled. */
  bars: 1 | 2 | 3;
  color: 'faint' | 'grey' | 'orange' | 'red';
}

export const PRIORITY_META: Record<WorkItemPriority, PriorityMeta> = {
  low: { label: 'Low priority', short: 'Low', bars: 1, color: 'faint' },
  normal: { label: 'Normal priority', short: 'Normal', bars: 2, color: 'grey' },
  high: { label: 'High priority', short: 'High', bars: 3, color: 'orange' },
  urgent: { label: 'Urgent', short: 'Urgent', bars: 3, color: 'red' },
};

export function priorityMeta(priority: string | null | undefined): PriorityMeta {
  return isPriority(priority) ? PRIORITY_META[priority] : PRIORITY_META.normal;
}

export function isPriority(value: unknown): value is WorkItemPriority {
  return WORK_ITEM_PRIORITIES.includes(value as WorkItemPriority);
}

export function isStatus(value: unknown): value is WorkItemStatus {
  return WORK_ITEM_STATUSES.includes(value as WorkItemStatus);
}

export const WORK_ITEM_AGENT_OPTIONS = [
  { value: '', label: 'Project default' },
  ...ROLE_AGENTS.map((agent) => ({ value: agent, label: roleAgentName(agent) })),
];

const LABEL_COLORS: readonly ChipColor[] = [
  'blue',
  'purple',
  'teal',
  'green',
  'amber',
  'red',
  'pink',
  'indigo',
  'cyan',
  'brown',
];

const FIXED: readonly [ChipColor, string][] = [
  ['red', 'bug blocker blocked urgent security'],
  ['purple', 'design ux ui'],
  ['blue', 'feature frontend web'],
  ['teal', 'backend api infra'],
  ['amber', 'docs documentation research'],
  ['green', 'qa test testing accessibility'],
  ['indigo', 'analytics reporting data'],
  ['pink', 'onboarding growth marketing'],
];

const COLOR_OF = new Map(FIXED.flatMap(([color, words]) => words.split(' ').map((word) => [word, color])));

/** A label's colour: by meaning where the word has one, else always the same one for the same word. */
export function labelVisual(label: string): ChipColor {
  const word = label.trim().toLowerCase();
  return COLOR_OF.get(word) ?? LABEL_COLORS[Math.abs(djb2(word)) % LABEL_COLORS.length]!;
}
