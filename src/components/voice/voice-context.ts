/*
 * Collects what a voice agent can refer to, prints it as a list for the agent, and turns chosen
 * items into the text and metadata of a task. Each source is read through a query cache, cut to a
 * common limit and numbered, and a source that fails is noted while the others still count. The
 * formatter and the payload builder work only on items handed to them. Ids are positions in a
 * list, so they hold only while the same list is in the cache; once it is read anew or forgotten,
 * an id can mean something else.
 */
import { connectionName } from '@/common/connections/toolkits.pure';
import { CONTEXT_ELEMENTS, type ContextTagType, contextBlock } from '@/common/mentions/context-block.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { getAllUserConnections } from '@/src/actions/composio';
import { saveAppIcon } from '@/src/components/common/app-icon-cache';
import { isWebAddress, readSkills } from '@/src/components/composer/mention/mention-sources';
import { getNodeIcon } from '@/src/components/connections/node-types';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { reads } from '@/src/quarn-client/reads';

/** What is open on this computer or connected to the project, as the voice agent names it: by short ids. */

type VoiceContextType = 'connection' | 'skill' | 'browser_tab' | 'application' | 'executable';

export interface VoiceContextItem {
  id: string;
  type: VoiceContextType;
  label: string;
  /**
   * What a task gets to work with, often more than the label: a tab adds its address, an
   * executable its path.
   */
  value: string;
  description: string;
  /**
   * Set for web addresses only. For a connection it is the address of the icon, not of a page.
   */
  url?: string;
}

/**
 * Sources leave out the id, since items are numbered only after the list is cut.
 */
type Found = Omit<VoiceContextItem, 'id'>;
/**
 * Counted for each source, so four sources give at most 60 items.
 */
const MOST = 15;
const FRESH_MS = 30_000;

async function connections(projectId: string): Promise<Found[]> {
  if (!projectId) return [];
  // A flatMap, so that a connection without a slug or not active can drop out by giving an empty
  // list.
  return (await getAllUserConnections(projectId)).flatMap(({ toolkit: slug, status }): Found[] => {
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
  // Outside the desktop app there is no such API, and the list is empty instead of a failure.
  const open = (await desktopApi()?.listBrowserTabs(projectId ? { projectId } : undefined)) ?? [];
  return open.map(({ title, url }) => {
    const isWeb = isWebAddress(url);
    return {
      type: 'browser_tab',
      label: title.length > 60 ? `${beginningOf(title, 57)}...` : title,
      value: isWeb ? `${title} | ${url}` : title,
      description: url,
      ...(isWeb && { url }),
    };
  });
}

async function programs(): Promise<Found[]> {
  // Cut before the loop, so that icons are saved only for programs that can be listed.
  const installed = ((await desktopApi()?.listExecutables()) ?? []).slice(0, MOST);
  return installed.map(({ kind, name, path, description, icon }) => {
    if (icon) saveAppIcon(name, icon);
    const isApp = kind === 'app';
    return {
      type: isApp ? 'application' : 'executable',
      label: name,
      value: isApp ? name : `${name} (${path})`,
      description: description || path,
    };
  });
}

/** By the names under which the voice agent asks for them, with what the ids of each begin with. */
const SOURCES = {
  connections: ['conn', connections],
  skills: ['skill', skills],
  tabs: ['tab', tabs],
  apps: ['app', programs],
} satisfies Record<string, [prefix: string, read: (projectId: string) => Promise<Found[]>]>;

type ContextCategory = keyof typeof SOURCES;
/**
 * In the order in which SOURCES is written, which is also the order of the items and of the
 * headings in the list.
 */
const ALL = Object.keys(SOURCES) as ContextCategory[];

/**
 * Asks for own keys only, so a word such as "toString" isn't taken for a category.
 */
const isContextCategory = (name: string): name is ContextCategory => Object.hasOwn(SOURCES, name);

/**
 * Parts left out vanish from the key: keyOf() is just ['voice context'], the beginning of every
 * other key here. Removing by it therefore clears all sources and projects at once.
 */
const keyOf = (category?: ContextCategory, projectId?: string) =>
  ['voice context', category, projectId].filter((part) => part !== undefined);

export const forgetVoiceContext = () => reads.removeQueries({ queryKey: keyOf() });

export interface VoiceContext {
  items: VoiceContextItem[];
  /** What couldn't be read, each with the reason. */
  unread: string[];
}

/** What there is now, of one kind or of all. */
export async function gatherVoiceContext(projectId: string, category = ''): Promise<VoiceContext> {
  const context: VoiceContext = { items: [], unread: [] };
  const gather = async (name: ContextCategory) => {
    const [prefix, read] = SOURCES[name];
    // Within 30 seconds the same list comes back, so "tab-2" means the same tab when the agent
    // names it shortly after hearing of it.
    const found = await reads.fetchQuery({
      queryKey: keyOf(name, projectId),
      queryFn: () => read(projectId),
      staleTime: FRESH_MS,
    });
    return found.slice(0, MOST).map((item, index) => ({ id: `${prefix}-${index}`, ...item }));
  };
  // An empty or unknown category reads everything.
  const wanted = isContextCategory(category) ? [category] : ALL;
  // Answers keep the order of `wanted`, so the index below names the source that failed.
  const answers = await Promise.allSettled(wanted.map(gather));
  answers.forEach((answer, index) => {
    if (answer.status === 'fulfilled') context.items.push(...answer.value);
    else context.unread.push(`${wanted[index]}: ${messageOf(answer.reason)}`);
  });
  return context;
}

/**
 * Both kinds of programs share a heading and so end up in one group.
 */
const HEADERS: Readonly<Record<VoiceContextType, string>> = {
  browser_tab: 'BROWSER TABS',
  application: 'APPLICATIONS',
  executable: 'APPLICATIONS',
  connection: 'CONNECTIONS',
  skill: 'SKILLS',
};

export function formatVoiceContextList({ items, unread }: VoiceContext, category = ''): string {
  const failures = unread.map((failure) => `Couldn’t read ${failure}`);
  // "None found" is said only when nothing failed; otherwise the failures are listed.
  if (items.length === 0 && failures.length === 0) {
    return isContextCategory(category) ? `No ${category} found.` : 'No context items available right now.';
  }
  const groups = new Map<string, string[]>();
  for (const { id, type, label, url, description } of items) {
    const more = url ? ` (${url})` : description && ` — ${description}`;
    const header = HEADERS[type];
    groups.set(header, [...(groups.get(header) ?? []), `  ${id}: ${label}${more}`]);
  }
  return [...[...groups].map(([header, lines]) => [`${header}:`, ...lines].join('\n')), ...failures].join(
    '\n\n',
  );
}

/** A connection has no place in the block of a prompt; the task's record names it. */
const isTag = (item: VoiceContextItem): item is VoiceContextItem & { type: ContextTagType } =>
  Object.hasOwn(CONTEXT_ELEMENTS, item.type);

/** The request of a task that is about these things, and what its record keeps of them. */
export function buildVoiceTaskPayload(
  description: string,
  items: readonly VoiceContextItem[],
): { task: string; metadata: Record<string, unknown> } {
  // Otherwise the prompt's block takes only items that are tags, while the metadata keeps them
  // all, connections included.
  if (items.length === 0) return { task: description, metadata: {} };
  return {
    task: contextBlock(items.filter(isTag)) + description,
    metadata: {
      context_tags: items.map(({ type, label, value, url }) => ({ type, label, value, ...(url && { url }) })),
      source: 'voice_agent',
    },
  };
}
