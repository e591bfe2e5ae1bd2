/** What one does with an app, from the first wish to what its customers see, and where in the studio. */

export type PanelId = 'preview' | 'deploy' | 'versions' | 'domains' | 'logs';

export interface LifecycleArea {
  id: 'build' | 'release' | 'operate';
  label: string;
  hint: string;
  panels: readonly { id: PanelId; label: string }[];
}

export const LIFECYCLE: readonly LifecycleArea[] = [
  {
    id: 'build',
    label: 'Build',
    hint: 'Change the app and try it on this computer',
    panels: [{ id: 'preview', label: 'Preview' }],
  },
  {
    id: 'release',
    label: 'Publish',
    hint: 'Put it on the test site, then live',
    panels: [
      { id: 'deploy', label: 'Publish' },
      { id: 'versions', label: 'Versions' },
      { id: 'domains', label: 'Domains' },
    ],
  },
  {
    id: 'operate',
    label: 'Operate',
    hint: 'What the published app does',
    panels: [{ id: 'logs', label: 'Logs' }],
  },
];

export type AreaId = LifecycleArea['id'];

export const areaOf = (id: AreaId): LifecycleArea =>
  LIFECYCLE.find((area) => area.id === id) ?? LIFECYCLE[0]!;

/** Which part of the studio is open. */
export interface StudioPlace {
  area: AreaId;
  panel: PanelId;
}
