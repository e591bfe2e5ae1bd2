import { type ComponentType, createElement, lazy, useState } from 'react';
import type { GenUICardProps } from './types';

const preparations: (() => Promise<void>)[] = [];

function card(load: () => Promise<ComponentType<GenUICardProps>>): ComponentType<GenUICardProps> {
  let prepared: ComponentType<GenUICardProps> | undefined;
  preparations.push(async () => {
    prepared ??= await load();
  });
  const Later = lazy(async () => ({ default: await load() }));
  // biome-ignore lint/correctness/noComponentHookFactories: each is made once, with this module
  return function Card(props) {
    const [Shown] = useState(() => prepared ?? Later);
    return createElement(Shown, props);
  };
}

/** The cards by the names that agents give them; each is loaded when one is first shown, or with `prepareCards`. */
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

/** For a page that is about to show cards: they then stand there from the start, and nothing moves as they come. */
export async function prepareCards(): Promise<void> {
  await Promise.allSettled(preparations.map((prepare) => prepare()));
}
