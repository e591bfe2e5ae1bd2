export interface SettingsEntry {
  label: string;
  href: string;
  pattern: RegExp;
}

const entry = (label: string, href: string, pattern = new RegExp(`^${href}(/|$)`)): SettingsEntry => ({
  label,
  href,
  pattern,
});

/** The settings navigation. A project's team is there while a project is open. */
export function settingsSections(teamHref: string | null): { title: string; entries: SettingsEntry[] }[] {
  return [
    {
      title: 'This project',
      entries: [
        entry('Project', '/settings/project'),
        ...(teamHref ? [entry('Team', teamHref, /\/team$/)] : []),
        entry('Cloud usage', '/settings/infra-usage'),
      ],
    },
    {
      title: 'Workspace',
      entries: [
        entry('General', '/settings/general'),
        entry('AI agents', '/workspace/agents'),
        entry('Goals and schedules', '/workspace/goals'),
        entry('Browser', '/configurations/browser'),
        entry('Daemon Monitor', '/settings/daemon-monitor'),
      ],
    },
    {
      title: 'Agents on this computer',
      entries: [
        entry('Terminal', '/configurations/terminal'),
        entry('Files and folders', '/configurations/filesystem'),
        entry('Mouse and screen', '/configurations/desktop', /^\/(configurations\/desktop|ai-agent)(\/|$)/),
        entry('Cloud bridge', '/bridge'),
      ],
    },
    { title: 'Account', entries: [entry('Credits & Usage', '/settings/credits')] },
  ];
}

export function activeEntry(sections: ReturnType<typeof settingsSections>, path: string): SettingsEntry {
  const entries = sections.flatMap((section) => section.entries);
  const general = entries.find(({ href }) => href === '/settings/general')!;
  return entries.find(({ pattern }) => pattern.test(path)) ?? general;
}
