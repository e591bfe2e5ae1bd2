/** Where the frame leads, and which of it a path belongs to. Icons are names of `shell-icon`. */
export type DestinationId = 'work' | 'build' | 'business' | 'settings';

export interface Destination {
  /**
   * What `activeDestination` answers with. It searches both lists below as one, so an id may stand
   * only once in the two together.
   */
  id: string;
  label: string;
  /**
   * Has to match the entry's own `pattern`, or the entry would not be the active one on the page
   * it leads to.
   */
  href: string;
  icon: string;
  /** Paths on which it is the active one. */
  pattern: RegExp;
}

/** The pages that stand beside the settings navigation. */
export const SETTINGS_PAGES = /^\/(settings|workspace|bridge|ai-agent|configurations(?!\/connections))(\/|$)/;

/**
 * The patterns here and in `BOTTOM_ITEMS` don't overlap. `/quarn/workflow` begins like Build, but
 * the lookahead there refuses it and leaves it to Automations; `SETTINGS_PAGES` leaves out the
 * connections in the same way. The `(\/|$)` at the end keeps `/homework` from counting as `/home`.
 */
export const DESTINATIONS: (Destination & { id: DestinationId })[] = [
  { id: 'work', label: 'Work', href: '/home', icon: 'work', pattern: /^\/(home|dashboard)(\/|$)/ },
  {
    id: 'build',
    label: 'Build',
    href: '/quarn',
    icon: 'build',
    pattern: /^\/quarn(?!\/(business|workflow))(\/|$)/,
  },
  {
    id: 'business',
    label: 'Business',
    href: '/quarn/business',
    icon: 'business',
    pattern: /^\/quarn\/business(\/|$)/,
  },
  {
    id: 'settings',
    label: 'Settings',
    href: '/settings/general',
    icon: 'settings',
    pattern: SETTINGS_PAGES,
  },
];

/** Further places, under the recent work. */
export const BOTTOM_ITEMS: Destination[] = [
  {
    id: 'projects',
    label: 'Projects',
    href: '/projects',
    icon: 'projects',
    pattern: /^\/(projects|organization)(\/|$)/,
  },
  {
    id: 'collab',
    label: 'Collab',
    href: '/collab',
    icon: 'collab',
    pattern: /^\/collab(\/|$)/,
  },
  {
    id: 'automations',
    label: 'Automations',
    href: '/quarn/workflow',
    icon: 'automations',
    pattern: /^\/(quarn\/workflow|chat-apps)(\/|$)/,
  },
  {
    id: 'connections',
    label: 'Connections',
    href: '/configurations/connections',
    icon: 'connections',
    pattern: /^\/configurations\/connections(\/|$)/,
  },
  { id: 'library', label: 'Library', href: '/library', icon: 'library', pattern: /^\/library(\/|$)/ },
];

/**
 * Expects the bare path: `/quarn/business?tab=orders` matches nothing, because a slash or the end
 * has to follow `business`. Null means that no entry is active.
 */
export function activeDestination(path: string): string | null {
  // The first match wins, so a new pattern that overlaps an earlier one would lose to it.
  return [...DESTINATIONS, ...BOTTOM_ITEMS].find(({ pattern }) => pattern.test(path))?.id ?? null;
}

/**
 * The order matters: whatever stands first gets the plain `/quarn/business`, the others their id
 * in `?tab=`, as in `/quarn/business?tab=orders`.
 */
const SECTIONS = [
  ['overview', 'Overview'],
  ['products', 'Products'],
  ['orders', 'Orders'],
  ['customers', 'Customers'],
  ['sales', 'Sales'],
  ['marketing', 'Marketing'],
  ['content', 'Content'],
  ['analytics', 'Analytics'],
  ['payments', 'Payments'],
  ['support', 'Support'],
] as const;

/** The tabs of the business hub; the first one needs no mark in its address. */
export const BUSINESS_SECTIONS = SECTIONS.map(([id, label], index) => ({
  id,
  label,
  href: index === 0 ? '/quarn/business' : `/quarn/business?tab=${id}`,
}));

/**
 * Through `as const` each `id` keeps its literal type and the list can't be changed in place.
 * `keywords` is one string, its words parted by spaces.
 */
export const PROJECT_SURFACES = [
  {
    id: 'home',
    label: 'Project home',
    short: 'Home',
    icon: 'home',
    hint: 'What is under way and what waits for you',
    keywords: 'start overview ask team',
  },
  {
    id: 'boards',
    label: 'Task board',
    short: 'Board',
    icon: 'board',
    hint: 'Every task by its state',
    keywords: 'tasks kanban backlog plan cards',
  },
  {
    id: 'console',
    label: 'Command center',
    short: 'Command center',
    icon: 'console',
    hint: 'What every agent is doing now',
    keywords: 'agents running live activity monitor',
  },
  {
    id: 'memory',
    label: 'Project memory',
    short: 'Memory',
    icon: 'memory',
    hint: 'Decisions and documents the team works by',
    keywords: 'documents decisions notes requirements knowledge',
  },
  {
    id: 'team',
    label: 'AI software team',
    short: 'Team',
    icon: 'team',
    hint: 'Who does what, on which agent',
    keywords: 'roles agents models skills people',
  },
  {
    id: 'design',
    label: 'Design board',
    short: 'Design',
    icon: 'design',
    hint: 'Every page your team draws, live and side by side',
    keywords: 'canvas pages screens mockups brand colours colors images pictures',
  },
  {
    id: 'videos',
    label: 'Videos',
    short: 'Videos',
    icon: 'videos',
    hint: 'Watch them take shape on this computer',
    keywords: 'film clip animation movie creative',
  },
] as const;

/**
 * Words that name a page where a project's id would otherwise stand, as in `/projects/settings`.
 * They can't serve as ids, since `sidebarProject` would answer with the current project.
 */
const RESERVED = ['home', 'settings'];

/**
 * The project whose sidebar a path shows: the one it names, the current one on pages about "the project",
 * none elsewhere.
 */
export function sidebarProject(path: string, currentProjectId: string): string | null {
  // A path begins with a slash, so the first part is empty and skipped: `/projects/a%20b/boards`
  // gives `projects` and `a%20b`.
  const [, area, first] = path.split('/');
  // Has to come before the check of `area`, which would answer null for these pages. An empty
  // current id becomes null here and below.
  if (SETTINGS_PAGES.test(path)) return currentProjectId || null;
  if (area !== 'projects') return null;
  // False for `/projects` and for `/projects/`, where `first` is undefined or empty.
  const named = first && !RESERVED.includes(first);
  // Ids are encoded in the address, so `a%20b` is answered as `a b`.
  return named ? decodeURIComponent(first) : currentProjectId || null;
}

/** Where a path pushed by the desktop leads. */
export function pushedPath(path: string): string {
  // Three addresses lead to the one page: `/quarn/daemon`, `/projects/settings/daemon-monitor` and
  // the page's own, each also with a slash at the end. Whatever else comes is passed on unchanged.
  return /^\/(quarn\/daemon|(projects\/)?settings\/daemon-monitor)\/?$/.test(path)
    ? '/settings/daemon-monitor'
    : path;
}
