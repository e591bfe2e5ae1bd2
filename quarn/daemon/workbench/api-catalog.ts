/*
 * Gathers, for the API services of a project, the operations they describe in OpenAPI form and the
 * names of local variables that fit their credentials. readApiCatalog lists the apps and runs
 * catalogFor on the chosen ones at the same time; findDocument then tries its places in turn until
 * one gives a document. A service without one stays in the result with a note, while a failed
 * listing is handed back as it came.
 */
import type { ApiCatalogService, ApiEnvironments, ApiOperation } from '@/common/apps/api-calls';
import { kindNamed } from '@/common/apps/app-kinds';
import { parseJson } from '@/common/daemon/json.pure';
import { AppList, type AppRecord, UNNAMED_APP } from '@/common/records/app';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import { readAppEnv } from '@/quarn/daemon/apps/env-file';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { readHttp } from '@/system/http-read';
import { readAppFile } from './app-file';
import { deploymentUrlsFor } from './deployment-environments';
import { AUTH_ENV_KEYS, envKeyForAuth, operationsFromOpenApi, overviewFromOpenApi } from './openapi-catalog';

/** What each service of a project offers, from the description that the service itself gives. */

const SPEC_FILES = ['openapi.json', 'api/openapi.json', 'docs/openapi.json', '.brimlet/openapi.json'];
const MAX_SPEC_BYTES = 2 * 1024 * 1024;
const TIMEOUT_MS = 5_000;

export type CatalogEnvironment = 'local' | 'preview' | 'live';

export async function readApiCatalog(
  upstream: UpstreamLike,
  projectId: string,
  { appId, environment }: { appId?: string; environment?: CatalogEnvironment },
): Promise<UpstreamResult<ApiCatalogService[]>> {
  const listed = await upstream.call({ path: '/apps', query: { project: projectId }, reads: AppList });
  if (!listed.ok) return listed;
  // Without an appId no app is ruled out by its id; an appId that matches nothing gives an empty
  // list, not an error.
  const services = listed.data.filter(({ id, type }) => (!appId || id === appId) && kindNamed(type)?.isApi);
  // Promise.all keeps the order of services, but a single rejection rejects the whole catalogue.
  const data = await Promise.all(services.map((app) => catalogFor(upstream, app, environment)));
  return { ok: true, status: 200, data };
}

interface Found {
  document?: unknown;
  source: string | null;
  note?: string;
}

async function catalogFor(
  upstream: UpstreamLike,
  app: AppRecord,
  environment?: CatalogEnvironment,
): Promise<ApiCatalogService> {
  const folder = await resolveAppFolder({ upstream }, app.id);
  const { document, source, note } = await findDocument(app, folder, environment);
  const { title, description, tags } = overviewFromOpenApi(document);
  const operations = operationsFromOpenApi(document);
  return {
    appId: app.id,
    appName: app.name === UNNAMED_APP ? (title ?? 'Untitled API') : app.name,
    appType: app.type,
    ...(app.framework && { framework: app.framework }),
    description,
    tags,
    source,
    operations,
    note: note ?? null,
    credentials: folder ? credentialsFor(operations, folder) : {},
  };
}

/** The running service comes first: its description is what callers get now. */
async function findDocument(
  app: AppRecord,
  folder: string | undefined,
  environment?: CatalogEnvironment,
): Promise<Found> {
  // With no environment given the search starts here and goes on to the deployed ones; local ends
  // in this block, found or not.
  if (!environment || environment === 'local') {
    const server = await getLiveDevServer(app.id);
    // The file is read only when there is no live server or its answer is unusable.
    const found = (server && (await fetchOpenApi(server.url))) ?? (folder && (await readSpecFile(folder)));
    if (found) return found;
    if (environment)
      return {
        source: null,
        note: folder
          ? 'No local openapi.json was found and the local server did not answer /openapi.json.'
          : 'The app code is not on this computer.',
      };
  }
  const deployed = deploymentUrlsFor(app);
  const bases = PLACES[environment ?? 'any'].flatMap((place) => deployed[place] ?? []);
  // Asked one after the other, so with no environment given preview wins over production.
  for (const base of bases) {
    const found = await fetchOpenApi(base);
    if (found) return found;
  }
  // Names the first address asked even though it gave nothing, so a source doesn't prove that a
  // document was read.
  const source = bases[0] ? openApiUrl(bases[0]) : null;
  if (environment) {
    // Only preview and live get this far, each with exactly one place; live is called production
    // in the note.
    const [place] = PLACES[environment];
    const note = source
      ? `The ${place} environment did not answer /openapi.json.`
      : `No ${place} URL is available yet.`;
    return { source, note };
  }
  return {
    source,
    note: folder
      ? 'No openapi.json was found and no running environment answered /openapi.json.'
      : 'The app code is not on this computer and no deployed environment exposed OpenAPI.',
  };
}

const PLACES: Record<CatalogEnvironment | 'any', readonly (keyof Omit<ApiEnvironments, 'local'>)[]> = {
  any: ['preview', 'production'],
  local: [],
  preview: ['preview'],
  live: ['production'],
};

/**
 * Without the replace, a base that ends in a slash would give two before openapi.json.
 */
const openApiUrl = (base: string) => `${base.replace(/\/$/, '')}/openapi.json`;

async function fetchOpenApi(base: string): Promise<Found | undefined> {
  const source = openApiUrl(base);
  const answer = await readHttp(source, {
    headers: { accept: 'application/json' },
    redirect: 'manual',
    timeoutMs: TIMEOUT_MS,
    maxChars: MAX_SPEC_BYTES,
  });
  // With redirects left to the caller, a 3xx status fails this range check. A truncated answer is
  // only a piece of the JSON, so it is refused before parsing.
  if (!answer.answered || answer.truncated || answer.status < 200 || answer.status > 299) return undefined;
  // null becomes undefined here, so it counts as no document and the search goes on.
  const document = parseJson(answer.body) ?? undefined;
  return document === undefined ? undefined : { document, source };
}

async function readSpecFile(folder: string): Promise<Found | undefined> {
  // The order decides: the first file that gives a document wins, and the later ones aren't read.
  for (const name of SPEC_FILES) {
    const text = await readAppFile(folder, name, MAX_SPEC_BYTES);
    const document = text === undefined ? undefined : parseJson(text);
    if (document !== undefined) return { document, source: `${folder}/${name}` };
  }
  return undefined;
}

/** Which variables of this computer hold what the service asks for. */
function credentialsFor(
  operations: readonly ApiOperation[],
  folder: string,
): ApiCatalogService['credentials'] {
  // Trimmed, so a value of spaces alone counts as unset below; for a key that stands twice the
  // later value holds.
  const env = new Map(readAppEnv(folder).map(({ key, value }) => [key, value.trim()]));
  // One entry per scheme, however many operations use it; the auth seen last replaces earlier
  // ones.
  const schemes = new Map(operations.flatMap(({ auth }) => auth).map((auth) => [auth.scheme, auth]));
  return Object.fromEntries(
    [...schemes].flatMap(([scheme, auth]) => {
      const envKey = envKeyForAuth(auth, [...env.keys()], AUTH_ENV_KEYS);
      // A variable that is defined but empty doesn't count. The value is only tested here; what
      // goes out is its name.
      return envKey && env.get(envKey) ? [[scheme, { envKey }]] : [];
    }),
  );
}
