import { type AppRecordType, type KindPanel, kindNamed } from '@/common/apps/app-kinds';

/** What one does with an app, from the first wish to what its customers see, and where in the studio. */

export type PanelId =
  | KindPanel
  | ('code' | 'server' | 'notes')
  | ('database' | 'auth' | 'storage' | 'functions' | 'gateway' | 'connections' | 'payments')
  | (
      | 'preview'
      | 'deploy'
      | 'versions'
      | 'domains'
      | 'deployments'
      | 'logs'
      | 'environment'
      | 'reports'
      | 'checks'
    );

export interface LifecycleArea {
  id: 'build' | 'data' | 'review' | 'release' | 'operate';
  label: string;
  hint: string;
  panels: readonly {
    id: PanelId;
    label: string;
    /** Only some kinds of apps have it. */
    special?: true;
    /** Only for those who want to see how things work. */
    advanced?: true;
  }[];
}

export const LIFECYCLE: readonly LifecycleArea[] = [
  {
    id: 'build',
    label: 'Build',
    hint: 'Change the app and try it on this computer',
    panels: [
      { id: 'preview', label: 'Preview' },
      { id: 'code', label: 'Code' },
      { id: 'server', label: 'Server' },
      { id: 'phone', label: 'On a phone', special: true },
      { id: 'notes', label: 'Notes' },
    ],
  },
  {
    id: 'data',
    label: 'Data',
    hint: 'What the project’s apps share: tables, users, files, payments',
    panels: [
      { id: 'database', label: 'Tables' },
      { id: 'auth', label: 'Users' },
      { id: 'storage', label: 'Files' },
      { id: 'connections', label: 'Connections' },
      { id: 'payments', label: 'Payments' },
      { id: 'gateway', label: 'AI models', advanced: true },
      { id: 'functions', label: 'Functions', advanced: true },
    ],
  },
  {
    id: 'review',
    label: 'Review',
    hint: 'Look through its pages, ask it something, read its reports',
    panels: [
      { id: 'capabilities', label: 'What it can do', special: true },
      { id: 'channels', label: 'Channels', special: true },
      { id: 'requests', label: 'Requests', special: true },
      { id: 'walkthrough', label: 'Walkthrough', special: true },
      { id: 'options', label: 'Design options', special: true },
      { id: 'reports', label: 'Reports' },
      { id: 'checks', label: 'Checks' },
    ],
  },
  {
    id: 'release',
    label: 'Publish',
    hint: 'Put it on the test site, then live',
    panels: [
      { id: 'phones', label: 'Phones', special: true },
      { id: 'installers', label: 'Installers', special: true },
      { id: 'deploy', label: 'Publish' },
      { id: 'versions', label: 'Versions' },
      { id: 'domains', label: 'Domains' },
      { id: 'deployments', label: 'Deployments', advanced: true },
    ],
  },
  {
    id: 'operate',
    label: 'Operate',
    hint: 'What the published app does',
    panels: [
      { id: 'logs', label: 'Logs' },
      { id: 'schedule', label: 'Schedule', special: true },
      { id: 'environment', label: 'Keys & secrets' },
    ],
  },
];

export type AreaId = LifecycleArea['id'];

/** An area with the panels that an app of this kind has. The one that is open stays, also where it isn't offered. */
export function areaOf(id: AreaId, type: AppRecordType, isAdvanced: boolean, open?: PanelId): LifecycleArea {
  const area = LIFECYCLE.find((one) => one.id === id) ?? LIFECYCLE[0]!;
  const own = kindNamed(type)?.panels ?? [];
  const panels = area.panels.filter(
    (panel) =>
      (!panel.special || own.some((id) => id === panel.id)) &&
      (!panel.advanced || isAdvanced || panel.id === open),
  );
  return { ...area, panels };
}

/** Which part of the studio is open. */
export interface StudioPlace {
  area: AreaId;
  panel: PanelId;
}

/** The part with that panel, which an address can name. */
export function placeOf(panel: string | undefined): StudioPlace | undefined {
  for (const { id: area, panels } of LIFECYCLE) {
    const found = panels.find(({ id }) => id === panel);
    if (found) return { area, panel: found.id };
  }
  return undefined;
}
