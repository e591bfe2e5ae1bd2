import { recordOf } from '@/common/daemon/json.pure';
import type { WorkflowTrigger } from '@/common/records/workflow';
import { scheduleOf } from '@/common/records/workflow';
import { describeTriggerSchedule } from './trigger-schedule.pure';

type Configuration = WorkflowTrigger['configuration'];

/** What a trigger is called that is called, and that its owner gave no name. */
export const webhookName = (method: string): string => `Webhook (${method})`;

/** Every name that is made from what a trigger does; each kind has its place in the list. */
function madeNames(configuration: Configuration): string[] {
  const { webhook } = configuration;
  if (webhook) return [webhookName(String(recordOf(webhook).method || 'POST'))];
  const { cron = '' } = scheduleOf({ configuration });
  const words = describeTriggerSchedule(cron);
  return [`Schedule (${cron.trim()})`, words, words.replace(/^Every (?=minute|hour)/, 'Every 1 ')];
}

/** The name of a trigger once it does something else: one that told what it did tells it still, any other stays. */
export function nameAfterChange(name: string, before: Configuration, after: Configuration): string {
  return madeNames(after)[madeNames(before).indexOf(name)] ?? name;
}
