import { type ComponentType, lazy } from 'react';
import type { GenUICardProps } from './types';

const card = (load: () => Promise<ComponentType<GenUICardProps>>) =>
  lazy(async () => ({ default: await load() }));

/** The cards by the names that agents give them; each is loaded when one is first shown. */
export const GENUI_REGISTRY: Readonly<Record<string, ComponentType<GenUICardProps>>> = {
  report: card(async () => (await import('./report-card')).GenUIReportCard),
  choice: card(async () => (await import('./choice-card')).GenUIChoiceCard),
  command: card(async () => (await import('./command-card')).GenUICommandCard),
  requirements: card(async () => (await import('./requirements-card')).GenUIRequirementsCard),
  form: card(async () => (await import('./form-card')).GenUIFormCard),
  secret_input: card(async () => (await import('./secret-input-card')).GenUISecretInputCard),
  display: card(async () => (await import('./display-card')).GenUIDisplayCard),
  comparison: card(async () => (await import('./comparison-card')).GenUIComparisonCard),
  progress: card(async () => (await import('./progress-card')).GenUIProgressCard),
  file_changes: card(async () => (await import('./file-changes-card')).GenUIFileChangesCard),
};
