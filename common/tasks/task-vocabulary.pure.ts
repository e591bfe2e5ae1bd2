import { appTypeMeta, resolveAppTypeKey } from '@/common/apps/app-types.pure';
import { titleCase } from '@/common/text/title-case.pure';
import type { ProjectTask, TaskTarget } from './project-task';

/** The words and marks of project tasks, the same on every page. Icons are names in the icon set. */
export interface TaskWord {
  icon: string;
  label: string;
}

export const CATEGORY_META: Readonly<Record<string, TaskWord>> = {
  data_reports: { icon: 'ChartLine', label: 'Data & reports' },
  web: { icon: 'Globe', label: 'Web' },
  mobile: { icon: 'Smartphone', label: 'Mobile' },
  service: { icon: 'Server', label: 'Service' },
  automation: { icon: 'Workflow', label: 'Automation' },
  docs: { icon: 'FileText', label: 'Docs' },
  incident: { icon: 'TriangleAlert', label: 'Incident' },
};

const INFRA: Readonly<Record<string, TaskWord>> = {
  database: { icon: 'Database', label: 'Database' },
  storage: { icon: 'HardDrive', label: 'File storage' },
  auth: { icon: 'Key', label: 'User sign-in' },
  hosting: { icon: 'Cloud', label: 'Hosting' },
  jobs: { icon: 'Clock', label: 'Background jobs' },
};

export const STATUS_LABEL: Readonly<Record<string, string>> = {
  backlog: 'Backlog',
  todo: 'To do',
  working: 'Working',
  checking: 'Checking',
  ready: 'Ready for you',
  accepted: 'Accepted',
  failed: "Didn't finish",
  archived: 'Archived',
};

const words = (id: string) => titleCase(id.replace(/[_-]+/g, ' '));
const entry = <T>(table: Readonly<Record<string, T>>, key: string | null | undefined): T | undefined =>
  key && Object.hasOwn(table, key) ? table[key] : undefined;

export function categoryMeta(category: string | null | undefined): TaskWord | null {
  if (!category) return null;
  return entry(CATEGORY_META, category) ?? { icon: 'Box', label: words(category) };
}

export function targetIcon({ kind, ref, appType, appFramework }: TaskTarget): string {
  if (kind === 'app')
    return resolveAppTypeKey(appType, appFramework) ? appTypeMeta(appType, appFramework).icon : 'Box';
  if (kind === 'infra') return entry(INFRA, ref)?.icon ?? 'Server';
  return kind === 'workflow' ? 'Workflow' : 'Box';
}

export function targetLabel({ kind, ref, appName }: TaskTarget): string {
  if (kind === 'app') return appName || 'App';
  if (kind === 'infra') return entry(INFRA, ref)?.label ?? words(ref || kind);
  return words(ref || kind);
}

export const subtaskProgress = ({
  subtaskTotal,
  subtaskDone,
}: Pick<ProjectTask, 'subtaskTotal' | 'subtaskDone'>) =>
  subtaskTotal > 0 ? `${subtaskDone} of ${subtaskTotal} subtasks` : null;
