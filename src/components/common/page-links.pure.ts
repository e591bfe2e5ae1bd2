/** The addresses of pages that other pages lead to, written in one place. */
const seg = encodeURIComponent;

function query(values: Record<string, string | null | undefined>): string {
  const given = Object.entries(values).filter((entry): entry is [string, string] => Boolean(entry[1]));
  return given.length ? `?${new URLSearchParams(given)}` : '';
}

export function projectHref(projectId: string, surface = 'home'): string {
  return `/projects/${seg(projectId)}/${surface}`;
}

/** Everybody at work in a project, with one run to look at first. */
export const consoleHref = (projectId: string, run?: string): string =>
  `${projectHref(projectId, 'console')}${query({ run })}`;

/** At the end of an address: opens what waits for the owner over its page. */
export const COMMAND_CENTER = '#command-center';

/** Where one is in what the project's team works by: at its documents, or at one record. */
export interface MemoryPlace {
  view?: string;
  document?: string;
  decision?: string;
}

export const memoryHref = (projectId: string, place: MemoryPlace = {}) =>
  `${projectHref(projectId, 'memory')}${query({ ...place })}`;

/** A document ("docs") or decision ("memory") that an agent left behind. */
export const entityHref = (projectId: string, type: string, id: string) =>
  memoryHref(projectId, type === 'docs' ? { document: id } : { decision: id });

/** Where cards and business records lie that an agent made or changed. */
export const recordsHref = (projectId: string, page: 'boards' | 'business') =>
  page === 'business' ? '/quarn/business' : `${projectHref(projectId, page)}${query({ view: 'cards' })}`;

/** A task on its own page. */
export function taskHref(task: { id: string }, projectId: string): string {
  return `${projectHref(projectId, 'tasks')}${query({ task: task.id })}`;
}

/** A task of a cloud agent on its own page. */
export function aiTaskHref(taskId: string): string {
  return `/dashboard${query({ taskId })}`;
}

export function channelHref(projectId: string, channelId: string): string {
  return projectHref(projectId, `channel/${seg(channelId)}`);
}

/** The channel of a goal, with the goal open beside the talk. */
export function channelGoalHref(projectId: string, channelId: string, goalId: string): string {
  return `${channelHref(projectId, channelId)}${query({ goal: goalId })}`;
}

/** A task inside the channel it was started from; its title shows while the task is still being read. */
export function channelTaskHref(
  projectId: string,
  channelId: string,
  taskId: string,
  title?: string | null,
): string {
  return `${channelHref(projectId, channelId)}${query({ task: taskId, title })}`;
}

/** A channel with its talk narrowed to one app. */
export function channelAppHref(
  projectId: string,
  channelId: string,
  appId: string,
  appName?: string | null,
  appType?: string | null,
): string {
  return `${channelHref(projectId, channelId)}${query({ app: appId, appName, appType })}`;
}

/** The app's own page, at one of its panels when that is named; without an app that of the first one. */
export function quarnAppHref(
  appId: string | undefined,
  { projectId, panel }: { projectId: string; panel?: string },
): string {
  return `/quarn/studio${query({ project: projectId, webApp: appId, panel })}`;
}

/** The channel a path shows, if it is one of that project. */
export function currentProjectChannelId(path: string, projectId: string): string | null {
  const match = /^\/projects\/([^/]+)\/channel\/([^/?#]+)/.exec(path);
  return match?.[1] === seg(projectId) && match[2] ? decodeURIComponent(match[2]) : null;
}

export const DEFAULT_CHANNEL_NAME = 'general';

/** Where something goes that names no channel: the general one, else the oldest. */
export function fallbackChannel<T extends { name: string }>(channels: readonly T[]): T | undefined {
  return channels.find(({ name }) => name === DEFAULT_CHANNEL_NAME) ?? channels[0];
}
