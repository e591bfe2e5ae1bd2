/*
 * Finds the app behind an app-event trigger from its slug, and from that app its icon.
 * `triggerLogo` builds on `triggerToolkit`, so a trigger of another type gives undefined in both.
 */
import { toolkitOfActionSlug } from '@/common/connections/toolkits.pure';
import type { WorkflowTrigger } from '@/common/records/workflow';
import { toolkitIconUrl } from '@/src/components/connections/connection-mark';

/** The app whose event starts a workflow. */
export function triggerToolkit(trigger: WorkflowTrigger | undefined): string | undefined {
  if (trigger?.type !== 'app_event') return undefined;
  const { trigger_slug, trigger_name } = trigger.configuration.app_event ?? {};
  const slug = (trigger_slug || trigger_name || '').toLowerCase();
  // Where the lookup knows no toolkit, the part before the first underscore stands in:
  // "GMAIL_NEW_MESSAGE" was lowered above and gives "gmail".
  return toolkitOfActionSlug(slug) ?? slug.split('_')[0]!;
}

/** Its logo, where one ships with the product. */
export function triggerLogo(trigger: WorkflowTrigger | undefined): string | undefined {
  const toolkit = triggerToolkit(trigger);
  return toolkit && toolkitIconUrl(toolkit);
}
