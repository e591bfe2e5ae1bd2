/*
 * Picks the line that describes what a task changes: by app type for an app, by `ref` for a shared
 * part.
 */
import { APP_TYPE_META, kindNamed } from '@/common/apps/app-kinds';
import type { TaskTarget } from '@/common/records/project-task';

/**
 * Keyed by a target's `ref`. One that isn't listed gets the general line.
 */
const SHARED: Readonly<Record<string, string>> = {
  database: 'Your project’s data. Changes here are reviewed before they run.',
  storage: 'Files your apps keep — uploads, exports, generated documents.',
  auth: 'How your customers sign in.',
  hosting: 'Where your apps run and how people reach them.',
  jobs: 'Work that happens on a schedule, without anyone clicking.',
};

/** A line about what a task changes. */
export function captionFor({ kind, appType, ref }: Pick<TaskTarget, 'kind' | 'appType' | 'ref'>): string {
  // An app type that isn't known gets the web app's caption.
  if (kind === 'app') return (kindNamed(appType) ?? APP_TYPE_META.web).caption;
  return SHARED[ref ?? ''] ?? 'Part of this project’s shared setup.';
}
