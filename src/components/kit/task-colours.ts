/*
 * Turns a task's category into an icon with its text colour, and a status into a text colour,
 * through two lookup tables with a neutral fallback for what they don't list.
 */
import {
  Bot,
  ChartColumn,
  Cog,
  Laptop,
  type LucideIcon,
  MessageCircle,
  Music,
  Palette,
  Presentation,
  Users,
  Video,
} from 'lucide-react';
import { AiAgentTaskCategory } from '@/common/tasks/ai-agent-task';

/**
 * Partial makes a lookup possibly undefined for the type checker, so the fallback below can't be
 * forgotten.
 */
const CATEGORY: Partial<Record<string, { icon: LucideIcon; color: string }>> = {
  [AiAgentTaskCategory.AUTO]: { icon: Users, color: 'text-blue-500' },
  [AiAgentTaskCategory.GENERAL]: { icon: MessageCircle, color: 'text-cyan-500' },
  [AiAgentTaskCategory.PRESENTATION]: { icon: Presentation, color: 'text-amber-500' },
  [AiAgentTaskCategory.DATA_ANALYSIS]: { icon: ChartColumn, color: 'text-indigo-500' },
  [AiAgentTaskCategory.OPERATIONS]: { icon: Cog, color: 'text-slate-500' },
  [AiAgentTaskCategory.GRAPHIC_DESIGN]: { icon: Palette, color: 'text-fuchsia-500' },
  [AiAgentTaskCategory.AUDIO]: { icon: Music, color: 'text-green-500' },
  [AiAgentTaskCategory.VIDEO]: { icon: Video, color: 'text-red-500' },
  [AiAgentTaskCategory.COMPUTER]: { icon: Laptop, color: 'text-teal-400' },
};

export function getTaskCategoryDetails(category: string | null | undefined) {
  // A category without an entry still gets something to draw: the Bot icon in faint white.
  return CATEGORY[category ?? ''] ?? { icon: Bot, color: 'text-white/60' };
}

/**
 * Tailwind finds classes by scanning the source, so they stand here whole, not built from parts.
 */
const STEP_STATUS: Partial<Record<string, string>> = {
  completed: 'text-green-400',
  in_progress: 'text-blue-400',
  pending: 'text-yellow-400',
  failed: 'text-red-400',
  cancelled: 'text-gray-400',
};

/** Text colour of a task's status. */
export function getTaskStatusColor(status: string | null | undefined): string {
  return STEP_STATUS[status ?? ''] ?? 'text-muted-foreground';
}
