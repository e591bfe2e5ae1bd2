import type { TaskTarget } from '@/common/tasks/project-task';

const SERVICE = 'A service, not a screen. What it does shows up in its log and its checks.';
const APPS: Readonly<Record<string, string>> = {
  mobile: 'Mobile app — tap through it here, or send a test build to your phone.',
  'ai-agent': 'An agent has nothing to look at. Its work shows up as the conversation it has.',
  api: SERVICE,
  'api-hono': SERVICE,
  cron: 'A job that runs on a schedule. Here is when it next fires, and a button to run it now.',
  worker: 'Background work, triggered rather than visited. Run it once here to see what it does.',
};
const SHARED: Readonly<Record<string, string>> = {
  database: 'Your project’s data. Changes here are reviewed before they run.',
  storage: 'Files your apps keep — uploads, exports, generated documents.',
  auth: 'How your customers sign in.',
  hosting: 'Where your apps run and how people reach them.',
  jobs: 'Work that happens on a schedule, without anyone clicking.',
};

/** A line about what a task changes. */
export function captionFor({ kind, appType, ref }: Pick<TaskTarget, 'kind' | 'appType' | 'ref'>): string {
  if (kind === 'app') return APPS[appType ?? ''] ?? 'Live preview of the app this task changes.';
  return SHARED[ref ?? ''] ?? 'Part of this project’s shared setup.';
}
