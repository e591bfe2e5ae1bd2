import type { ContextTag } from '@/common/mentions/context-block.pure';
import { MENTION_TYPES, type MentionType } from '@/common/mentions/mention-tokens.pure';
import { flag, id, optional, optionalText, type Read, record, textOr, wordOf } from '@/common/records/schema';
import { searchText } from '@/common/text/search-text.pure';

/** One thing that can be mentioned, as the list offers it. */
export const MentionItem = record({
  id: id(),
  type: wordOf(...MENTION_TYPES),
  label: textOr(''),
  description: optionalText(),
  /** Becomes the value of the mention; icon and markers are added when it is picked. */
  value: textOr(''),
  url: optionalText(),
  /** PNG data in Base64. */
  icon: optionalText(),
  iconUrl: optionalText(),
  /** Where a tab is open. */
  browser: optionalText(),
  isWebRuntimeApp: optional(flag()),
  appType: optionalText(),
  appFramework: optionalText(),
});
export type MentionItem = Read<typeof MentionItem>;

/** What is gathered for a project, each list as its source gives it. */
export interface MentionSources {
  apps: readonly MentionItem[];
  browserTabs: readonly MentionItem[];
  skills: readonly MentionItem[];
  connections: readonly MentionItem[];
  workflows: readonly MentionItem[];
  quarnApps: readonly MentionItem[];
  /** The folders of this computer in which the project's videos are made. */
  workspaces: readonly MentionItem[];
}

export const NO_SOURCES: MentionSources = {
  apps: [],
  browserTabs: [],
  skills: [],
  connections: [],
  workflows: [],
  quarnApps: [],
  workspaces: [],
};

export const BROWSE_FILE = '__browse_file__';
export const BROWSE_FOLDER = '__browse_folder__';

const PICKERS: readonly MentionItem[] = [
  {
    id: 'browse-file',
    type: 'file',
    label: 'Browse File...',
    description: 'Open file picker to select any file',
    value: BROWSE_FILE,
  },
  {
    id: 'browse-folder',
    type: 'folder',
    label: 'Browse Folder...',
    description: 'Open folder picker to select any folder',
    value: BROWSE_FOLDER,
  },
];

interface UploadedFile {
  id: string;
  name: string;
  /** Known once the upload has ended. */
  url?: string;
  description?: string;
}

export interface OwnMentions {
  agents?: readonly MentionItem[];
  uploadedFiles?: readonly UploadedFile[];
  contextTags?: readonly ContextTag[];
  /** What agents made in this conversation; they come before everything else in the folder. */
  madeFiles?: readonly MentionItem[];
  folderFiles?: readonly MentionItem[];
}

const contextId = (type: string, value: string) => `ctx-${type}-${value}`;

/** Everything on offer: what the page has itself first, then the project and this computer, then the pickers. */
export function mentionItems(own: OwnMentions, sources: MentionSources): MentionItem[] {
  const { agents = [], uploadedFiles = [], contextTags = [], madeFiles = [], folderFiles = [] } = own;
  const ids = new Set<string>();
  const first = ({ id }: MentionItem) => {
    const isNew = !ids.has(id);
    ids.add(id);
    return isNew;
  };
  const ahead = [
    ...agents.filter((item) => (item.type === 'agent' || item.type === 'cloud_agent') && first(item)),
    ...uploadedFiles.flatMap(({ id, name, url, description }): MentionItem[] =>
      url ? [{ id: `uploaded-${id}`, type: 'uploaded_file', label: name, description, value: url, url }] : [],
    ),
    ...contextTags.map(contextItem).filter(first),
  ];
  const listed = new Set(ahead.map(({ id }) => id));
  // A thing that is in the prompt's context already isn't offered a second time.
  const fresh = ({ type, value }: MentionItem) => !listed.has(contextId(type, value));
  return [
    ...ahead,
    ...sources.quarnApps,
    ...sources.workspaces,
    ...madeFiles,
    ...folderFiles.filter(({ value }) => !madeFiles.some((made) => made.value === value)),
    ...sources.apps.filter(fresh),
    ...sources.browserTabs.filter(fresh),
    ...sources.skills.filter(fresh),
    ...sources.connections,
    ...sources.workflows,
    ...PICKERS,
  ];
}

const CONTEXT_TYPE: Partial<Record<ContextTag['type'], MentionType>> = {
  main_directory: 'folder',
  window: 'application',
  screen: 'application',
};

export const contextItem = ({ type, label, value, url, icon }: ContextTag): MentionItem => ({
  id: contextId(type, value),
  type: CONTEXT_TYPE[type] ?? (type as MentionType),
  label,
  description: type,
  value,
  url,
  icon,
});

/**
 * What is called by the typed words comes before what only speaks of them, so that Enter takes whom one means. Each kind stays
 * together under its heading, and among those with such names teammates stay first: "@test" means the Software Tester, though
 * this computer has a program of that name.
 */
export function filterMentions(items: readonly MentionItem[], query: string): readonly MentionItem[] {
  const wanted = searchText(query);
  if (!wanted) return items;
  const found = items
    .map((item) => ({ item, rank: rankOf(item, wanted) }))
    .filter(({ rank }) => rank < NO_MATCH);
  const byRank = (one: { rank: number }, other: { rank: number }) => one.rank - other.rank;
  const kinds = [...new Set(found.map(({ item }) => item.type))].map((type) =>
    found.filter(({ item }) => item.type === type).toSorted(byRank),
  );
  const isNamed = ([best]: typeof found) => best!.rank < IN_DESCRIPTION;
  return [...kinds.filter(isNamed), ...kinds.filter((kind) => !isNamed(kind))].flat().map(({ item }) => item);
}

const IN_DESCRIPTION = 2;
const NO_MATCH = 3;

interface Words {
  names: string[];
  description: string;
}
/** A folder may hold many thousands of files, which are looked through with every letter. */
const wordsOf = new WeakMap<MentionItem, Words>();

function readWords(item: MentionItem): Words {
  const { label, description = '' } = item;
  // A blank ends what is typed after the "@", so that "opsportal" means the Ops Portal.
  const names = /\s/.test(label) ? [label, label.replace(/\s+/g, '')] : [label];
  const words = { names: names.map(searchText), description: searchText(description) };
  wordsOf.set(item, words);
  return words;
}

function rankOf(item: MentionItem, wanted: string): number {
  const { names, description } = wordsOf.get(item) ?? readWords(item);
  if (names.some((name) => name.startsWith(wanted))) return 0;
  if (names.some((name) => name.includes(wanted))) return 1;
  return description.includes(wanted) ? IN_DESCRIPTION : NO_MATCH;
}
