import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { anyText, textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import {
  AGENT_MARKER,
  APP_MARKER,
  isProjectWorkspace,
  PROJECT_MARKER,
  readMarker,
  UNKNOWN_ORG,
} from '@/quarn/daemon/server/folder-markers';
import { isInside } from '@/system/safe-path';
import { writeWholeFileSync } from '@/system/whole-file';
import { isNamedFor, namedSegment, segment, shortId } from './folder-names.pure';
import { defaultTargetState, type FolderTargetState } from './folder-target.pure';

/**
 * Where the code of projects and apps lies on this computer: `~/brimlet/<org>/<project>/<app>`, each app a
 * repository of its own. A marker file in each folder says whose it is, so a folder that was renamed or made by
 * an older layout is found again. Nothing is ever moved.
 */

export interface Home {
  home: string;
}

export interface FolderNames {
  orgId?: string | null;
  orgName?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  appId?: string | null;
  appName?: string | null;
  agentId?: string | null;
  agentName?: string | null;
}

export interface LocalAppEntry {
  appId: string;
  appName: string | null;
  /** The app folder's own name. */
  dir: string;
  path: string;
}

export type FolderPrepareResult =
  | { ok: true; path: string; created: boolean }
  | { ok: false; path: string; reason: string; adoptable: boolean };

/** Whose a folder is: an id, `''` when something is there that names nobody, nothing when nothing is there. */
export type FolderOwner = string | undefined;

const NOTES = {
  [PROJECT_MARKER]:
    'Each subdirectory here is one Brimlet app — named for the app with its id on the end — and its own git repository.',
  [APP_MARKER]:
    "This folder holds one Brimlet app's code. Safe to delete — Brimlet will treat the folder as unfamiliar again.",
  [AGENT_MARKER]:
    "This folder holds one Brimlet agent's workspace — the Dockerfile and scripts that define the machine it runs on. Safe to delete.",
} as const;
const PROSE_APP_MARKER = "This folder holds a Brimlet app's code.\n";

const rootOf = ({ home }: Home) => join(home, 'brimlet');

// Whose a folder is

/** A marked folder is somebody's, also where its marker doesn't say whose. */
const ownerIn = (id: unknown): FolderOwner => anyText(id) ?? '';

const projectFolderOwner = (path: string): FolderOwner => {
  if (!existsSync(join(path, PROJECT_MARKER))) return contentOwner(path);
  const marker = readMarker(path, PROJECT_MARKER);
  return marker && ownerIn(marker.projectId);
};

export const appFolderOwner = (path: string): FolderOwner =>
  existsSync(join(path, APP_MARKER)) ? ownerIn(readAppMarker(path)?.appId) : contentOwner(path);

export const agentFolderOwner = (path: string): FolderOwner =>
  existsSync(path) ? ownerIn(readMarker(path, AGENT_MARKER)?.agentId) : undefined;

/** A folder without a marker: it counts as somebody's once it holds anything that isn't hidden. */
function contentOwner(path: string): FolderOwner {
  return listNames(path).some((name) => !name.startsWith('.')) ? '' : undefined;
}

export const readAppMarker = (folder: string) => readMarker(folder, APP_MARKER);

/** The folder name for an id below `parent`; two ids that begin alike never share one. */
function uniqueSegment(
  parent: string,
  id: string,
  ownerOf: (path: string) => FolderOwner,
  name?: string | null,
): string {
  const short = shortId(id);
  const whole = namedSegment(name, segment(id, 'id'));
  if (short === id.trim()) return whole;
  const preferred = namedSegment(name, short);
  const owner = ownerOf(join(parent, preferred));
  return !owner || owner === id ? preferred : whole;
}

// Projects

export function defaultProjectFolder(home: Home, names: FolderNames): string {
  const org = names.orgId ? namedSegment(names.orgName, segment(shortId(names.orgId), 'id')) : UNKNOWN_ORG;
  const parent = join(rootOf(home), org);
  return join(parent, uniqueSegment(parent, names.projectId ?? '', projectFolderOwner, names.projectName));
}

/** The folder that claims the project, at most two levels below the root. */
export function findProjectFolder(home: Home, projectId: string | null | undefined): string | undefined {
  if (!projectId) return undefined;
  for (const outer of subfolders(rootOf(home))) {
    if (claimsProject(outer, projectId)) return outer;
    const inner = subfolders(outer).find((folder) => claimsProject(folder, projectId));
    if (inner) return inner;
  }
  return undefined;
}

function claimsProject(folder: string, projectId: string): boolean {
  if (existsSync(join(folder, PROJECT_MARKER))) return projectFolderOwner(folder) === projectId;
  return isNamedFor(basename(folder), projectId) && projectFolderOwner(folder) === '';
}

/** Whether the apps of whole projects lie in a folder, or will: as the code of one app it would hold all of them. */
export function holdsProjects(home: Home, folder: string): boolean {
  const outer = subfolders(rootOf(home));
  const projects = [...outer, ...outer.flatMap(subfolders)].filter(isProjectWorkspace);
  return [rootOf(home), ...projects].some((place) => isInside(folder, place));
}

export const resolveProjectFolder = (home: Home, names: FolderNames) =>
  findProjectFolder(home, names.projectId) ?? defaultProjectFolder(home, names);

/** Makes the folder when it is missing and brings its marker up to date. */
export function prepareProjectFolder(target: string, names: FolderNames): FolderPrepareResult {
  if (!isAbsolute(target)) return chooseAFolder(target);
  return make(target, () => {
    const old = readMarker(target, PROJECT_MARKER);
    if (old?.projectId && old.projectId !== names.projectId) return;
    writeMarker(target, PROJECT_MARKER, old, {
      orgId: names.orgId ?? old?.orgId,
      orgName: names.orgName ?? old?.orgName,
      projectId: names.projectId,
      projectName: names.projectName ?? old?.projectName,
    });
  });
}

// Apps

export function defaultAppFolder(home: Home, names: FolderNames): string {
  const project = resolveProjectFolder(home, names);
  if (!names.appId) return join(project, 'app');
  return (
    findAppFolder(project, names.appId) ??
    join(project, uniqueSegment(project, names.appId, appFolderOwner, names.appName))
  );
}

/** The same beside it, under the app's whole id; with a number where that was the app's once, too. */
export function spareAppFolder(home: Home, names: FolderNames): string {
  const spare = join(
    resolveProjectFolder(home, names),
    namedSegment(names.appName, segment(names.appId, 'app')),
  );
  let path = spare;
  for (let number = 2; appFolderState(path).state === 'occupied'; number++) path = `${spare}-${number}`;
  return path;
}

function findAppFolder(projectFolder: string, appId: string | null | undefined): string | undefined {
  if (!projectFolder || !appId) return undefined;
  return subfolders(projectFolder).find((folder) => readAppMarker(folder)?.appId === appId);
}

/** The folder that says it is the app's, in whichever project. */
export function findMarkedApp(home: Home, appId: string): string | undefined {
  for (const outer of subfolders(rootOf(home))) {
    for (const project of [outer, ...subfolders(outer)]) {
      const folder = findAppFolder(project, appId);
      if (folder) return folder;
    }
  }
  return undefined;
}

/** A folder that an app had before: what lies in it is older than the app's code, and must never be taken for that. */
export const releaseAppFolder = (folder: string): void => rmSync(join(folder, APP_MARKER), { force: true });

export const appFolderState = (target: string) => targetState(target, APP_MARKER);

/** Makes an app's folder. One that holds somebody else's files is refused unless the owner said to `adopt` it. */
export const prepareAppFolder = (target: string, names: FolderNames = {}, adopt = false) =>
  prepareManaged(target, APP_MARKER, adopt, () => {
    const old = readAppMarker(target);
    if (!names.appId) {
      if (!existsSync(join(target, APP_MARKER)))
        writeWholeFileSync(join(target, APP_MARKER), PROSE_APP_MARKER);
      return;
    }
    if (old?.appId && old.appId !== names.appId) return;
    writeMarker(target, APP_MARKER, old, {
      orgId: names.orgId ?? old?.orgId,
      projectId: names.projectId ?? old?.projectId,
      projectName: names.projectName ?? old?.projectName,
      appId: names.appId,
      appName: names.appName ?? old?.appName,
    });
  });

// Agent workspaces

export function defaultAgentFolder(home: Home, names: FolderNames): string {
  const parent = join(resolveProjectFolder(home, names), 'agent-cloud');
  return join(parent, uniqueSegment(parent, names.agentId ?? '', agentFolderOwner, names.agentName));
}

export const prepareAgentFolder = (target: string, names: FolderNames, adopt = false) =>
  prepareManaged(target, AGENT_MARKER, adopt, () => {
    const old = readMarker(target, AGENT_MARKER);
    if (old?.agentId && old.agentId !== names.agentId) return;
    writeMarker(target, AGENT_MARKER, old, {
      orgId: names.orgId ?? old?.orgId,
      projectId: names.projectId ?? old?.projectId,
      projectName: names.projectName ?? old?.projectName,
      agentId: names.agentId,
      agentName: names.agentName ?? old?.agentName,
    });
  });

/** Whether an agent's workspace can still be filled: nothing there but its marker. */
export function workspaceIsEmpty(path: string): boolean {
  if (!existsSync(path)) return true;
  try {
    return readdirSync(path).every((name) => name === AGENT_MARKER);
  } catch {
    return false; // A file, or a folder that can't be listed.
  }
}

// What lies around a folder

export const localApp = (appId: string, path: string): LocalAppEntry => ({
  appId,
  appName: textOf(readAppMarker(path)?.appName) ?? null,
  dir: basename(path),
  path,
});

export function listProjectApps(projectFolder: string): LocalAppEntry[] {
  return sortedByName(
    subfolders(projectFolder).flatMap((path) => {
      const appId = textOf(readAppMarker(path)?.appId);
      return appId ? [localApp(appId, path)] : [];
    }),
  );
}

export const sortedByName = (apps: readonly LocalAppEntry[]): LocalAppEntry[] =>
  apps.toSorted((a, b) => (a.appName ?? '').localeCompare(b.appName ?? ''));

/** The apps a turn can see from its folder: those of the project, also from inside one of them. */
export function listAppsAround(cwd: string | null | undefined): LocalAppEntry[] {
  if (!cwd) return [];
  const own = listProjectApps(cwd);
  return own.length > 0 || !readAppMarker(cwd) ? own : listProjectApps(projectRootOf(cwd));
}

/** The folder of the project that an app's folder belongs to. Any other stands for itself. */
export function projectRootOf(cwd: string, home: Home = { home: homedir() }): string {
  const marker = cwd ? readAppMarker(cwd) : undefined;
  if (!marker) return cwd;
  const parent = dirname(resolve(cwd));
  // An owner may keep an app's code anywhere.
  return isProjectWorkspace(parent) ? parent : (findProjectFolder(home, textOf(marker.projectId)) ?? parent);
}

// Writing

const chooseAFolder = (path: string): FolderPrepareResult => ({
  ok: false,
  path,
  reason: 'Choose a folder.',
  adoptable: false,
});

function prepareManaged(
  target: string,
  marker: string,
  adopt: boolean,
  mark: () => void,
): FolderPrepareResult {
  if (!isAbsolute(target)) return chooseAFolder(target);
  const found = targetState(target, marker);
  if (found.state === 'occupied' && !(adopt && found.adoptable)) {
    return { ok: false, path: target, reason: found.reason, adoptable: found.adoptable };
  }
  return make(target, mark);
}

function make(target: string, mark: () => void): FolderPrepareResult {
  try {
    const created = !existsSync(target);
    mkdirSync(target, { recursive: true });
    mark();
    return { ok: true, path: target, created };
  } catch (error) {
    const reason = messageOf(error) || "Couldn't use that folder.";
    return { ok: false, path: target, reason, adoptable: false };
  }
}

function writeMarker(
  folder: string,
  marker: keyof typeof NOTES,
  old: Record<string, unknown> | undefined,
  fields: Record<string, unknown>,
): void {
  const record = {
    ...Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, value ?? null])),
    note: NOTES[marker],
  };
  if (old && JSON.stringify(old) === JSON.stringify(record)) return;
  writeWholeFileSync(join(folder, marker), `${JSON.stringify(record, null, 2)}\n`);
}

// Reading

const targetState = (target: string, marker: string): FolderTargetState =>
  defaultTargetState(
    target,
    { exists: existsSync, isDirectory: (path) => statSync(path).isDirectory(), readdir: readdirSync },
    marker,
  );

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function subfolders(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(
        (entry) => entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(folder, entry.name))),
      )
      .map((entry) => join(folder, entry.name));
  } catch {
    return [];
  }
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
