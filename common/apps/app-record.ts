import { isRecord, textOf } from '@/common/daemon/json.pure';
import { type AppRecordType, kindNamed } from './app-kinds';

/** An app of a project as every screen reads it, whatever spelling and older words the cloud's row has. */
export interface AppRecord {
  id: string;
  projectId: string | null;
  name: string;
  description?: string;
  type: AppRecordType;
  framework?: string;
  isPrimary: boolean;
  /** Only when the cloud says so, exactly as it does. */
  deployable?: unknown;
  /**
   * Of its last deployment: `not_deployed`, `building`, `previewed` (on the test site only), `live`, `published` (where
   * nobody can open it), `error`, or a word of its own type.
   */
  status: string;
  previewUrl?: string;
  productionUrl?: string;
  previewDeploymentUrl?: string;
  productionDeploymentUrl?: string;
  screenshotUrl?: string;
  builderUrl?: string;
  preview: AppPreview;
  updatedAt: string | null;
  createdAt: string | null;
}

interface AppPreview {
  kind: string;
  url?: string;
  screenshotUrl?: string;
  status: string;
  meta?: unknown;
}

const STATUS_WORDS: Readonly<Record<string, readonly string[]>> = {
  live: ['live', 'ready', 'deployed', 'success'],
  // "Active" says that the app exists, not that it was ever deployed.
  not_deployed: ['', 'active', 'not_deployed', 'not-deployed', 'none', 'draft'],
  building: ['building', 'deploying', 'queued', 'in_progress', 'pending'],
  error: ['error', 'failed', 'crashed'],
};

type Row = Record<string, unknown>;

/** The cloud answers a list of apps or `{apps}`; nothing for anything else. */
export function appRowsIn(data: unknown): Row[] | undefined {
  const rows = isRecord(data) ? data.apps : data;
  return Array.isArray(rows) ? rows.filter(isRecord) : undefined;
}

export function readAppRecord(value: unknown): AppRecord {
  const row = isRecord(value) ? value : {};
  const storedType = textOf(row.type);
  const type = normalizeType(storedType);
  const status = normalizeStatus(pick(row, 'deployment_status', 'deploymentStatus', 'status'));
  const urls = {
    previewUrl: url(row, 'previewUrl'),
    productionUrl: url(row, 'productionUrl'),
    previewDeploymentUrl: url(row, 'previewDeploymentUrl'),
    productionDeploymentUrl: url(row, 'productionDeploymentUrl'),
    screenshotUrl: url(row, 'screenshotUrl'),
    builderUrl: url(row, 'builderUrl'),
  };
  return {
    id: textOf(row.id) ?? '',
    projectId: textOf(pick(row, 'projectId', 'project_id')) ?? null,
    name: textOf(row.name) ?? 'Untitled app',
    description: textOf(row.description),
    type,
    framework: textOf(row.framework) ?? frameworkOf(storedType),
    isPrimary: Boolean(pick(row, 'isPrimary', 'is_primary')),
    ...('deployable' in row && { deployable: row.deployable }),
    status: status === 'live' ? liveStatus(type, urls) : status,
    ...urls,
    preview: previewOf(row.preview, type, status, urls),
    updatedAt: textOf(pick(row, 'updatedAt', 'updated_at')) ?? null,
    createdAt: textOf(pick(row, 'createdAt', 'created_at')) ?? null,
  };
}

/** The cloud says "live" of whatever was built. What only the test site shows is not live for customers. */
function liveStatus(type: AppRecordType, urls: Partial<AppRecord>): string {
  if (urls.productionUrl || urls.productionDeploymentUrl) return 'live';
  if (urls.previewUrl || urls.previewDeploymentUrl) return 'previewed';
  // Its people get it in another way, and have nothing of it yet.
  return kindNamed(type)?.reachedUnder ? 'published' : 'live';
}

/** An older word of the cloud's. */
const PYTHON = 'python';
const storedKind = (type: string | undefined) => kindNamed(type === PYTHON ? 'api-python' : type);

/** A type that nobody knows is shown as a web app. */
const normalizeType = (stored: string | undefined) =>
  (storedKind(stored?.toLowerCase())?.type ?? 'web') as AppRecordType;

const frameworkOf = (stored: string | undefined) => storedKind(stored)?.framework || undefined;

/** Whether a stored app answers requests. */
export const isStoredApi = (type: unknown): boolean =>
  typeof type === 'string' && (storedKind(type)?.isApi ?? false);

function normalizeStatus(value: unknown): string {
  const word = typeof value === 'string' ? value.toLowerCase() : '';
  const known = Object.entries(STATUS_WORDS).find(([, words]) => words.includes(word));
  return known?.[0] ?? word.replaceAll('-', '_');
}

function previewOf(
  stored: unknown,
  type: AppRecordType,
  status: string,
  urls: Pick<AppRecord, 'previewUrl' | 'previewDeploymentUrl' | 'screenshotUrl'>,
): AppPreview {
  if (isRecord(stored)) {
    return {
      kind: textOf(stored.kind) ?? 'none',
      url: textOf(stored.url),
      screenshotUrl: url(stored, 'screenshotUrl'),
      status: textOf(stored.status) ? normalizeStatus(stored.status) : status,
      meta: stored.meta,
    };
  }
  // Never the address of the live app: a preview is what comes before it.
  const address = urls.previewUrl ?? urls.previewDeploymentUrl;
  if (type === 'web' && urls.screenshotUrl) {
    return { kind: 'screenshot', screenshotUrl: urls.screenshotUrl, status };
  }
  if (type === 'web' && address) return { kind: 'url', url: address, status };
  return { kind: kindNamed(type)?.preview ?? 'none', status };
}

const snake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
const url = (row: Row, name: string) => textOf(pick(row, name, snake(name)));

/** The first of the fields that holds anything. */
const pick = (row: Row, ...names: string[]) =>
  names.map((name) => row[name]).find((value) => value !== undefined && value !== null && value !== '');
