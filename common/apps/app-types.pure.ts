/*
 * Turns the loose type, framework, addresses and status of an app's record into what pages show.
 * Type and framework are first resolved to a key of `APP_TYPE_META`, from which the kind's details
 * are read. Missing or unknown values end in a fallback, not an error.
 */
import { readTime, type TimeValue } from '@/common/text/relative-time.pure';
import { APP_TYPE_META, type AppKind, type AppTypeKey, kindNamed } from './app-kinds';

/** Records name a kind by type and framework; every table here is keyed by what this gives. */
export function resolveAppTypeKey(type?: string | null, framework?: string | null): AppTypeKey | null {
  // Has to come first: `api` is itself a key, so a FastAPI app would otherwise be shown as a
  // backend service.
  if (type === 'api' && framework === 'fastapi') return 'api-python';
  return kindNamed(type) ? (type as AppTypeKey) : null;
}

export function appTypeMeta(type?: string | null, framework?: string | null): AppKind {
  return APP_TYPE_META[resolveAppTypeKey(type, framework) ?? 'web'];
}

/**
 * An unknown type gives false here, though `appTypeMeta` treats it as a web app.
 */
export const appServesAPage = (type?: string | null): boolean => kindNamed(type)?.isPage ?? false;

interface AppAddresses {
  productionUrl?: string | null;
  productionDeploymentUrl?: string | null;
  previewUrl?: string | null;
  previewDeploymentUrl?: string | null;
  preview?: { kind?: string; url?: string | null } | null;
}

/** The address under which an app can be shown in a frame. */
export function resolveAppIframeUrl(
  app: AppAddresses | null | undefined,
  target: 'preview' | 'production' = 'preview',
): string | undefined {
  if (!app) return undefined;
  if (target === 'production') return app.productionUrl || app.productionDeploymentUrl || undefined;
  const live = app.preview?.kind === 'url' ? app.preview.url : undefined;
  // `||` rather than `??`, so that an empty address also gives way to the next.
  return app.previewUrl || app.previewDeploymentUrl || live || undefined;
}

/** The primary app first, then what changed last. */
export function sortApps<T extends { isPrimary?: boolean | null; updatedAt?: TimeValue }>(
  apps: readonly T[],
): T[] {
  // Without a readable time an app counts as 0 and comes last in its group.
  const changed = (app: T) => readTime(app.updatedAt) || 0;
  return apps.toSorted(
    (a, b) => Number(Boolean(b.isPrimary)) - Number(Boolean(a.isPrimary)) || changed(b) - changed(a),
  );
}

export interface StatusLabel {
  label: string;
  tone: 'success' | 'warning' | 'danger' | 'neutral';
}

const BADGES: Record<string, StatusLabel> = {
  live: { label: 'Live', tone: 'success' },
  previewed: { label: 'On the test site', tone: 'neutral' },
  published: { label: 'Published', tone: 'neutral' },
  running: { label: 'Running', tone: 'success' },
  building: { label: 'Building', tone: 'warning' },
  scheduled: { label: 'Scheduled', tone: 'warning' },
  error: { label: 'Error', tone: 'danger' },
  not_deployed: { label: 'Not deployed', tone: 'neutral' },
};

export function statusBadge(status?: string | null): StatusLabel {
  if (!status) return { label: 'Unknown', tone: 'neutral' };
  if (Object.hasOwn(BADGES, status)) return BADGES[status]!;
  // A status without a badge is made readable: `in_progress` becomes "In Progress".
  const label = status.replaceAll('_', ' ').replace(/(^|\s)\S/g, (start) => start.toUpperCase());
  return { label, tone: 'neutral' };
}
