import { kindNamed } from '@/common/apps/app-kinds';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { TaskTarget } from '@/common/records/project-task';
import { primaryApp } from '@/common/tasks/project-task';
import { targetLabel } from '@/common/tasks/task-vocabulary.pure';

/** What a tab shows. `TaskArtifactContent` draws each of them. */
type PanelTabKind =
  | 'analysis'
  | 'api-hono'
  | 'checks'
  | 'console'
  | 'delivered'
  | 'design'
  | 'docs'
  | 'files'
  | 'folder'
  | 'memory'
  | 'page'
  | 'report'
  | 'set'
  | 'steps'
  | 'target'
  | 'team'
  | 'walkthrough';

/** The tabs beside a task's conversation. */
export interface PanelTab {
  id: string;
  kind: PanelTabKind;
  title: string;
  /** Of a tab that shows a local page. */
  pagePath?: string;
  /** Of a tab that shows files of this computer, one at a time. */
  files?: readonly PanelFile[];
  /** Of a tab about something that the task changes. */
  target?: TaskTarget;
  /** What of a list, or of the files, to open first; of a folder, where it lies. */
  record?: string;
}

export interface PanelFile {
  id: string;
  title: string;
  path: string;
}

export interface PanelTabs {
  tabs: readonly PanelTab[];
  active: string;
}

const STEPS: PanelTab = { id: 'steps', kind: 'steps', title: 'Subtasks' };
const DELIVERED: PanelTab = { id: 'delivered', kind: 'delivered', title: 'Delivered' };

/** What can be opened besides, for every task; in this order in the menu. */
const COMMON_TABS: readonly PanelTab[] = [
  { id: 'team', kind: 'team', title: 'Team' },
  { id: 'checks', kind: 'checks', title: 'Check' },
  { id: 'report', kind: 'report', title: 'Report' },
  { id: 'design', kind: 'design', title: 'Design' },
  { id: 'docs', kind: 'docs', title: 'Docs' },
  { id: 'memory', kind: 'memory', title: 'Decisions' },
  { id: 'files', kind: 'files', title: 'Files' },
];

/** Whether it is about the project, not about what the task changes. */
export const isOfProject = ({ id }: PanelTab) => COMMON_TABS.some((tab) => tab.id === id);

export const targetTab = (target: TaskTarget): PanelTab => ({
  id: `target:${target.kind}:${target.appId ?? target.ref}`,
  kind: 'target',
  title: targetLabel(target),
  target,
});

const REQUESTS: PanelTab = { id: 'api-hono', kind: 'api-hono', title: 'Requests' };
const ANALYSIS: PanelTab = { id: 'analysis', kind: 'analysis', title: 'Analysis' };
const SERVER: PanelTab = { id: 'console', kind: 'console', title: 'Server' };
const WALKTHROUGH: PanelTab = { id: 'walkthrough', kind: 'walkthrough', title: 'Walkthrough' };

/** What can be opened beside a task, what it changes first. */
export const offeredTabs = (targets: readonly TaskTarget[]): PanelTab[] => [
  ...new Map(targets.map(targetTab).map((tab) => [tab.id, tab])).values(),
  ...(serviceOf(targets) ? [REQUESTS] : []),
  ...(scriptsOf(targets) ? [ANALYSIS] : []),
  ...(appsAmong(targets).length > 0 ? [SERVER] : []),
  ...(screenOf(targets) ? [WALKTHROUGH] : []),
  ...COMMON_TABS,
];

/** The apps among them, each once, the main one first. */
export const appsAmong = (targets: readonly TaskTarget[]): string[] => [
  ...new Set([primaryApp(targets), ...targets].flatMap((target) => target?.appId ?? [])),
];

/** The app among them that people look at. */
export const screenOf = (targets: readonly TaskTarget[]) =>
  targets.find(({ appId, appType }) => appId && kindNamed(appType)?.hasScreen)?.appId ?? undefined;

/** The app among them that answers requests and has no screen. */
export const serviceOf = (targets: readonly TaskTarget[]) =>
  targets.find(({ appId, appType }) => appId && kindNamed(appType)?.isApi)?.appId;

/** The app among them that is a set of Python scripts. */
export const scriptsOf = (targets: readonly TaskTarget[]) =>
  targets.find(({ appId, appType }) => appId && appType === 'python-script-flow')?.appId;

export const FIRST_TABS: PanelTabs = { tabs: [STEPS, DELIVERED], active: 'steps' };

export const CAPTIONS: Readonly<Partial<Record<PanelTabKind, string>>> = {
  steps: 'Every subtask of this task, and who is on it.',
  design: 'Drawn pages, live, and what was proposed. Notes and arrows reach the team.',
  docs: 'What the team wrote down — notes, plans and reports.',
  memory: 'What the team decided, and why — so nobody re-litigates it by accident.',
  files: "The project's code on this computer, as the team left it.",
};

/** Adds the tab at the end unless it is open, and shows it. */
export function openTab({ tabs }: PanelTabs, tab: PanelTab): PanelTabs {
  const known = tabs.some(({ id }) => id === tab.id);
  return {
    tabs: known ? tabs.map((open) => (open.id === tab.id ? tab : open)) : [...tabs, tab],
    active: tab.id,
  };
}

export function closeTab({ tabs, active }: PanelTabs, id: string): PanelTabs {
  if (id === STEPS.id) return { tabs, active };
  const left = tabs.filter((tab) => tab.id !== id);
  return { tabs: left, active: active === id ? (left.at(-1)?.id ?? STEPS.id) : active };
}

/** Whether such a kind of tab can be opened beside every task. */
export const isPanelTab = (kind: string) =>
  [...FIRST_TABS.tabs, WALKTHROUGH, ...COMMON_TABS].some((tab) => tab.kind === kind);

/**
 * Brings a tab forward by its kind or its id, behind a slash with a record to open in it; unchanged when there is no
 * such tab. A folder among the files has a tab of its own beside that of the project.
 */
export function focusTab(state: PanelTabs, wanted: string, offered: readonly PanelTab[]): PanelTabs {
  const [name, ...rest] = wanted.split('/');
  const record = rest.join('/');
  if (name === 'files' && record) return openTab(state, folderTab(record));
  const tab = [...state.tabs, DELIVERED, ...offered, WALKTHROUGH].find(
    ({ id, kind }) => id === name || kind === name,
  );
  return tab ? openTab(state, record ? { ...tab, record } : tab) : state;
}

const folderTab = (path: string): PanelTab => ({
  id: `folder:${path}`,
  kind: 'folder',
  title: fileNameOf(path),
  record: path,
});

export const pageTab = (path: string, title: string): PanelTab => ({
  id: `page:${path}`,
  kind: 'page',
  pagePath: path,
  title,
});

export const filesTab = (
  set: string,
  title: string,
  files: readonly PanelFile[],
  record?: string,
): PanelTab => ({
  id: `set:${set}`,
  kind: 'set',
  title,
  files,
  record,
});
