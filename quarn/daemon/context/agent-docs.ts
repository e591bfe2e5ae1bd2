import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { UpstreamLike } from '@/quarn/daemon/server/upstream';
import { writeAgentDocs } from './agent-doc-files';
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
    // The path comes from a request: a wrong one must not leave folders all over the disk.
    if (!localPath || !statSync(localPath, { throwIfNoEntry: false })?.isDirectory()) return { written: [] };
    const [app, project] = await Promise.all([
      read(upstream, 'apps', webAppId),
      projectName ? undefined : read(upstream, 'projects', projectId),
    ]);
    const appName = textOf(app?.name);
    const appType = textOf(app?.type) ?? inferApiAppType(localPath);
    const isService = appType === 'api';
    const framework = textOf(app?.framework) ?? (isService ? (findService(localPath) ?? 'hono') : undefined);
    const { written } = await writeAgentDocs(localPath, {
      appName: appName ?? 'This app',
      appType: appType ?? 'web',
      projectName: projectName || textOf(project?.name) || projectId.slice(0, 8),
      framework,
    });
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

export const ensureAgentDocs = async (upstream: UpstreamLike, options: AppFolderOptions): Promise<string[]> =>
  (await ensureAgentDocsWithContext(upstream, options)).written;

async function read(upstream: UpstreamLike, ...path: string[]): Promise<Record<string, unknown> | undefined> {
  try {
    const { ok, data } = await upstream.call({ path: upstreamPath(...path) });
    return ok && isRecord(data) ? data : undefined;
  } catch {
    return undefined;
  }
}

/** Without the cloud a service is known by the files it starts with, so that nobody builds it as a web page. */
export const inferApiAppType = (localPath: string): 'api' | undefined => findService(localPath) && 'api';

function findService(folder: string): 'fastapi' | 'hono' | undefined {
  const has = (...names: string[]) => names.some((name) => existsSync(join(folder, name)));
  if (has('requirements.txt') && has('api/index.py', 'main.py')) return 'fastapi';
  return has('api/index.ts', 'src/index.js') && dependsOnHono(folder) ? 'hono' : undefined;
}

function dependsOnHono(folder: string): boolean {
  try {
    const { dependencies } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    return isRecord(dependencies) && 'hono' in dependencies;
  } catch {
    return false;
  }
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value.trim() : undefined);
