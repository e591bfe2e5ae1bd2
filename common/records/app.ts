import { type AppRecordType, kindNamed } from '@/common/apps/app-kinds';
import {
  anything,
  either,
  id,
  listOf,
  maybe,
  optionalText,
  type Read,
  record,
  shaped,
  text,
  textOr,
  texts,
} from './schema';

const STATUS_WORDS: Readonly<Record<string, readonly string[]>> = {
  live: ['live', 'ready', 'deployed', 'success'],
  // "Active" says that the app exists, not that it was ever deployed.
  not_deployed: ['', 'active', 'not_deployed', 'not-deployed', 'none', 'draft'],
  building: ['building', 'deploying', 'queued', 'in_progress', 'pending'],
  error: ['error', 'failed', 'crashed'],
};

const PreviewRow = record({
  kind: textOr('none'),
  url: optionalText(),
  screenshotUrl: optionalText(),
  status: optionalText(),
  meta: anything(),
});

/** What an app without a name is called. */
export const UNNAMED_APP = 'Untitled app';

const AppRow = record({
  id: id(),
  projectId: text(),
  organizationId: optionalText(),
  name: textOr(UNNAMED_APP),
  description: optionalText(),
  /** As it was stored, perhaps with an older word. */
  type: text(),
  framework: text(),
  isPrimary: anything(),
  deployable: anything(),
  deploymentStatus: text(),
  status: text(),
  previewUrl: optionalText(),
  productionUrl: optionalText(),
  previewDeploymentUrl: optionalText(),
  productionDeploymentUrl: optionalText(),
  screenshotUrl: optionalText(),
  builderUrl: optionalText(),
  preview: maybe(PreviewRow),
  createdAt: text(),
  updatedAt: text(),
});
type AppRow = Read<typeof AppRow>;

/** An app of a project as every screen reads it, whatever spelling and older words the cloud's row has. */
export const AppRecord = shaped(AppRow, (row) => {
  const type = normalizeType(row.type);
  const status = normalizeStatus(row.deploymentStatus ?? row.status);
  const { description, previewUrl, productionUrl, previewDeploymentUrl, productionDeploymentUrl } = row;
  const { screenshotUrl, builderUrl } = row;
  const asStored: AsStored = {
    description,
    previewUrl,
    productionUrl,
    previewDeploymentUrl,
    productionDeploymentUrl,
    screenshotUrl,
    builderUrl,
  };
  return {
    id: row.id,
    projectId: row.projectId,
    organizationId: row.organizationId,
    name: row.name,
    type,
    framework: (row.framework ?? storedKind(row.type)?.framework) || undefined,
    isPrimary: Boolean(row.isPrimary),
    /** Only when the cloud says so, exactly as it does. */
    ...('deployable' in row && { deployable: row.deployable }),
    /**
     * Of its last deployment: `not_deployed`, `building`, `previewed` (on the test site only), `live`, `published` (where
     * nobody can open it), `error`, or a word of its own type.
     */
    status: status === 'live' ? liveStatus(row) : status,
    ...asStored,
    preview: previewOf(row, type, status),
    updatedAt: row.updatedAt,
    createdAt: row.createdAt,
  };
});

export type AppRecord = Read<typeof AppRecord>;

/** An app that is to be made. */
export interface AppWish {
  type: string;
  name: string;
  framework?: string;
  manifestId?: string;
  manifestVariant?: string;
}

/** What is left of a deleted app because it could not be removed. */
export const DeletedApp = record({ leaked: texts() });
export type DeletedApp = Read<typeof DeletedApp>;

/** The apps of a project. The list came in two shapes over time. */
export const AppList = either(
  listOf(AppRecord),
  shaped(record({ apps: listOf(AppRecord) }), ({ apps }) => apps),
);

/** What may be missing. */
type AsStored = Pick<
  AppRow,
  | 'description'
  | 'previewUrl'
  | 'productionUrl'
  | 'previewDeploymentUrl'
  | 'productionDeploymentUrl'
  | 'screenshotUrl'
  | 'builderUrl'
>;

/** The cloud says "live" of whatever was built. What only the test site shows is not live for customers. */
function liveStatus(urls: AppRow): string {
  if (urls.productionUrl || urls.productionDeploymentUrl) return 'live';
  if (urls.previewUrl || urls.previewDeploymentUrl) return 'previewed';
  return 'published';
}

/** An older word of the cloud's. */
const PYTHON = 'python';
/** The kind that the cloud's word for an app means. */
export const storedKind = (type: string | null | undefined) =>
  kindNamed(type === PYTHON ? 'api-python' : (type ?? undefined));

/** A type that nobody knows is shown as a web app. */
const normalizeType = (stored: string | null) =>
  (storedKind(stored?.toLowerCase())?.type ?? 'web') as AppRecordType;

function normalizeStatus(stored: string | null): string {
  const word = (stored ?? '').toLowerCase();
  const known = Object.entries(STATUS_WORDS).find(([, words]) => words.includes(word));
  return known?.[0] ?? word.replaceAll('-', '_');
}

interface AppPreview {
  kind: string;
  url?: string;
  screenshotUrl?: string;
  status: string;
  meta?: unknown;
}

function previewOf(row: AppRow, type: AppRecordType, status: string): AppPreview {
  const { preview: stored, screenshotUrl } = row;
  if (stored) {
    const { kind, url, meta } = stored;
    const own = stored.status ? normalizeStatus(stored.status) : status;
    return { kind, url, screenshotUrl: stored.screenshotUrl, status: own, meta };
  }
  // Never the address of the live app: a preview is what comes before it.
  const address = row.previewUrl || row.previewDeploymentUrl;
  if (type === 'web' && screenshotUrl) return { kind: 'screenshot', screenshotUrl, status };
  if (type === 'web' && address) return { kind: 'url', url: address, status };
  return { kind: kindNamed(type)?.preview ?? 'none', status };
}
