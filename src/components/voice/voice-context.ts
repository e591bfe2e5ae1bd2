import { connectionName } from '@/common/connections/toolkits.pure';
import { CONTEXT_ELEMENTS, type ContextTagType, contextBlock } from '@/common/mentions/context-block.pure';
import { getAllUserConnections } from '@/src/actions/composio';
import { saveAppIcon } from '@/src/components/common/app-icon-cache';
import { isWebAddress, readSkills } from '@/src/components/composer/mention/mention-sources';
import { getNodeIcon } from '@/src/components/connections/node-types';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** What is open on this computer or connected to the project, as the voice agent names it: by short ids. */

export type VoiceContextType = 'connection' | 'skill' | 'browser_tab' | 'application' | 'executable';

export interface VoiceContextItem {
  id: string;
  type: VoiceContextType;
  label: string;
  value: string;
  description: string;
  url?: string;
}

const CATEGORIES: Readonly<Record<string, readonly VoiceContextType[]>> = {
  tabs: ['browser_tab'],
  apps: ['application', 'executable'],
  connections: ['connection'],
  skills: ['skill'],
};

export const isContextCategory = (name: string) => Object.hasOwn(CATEGORIES, name);

type Found = Omit<VoiceContextItem, 'id'>;
const MOST = 15;
const FRESH_MS = 30_000;

async function connections(projectId: string): Promise<Found[]> {
  if (!projectId) return [];
  return (await getAllUserConnections(projectId)).flatMap(({ toolkit, appUniqueId, status }): Found[] => {
    const slug = toolkit?.slug || appUniqueId || '';
    if (!slug || status !== 'ACTIVE') return [];
    const icon = getNodeIcon(`composio_${slug}`);
    return [
      {
        type: 'connection',
        label: connectionName(slug),
        value: slug,
        description: `Connected · ${slug}`,
        ...(isWebAddress(icon) && { url: icon }),
      },
    ];
  });
}

const skills = async (projectId: string): Promise<Found[]> =>
  (await readSkills(projectId || undefined)).map(({ name, value, description }) => ({
    type: 'skill',
    label: name,
    value,
    description,
  }));

async function tabs(projectId: string): Promise<Found[]> {
  const open = (await desktopApi()?.listBrowserTabs(projectId ? { projectId } : undefined)) ?? [];
  return open.map(({ title, url }) => {
    const isWeb = isWebAddress(url);
    return {
      type: 'browser_tab',
      label: title.length > 60 ? `${title.slice(0, 57)}...` : title,
      value: isWeb ? `${title} | ${url}` : title,
      description: url,
      ...(isWeb && { url }),
    };
  });
}

async function programs(): Promise<Found[]> {
  const installed = ((await desktopApi()?.listExecutables()) ?? []).slice(0, MOST);
  return installed.map(({ kind, name, path, description, icon }) => {
    if (icon) saveAppIcon(name, icon);
    const isApp = kind === 'app';
    return {
      type: isApp ? 'application' : 'executable',
      label: name,
      value: isApp ? name : `${name} (${path})`,
      description: description || path || '',
    };
  });
}

let kept: { at: number; projectId: string; items: Promise<VoiceContextItem[]> } | undefined;

export const forgetVoiceContext = () => {
  kept = undefined;
};

/** What there is now, of one kind or of all. A source that can't be read has nothing. */
export async function gatherVoiceContext(projectId: string, category = ''): Promise<VoiceContextItem[]> {
  if (!kept || kept.projectId !== projectId || Date.now() - kept.at >= FRESH_MS) {
    const source = async (prefix: string, read: Promise<Found[]>) =>
      (await read.catch(() => []))
        .slice(0, MOST)
        .map((item, index) => ({ id: `${prefix}-${index}`, ...item }));
    const items = Promise.all([
      source('conn', connections(projectId)),
      source('skill', skills(projectId)),
      source('tab', tabs(projectId)),
      source('app', programs()),
    ]).then((lists) => lists.flat());
    kept = { at: Date.now(), projectId, items };
  }
  const all = await kept.items;
  return isContextCategory(category) ? all.filter(({ type }) => CATEGORIES[category]!.includes(type)) : all;
}

const HEADERS: Readonly<Record<VoiceContextType, string>> = {
  browser_tab: 'BROWSER TABS',
  application: 'APPLICATIONS',
  executable: 'APPLICATIONS',
  connection: 'CONNECTIONS',
  skill: 'SKILLS',
};

export function formatVoiceContextList(items: readonly VoiceContextItem[], category = ''): string {
  if (items.length === 0) {
    return isContextCategory(category) ? `No ${category} found.` : 'No context items available right now.';
  }
  const groups = new Map<string, string[]>();
  for (const { id, type, label, url, description } of items) {
    const more = url ? ` (${url})` : description && ` — ${description}`;
    const header = HEADERS[type];
    groups.set(header, [...(groups.get(header) ?? []), `  ${id}: ${label}${more}`]);
  }
  return [...groups].map(([header, lines]) => [`${header}:`, ...lines].join('\n')).join('\n\n');
}

/** A connection has no place in the block of a prompt; the task's record names it. */
const isTag = (item: VoiceContextItem): item is VoiceContextItem & { type: ContextTagType } =>
  Object.hasOwn(CONTEXT_ELEMENTS, item.type);

/** The request of a task that is about these things, and what its record keeps of them. */
export function buildVoiceTaskPayload(
  description: string,
  items: readonly VoiceContextItem[],
): { task: string; metadata: Record<string, unknown> } {
  if (items.length === 0) return { task: description, metadata: {} };
  return {
    task: contextBlock(items.filter(isTag)) + description,
    metadata: {
      context_tags: items.map(({ type, label, value, url }) => ({ type, label, value, ...(url && { url }) })),
      source: 'voice_agent',
    },
  };
}
