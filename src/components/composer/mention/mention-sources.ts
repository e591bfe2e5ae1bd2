'use client';

import { useEffect, useMemo, useState } from 'react';
import { connectionName } from '@/common/connections/toolkits.pure';
import { isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import type { ContextTag } from '@/common/mentions/context-block.pure';
import { buildQuarnAppMentionValue } from '@/common/mentions/mention-tokens.pure';
import { getAllUserConnections } from '@/src/actions/composio';
import { getWorkflowsByProjectId } from '@/src/actions/workflow-service';
import { isWorkflowsEnabled } from '@/src/constants/features';
import { readDaemon } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type MentionItem, type MentionSources, NO_SOURCES } from './mention-filter.pure';

/**
 * What can be mentioned in a project, gathered once for all text fields of the page. Some sources are slow, so a
 * field shows what was found last time, also before a restart, and each source's list as soon as it comes.
 */

const FRESH_MS = 120_000;
const FRESH_ON_OPEN_MS = 15_000;
const KEPT_MS = 7 * 86_400_000;
const STORAGE = 'brimlet:mention-items:v1:';

/** Tabs and long titles. */
const shortTitle = (title: string) => (title.length > 50 ? `${title.slice(0, 47)}...` : title);
export const isWebAddress = (url: string | undefined) => /^https?:\/\//.test(url ?? '');

async function readConnections(projectId: string | undefined): Promise<MentionItem[]> {
  if (!projectId) return [];
  return (await getAllUserConnections(projectId)).flatMap((account): MentionItem[] => {
    const slug = account.toolkit?.slug;
    if (!slug || account.status !== 'ACTIVE') return [];
    return [
      {
        id: `sys-conn-${account.id}`,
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

/** The skills of the project and of its sub-agents, each once. An agent whose folder can't be read is left out. */
export async function readSkills(projectId: string | undefined): Promise<OfferedSkill[]> {
  const desktop = desktopApi();
  if (!projectId || !desktop) return [];
  const [own, agents] = await Promise.all([
    desktop.workspaceListLocalSkills(projectId),
    desktop.workspaceListSubAgents(projectId),
  ]);
  const skills = own.map((skill): OfferedSkill => {
    const value = skill.path || skill.name;
    const description = skill.description || 'Default Agent Skill';
    return { id: `sys-skill-${value}`, name: skill.name, value, description };
  });
  const enabled = agents.filter((agent) => agent.enabled !== false);
  const lists = await Promise.all(
    enabled.map(({ id }) => desktop.workspaceListSubAgentLocalSkills(projectId, id).catch(() => [])),
  );
  enabled.forEach((agent, index) => {
    for (const skill of lists[index] ?? []) {
      const value = skill.path || skill.name;
      if (skills.some((known) => known.value === value)) continue;
      const description = [`${agent.name} Skill`, skill.description].filter(Boolean).join(' · ');
      skills.push({ id: `sys-skill-${agent.id}-${value}`, name: skill.name, value, description });
    }
  });
  return skills;
}

async function readTabs(projectId: string | undefined): Promise<MentionItem[]> {
  const tabs = (await desktopApi()?.listBrowserTabs(projectId ? { projectId } : undefined)) ?? [];
  return tabs.map(({ title, url, browser, browserIcon, favIconUrl }) => {
    const isWeb = isWebAddress(url);
    return {
      id: `sys-tab-${url}-${title}`,
      type: 'browser_tab',
      label: shortTitle(title),
      description: url,
      value: isWeb ? `${title} | ${url}` : title,
      ...(isWeb && { url }),
      icon: browserIcon,
      iconUrl: favIconUrl,
      browser,
    };
  });
}

async function readPrograms(): Promise<MentionItem[]> {
  const entries = (await desktopApi()?.listExecutables()) ?? [];
  return entries.map(({ kind, name, path, description, icon, isWebShellApp }) => ({
    id: `sys-exec-${kind}-${path || name}`,
    type: kind === 'app' ? 'application' : 'executable',
    label: name,
    description: description || path || '',
    value: kind === 'app' ? name : `${name} (${path ?? ''})`,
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
    label: String(name ?? ''),
    description: String(description || 'Workflow'),
    value: id,
  }));
}

async function readApps(projectId: string | undefined): Promise<MentionItem[]> {
  const query = projectId ? { project: projectId } : undefined;
  const [apps, folders] = await Promise.all([
    readDaemon('/apps', query),
    readDaemon('/app-folders', query).catch(() => null),
  ]);
  if (!Array.isArray(apps)) return [];
  const rows = Array.isArray(folders) ? folders.filter(isRecord) : [];
  const folderOf = (appId: string) => {
    const row = rows.find(({ web_app_id, local_path }) => web_app_id === appId && local_path);
    return String(row?.local_path ?? '');
  };
  return apps.filter(isRecord).flatMap((app): MentionItem[] => {
    const id = String(app.id ?? '');
    if (!id) return [];
    const folder = folderOf(id);
    const [type, framework] = [String(app.type ?? ''), String(app.framework ?? '')];
    const parts = [type || 'app', app.status, folder || 'no folder linked on this device'];
    return [
      {
        id: `quarn-app-${id}`,
        type: 'quarn_app',
        label: String(app.name || 'Untitled app'),
        description: parts.filter(Boolean).join(' · '),
        value: buildQuarnAppMentionValue(id, folder, type, framework),
        appType: type,
        appFramework: framework,
      },
    ];
  });
}

async function readWorkspaces(projectId: string | undefined): Promise<MentionItem[]> {
  if (!projectId) return [];
  const { workspaces } = recordOf(
    await readDaemon(`/projects/${encodeURIComponent(projectId)}/creative/workspaces`),
  );
  return (Array.isArray(workspaces) ? workspaces.map(recordOf) : []).flatMap((workspace): MentionItem[] => {
    const [id, name, value] = [workspace.id, workspace.name, workspace.local_path].map(textOf);
    if (!id || !name || !value || !workspace.onThisComputer) return [];
    return [{ id: `workspace-${id}`, type: 'folder', label: name, description: 'Video workspace', value }];
  });
}

type Source = keyof MentionSources;
type Read = (projectId: string | undefined) => Promise<MentionItem[]>;

const READS: Readonly<Record<Source, [read: Read, what: string]>> = {
  connections: [readConnections, 'connections'],
  skills: [
    async (projectId) =>
      (await readSkills(projectId)).map(({ name, ...skill }) => ({ ...skill, type: 'skill', label: name })),
    'skills',
  ],
  browserTabs: [readTabs, 'browser tabs'],
  apps: [readPrograms, 'executables'],
  workflows: [readWorkflows, 'workflows'],
  quarnApps: [readApps, 'apps'],
  workspaces: [readWorkspaces, 'workspaces'],
};

interface Entry {
  projectId: string | undefined;
  loadedAt: number;
  sources: MentionSources;
}

let memory: Entry | undefined;
let inFlight: { projectId: string | undefined; load: Promise<void> } | undefined;
const listeners = new Set<(sources: MentionSources, projectId: string | undefined) => void>();

function readStored(projectId: string | undefined): MentionSources | undefined {
  try {
    const stored = JSON.parse(localStorage.getItem(STORAGE + (projectId ?? 'none')) ?? 'null') as
      | (Partial<MentionSources> & { loadedAt?: number })
      | null;
    if (!stored?.loadedAt || Date.now() - stored.loadedAt > KEPT_MS) return undefined;
    const { loadedAt: _, ...lists } = stored;
    return { ...NO_SOURCES, ...lists, browserTabs: [] };
  } catch {
    return undefined;
  }
}

function store({ projectId, loadedAt, sources }: Entry): void {
  // Tabs change all the time, and icons would fill the storage.
  const apps = sources.apps.map(({ icon: _, ...app }) => app);
  try {
    const text = JSON.stringify({ ...sources, apps, browserTabs: [], loadedAt });
    localStorage.setItem(STORAGE + (projectId ?? 'none'), text);
  } catch {
    // The next start gathers anew.
  }
}

const heldFor = (projectId: string | undefined) =>
  memory && memory.projectId === projectId ? memory : undefined;

function load(projectId: string | undefined): Promise<void> {
  if (inFlight && inFlight.projectId === projectId) return inFlight.load;
  const run = async () => {
    let sources = heldFor(projectId)?.sources ?? readStored(projectId) ?? NO_SOURCES;
    await Promise.all(
      Object.entries(READS).map(async ([source, [read, what]]) => {
        const list = await read(projectId).catch((error) => {
          console.warn(`Failed to load ${what}:`, error);
          return null;
        });
        // A source that fails keeps what it had.
        if (!list) return;
        sources = { ...sources, [source]: list };
        for (const listener of [...listeners]) listener(sources, projectId);
      }),
    );
    memory = { projectId, loadedAt: Date.now(), sources };
    store(memory);
  };
  const started = run().finally(() => {
    if (inFlight?.load === started) inFlight = undefined;
  });
  inFlight = { projectId, load: started };
  return started;
}

function whenIdle(run: () => void): () => void {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(run, 300);
    return () => clearTimeout(timer);
  }
  const request = requestIdleCallback(run, { timeout: 3_000 });
  return () => cancelIdleCallback(request);
}

const isEmpty = (sources: MentionSources) => Object.values(sources).every((list) => list.length === 0);

export function useMentionSources(projectId: string | undefined, isOpen: boolean) {
  const [sources, setSources] = useState(NO_SOURCES);
  const [isLoading, setLoading] = useState(false);

  useEffect(() => {
    let left = false;
    const listener = (next: MentionSources, of: string | undefined) => of === projectId && setSources(next);
    listeners.add(listener);
    const held = heldFor(projectId);
    const shown = held?.sources ?? readStored(projectId) ?? NO_SOURCES;
    setSources(shown);
    let cancel = () => {};
    if (!held || Date.now() - held.loadedAt >= FRESH_MS) {
      setLoading(isEmpty(shown));
      cancel = whenIdle(() => void load(projectId).finally(() => left || setLoading(false)));
    }
    return () => {
      left = true;
      cancel();
      listeners.delete(listener);
    };
  }, [projectId]);

  useEffect(() => {
    const held = heldFor(projectId);
    if (isOpen && !(held && Date.now() - held.loadedAt < FRESH_ON_OPEN_MS)) void load(projectId);
  }, [isOpen, projectId]);

  return { sources, isLoading };
}

interface FolderListing {
  folder: string;
  files: readonly { relativePath: string; name: string; isDirectory: boolean }[];
}

export const contextFolders = (tags: readonly ContextTag[]) =>
  tags.filter(({ type }) => type === 'folder' || type === 'main_directory').map(({ value }) => value);

/** What tools keep for themselves. */
const HIDDEN = /(?:^|\/)\.(?!env)/;

/** The files inside the given folders, read anew each time the list opens. */
export function useFolderFiles(folders: readonly string[], isOpen: boolean): readonly MentionItem[] {
  const key = [...new Set(folders)].join('\n');
  const [files, setFiles] = useState<readonly FolderListing[]>([]);
  useEffect(() => {
    if (!isOpen || !key) return;
    let left = false;
    const desktop = desktopApi();
    const read = async (folder: string) => {
      // The team's folders and the workspace of this computer's agents are opened to pages apart from each other.
      const files = await desktop
        ?.workspaceListDirectoryFiles(folder)
        .catch(() => desktop.collabListDirectory(folder))
        .catch(() => []);
      return { folder, files: (files ?? []).filter(({ relativePath }) => !HIDDEN.test(relativePath)) };
    };
    void Promise.all(key.split('\n').map(read)).then((groups) => {
      if (!left) setFiles(groups);
    });
    return () => {
      left = true;
    };
  }, [key, isOpen]);
  return useMemo(
    () =>
      files.flatMap((group) =>
        group.files
          .filter(({ isDirectory }) => !isDirectory)
          .map(({ relativePath, name }): MentionItem => {
            const inside = relativePath.split('/').slice(0, -1).join('/');
            return {
              id: `file-${group.folder}-${relativePath}`,
              type: 'file',
              label: name,
              description: inside || group.folder.split('/').filter(Boolean).at(-1) || group.folder,
              value: `${group.folder.replace(/\/+$/, '')}/${relativePath.replace(/^\/+/, '')}`,
            };
          }),
      ),
    [files],
  );
}
