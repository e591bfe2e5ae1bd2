'use client';

import { type UseQueryResult, useQueries } from '@tanstack/react-query';
import { useEffect, useMemo, useState } from 'react';
import { connectionName } from '@/common/connections/toolkits.pure';
import { PROJECT_MARKER } from '@/common/daemon/folder-project.pure';
import { isOldAfter } from '@/common/daemon/kinds';
import { to } from '@/common/daemon/routes';
import { fileNameOf, joinPath } from '@/common/files/path-text.pure';
import type { ContextTag } from '@/common/mentions/context-block.pure';
import { buildQuarnAppMentionValue } from '@/common/mentions/mention-tokens.pure';
import { AppRecord } from '@/common/records/app';
import { AppFolder } from '@/common/records/app-folder';
import { count, listIn, listOf, optional, part } from '@/common/records/schema';
import { VideoWorkspaces } from '@/common/records/video-workspace';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { isRecent } from '@/common/time-limit';
import { getAllUserConnections } from '@/src/actions/composio';
import { getWorkflowsByProjectId } from '@/src/actions/workflow-service';
import { isWorkflowsEnabled } from '@/src/constants/features';
import { askDaemon, dataOf } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type ReadMeta, reads } from '@/src/quarn-client/reads';
import { jsonOf, keepInBrowser, recall } from '@/src/quarn-client/remembered';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import type { ToldKind } from '@/src/quarn-client/told-kinds';
import { MentionItem, type MentionSources, NO_SOURCES } from './mention-filter.pure';

/**
 * What can be mentioned in a project. Some sources are slow, so a field shows what was found last time, also before a
 * restart, and each source's list as soon as it comes.
 */

const FRESH_MS = 120_000;
/**
 * Stricter than `FRESH_MS`: a list that is 20 seconds old is still fresh for a mounted field, but
 * is read again when the popup opens.
 */
const FRESH_ON_OPEN_MS = 15_000;
const KEPT_MS = 7 * 86_400_000;
const STORAGE = 'brimlet:mention-items:v1:';

/** Tabs and long titles. */
const shortTitle = (title: string) => (title.length > 50 ? `${beginningOf(title, 47)}...` : title);
export const isWebAddress = (url: string | undefined) => /^https?:\/\//.test(url ?? '');

/**
 * Only active connections with a toolkit are offered. The value is the bare slug, from which
 * `mentionPicture` finds the mark.
 */
async function readConnections(projectId: string | undefined): Promise<MentionItem[]> {
  if (!projectId) return [];
  return (await getAllUserConnections(projectId)).flatMap(({ id, toolkit: slug, status }): MentionItem[] => {
    if (!slug || status !== 'ACTIVE') return [];
    return [
      {
        id: `sys-conn-${id}`,
        type: 'connection',
        label: connectionName(slug),
        description: `Connected · ${slug}`,
        value: slug,
      },
    ];
  });
}

export interface OfferedSkill {
  id: string;
  name: string;
  value: string;
  description: string;
}

/** The skills of the project and of its sub-agents, each once. An agent whose folder can't be read is left out, unless that leaves nothing. */
export async function readSkills(projectId: string | undefined): Promise<OfferedSkill[]> {
  const desktop = desktopApi();
  if (!projectId || !desktop) return [];
  // Both of these must succeed; if either fails, the whole read fails. Only the lists of single
  // sub-agents, read further down, may fail on their own.
  const [own, agents] = await Promise.all([
    desktop.workspaceListLocalSkills(projectId),
    desktop.workspaceListSubAgents(projectId),
  ]);
  const skills = own.map((skill): OfferedSkill => {
    const value = skill.path || skill.name;
    const description = skill.description || 'Default Agent Skill';
    return { id: `sys-skill-${value}`, name: skill.name, value, description };
  });
  const enabled = agents.filter((agent) => agent.enabled);
  // `allSettled` keeps the order of `enabled`, and the loop below relies on it to match each list
  // with its agent by index.
  const lists = await Promise.allSettled(
    enabled.map(({ id }) => desktop.workspaceListSubAgentLocalSkills(projectId, id)),
  );
  enabled.forEach((agent, index) => {
    const list = lists[index];
    for (const skill of list?.status === 'fulfilled' ? list.value : []) {
      const value = skill.path || skill.name;
      // The first one with a value wins. The project's own skills are in the list already, so they
      // go before the same skill of a sub-agent, and an earlier agent goes before a later one.
      if (skills.some((known) => known.value === value)) continue;
      const description = [`${agent.name} Skill`, skill.description].filter(Boolean).join(' · ');
      skills.push({ id: `sys-skill-${agent.id}-${value}`, name: skill.name, value, description });
    }
  });
  const failed = lists.find((list) => list.status === 'rejected');
  // An error rather than an empty list: the query then keeps what it had and counts as unread, and
  // `store` doesn't write nothing over the kept skills.
  if (failed && skills.length === 0) throw failed.reason;
  return skills;
}

async function readTabs(projectId: string | undefined): Promise<MentionItem[]> {
  const tabs = (await desktopApi()?.listBrowserTabs(projectId ? { projectId } : undefined)) ?? [];
  return tabs.map(({ title, url, browser, browserIcon, favIconUrl }) => {
    const isWeb = isWebAddress(url);
    // Two bars end what is read of a value: "Logical OR (||)" would lose its address.
    const name = title.replace(/\|{2,}/g, '|');
    return {
      id: `sys-tab-${url}-${title}`,
      type: 'browser_tab',
      label: shortTitle(title),
      description: url,
      value: isWeb ? `${name} | ${url}` : name,
      ...(isWeb && { url }),
      icon: browserIcon,
      iconUrl: favIconUrl,
      browser,
    };
  });
}

async function readPrograms(): Promise<MentionItem[]> {
  const entries = (await desktopApi()?.listExecutables()) ?? [];
  // Apps are mentioned by name, command line programs with their path as well, as in "git
  // (/usr/bin/git)".
  return entries.map(({ kind, name, path, description, icon, isWebShellApp }) => ({
    id: `sys-exec-${kind}-${path || name}`,
    type: kind === 'app' ? 'application' : 'executable',
    label: name,
    description: description || path,
    value: kind === 'app' ? name : `${name} (${path})`,
    icon,
    isWebRuntimeApp: isWebShellApp,
  }));
}

async function readWorkflows(projectId: string | undefined): Promise<MentionItem[]> {
  if (!projectId || !isWorkflowsEnabled()) return [];
  const workflows = await getWorkflowsByProjectId({ projectId, includeDetails: false });
  return workflows.map(({ id, name, description }) => ({
    id: `sys-wf-${id}`,
    type: 'workflow',
    label: name,
    description: description || 'Workflow',
    value: id,
  }));
}

const queryFor = (projectId: string | undefined) => (projectId ? { project: projectId } : undefined);

const readAppFolders = (projectId: string | undefined) =>
  dataOf(askDaemon({ reads: listOf(AppFolder), path: '/app-folders', query: queryFor(projectId) }));

async function readApps(projectId: string | undefined): Promise<MentionItem[]> {
  // The folders only add detail, so their failure becomes null and the apps are still listed. A
  // failure to read the apps themselves fails the whole source.
  const [apps, folders] = await Promise.all([
    dataOf(askDaemon({ reads: listOf(AppRecord), path: '/apps', query: queryFor(projectId) })),
    readAppFolders(projectId).catch(() => null),
  ]);
  return apps.map(({ id, name, type, framework = '', status }): MentionItem => {
    const folder = folders?.find((row) => row.web_app_id === id && row.local_path)?.local_path ?? '';
    // Null folders mean that nothing is known, so the description stays silent. "No folder linked"
    // is said only if the folders were read and none with a path belongs to this app.
    const parts = [type, status, folder || (folders && 'no folder linked on this device')];
    return {
      id: `quarn-app-${id}`,
      type: 'quarn_app',
      label: name,
      description: parts.filter(Boolean).join(' · '),
      value: buildQuarnAppMentionValue(id, folder, type, framework),
      appType: type,
      appFramework: framework,
    };
  });
}

async function readWorkspaces(projectId: string | undefined): Promise<MentionItem[]> {
  if (!projectId) return [];
  const path = to('/projects/:projectId/creative/workspaces', { projectId });
  const { workspaces } = await dataOf(askDaemon({ path, reads: VideoWorkspaces }));
  // Workspaces that lie on another computer are dropped, because the value must be a folder that
  // can be reached here.
  return workspaces
    .filter(({ id, name, onThisComputer }) => id && name && onThisComputer)
    .map(({ id, name, local_path: value }) => ({
      id: `workspace-${id}`,
      type: 'folder',
      label: name,
      description: 'Video workspace',
      value,
    }));
}

export type MentionSource = keyof MentionSources;
type Read = (projectId: string | undefined) => Promise<MentionItem[]>;

/** Each with the kinds of change that make its list old. */
const READS: Readonly<Record<MentionSource, [read: Read, kinds: readonly ToldKind[]]>> = {
  connections: [readConnections, ['connections']],
  skills: [
    async (projectId) =>
      (await readSkills(projectId)).map(({ name, ...skill }) => ({ ...skill, type: 'skill', label: name })),
    ['skills', 'workspace'],
  ],
  browserTabs: [readTabs, []],
  apps: [readPrograms, []],
  workflows: [readWorkflows, ['workflows']],
  quarnApps: [readApps, ['apps', 'app-folders']],
  workspaces: [readWorkspaces, ['videos']],
};
/**
 * The one order of sources. `useMentionSources` builds its queries from it and `gather` matches
 * results to it by index, so both have to use this same array.
 */
const SOURCES = Object.keys(READS) as MentionSource[];

const storageKey = (projectId: string | undefined) => STORAGE + (projectId ?? 'none');

const kept = optional(listIn(MentionItem));
/**
 * Tabs are absent on purpose, as `store` doesn't keep them. A new source needs its entry here to
 * be read back after a restart.
 */
const Kept = part({
  loadedAt: count(),
  connections: kept,
  skills: kept,
  apps: kept,
  workflows: kept,
  quarnApps: kept,
  workspaces: kept,
});

/**
 * One time stands for all lists of a project. Each `store` renews it, and once it is older than
 * seven days nothing of the record is used.
 */
function readStored(projectId: string | undefined): Partial<MentionSources> {
  const { loadedAt, ...lists } = recall(storageKey(projectId), jsonOf(Kept));
  return isRecent(loadedAt, KEPT_MS) ? lists : {};
}

function store(projectId: string | undefined, source: MentionSource, list: readonly MentionItem[]): void {
  // Tabs change all the time, and icons would fill the storage.
  if (source === 'browserTabs') return;
  const plain = source === 'apps' ? list.map(({ icon: _, ...app }) => app) : list;
  // Merges into what is stored, since the sources finish one by one and share a single entry;
  // writing only the new list would lose the others.
  keepInBrowser(storageKey(projectId), { ...readStored(projectId), [source]: plain, loadedAt: Date.now() });
}

const queryOf = (source: MentionSource, projectId: string | undefined) => {
  const [read, kinds] = READS[source];
  const meta: ReadMeta = {
    // Tells the shared reads whether a change concerns this list in this project. Tabs and
    // programs name no kinds, so they grow old only with time.
    isOldAfter: (change) => kinds.some((kind) => isOldAfter(change, { kind, of: { projectId } })),
  };
  return {
    queryKey: ['mentions', source, projectId],
    // Stored only after a successful read, so a failed one leaves the last good list in place for
    // the next start.
    queryFn: async () => {
      const list = await read(projectId);
      store(projectId, source, list);
      return list;
    },
    staleTime: FRESH_MS,
    gcTime: Number.POSITIVE_INFINITY,
    // Shows the kept list at once. Its age is given as 0 below, which makes it stale from the
    // start, so it is replaced as soon as the query may run. With nothing kept this is undefined,
    // and the source counts as pending.
    initialData: () => readStored(projectId)[source],
    initialDataUpdatedAt: 0,
    meta,
  };
};

/**
 * Returns what cancels the wait, which the effect uses as its cleanup. Where the browser can't
 * report idle time, 300 ms stand in for it; where it can, `run` is called after three seconds at
 * the latest even on a busy page.
 */
function whenIdle(run: () => void): () => void {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(run, 300);
    return () => clearTimeout(timer);
  }
  const request = requestIdleCallback(run, { timeout: 3_000 });
  return () => cancelIdleCallback(request);
}

/** A source that fails keeps what it had, and is named among those that couldn’t be read. */
export function useMentionSources(projectId: string | undefined, isOpen: boolean) {
  const [isIdle, setIdle] = useState(false);
  useEffect(() => whenIdle(() => setIdle(true)), []);
  useEffect(() => {
    if (!isOpen) return;
    // Needed besides the queries below, whose longer `staleTime` would leave a list of up to two
    // minutes as it is. Failures needn't be caught here, as `prefetchQuery` doesn't throw.
    for (const source of SOURCES) {
      void reads.prefetchQuery({ ...queryOf(source, projectId), staleTime: FRESH_ON_OPEN_MS });
    }
  }, [isOpen, projectId]);
  // Nothing is read until the page is idle or the list opens, but kept lists show before that.
  // `gather` stands outside the hook so that it stays the same function and React Query needn't
  // combine again at every render.
  return useQueries(
    {
      queries: SOURCES.map((source) => ({ ...queryOf(source, projectId), enabled: isIdle || isOpen })),
      combine: gather,
    },
    reads,
  );
}

function gather(results: UseQueryResult<MentionItem[]>[]) {
  const which = (is: (result: UseQueryResult<MentionItem[]>) => boolean) =>
    SOURCES.filter((_, index) => is(results[index]!));
  const lists = SOURCES.map((source, index) => [source, results[index]!.data ?? NO_SOURCES[source]]);
  // A source counts as loading only while it has nothing to show: one that holds 30 items and is
  // read again isn't named. After a failed refresh a source is in `unread` and still gives its
  // earlier list.
  return {
    sources: Object.fromEntries(lists) as MentionSources,
    loading: which(({ data, isPending, isFetching }) => isPending || (isFetching && !data?.length)),
    unread: which(({ isError }) => isError),
  };
}

interface FolderListing {
  folder: string;
  /** Nothing where they couldn't be read. */
  files: readonly { relativePath: string; name: string; isDirectory: boolean }[] | null;
}

export const contextFolders = (tags: readonly ContextTag[]) =>
  tags.filter(({ type }) => type === 'folder' || type === 'main_directory').map(({ value }) => value);

/** What tools keep for themselves. */
const HIDDEN = /(?:^|\/)\.(?!env)/;

/**
 * Tries three ways in turn, each only if the one before was refused: the workspace, the team's
 * folders, then approval followed by another try. The approval has to come before that last
 * listing. If this fails too, the error goes to the caller; without the desktop app the result is
 * empty.
 */
async function listFolder(folder: string) {
  const desktop = desktopApi();
  // The team's folders and the workspace of this computer's agents are opened to pages apart from each other.
  const files = await desktop
    ?.workspaceListDirectoryFiles(folder)
    .catch(() => desktop.collabListDirectory(folder))
    // Another folder that its owner has chosen is open once a page has asked for it.
    .catch(async () => {
      await desktop.collabApproveDirectory(folder, false);
      return desktop.collabListDirectory(folder);
    });
  return files ?? [];
}

/**
 * A folder's files, and where it is a project's, those of its apps wherever they lie. An app whose owner has brought its code
 * along leaves the folder behind in which it began, and nobody works there any more. That bears the beginning of its id.
 */
async function listWork(folder: string, projectId: string | undefined): Promise<FolderListing[]> {
  const files = await listFolder(folder);
  if (!files.some(({ relativePath }) => relativePath === PROJECT_MARKER)) return [{ folder, files }];
  // Keeps only apps whose folder exists here. `begin` is the id up to its first dash: "3f2a-77"
  // gives "3f2a".
  const apps = (await readAppFolders(projectId)).flatMap(({ web_app_id: id, local_path: path, exists }) =>
    id && path && exists ? [{ path, begin: id.split('-', 1)[0]! }] : [],
  );
  // Looks only at the topmost folder of a path. If app "3f2a" now lives in /home/shop, then
  // "shop-3f2a/index.ts" in the project's folder is left out; if the app's path is that very
  // folder, it stays.
  const isLeft = (inside: string) => {
    const top = inside.split('/', 1)[0]!;
    return apps.some(({ path, begin }) => top.includes(begin) && joinPath(folder, top) !== path);
  };
  // Apps inside the folder came with its own listing, so reading them again would offer their
  // files twice.
  const elsewhere = apps.filter(({ path }) => !path.startsWith(joinPath(folder, '')));
  return [
    { folder, files: files.filter(({ relativePath }) => !isLeft(relativePath)) },
    ...(await Promise.all(
      elsewhere.map(async ({ path }) => ({ folder: path, files: await listFolder(path).catch(() => null) })),
    )),
  ];
}

/** The files inside the given folders, read anew each time the list opens. */
export function useFolderFiles(folders: readonly string[], projectId: string | undefined, isOpen: boolean) {
  const wanted = [...new Set(folders)];
  // The key is null while the list is closed or no folder is given. If a folder from the context
  // can't be read, the whole read fails, whereas an app's folder elsewhere only comes back with
  // null files.
  const read = useSharedRead<FolderListing[]>(
    isOpen && wanted.length > 0 ? `mentioned-files ${wanted.join('\n')}` : null,
    async () => (await Promise.all(wanted.map((folder) => listWork(folder, projectId)))).flat(),
    { about: { kind: 'app-files' } },
  );
  // Keeps the same item objects between renders. `filterMentions` remembers the searchable words
  // by object, so new items at every letter typed would make it prepare thousands of files again.
  const files = useMemo(
    () =>
      (read.data ?? []).flatMap((group, _, { length }) =>
        (group.files ?? [])
          .filter(({ isDirectory, relativePath }) => !isDirectory && !HIDDEN.test(relativePath))
          .map(({ relativePath, name }): MentionItem => {
            // The folder part alone: "src/a/b.ts" gives "src/a", and a file at the top gives an
            // empty text, for which the row names the listed folder instead.
            const inside = relativePath.split('/').slice(0, -1).join('/');
            // Several apps may have a folder of this name.
            const place = length > 1 ? joinPath(fileNameOf(group.folder), inside) : inside;
            return {
              id: `file-${group.folder}-${relativePath}`,
              type: 'file',
              label: name,
              description: inside ? place : fileNameOf(group.folder),
              value: `${group.folder.replace(/\/+$/, '')}/${relativePath.replace(/^\/+/, '')}`,
            };
          }),
      ),
    [read.data],
  );
  // True if the whole read failed or if only a single app's folder did; the files of the other
  // groups are still returned in the second case.
  return { files, isUnread: read.error !== null || read.data?.some((group) => !group.files) === true };
}
