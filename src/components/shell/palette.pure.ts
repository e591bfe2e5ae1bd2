/*
 * Turns tasks, conversations, projects, channels and apps, along with fixed places and settings,
 * into rows of one shape and filters those into titled groups. `workEntries` makes the rows for
 * tasks and conversations, `searchIndex` puts such rows beside those it builds from the other
 * sources, and `searchGroups` and `taskGroups` narrow them by a query. The query has to go through
 * `readQuery` first, because the rows hold their texts as `searchText` leaves them. Nothing is
 * remembered between calls; the fixed rows are built once, when the module loads.
 */
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { appTypeMeta, resolveAppTypeKey, statusBadge } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import type { Conversation } from '@/common/records/conversation';
import { TASK_STATUS_LABEL, taskTitle, withLatestRuns } from '@/common/tasks/ai-agent-task';
import { readTime } from '@/common/text/relative-time.pure';
import { searchText } from '@/common/text/search-text.pure';
import type { TaskHead } from '@/src/actions/ai-agent-tasks';
import { BUSINESS_SECTIONS, PROJECT_SURFACES } from '@/src/components/common/navigation.pure';
import {
  aiTaskHref,
  channelHref,
  projectHref,
  quarnAppHref,
  taskHref,
} from '@/src/components/common/page-links.pure';
import { stateNow, type UnderWay, underWay } from '@/src/components/common/under-way.pure';
import { quarnDashboardHref } from '@/src/components/console/deck-tools.pure';
import { activeEntry, settingsSections } from '@/src/components/settings/settings-navigation.pure';
import { QUARN_RESOURCES, type QuarnResource } from '@/src/constants/project-resources';

/** One line of the palette. `texts` are what it is found by, in lower case: first its name, and its number if it has one. */
export interface PaletteEntry {
  /**
   * Begins with the kind of row, so that a task and an app with the same id don't clash in one
   * list.
   */
  id: string;
  title: string;
  hint?: string;
  icon: string;
  href: string;
  status?: string;
  /** Set on tasks and conversations. */
  work?: { live: boolean; waiting: boolean; at: number };
  /** The letter that does the same with Cmd or Ctrl. */
  shortcut?: string;
  /** For rows of a kind that has its own mark. */
  appType?: string | null;
  /**
   * The order counts: `searchGroups` moves a row up when one of its first two texts equals the
   * query, and `bestEntry` looks at the first alone.
   */
  texts: string[];
  /** Only for those who look for it. */
  isSearchedOnly?: boolean;
}

export interface PaletteGroup {
  title: string;
  entries: PaletteEntry[];
}

interface Named {
  id: string;
  name: string;
  description?: string | null;
}

/**
 * Missing and empty texts are dropped, so later ones move up: a conversation without a number has
 * its scope label or its status in second place. It has to stand above the fixed rows, which call
 * it while the module loads.
 */
const found = (...texts: (string | null | undefined)[]) =>
  texts.filter((text): text is string => Boolean(text)).map(searchText);

/**
 * The whole query must occur inside a single text, so words that are spread over two texts of a
 * row don't find it.
 */
function matches(entry: PaletteEntry, query: string): boolean {
  return query === '' ? !entry.isSearchedOnly : entry.texts.some((text) => text.includes(query));
}

/**
 * Rows and queries must be folded by the same function, or `includes` would miss on case. Trimming
 * first makes a query of spaces count as nothing typed.
 */
export function readQuery(text: string): string {
  return searchText(text.trim());
}

/**
 * Statuses that aren't listed here get the plain task icon in `taskEntry`.
 */
const OUTCOME_ICON: Readonly<Record<string, string>> = { failed: 'failed', cancelled: 'stopped' };

/**
 * Translates what `stateNow` returns into task statuses, so that live and stored states share the
 * labels of `TASK_STATUS_LABEL`.
 */
const STATUS_NOW = { waiting: 'waiting_human', working: 'in_progress' } as const;

/**
 * What is under way now wins over the stored status: a task stored as `pending` that `stateNow`
 * calls `working` is labelled, and given its icon, as `in_progress`. An earlier run comes up only
 * in a search, unless it is still live.
 */
function taskEntry(task: TaskHead, now: UnderWay, isEarlierRun: boolean): PaletteEntry {
  const title = taskTitle(task);
  const state = stateNow(now, task.id);
  const current = state ? STATUS_NOW[state] : task.status;
  const status = TASK_STATUS_LABEL[current];
  const waiting = current === 'waiting_human';
  // Waiting counts as live too. That keeps such a task out of Recent in `taskGroups`, while its
  // `waiting` flag keeps it out of Working.
  const live = waiting || current === 'pending' || current === 'in_progress';
  return {
    id: `task-${task.id}`,
    title,
    icon: OUTCOME_ICON[current] ?? 'task',
    href: aiTaskHref(task.id),
    status,
    work: {
      live,
      waiting,
      at: readTime(task.created_at) || 0,
    },
    texts: found(title, task.task, status),
    isSearchedOnly: isEarlierRun && !live,
  };
}

/** Null for a talk that no page shows: not about a task, and not about an app that there is. */
function conversationEntry(
  conversation: Conversation,
  projectId: string,
  { keys = NO_KEYS, openTasks = null, apps = null }: KnownWork,
  now: UnderWay,
): PaletteEntry | null {
  const { id, scope_label, project_task_id, web_app_id } = conversation;
  // The task comes first when a talk has both ids; the link and the look-up of the live state
  // follow the same choice.
  const about = project_task_id || web_app_id;
  if (!about) return null;
  // It was named after its app, which may be called something else by now, or be gone.
  const app = project_task_id ? null : apps?.find((candidate) => candidate.id === web_app_id);
  // `app` is null for a talk about a task and undefined when no app was found. While `apps` is
  // still null the look-up gives undefined as well, so testing `apps` first keeps those rows until
  // the list is there to judge by.
  if (apps && app === undefined) return null;
  const title =
    app?.name ||
    conversation.title ||
    (scope_label ? `${scope_label} conversation` : 'Untitled conversation');
  // Asked with the id of the task or app, not with the conversation's own.
  const state = stateNow(now, about);
  // Nobody closes the talk about a task: it is over with the task.
  const isOver = Boolean(project_task_id && openTasks && !openTasks.has(project_task_id));
  // Shown only when nothing is under way. A task missing from `openTasks` ends the talk even if
  // its own status says otherwise; as long as `openTasks` is null, only the conversation's status
  // decides.
  const own = isOver || conversation.status === 'ended' ? 'Ended' : 'Open';
  const status = state ? TASK_STATUS_LABEL[STATUS_NOW[state]] : own;
  // Goes second into `texts`, so that typing the whole number brings the row to the top of its
  // group.
  const key = keys.get(project_task_id ?? '');
  return {
    id: `conversation-${id}`,
    title,
    ...(key && { hint: key }),
    icon: 'conversation',
    href: project_task_id
      ? taskHref({ id: project_task_id }, projectId)
      : quarnAppHref(web_app_id!, { projectId }),
    status,
    work: {
      live: state !== null,
      waiting: state === 'waiting',
      at: readTime(conversation.last_message_at ?? conversation.created_at) || 0,
    },
    texts: found(title, key, scope_label, status),
  };
}

/**
 * One shared map for every call without keys. `conversationEntry` reads it only when it is called,
 * so it may be declared below that function.
 */
const NO_KEYS: ReadonlyMap<string, string> = new Map();

/** What is known of the things that conversations are about. */
interface KnownWork {
  /** By a task's id its number, such as "SHO-9". */
  keys?: ReadonlyMap<string, string>;
  /** Those that haven't been accepted yet. Null as long as they aren't known. */
  openTasks?: ReadonlySet<string> | null;
  /** Null as long as they aren't known. */
  apps?: readonly Named[] | null;
}

/** Tasks and conversations together, newest first. */
export function workEntries(
  tasks: readonly TaskHead[],
  conversations: readonly Conversation[],
  projectId: string,
  known: KnownWork = {},
  now = underWay(null),
): PaletteEntry[] {
  // Tasks with a `trigger_id` get no row, and they are taken out before the latest runs are
  // determined, so that they have no say in which runs those are.
  const own = tasks.filter(({ trigger_id }) => !trigger_id);
  // The set compares by reference: `withLatestRuns` must hand back the very objects it was given,
  // or each task would be taken for an earlier run.
  const recent = new Set(withLatestRuns(own));
  // Both builders turn a time that can't be read into 0, so such rows sort to the end instead of
  // bringing NaN into the comparison.
  return [
    ...own.map((task) => taskEntry(task, now, !recent.has(task))),
    ...conversations.flatMap((row) =>
      row.archived ? [] : (conversationEntry(row, projectId, known, now) ?? []),
    ),
  ].sort((a, b) => b.work!.at - a.work!.at);
}

/**
 * `work` arrives as finished rows, such as `workEntries` returns; the other lists are raw records
 * that `searchIndex` turns into rows itself.
 */
export interface PaletteSources {
  project: { id: string; name: string } | null;
  projects: readonly Named[];
  channels: readonly Named[];
  apps: readonly AppRecord[];
  work: readonly PaletteEntry[];
}

/** Everything the Search tab can find, built once per change of its sources and not per key press. */
export function searchIndex({ project, projects, channels, apps, work }: PaletteSources) {
  // The open project is left out of `projects` below, since its own pages are listed under
  // `surfaces`.
  const id = project?.id ?? '';
  return {
    project,
    create: [...startWork(project), WORK_IN_FOLDER],
    surfaces: project
      ? [
          ...PROJECT_SURFACES.map((surface) => ({
            id: `surface-${surface.id}`,
            title: surface.label,
            hint: surface.hint,
            icon: surface.icon,
            href: projectHref(id, surface.id),
            texts: found(surface.label, surface.hint, surface.keywords),
          })),
          BUSINESS,
          LIBRARY,
          ...PLACES,
          ...DASHBOARD_SECTIONS.map((section) => dashboardEntry(id, section)),
        ]
      : [],
    projects: projects
      .filter((other) => other.id !== id)
      .map((other) => ({
        id: `project-${other.id}`,
        title: other.name,
        hint: other.description || 'Open this software workspace',
        icon: 'projects',
        href: projectHref(other.id),
        texts: found(other.name, other.description),
      })),
    channels: channels.map((channel) => ({
      id: `channel-${channel.id}`,
      title: channel.name,
      hint: channel.description || 'Project discussion and shared work',
      icon: 'channel',
      href: channelHref(id, channel.id),
      texts: found(channel.name, `#${channel.name}`, channel.description),
    })),
    apps: apps.map((app) => {
      // The names of the kind and of the status go into `texts` too, so an app can be found by
      // what it is or how it stands, and not just by its name.
      const { label } = appTypeMeta(app.type, app.framework);
      const status = statusBadge(app.status).label;
      return {
        id: `app-${app.id}`,
        title: app.name,
        hint: app.description || `${label} · Open code, preview, and delivery`,
        icon: 'app',
        appType: resolveAppTypeKey(app.type, app.framework),
        href: quarnAppHref(app.id, { projectId: id }),
        status,
        texts: found(app.name, app.description, label, status),
      };
    }),
    work,
    setup: SETUP,
    settings: SETTINGS,
  };
}

export type SearchIndex = ReturnType<typeof searchIndex>;

/**
 * Gives a list rather than a row or null, so that callers can spread it: without a project it
 * simply adds nothing.
 */
function startWork(project: { id: string; name: string } | null): PaletteEntry[] {
  if (!project) return [];
  return [
    {
      id: 'start-work',
      title: 'Start new work',
      hint: `Ask the team in ${project.name || 'this project'}`,
      icon: 'new',
      href: projectHref(project.id),
      shortcut: 'N',
      texts: found('Start new work', 'New task', 'Build an app', 'Ask the AI software team'),
    },
  ];
}

/**
 * Needs no project, so the Create group has this row even when `startWork` gives none.
 */
const WORK_IN_FOLDER: PaletteEntry = {
  id: 'work-in-folder',
  title: 'Work in a folder',
  hint: 'Its files and terminals, and an agent beside them',
  icon: 'collab',
  href: '/collab',
  texts: found('Work in a folder', 'Collab open import folder repository git files editor terminal'),
};

/**
 * Typing the name of a section finds this row, but the link leads to the business page and not to
 * that section.
 */
const BUSINESS: PaletteEntry = {
  id: 'surface-business',
  title: 'Business',
  hint: 'Products, orders, customers and the brand',
  icon: 'business',
  href: '/quarn/business',
  texts: found('Business', ...BUSINESS_SECTIONS.map(({ label }) => label)),
};

const LIBRARY: PaletteEntry = {
  id: 'surface-library',
  title: 'Library',
  hint: 'Every app, table and file that was made here',
  icon: 'library',
  href: '/library',
  texts: found('Library', 'files documents deliverables outputs artifacts'),
};

/** Beside the project's own pages; they come into the list once somebody looks for them. */
const PLACES: PaletteEntry[] = [
  {
    id: 'place-home',
    title: 'Home',
    hint: 'Hand over work on this computer, and go on where you left off',
    icon: 'work',
    href: '/home',
    texts: found('Home', 'work computer start'),
  },
  {
    id: 'place-automations',
    title: 'Automations',
    hint: 'Workflows that do the same steps each time',
    icon: 'automations',
    href: '/quarn/workflow',
    texts: found('Automations', 'workflows schedules triggers'),
  },
  {
    id: 'place-chat-apps',
    title: 'Chat apps',
    hint: 'Agents that answer where people write to you',
    icon: 'automations',
    href: '/chat-apps',
    texts: found('Chat apps', 'messengers webhooks LINE Telegram Discord Slack'),
  },
  {
    id: 'place-projects',
    title: 'All projects',
    hint: 'Open, add or delete a project',
    icon: 'projects',
    href: '/projects',
    texts: found('All projects', 'new project', 'switch project'),
  },
  {
    id: 'place-organizations',
    title: 'Organizations',
    hint: 'Those you belong to',
    icon: 'projects',
    href: '/organization',
    texts: found('Organizations', 'workspace company'),
  },
];

/**
 * `as const` keeps the literal names, which `dashboardEntry` needs as keys of `QUARN_RESOURCES`.
 * The order here is the order of the rows.
 */
const DASHBOARD_SECTIONS = [
  ...(['overview', 'deploy', 'domains', 'env', 'database', 'auth', 'storage'] as const),
  ...(['chat-channels', 'payments', 'functions', 'ai-gateway'] as const),
];

/** What all apps of a project share, section by section, also under its older names. */
function dashboardEntry(projectId: string, section: (typeof DASHBOARD_SECTIONS)[number]): PaletteEntry {
  const { label, description, formerly }: QuarnResource = QUARN_RESOURCES[section];
  // The overview goes by another name in the palette, and its own label isn't among the texts it
  // is found by.
  const title = section === 'overview' ? 'Apps' : label;
  return {
    id: `dashboard-${section}`,
    title,
    hint: description,
    icon: 'build',
    href: quarnDashboardHref(projectId, section),
    texts: found(title, description, formerly),
  };
}

/**
 * Has to be declared before `SETTINGS`, which reads it while the module loads and skips the pages
 * already listed here, so that `/settings/general`, for one, doesn't come up twice in a search.
 */
const SETUP: PaletteEntry[] = [
  {
    id: 'setup-agents',
    title: 'Connect an agent',
    hint: 'Install and sign in to the coding agents on this computer',
    icon: 'agents',
    href: '/quarn/onboarding',
    texts: found('Connect an agent', 'install sign in setup', ...ROLE_AGENTS.map(roleAgentName)),
  },
  {
    id: 'setup-own-agents',
    title: 'Your agents',
    hint: 'The main agent, its backup and subagents, and what each is given',
    icon: 'agents',
    href: '/quarn/agents',
    texts: found('Your agents', 'org chart manager subagents backup', 'model usage MCP skills prompt'),
  },
  {
    id: 'setup-connections',
    title: 'Connect other apps',
    hint: 'Mail, documents, chat and more for your agents',
    icon: 'connections',
    href: '/configurations/connections',
    texts: found('Connect other apps', 'integrations accounts connections', 'Gmail Slack GitHub Notion'),
  },
  {
    id: 'setup-tools',
    title: 'Agent tools',
    hint: 'What cloud agents may do on this computer',
    icon: 'tools',
    href: '/settings/agent-tools',
    texts: found('Agent tools', 'permissions access computer'),
  },
  {
    id: 'setup-settings',
    title: 'Settings',
    icon: 'settings',
    href: '/settings/general',
    shortcut: ',',
    texts: found('Settings', 'preferences general', activeEntry(settingsSections(null), '').holds),
  },
  {
    id: 'setup-contact',
    title: 'Contact us',
    hint: 'Ask the people behind Brimlet',
    icon: 'settings',
    href: '/contact',
    texts: found('Contact us', 'help support message feedback'),
  },
];

/** Only for those who look for them: without a query they would hide the rest of the list. */
const SETTINGS: PaletteEntry[] = settingsSections(null)
  .flatMap(({ entries }) => entries)
  .filter(({ href }) => !SETUP.some((entry) => entry.href === href))
  .map(({ label, href, holds }) => ({
    id: `settings-${href}`,
    title: label,
    hint: 'Settings',
    icon: 'settings',
    href,
    texts: found(label, `Settings ${label}`, holds),
  }));

/** The groups of the Search tab. Without a query each shows a few, with one all that a list can hold. */
export function searchGroups(index: SearchIndex, query: string): PaletteGroup[] {
  // The cut follows the order of the index, so without a query it is the first six surfaces that
  // show. Moving rows in `searchIndex` changes which ones those are.
  const few = query ? 20 : 6;
  const pick = (entries: readonly PaletteEntry[], most: number) => {
    const picked = entries.filter((entry) => matches(entry, query));
    // Whoever writes a whole name or number wants that one, however many begin like it.
    const called = picked.filter(({ texts }) => texts.slice(0, 2).includes(query));
    // A set keeps the order in which things were first added, so exact matches lead and aren't
    // repeated. It has to happen before the cut: with 25 matches and the exact one in 23rd place,
    // cutting at 20 first would lose it.
    return [...new Set([...called, ...picked])].slice(0, most);
  };
  return [
    { title: 'Create', entries: pick(index.create, few) },
    { title: index.project?.name || 'Current project', entries: pick(index.surfaces, few) },
    { title: query ? 'Projects' : 'Other projects', entries: pick(index.projects, few) },
    { title: 'Channels', entries: pick(index.channels, few) },
    { title: 'Apps', entries: pick(index.apps, few) },
    { title: 'Tasks', entries: pick(index.work, query ? 20 : 8) },
    {
      title: 'Set up Brimlet Code',
      entries: pick(query ? [...index.setup, ...index.settings] : index.setup, few),
    },
  ].filter(({ entries }) => entries.length > 0);
}

/** The one that Enter opens: what is called so, also where others that only speak of it stand above. */
export function bestEntry(entries: readonly PaletteEntry[], query: string): number {
  // The space in front of both makes the query match only where a word begins: `adm` fits the name
  // `shop admin`, but `min` doesn't.
  const called = entries.findIndex(({ texts: [name] }) => ` ${name}`.includes(` ${query}`));
  // `findIndex` gives -1 when no name fits, and the first row is taken then. An empty list gives 0
  // as well, so the caller can't count on an entry being there.
  return Math.max(called, 0);
}

/**
 * These names are also the titles of the groups, the keys of the counts and, in lower case, part
 * of the message for an empty view. Renaming one means changing `taskGroups` as well.
 */
export const TASK_VIEWS = ['All', 'Needs you', 'Working', 'Recent'] as const;
export type TaskView = (typeof TASK_VIEWS)[number];

/** More than anyone reads; the count above the list tells the whole. */
const MOST_ROWS = 50;

/** The Tasks tab: how many rows each view has, and the groups of the chosen one. */
export function taskGroups(
  work: readonly PaletteEntry[],
  query: string,
  view: TaskView,
  project: { id: string; name: string } | null,
): { groups: PaletteGroup[]; counts: Record<TaskView, number>; empty: string | null } {
  // Inside this function `found` is the list of matching rows and hides the helper of that name.
  const found = work.filter((entry) => matches(entry, query));
  const needsYou = found.filter(({ work: state }) => state?.waiting);
  const working = found.filter(({ work: state }) => state?.live && !state.waiting);
  // Cut before it is counted, so the count of Recent never exceeds 20. As `slice` takes the front,
  // these are the newest only if `work` comes sorted, as `workEntries` leaves it.
  const recent = found.filter(({ work: state }) => !state?.live).slice(0, 20);
  const shown = (name: TaskView) => view === 'All' || view === name;
  const groups = [
    { title: 'Needs you', entries: shown('Needs you') ? needsYou.slice(0, MOST_ROWS) : [] },
    { title: 'Working', entries: shown('Working') ? working.slice(0, MOST_ROWS) : [] },
    { title: 'Recent', entries: shown('Recent') ? recent : [] },
  ].filter(({ entries }) => entries.length > 0);
  // Independent of the chosen view, so that every tab can show its number. Waiting and working
  // rows are counted before the cut for display: with 60 waiting, the count says 60 while the
  // group lists 50.
  const counts = {
    All: needsYou.length + working.length + recent.length,
    'Needs you': needsYou.length,
    Working: working.length,
    Recent: recent.length,
  };
  let empty: string | null = null;
  if (groups.length === 0) {
    if (query) empty = 'Nothing matches that task search.';
    else if (view === 'All') empty = `No tasks in ${project?.name || 'this project'} yet.`;
    else empty = `No ${view.toLowerCase()} tasks right now.`;
  }
  // Added after `empty` is settled, because this group would make an empty result look filled. Its
  // rows don't pass through `matches`, so they stay whatever the query is, and the board's row can
  // do without texts.
  if (project) {
    groups.push({
      title: 'Actions',
      entries: [
        ...startWork(project),
        {
          id: 'open-board',
          title: 'Open task board',
          icon: 'board',
          href: projectHref(project.id, 'boards'),
          texts: [],
        },
      ],
    });
  }
  return { groups, counts, empty };
}
