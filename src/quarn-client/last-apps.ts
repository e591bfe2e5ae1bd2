import { AppRecord } from '@/common/records/app';
import { dictionary, listOf, withDefault } from '@/common/records/schema';
import { jsonOf, keepInBrowser, recall } from './remembered';

/** What the cloud said last of each project's apps. While it is away or slow, what runs on this computer is reached by it. */

const KEY = 'brimlet-apps';

const LastApps = withDefault(dictionary(listOf(AppRecord)), {});

const readAll = () => recall(KEY, jsonOf(LastApps));

export const recallApps = (projectId: string): AppRecord[] | null => readAll()[projectId] ?? null;

export const rememberLastApps = (projectId: string, apps: AppRecord[]) =>
  keepInBrowser(KEY, { ...readAll(), [projectId]: apps });

export const forgetApps = () => keepInBrowser(KEY, null);
