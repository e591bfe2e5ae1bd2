import { readTime, type TimeValue } from '@/common/text/relative-time.pure';

/** Three colours of one hue: a mark, the ground behind it, the line around it. */
export interface AppAccent {
  accent: string;
  tint: string;
  edge: string;
}

export interface AppTypeMeta {
  /** Name in the icon set. */
  icon: string;
  label: string;
  /** Can be put online today. */
  live: boolean;
  accent: AppAccent;
}

function accent(color: string, tint = 12, edge = 34): AppAccent {
  const mix = (percent: number) => `color-mix(in oklab, ${color} ${percent}%, transparent)`;
  return { accent: color, tint: mix(tint), edge: mix(edge) };
}

const SERVICE: AppAccent = {
  accent: 'var(--bm-app-service-accent)',
  tint: 'var(--bm-app-service-tint)',
  edge: 'var(--bm-app-service-edge)',
};
const BACKGROUND = accent('oklch(0.66 0.15 70)', 14, 36);
const BACKEND: AppTypeMeta = { icon: 'Server', label: 'Backend service', live: false, accent: SERVICE };

/** Every kind of app a project can hold, as the pages name and draw it. */
export const APP_TYPE_META = {
  web: { icon: 'AppWindow', label: 'Web app', live: true, accent: accent('oklch(0.58 0.17 254)') },
  'api-hono': BACKEND,
  api: BACKEND,
  'ai-agent': { icon: 'Bot', label: 'AI Agent', live: false, accent: accent('oklch(0.58 0.19 300)') },
  worker: { icon: 'Cpu', label: 'Background job', live: false, accent: BACKGROUND },
  cron: { icon: 'Clock', label: 'Scheduled job', live: false, accent: accent('oklch(0.62 0.15 150)') },
  mobile: { icon: 'Smartphone', label: 'Mobile app', live: false, accent: accent('oklch(0.60 0.18 15)') },
  'api-python': {
    icon: 'ChartColumn',
    label: 'Analysis',
    live: false,
    accent: accent('oklch(0.60 0.13 195)'),
  },
  'python-script-flow': {
    icon: 'ChartColumn',
    label: 'Python script flow',
    live: false,
    accent: BACKGROUND,
  },
  desktop: { icon: 'Monitor', label: 'Desktop app', live: false, accent: accent('oklch(0.55 0.04 265)') },
} satisfies Record<string, AppTypeMeta>;

export type AppTypeKey = keyof typeof APP_TYPE_META;

const SERVICE_BLURB = 'The engine behind your apps. No screen; other apps call it for data.';

/** What each kind is for, to someone who doesn't build software. */
export const APP_TYPE_BLURB: Record<AppTypeKey, string> = {
  web: 'A website people open in a browser — on a phone or a laptop.',
  'api-hono': SERVICE_BLURB,
  api: SERVICE_BLURB,
  'ai-agent': 'An assistant that answers questions or does a job on request.',
  worker: 'Work that runs in the background — imports, exports, long jobs.',
  cron: 'Something that runs on a schedule, like a nightly report.',
  mobile: 'An app people install on their phone from the App Store or Play.',
  'api-python': 'A data and reporting API that other apps can call.',
  'python-script-flow': 'Run Python scripts in sequence with files and values chosen at run time.',
  desktop: 'A program installed on a computer rather than opened in a browser.',
};

/** Records name a kind by type and framework; every table here is keyed by what this gives. */
export function resolveAppTypeKey(type?: string | null, framework?: string | null): AppTypeKey | null {
  if (type === 'api' && framework === 'fastapi') return 'api-python';
  return type && Object.hasOwn(APP_TYPE_META, type) ? (type as AppTypeKey) : null;
}

export function appTypeMeta(type?: string | null, framework?: string | null): AppTypeMeta {
  return APP_TYPE_META[resolveAppTypeKey(type, framework) ?? 'web'];
}

export function appServesAPage(type?: string | null): boolean {
  return type === 'web' || type === 'mobile';
}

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
  return app.previewUrl || app.previewDeploymentUrl || live || undefined;
}

/** The primary app first, then what changed last. */
export function sortApps<T extends { isPrimary?: boolean | null; updatedAt?: TimeValue }>(
  apps: readonly T[],
): T[] {
  const changed = (app: T) => readTime(app.updatedAt) || 0;
  return apps.toSorted(
    (a, b) => Number(Boolean(b.isPrimary)) - Number(Boolean(a.isPrimary)) || changed(b) - changed(a),
  );
}

export interface StatusBadge {
  label: string;
  tone: 'success' | 'warning' | 'danger' | 'neutral';
}

const BADGES: Record<string, StatusBadge> = {
  live: { label: 'Live', tone: 'success' },
  previewed: { label: 'On the test site', tone: 'neutral' },
  running: { label: 'Running', tone: 'success' },
  building: { label: 'Building', tone: 'warning' },
  scheduled: { label: 'Scheduled', tone: 'warning' },
  error: { label: 'Error', tone: 'danger' },
  not_deployed: { label: 'Not deployed', tone: 'neutral' },
};

export function statusBadge(status?: string | null): StatusBadge {
  if (!status) return { label: 'Unknown', tone: 'neutral' };
  if (Object.hasOwn(BADGES, status)) return BADGES[status]!;
  const label = status.replaceAll('_', ' ').replace(/(^|\s)\S/g, (start) => start.toUpperCase());
  return { label, tone: 'neutral' };
}
