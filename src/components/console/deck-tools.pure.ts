/*
 * Builds the list of pages that the deck can lead to and searches it. The catalogue is made anew
 * from the project id on each call, with links that carry the project where there is one, and
 * findTools then narrows whatever list it is given. Nothing is stored between calls.
 */
import { searchText } from '@/common/text/search-text.pure';
import { projectHref } from '@/src/components/common/page-links.pure';

/**
 * The group type of DeckTool is derived from this list, so a tool can't name a group that is
 * missing here.
 */
export const TOOL_GROUPS = ['Workspace', 'Build & cloud', 'Account'] as const;

/** A page of the app that the deck leads to. */
export interface DeckTool {
  label: string;
  detail: string;
  href: string;
  group: (typeof TOOL_GROUPS)[number];
}

/** A section of the page that has all of a project's apps and services. */
export const quarnDashboardHref = (projectId: string | null, panel: string) =>
  `/quarn/dashboard?${new URLSearchParams({ ...(projectId && { project: projectId }), panel })}`;

/** Every tool of the project and of the account. */
export function deckToolCatalogue(projectId: string | null): DeckTool[] {
  // The empty id only satisfies the type: without a project the workspace tools are left out below
  // and Design uses its panel, so no such link gets into the result.
  const surface = (name: string) => projectHref(projectId ?? '', name);
  const panel = (name: string) => quarnDashboardHref(projectId, name);
  const workspace: [string, string, string][] = [
    ['Project home', 'Your work and decisions', surface('home')],
    ['Task board', 'Plans, progress and artifacts', surface('tasks')],
    ['Team settings', 'Roles, agents and permissions', surface('team')],
    ['Project memory', 'What your team knows', surface('memory')],
    ['Boards', 'Organize your work', surface('boards')],
  ];
  const build: [string, string][] = [
    ['Apps', panel('overview')],
    ['Design', projectId ? surface('design') : panel('design')],
    ['Docs', panel('docs')],
    ['Deploy & versions', panel('deploy')],
    ['Database', panel('database')],
    ['Authentication', panel('auth')],
    ['Files & storage', panel('storage')],
    ['Environment & keys', panel('env')],
    ['Domains', panel('domains')],
    ['Payments', panel('payments')],
    ['Functions', panel('functions')],
    ['AI gateway', panel('ai-gateway')],
    ['Workflows', '/quarn/workflow'],
    ['Business', '/quarn/business'],
  ];
  const account: [string, string, string][] = [
    ['AI agents', 'Connections and models', '/quarn/agents'],
    ['Cloud usage', 'Infrastructure consumption', '/settings/infra-usage'],
    ['AI credits', 'Brimlet AI balance', '/settings/credits'],
    ['Settings', 'Preferences and floating window', '/settings/general'],
    ['Switch project', 'All your projects', '/projects'],
  ];
  // Takes the group first, so that the function it returns can be handed straight to map.
  const tool =
    (group: DeckTool['group']) =>
    ([label, detail, href]: [string, string, string]): DeckTool => ({ label, detail, href, group });
  // Without a project this gives 14 build and 5 account tools; a project puts 5 workspace tools
  // ahead of them.
  return [
    ...(projectId ? workspace.map(tool('Workspace')) : []),
    ...build.map(([label, href]) => tool('Build & cloud')([label, 'Open in Brimlet', href])),
    ...account.map(tool('Account')),
  ];
}

export function findTools(tools: readonly DeckTool[], search: string): DeckTool[] {
  const wanted = searchText(search.trim());
  // The group is searched too, so "account" finds every account tool. The words must stand
  // together in this order: "board task" doesn't find "Task board".
  return tools.filter(({ label, detail, group }) =>
    searchText(`${label} ${detail} ${group}`).includes(wanted),
  );
}
