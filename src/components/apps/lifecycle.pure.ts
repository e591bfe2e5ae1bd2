import { type AppRecordType, type KindPanel, kindNamed } from '@/common/apps/app-kinds';

/** What one does with an app, from the first wish to what its customers see, and where in the studio. */

export const LIFECYCLE = [
  { id: 'build', label: 'Build', hint: 'Change the app and try it on this computer' },
  { id: 'data', label: 'Data', hint: 'What the project’s apps share: tables, users, files, payments' },
  { id: 'review', label: 'Review', hint: 'Look through its pages, ask it something, read its reports' },
  { id: 'release', label: 'Publish', hint: 'Put it on the test site, then live' },
  { id: 'operate', label: 'Operate', hint: 'What the published app does' },
] as const;

export type AreaId = (typeof LIFECYCLE)[number]['id'];

interface Panel {
  area: AreaId;
  label: string;
  /** Only some kinds of apps have it. */
  special?: true;
  /** Only for those who want to see how things work. */
  advanced?: true;
}

/** In the order in which an area shows them. */
const PANELS = {
  preview: { area: 'build', label: 'Preview' },
  code: { area: 'build', label: 'Code' },
  server: { area: 'build', label: 'Server' },
  phone: { area: 'build', label: 'On a phone', special: true },
  notes: { area: 'build', label: 'Notes' },

  database: { area: 'data', label: 'Tables' },
  auth: { area: 'data', label: 'Users' },
  storage: { area: 'data', label: 'Files' },
  connections: { area: 'data', label: 'Connections' },
  payments: { area: 'data', label: 'Payments' },
  gateway: { area: 'data', label: 'AI models', advanced: true },
  functions: { area: 'data', label: 'Functions', advanced: true },

  capabilities: { area: 'review', label: 'What it can do', special: true },
  channels: { area: 'review', label: 'Channels', special: true },
  requests: { area: 'review', label: 'Requests', special: true },
  walkthrough: { area: 'review', label: 'Walkthrough', special: true },
  options: { area: 'review', label: 'Design options', special: true },
  reports: { area: 'review', label: 'Reports' },
  checks: { area: 'review', label: 'Checks' },

  phones: { area: 'release', label: 'Phones', special: true },
  installers: { area: 'release', label: 'Installers', special: true },
  deploy: { area: 'release', label: 'Publish' },
  versions: { area: 'release', label: 'Versions' },
  domains: { area: 'release', label: 'Domains' },
  deployments: { area: 'release', label: 'Deployments', advanced: true },

  logs: { area: 'operate', label: 'Logs' },
  schedule: { area: 'operate', label: 'Schedule', special: true },
  environment: { area: 'operate', label: 'Keys & secrets' },
} as const satisfies Record<string, Panel> & Record<KindPanel, Panel & { special: true }>;

export type PanelId = keyof typeof PANELS;

/** What all apps of a project use. */
export type SharedPanelId = {
  [Id in PanelId]: (typeof PANELS)[Id]['area'] extends 'data' ? Id : never;
}[PanelId];

export interface LifecycleArea {
  id: AreaId;
  label: string;
  panels: { id: PanelId; label: string }[];
}

const ALL_PANELS = Object.entries(PANELS).map(([id, panel]) => ({ ...(panel as Panel), id: id as PanelId }));

/** An area with the panels that an app of this kind has. The one that is open stays, also where it isn't offered. */
export function areaOf(id: AreaId, type: AppRecordType, isAdvanced: boolean, open?: PanelId): LifecycleArea {
  const { label } = LIFECYCLE.find((one) => one.id === id)!;
  const own: readonly PanelId[] = kindNamed(type)?.panels ?? [];
  const panels = ALL_PANELS.filter(
    (panel) =>
      panel.area === id &&
      (!panel.special || own.includes(panel.id)) &&
      (!panel.advanced || isAdvanced || panel.id === open),
  );
  return { id, label, panels };
}

/** Which part of the studio is open. */
export interface StudioPlace {
  area: AreaId;
  panel: PanelId;
}

/** The part with that panel, which an address can name. */
export function placeOfPanel(panel: string | undefined): StudioPlace | undefined {
  const found = ALL_PANELS.find(({ id }) => id === panel);
  return found && { area: found.area, panel: found.id };
}
