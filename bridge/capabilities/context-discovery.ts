import { resolve } from 'node:path';
import type { BrowserTabInfo } from '@/common/channels/desktop';
import { contextBlock, tagsToMetadata } from '@/common/mentions/context-block.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { searchText } from '@/common/text/search-text.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { isInside } from '@/system/safe-path';
import { listDirectoryFiles, OUTSIDE_WORKSPACE, workspaceProjectFolder } from '@/workspace/agent-files';
import { listLocalSkills } from '@/workspace/skills';
import { listSubAgents, subAgentFolder } from '@/workspace/sub-agents';
import { listBrowserTabs } from './browser-tabs';
import { paramTextOr } from './params.pure';
import { isPeekabooAvailable, peekabooListApps } from './platform/macos-desktop';
import type { CapabilityModule } from './types';

const MAX_ITEMS_PER_CATEGORY = 50;

/** One thing that a task can refer to. Its id is its place in this listing and holds until the next. */
export interface ContextItem {
  type: 'browser_tab' | 'application' | 'skill' | 'folder' | 'file';
  id: string;
  label: string;
  value: string;
  description?: string;
  url?: string;
}

/** What is open on this computer and lies in its workspace, for an agent to find and mention. */
export const contextDiscovery = {
  async getAvailableContext(params) {
    const category = paramTextOr(params.category, 'all');
    const items = await availableItems(category, paramTextOr(params.browser, ''));
    return { success: true, items, count: items.length, formatted: formatItems(items, category), category };
  },

  async buildTaskContext(params) {
    const task = paramTextOr(params.task_description, '');
    if (!task) return refused('task_description is required');
    const wanted = namesIn(paramTextOr(params.context_ids, ''));
    const items = wanted.length > 0 ? await availableItems('all') : [];
    const tags = wanted.flatMap((id) => items.find((item) => item.id === id) ?? []) as ContextTags;
    return {
      success: true,
      task: contextBlock(tags) + task,
      metadata: tagsToMetadata(tags, 'bridge_context_discovery') ?? {},
    };
  },

  async searchBrowserTabs(params) {
    const query = queryIn(params.query);
    const { tabs } = await listBrowserTabs({ browser: paramTextOr(params.browser, '') });
    const found = tabs.filter(({ title, url }) => matches(query, title, url));
    const items = tabItems(found, 80);
    return { ...answer(items, query, formatItems(items, 'tabs')), totalBeforeFilter: tabs.length };
  },

  async searchRunningApps(params) {
    const query = queryIn(params.query);
    const apps = await listApps();
    const items = appItems(apps.filter(({ name, bundleId }) => matches(query, name, bundleId)));
    return { ...answer(items, query, formatItems(items, 'apps')), totalBeforeFilter: apps.length };
  },

  async searchWorkspaceSkills(params) {
    const projectId = paramTextOr(params.projectId, '');
    const query = queryIn(params.query);
    if (!projectId) return refused('projectId is required');
    try {
      const skills = (await skillsOf(projectId)).filter((skill) =>
        matches(query, skill.label, skill.description),
      );
      const items = skills.map((skill, n): ContextItem => ({ type: 'skill', id: `skill-${n}`, ...skill }));
      const lines = items.map(({ id, label, description }) => `  ${id}: ${label}${described(description)}`);
      return answer(items, query, lines.length > 0 ? ['SKILLS:', ...lines].join('\n') : 'No skills found.');
    } catch (error) {
      return refused(messageOf(error));
    }
  },

  async searchWorkspaceFiles(params) {
    const projectId = paramTextOr(params.projectId, '');
    const query = queryIn(params.query);
    if (!projectId) return refused('projectId is required');
    try {
      const project = workspaceProjectFolder(projectId);
      const folder = resolve(project, `./${paramTextOr(params.path, '')}`);
      if (!isInside(project, folder)) return refused(OUTSIDE_WORKSPACE);
      const files = (await listDirectoryFiles(folder)).filter(({ name }) => matches(query, name));
      const items = files
        .slice(0, MAX_ITEMS_PER_CATEGORY)
        .map(({ name, relativePath, isDirectory }, n): ContextItem => {
          const type = isDirectory ? 'folder' : 'file';
          const description = isDirectory ? 'Directory' : relativePath;
          return { type, id: `${type}-${n}`, label: name, value: relativePath, description };
        });
      const lines = items.map(({ id, label, description }) => `  ${id}: ${label} (${description})`);
      return answer(items, query, lines.length > 0 ? ['FILES:', ...lines].join('\n') : 'No files found.');
    } catch (error) {
      return refused(messageOf(error));
    }
  },

  async searchAllMentionableContext(params): Promise<object> {
    const categories = [...new Set(namesIn(paramTextOr(params.categories, 'tabs,apps')))];
    const { query, projectId } = params;
    const inProject = { query, projectId };
    const searches = new Map<string, () => Promise<SearchAnswer>>([
      ['tabs', () => contextDiscovery.searchBrowserTabs({ query })],
      ['apps', () => contextDiscovery.searchRunningApps({ query })],
    ]);
    if (projectId) {
      searches.set('skills', () => contextDiscovery.searchWorkspaceSkills(inProject));
      searches.set('files', () => contextDiscovery.searchWorkspaceFiles(inProject));
    }
    const answers = await Promise.all(
      categories.map(
        async (name) =>
          [
            name,
            await searches
              .get(name)?.()
              .catch(() => undefined),
          ] as const,
      ),
    );
    const results = Object.fromEntries(answers.filter(([, found]) => found));
    const totalCount = answers.reduce((sum, [, found]) => sum + (found?.items?.length ?? 0), 0);
    return { success: true, results, totalCount, query, categories };
  },
} satisfies CapabilityModule;

type ContextTags = (ContextItem & { type: 'browser_tab' | 'application' })[];
interface SearchAnswer {
  success: boolean;
  items?: ContextItem[];
}
interface RunningApp {
  name: string;
  bundleId?: string;
}

const refused = (error: string) => ({ success: false as const, error });

const answer = (items: ContextItem[], query: string | undefined, formatted: string) => ({
  success: true as const,
  items,
  count: items.length,
  ...(query && { query }),
  formatted,
});

const namesIn = (list: string) =>
  list
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);

const queryIn = (value: unknown) => searchText(paramTextOr(value, '')) || undefined;
const matches = (query: string | undefined, ...texts: (string | undefined)[]) =>
  !query || texts.some((text) => text && searchText(text).includes(query));

/** Tabs first. What can't be listed adds nothing. */
async function availableItems(category: string, browser = ''): Promise<ContextItem[]> {
  const wants = (name: string) => category === 'all' || category === name;
  const [{ tabs }, apps] = await Promise.all([
    wants('tabs') ? listBrowserTabs({ browser }) : { tabs: [] },
    wants('apps') ? listApps().catch(() => []) : [],
  ]);
  return [...tabItems(tabs, 60), ...appItems(apps)];
}

/** Only a Mac with the tool for it tells which applications run. */
async function listApps(): Promise<RunningApp[]> {
  if (!(await isPeekabooAvailable())) return [];
  return (await peekabooListApps()).map(({ name, bundleId }) => ({
    name: paramTextOr(name, ''),
    bundleId: paramTextOr(bundleId, undefined),
  }));
}

function tabItems(tabs: BrowserTabInfo[], maxTitle: number): ContextItem[] {
  return tabs.slice(0, MAX_ITEMS_PER_CATEGORY).map(({ title, url, browser }, n) => {
    const isAddress = /^https?:\/\//.test(url);
    return {
      type: 'browser_tab',
      id: `tab-${n}`,
      label: title.length > maxTitle ? `${beginningOf(title, maxTitle - 3)}...` : title,
      value: isAddress ? `${title} | ${url}` : title,
      description: `${browser} · ${url}`,
      ...(isAddress && { url }),
    };
  });
}

const appItems = (apps: RunningApp[]): ContextItem[] =>
  apps.slice(0, MAX_ITEMS_PER_CATEGORY).map(({ name, bundleId }, n) => ({
    type: 'application',
    id: `app-${n}`,
    label: name,
    value: name,
    ...(bundleId && { description: bundleId }),
  }));

/** The project's own skills, then those of its specialists, which carry their names. */
async function skillsOf(projectId: string) {
  const own = await listLocalSkills(workspaceProjectFolder(projectId));
  const agents = await listSubAgents(projectId);
  const theirs = await Promise.all(
    agents.map(async ({ id, name }) => {
      const skills = await listLocalSkills(subAgentFolder(projectId, id)).catch(() => []);
      return skills.map((skill) => ({ ...skill, description: `[${name}] ${skill.description}`.trim() }));
    }),
  );
  return [...own, ...theirs.flat()].map(({ name, path, description }) => ({
    label: name,
    value: path,
    ...(description && { description }),
  }));
}

const described = (description: string | undefined) => (description ? ` — ${description}` : '');

/** The listing as a text that an agent reads directly. */
function formatItems(items: ContextItem[], category: string): string {
  if (items.length === 0) {
    return category === 'all' ? 'No context items available.' : `No ${category} found.`;
  }
  return (['browser_tab', 'application'] as const)
    .map((type) => items.filter((item) => item.type === type))
    .filter((section) => section.length > 0)
    .map((section) => {
      const heading = section[0]?.type === 'browser_tab' ? 'BROWSER TABS:' : 'APPLICATIONS:';
      const lines = section.map(
        ({ id, label, url, description }) => `  ${id}: ${label}${url ? ` (${url})` : described(description)}`,
      );
      return [heading, ...lines].join('\n');
    })
    .join('\n\n');
}
