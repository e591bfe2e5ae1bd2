/*
 * Builds the settings navigation as data, and answers two questions about it: which entry belongs
 * to a path, and which ones fit a search. settingsSections makes the titled groups anew on each
 * call; activeEntry flattens them itself, while findEntries takes a list that is flat already.
 * Both go by the order in which the entries stand here. No state is kept between calls.
 */
import { searchText } from '@/common/text/search-text.pure';

export interface SettingsEntry {
  label: string;
  href: string;
  /** What is set there, for those who look for that and not for the page. */
  holds: string;
  pattern: RegExp;
}

/**
 * The default pattern takes the href and whatever lies below it: `/bridge` fits `/bridge` and
 * `/bridge/log`, but not `/bridges`, as a slash or the end has to follow. The href goes in
 * unescaped, so one with special characters needs a pattern of its own.
 */
const entry = (
  label: string,
  href: string,
  holds: string,
  pattern = new RegExp(`^${href}(/|$)`),
): SettingsEntry => ({ label, href, holds, pattern });

/** The settings navigation. A project's team is there while a project is open. */
export function settingsSections(teamHref: string | null): { title: string; entries: SettingsEntry[] }[] {
  return [
    {
      title: 'This project',
      entries: [
        entry('Project', '/settings/project', 'name description reset delete'),
        ...(teamHref ? [entry('Team', teamHref, 'roles models skills permissions', /\/team$/)] : []),
        entry('Cloud usage', '/settings/infra-usage', 'file storage database deploys'),
      ],
    },
    {
      title: 'Workspace',
      entries: [
        entry(
          'General',
          '/settings/general',
          'name email account theme appearance dark light accessibility screen reader approvals notifications quick panel agent tools',
        ),
        entry('AI agents', '/workspace/agents', 'specialists default model instructions skills'),
        entry('Goals and schedules', '/workspace/goals', 'scheduled jobs reminders'),
        entry('Browser', '/configurations/browser', 'profile data folder cookies stay signed in'),
        entry('Daemon Monitor', '/settings/daemon-monitor', 'runs agent usage cloud connection'),
      ],
    },
    {
      title: 'Agents on this computer',
      entries: [
        entry(
          'Terminal',
          '/configurations/terminal',
          'blocked commands permissions sudo shell time limit environment variables',
        ),
        entry('Files and folders', '/configurations/filesystem', 'allowed permissions temporary files size'),
        entry(
          'Mouse and screen',
          '/configurations/desktop',
          'keyboard desktop permissions ask before every action test',
          /^\/(configurations\/desktop|ai-agent)(\/|$)/,
        ),
        entry(
          'Cloud bridge',
          '/bridge',
          'security permissions approvals allowed blocked paths commands activity log browser extension',
        ),
      ],
    },
    { title: 'Account', entries: [entry('Credits & Usage', '/settings/credits', 'cost history AI calls')] },
  ];
}

export function activeEntry(sections: ReturnType<typeof settingsSections>, path: string): SettingsEntry {
  const entries = sections.flatMap((section) => section.entries);
  const general = entries.find(({ href }) => href === '/settings/general')!;
  // The first match wins, so order decides where patterns overlap. A path that none of them knows
  // counts as General, which therefore has to stay in the list under exactly this href.
  return entries.find(({ pattern }) => pattern.test(path)) ?? general;
}

/** Those that are called so, or where that is set. */
export const findEntries = (entries: readonly SettingsEntry[], query: string): SettingsEntry[] =>
  entries.filter(({ label, holds }) => searchText(`${label} ${holds}`).includes(searchText(query.trim())));
