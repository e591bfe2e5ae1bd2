import type { AppRecord } from '@/common/records/app';
import { anyRecord } from '@/common/records/schema';
import { jsonOf, recall, remember } from './remembered';

/** What the cloud said last of each project's apps. While it is away or slow, what runs on this computer is reached by it. */

const KEY = 'brimlet-apps';

type LastApps = Readonly<Record<string, AppRecord[]>>;

const readAll = () => (recall(KEY, jsonOf(anyRecord())) ?? {}) as LastApps;

export const recallApps = (projectId: string): AppRecord[] | null => readAll()[projectId] ?? null;

export const rememberApps = (projectId: string, apps: AppRecord[]) =>
  remember(KEY, { ...readAll(), [projectId]: apps });

export const forgetApps = () => remember(KEY, null);
