import type { AppRecord } from '@/common/records/app';

/** What the cloud said last of each project's apps. While it is away or slow, what runs on this computer is reached by it. */

const KEY = 'brimlet-apps';

type LastApps = Readonly<Record<string, AppRecord[]>>;

function readAll(): LastApps {
  try {
    return (JSON.parse(localStorage.getItem(KEY) ?? '{}') as LastApps | null) ?? {};
  } catch {
    return {};
  }
}

export const recallApps = (projectId: string): AppRecord[] | null => readAll()[projectId] ?? null;

export function rememberApps(projectId: string, apps: AppRecord[]): void {
  try {
    localStorage.setItem(KEY, JSON.stringify({ ...readAll(), [projectId]: apps }));
  } catch {
    // The next start reads the cloud first.
  }
}

export function forgetApps(): void {
  localStorage.removeItem(KEY);
}
