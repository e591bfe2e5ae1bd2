/** The tabs beside a task's conversation. */
export interface PanelTab {
  id: string;
  kind: string;
  title: string;
  /** Of a tab that shows a local page. */
  pagePath?: string;
}

export interface PanelTabs {
  tabs: readonly PanelTab[];
  active: string;
}

const STEPS: PanelTab = { id: 'steps', kind: 'steps', title: 'Subtasks' };
const DELIVERED: PanelTab = { id: 'delivered', kind: 'delivered', title: 'Delivered' };

/** What can be opened besides; in this order in the menu. */
export const OFFERED_TABS: readonly PanelTab[] = [
  { id: 'team', kind: 'team', title: 'Team' },
  { id: 'checks', kind: 'checks', title: 'Check' },
  { id: 'memory', kind: 'memory', title: 'Decisions' },
];

export const FIRST_TABS: PanelTabs = { tabs: [STEPS, DELIVERED], active: 'steps' };

export const CAPTIONS: Readonly<Record<string, string>> = {
  steps: 'Every subtask of this task, and who is on it.',
  memory: 'What the team decided, and why — so nobody re-litigates it by accident.',
};

/** Adds the tab at the end unless it is open, and shows it. */
export function openTab({ tabs }: PanelTabs, tab: PanelTab): PanelTabs {
  return { tabs: tabs.some(({ id }) => id === tab.id) ? tabs : [...tabs, tab], active: tab.id };
}

export function closeTab({ tabs, active }: PanelTabs, id: string): PanelTabs {
  if (id === STEPS.id) return { tabs, active };
  const left = tabs.filter((tab) => tab.id !== id);
  return { tabs: left, active: active === id ? (left.at(-1)?.id ?? STEPS.id) : active };
}

/** Whether there is such a kind of tab. */
export const isPanelTab = (kind: string) =>
  [...FIRST_TABS.tabs, ...OFFERED_TABS].some((tab) => tab.kind === kind);

/** Brings a kind of tab forward; unchanged when there is no such tab. */
export function focusKind(state: PanelTabs, kind: string): PanelTabs {
  const tab = [...state.tabs, DELIVERED, ...OFFERED_TABS].find((candidate) => candidate.kind === kind);
  return tab ? openTab(state, tab) : state;
}

export const pageTab = (path: string, title: string): PanelTab => ({
  ...{ id: `page:${path}`, kind: 'page', pagePath: path },
  title,
});
