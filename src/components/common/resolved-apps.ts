/*
 * Keeps one table of applications for the whole module, filled through the desktop bridge and read
 * without waiting. Until a load has finished, the getters give undefined.
 */
import type { ResolvedApp } from '@/common/channels/files';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** The applications of this computer, by the keys under which agents name them. */
let apps: Record<string, ResolvedApp> = {};

export async function loadResolvedApps(): Promise<void> {
  try {
    // Without a desktop bridge, or when it answers with nothing, the table from before stays.
    apps = (await desktopApi()?.localArtifactGetResolvedApps()) ?? apps;
  } catch (error) {
    console.error('[LocalArtifactUtils] Failed to load resolved apps:', error);
  }
}

export async function ensureResolvedApps(): Promise<void> {
  // An empty table counts as not loaded, so the next call asks again.
  if (Object.keys(apps).length === 0) await loadResolvedApps();
}

export function getResolvedApp(key: string): ResolvedApp | undefined {
  // Keys such as "constructor" would otherwise find what each object inherits.
  return Object.hasOwn(apps, key) ? apps[key] : undefined;
}

export const getResolvedIconDataUrl = (key: string) => getResolvedApp(key)?.iconDataUrl;
export const getResolvedIconKey = (key: string) => getResolvedApp(key)?.iconKey;
