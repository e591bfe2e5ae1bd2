import type { Dirent } from 'node:fs';
import { mkdir, readdir, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { FileTreeEntry } from '@/common/channels/files';
import type { AgentFileInfo, ProjectWorkspaceStatus } from '@/common/channels/workspace';
import { MADE_FOLDERS } from '@/common/files/made-folders.pure';
import { atHome, workspaceRoot } from '@/system/home-paths';
import { isInside, resolveInside, safeLeafName } from '@/system/safe-path';
import { createWholeFile, writeWholeFile } from '@/system/whole-file';
import { AGENT_FILES, type AgentFileKind, GUIDE, readTemplate, type TemplateSet } from './templates';

export const OUTSIDE_WORKSPACE = 'Access denied: path must be within the Brimlet workspace';

const ROOT_FOLDERS = [
  'projects',
  'skills/installed',
  'skills/custom',
  'downloads',
  'screenshots',
  'memory',
  'sandbox',
  'cache',
  'logs',
  '.brimlet/credentials/services',
];
const PROJECT_FOLDERS = ['workspace', 'cronjobs', 'goals', 'outputs', 'memory', 'agents'];
const ENV_FILES = ['.env', '.env.local'];

/** The folder that a project has in the local workspace. */
export const workspaceProjectFolder = (projectId: string) =>
  below(join(workspaceRoot(), 'projects'), projectId);

/** A folder named by an id. Anything but a plain name would lead elsewhere. */
export function below(folder: string, id: string): string {
  if (id === '' || safeLeafName(id) !== id) throw new Error(OUTSIDE_WORKSPACE);
  return join(folder, id);
}

/** Whether agents can work there yet. Creates nothing. */
export async function checkProjectExists(projectId: string): Promise<ProjectWorkspaceStatus> {
  const path = workspaceProjectFolder(projectId);
  const files = await describeFiles(path, 'project');
  const coreFilesCount = files.filter(({ exists }) => exists).length;
  const hasDirectories = Boolean((await statOf(path))?.isDirectory());
  return { exists: coreFilesCount > 0, path, hasDirectories, coreFilesCount, totalCoreFiles: files.length };
}

export async function initialize(): Promise<void> {
  await makeFolders(workspaceRoot(), ROOT_FOLDERS);
  console.log('[Workspace] Initialized workspace at', workspaceRoot());
}

export async function initializeProject(projectId: string): Promise<string> {
  const folder = workspaceProjectFolder(projectId);
  await makeFolders(folder, PROJECT_FOLDERS);
  if (await createFromTemplate(folder, 'project', GUIDE)) {
    console.log('[Workspace] Initialized project at', folder);
  }
  return folder;
}

/** All that a project's agents need to begin. What is there already stays as it is. */
export async function bootstrapProject(projectId: string): Promise<void> {
  await initialize();
  const folder = await initializeProject(projectId);
  for (const { filename } of AGENT_FILES.project) await createFromTemplate(folder, 'project', filename);
  for (const name of ENV_FILES) {
    await createWholeFile(join(folder, name), `# ${name} — Project environment variables\n`, { mode: 0o600 });
  }
  console.log('[Workspace] Bootstrapped project:', projectId);
}

/** The files of the project's own agent. Missing ones are made, so that each can be opened and edited. */
export async function listAgentFiles(projectId: string): Promise<AgentFileInfo[]> {
  const folder = await initializeProject(projectId);
  const { exists } = await checkProjectExists(projectId);
  for (const { filename } of AGENT_FILES.project) {
    // Its own last line asks for it to be deleted: back again, it would begin the first run anew.
    if (exists && filename === 'BOOTSTRAP.md') continue;
    await createFromTemplate(folder, 'project', filename).catch((error) =>
      console.error('[Workspace] Failed to auto-create', filename, error),
    );
  }
  return describeFiles(folder, 'project');
}

export const readAgentFile = async (projectId: string, filename: string): Promise<string> =>
  readFileOf(workspaceProjectFolder(projectId), 'project', filename);

export async function writeAgentFile(projectId: string, filename: string, content: string): Promise<void> {
  await writeFileOf(await initializeProject(projectId), filename, content);
}

/** The files of one agent as they are on disk, the missing ones included. */
export const describeFiles = (folder: string, set: TemplateSet): Promise<AgentFileInfo[]> =>
  Promise.all(AGENT_FILES[set].map((kind) => describeFile(folder, kind)));

async function describeFile(folder: string, kind: AgentFileKind): Promise<AgentFileInfo> {
  const path = join(folder, kind.filename);
  const entry = await statOf(path);
  return {
    ...kind,
    exists: entry !== undefined,
    size: entry?.size ?? null,
    lastModified: entry?.mtime.toISOString() ?? null,
    path,
  };
}

/** A file in an agent's folder. One that isn't there reads as its template, or as empty when it has none. */
export async function readFileOf(folder: string, set: TemplateSet, filename: string): Promise<string> {
  const path = await placeIn(folder, filename);
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    // Any other failure must show: whoever takes it for an empty file would write over what is there.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    const hasTemplate = AGENT_FILES[set].some((kind) => kind.filename === filename);
    return hasTemplate ? readTemplate(set, filename) : '';
  }
}

export async function writeFileOf(folder: string, filename: string, content: string): Promise<void> {
  const path = await placeIn(folder, filename);
  await mkdir(dirname(path), { recursive: true });
  // The keys that skills ask for are kept in these.
  await writeWholeFile(path, content, ENV_FILES.includes(filename) ? { mode: 0o600 } : {});
}

async function placeIn(folder: string, filename: string): Promise<string> {
  const path = await resolveInside(folder, filename);
  if (!path) throw new Error(OUTSIDE_WORKSPACE);
  return path;
}

export async function makeFolders(root: string, names: readonly string[]): Promise<void> {
  for (const name of names) await mkdir(join(root, name), { recursive: true });
}

/** Whether the file was missing and is there now. */
export async function createFromTemplate(
  folder: string,
  set: TemplateSet,
  filename: string,
  fillIn = (text: string) => text,
): Promise<boolean> {
  const path = join(folder, filename);
  return !(await statOf(path)) && createWholeFile(path, fillIn(await readTemplate(set, filename)));
}

const statOf = (path: string) => stat(path).catch(() => undefined);

const MAX_SHOWN_BYTES = 2 * 1024 * 1024;
const BINARY_TEST_CHARS = 8_192;

/** A file of the workspace to look at. One that can't be shown says why. */
export async function readFileContent(path: string): Promise<string> {
  const file = await placeIn(workspaceRoot(), atHome(path));
  const { size } = await stat(file);
  if (size > MAX_SHOWN_BYTES) {
    return `// File too large to display (${(size / 1024 / 1024).toFixed(1)} MB)`;
  }
  const text = await readFile(file, 'utf8');
  return text.slice(0, BINARY_TEST_CHARS).includes('\0') ? '// Binary file — cannot display' : text;
}

/** Names that nobody looks for, whether of a folder or a file. */
const isListed = (name: string) =>
  name.startsWith('.') ? name === '.env' || name === '.env.local' : !MADE_FOLDERS.has(name);

const byPath = new Intl.Collator().compare;

/** What lies in a folder, and nothing where there is none. One that can't be read isn't an empty one. */
export async function agentFilesIn(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** All that lies below a folder of the workspace as one list, folders first. A missing folder holds nothing. */
export async function listDirectoryFiles(path: string): Promise<FileTreeEntry[]> {
  const folder = resolve(atHome(path));
  if (!isInside(workspaceRoot(), folder)) throw new Error(OUTSIDE_WORKSPACE);
  const found: FileTreeEntry[] = [];
  const workspace = await realpath(workspaceRoot()).catch(() => workspaceRoot());
  await collect(folder, '', { workspace, above: [] }, found).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
  });
  return found.sort(
    (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || byPath(a.relativePath, b.relativePath),
  );
}

/** Where folders really lie: the workspace, and those on the way here. Links are followed, but not out or round in circles. */
interface Places {
  workspace: string;
  above: readonly string[];
}

async function collect(
  root: string,
  at: string,
  { workspace, above }: Places,
  found: FileTreeEntry[],
): Promise<void> {
  const place = await realpath(join(root, at));
  if (above.includes(place) || !isInside(workspace, place)) return;
  for (const name of (await readdir(place)).filter(isListed)) {
    const relativePath = at ? `${at}/${name}` : name;
    const entry = await stat(join(root, relativePath)).catch(() => undefined);
    if (!entry) continue;
    const isDirectory = entry.isDirectory();
    found.push({ relativePath, name, isDirectory, size: isDirectory ? null : entry.size });
    if (isDirectory)
      await collect(root, relativePath, { workspace, above: [...above, place] }, found).catch(() => {});
  }
}
