import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { firstText, isRecord, parseJson, recordOf } from '@/common/daemon/json.pure';
import { storedKind } from '@/common/records/app';
import { record, text } from '@/common/records/schema';
import { readAppMarker } from '@/quarn/daemon/apps/app-workspace';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { PROJECT_MARKER } from '@/quarn/daemon/server/folder-markers';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { writeAgentDocs } from './agent-doc-files';
import type { AgentDocsContext } from './agent-docs-text.pure';
import { ensureHonoAppInstructions, ensurePythonAppInstructions } from './app-instructions';

export interface AppFolderOptions {
  projectId: string;
  webAppId: string;
  localPath: string;
  /** Saves a question to the cloud. */
  projectName?: string;
}

export interface AppFolderDocs {
  /** Files that were not there before, and contracts that were renewed. */
  written: string[];
  appType?: string;
  framework?: string;
  appName?: string;
}

/**
 * Brings what agents read in an app's folder up to date, and tells what kind of app it is. It runs before every turn
 * there: a current folder isn't written to, and nothing here ever holds a turn up.
 */
export async function ensureAgentDocsWithContext(
  upstream: UpstreamLike,
  { projectId, webAppId, localPath, projectName }: AppFolderOptions,
): Promise<AppFolderDocs> {
  try {
    if (!isFolderFor(localPath, webAppId)) return { written: [] };
    const [app, project] = await Promise.all([
      read(upstream, 'apps', webAppId),
      projectName ? undefined : read(upstream, 'projects', projectId),
    ]);
    const appName = app?.name ?? undefined;
    const stored = storedKind(app?.type);
    const appType = stored?.type ?? app?.type ?? inferApiAppType(localPath);
    const isService = appType === 'api';
    // A bare "api" is either of the two kinds of service.
    const named = app?.type === 'api' ? undefined : stored?.framework;
    const framework = app?.framework || named || (isService ? (findService(localPath) ?? 'hono') : undefined);
    const marker = readAppMarker(localPath);
    const about: AgentDocsContext = {
      appName: appName ?? firstText(marker?.appName) ?? 'This app',
      appType: appType ?? 'web',
      projectName: projectName || project?.name || firstText(marker?.projectName) || projectId.slice(0, 8),
      framework,
    };
    // What was written with the cloud's word isn't replaced by a guess while the cloud is out of reach.
    const isGuess = !app && existsSync(join(localPath, 'AGENTS.md'));
    const { written } = await writeAgentDocs(localPath, isGuess ? undefined : about);
    const kind = isService ? `api-${framework === 'fastapi' ? 'python' : 'hono'}` : (appType ?? '');
    const contracts = [
      ...(await ensurePythonAppInstructions(localPath, kind)),
      ...(await ensureHonoAppInstructions(localPath, kind)),
    ];
    return {
      written: [...written, ...contracts],
      ...(appType && { appType }),
      ...(framework && { framework }),
      ...(appName && { appName }),
    };
  } catch {
    return { written: [] };
  }
}

/**
 * The path comes from a request. A wrong one must neither leave folders all over the disk nor describe the app to whoever
 * works in the folder of its project or of another app.
 */
function isFolderFor(path: string, webAppId: string): boolean {
  if (!path || !statSync(path, { throwIfNoEntry: false })?.isDirectory()) return false;
  const owner = readAppMarker(path)?.appId;
  return owner ? owner === webAppId : !existsSync(join(path, PROJECT_MARKER));
}

export const ensureAgentDocs = async (upstream: UpstreamLike, options: AppFolderOptions): Promise<string[]> =>
  (await ensureAgentDocsWithContext(upstream, options)).written;

/** An app or a project. The framework is as it was stored: where there is none, the folder tells. */
const Described = record({ name: text(), type: text(), framework: text() });

async function read(upstream: UpstreamLike, ...path: string[]) {
  try {
    return (await upstream.call({ path: upstreamPath(...path), reads: Described })).data;
  } catch {
    return undefined;
  }
}

/** Without the cloud a service is known by the files it starts with, so that nobody builds it as a web page. */
const inferApiAppType = (localPath: string): 'api' | undefined => findService(localPath) && 'api';

function findService(folder: string): 'fastapi' | 'hono' | undefined {
  const has = (...names: string[]) => names.some((name) => existsSync(join(folder, name)));
  if (has('requirements.txt') && (has('api/index.py') || (has('main.py') && requiresFastApi(folder)))) {
    return 'fastapi';
  }
  return has('api/index.ts', 'src/index.js') && dependsOnHono(folder) ? 'hono' : undefined;
}

/** Scripts that only work on files begin with a `main.py`, too. */
function requiresFastApi(folder: string): boolean {
  try {
    return /^\s*fastapi\b/im.test(readFileSync(join(folder, 'requirements.txt'), 'utf8'));
  } catch {
    return false;
  }
}

function dependsOnHono(folder: string): boolean {
  try {
    const { dependencies } = recordOf(parseJson(readFileSync(join(folder, 'package.json'), 'utf8')));
    return isRecord(dependencies) && 'hono' in dependencies;
  } catch {
    return false;
  }
}
