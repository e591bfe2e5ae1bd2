import { recordOf } from '@/common/daemon/json.pure';
import type { WorkflowTrigger } from '@/common/records/workflow';
import { scheduleOf } from '@/common/records/workflow';
import { describeTriggerSchedule } from './schedule-words.pure';
import { ownTimeZone } from './trigger-schedule.pure';

type Configuration = WorkflowTrigger['configuration'];

/** What a trigger is called that is called, and that its owner gave no name. */
export const webhookName = (method: string): string => `Webhook (${method})`;

/** As a schedule without a name of its own is called: "Every 1 minute". */
const countedName = (words: string) => words.replace(/^Every (?=minute|hour)/, 'Every 1 ');

/** Every name that is made from what a trigger does; each kind has its place in the list. */
function madeNames(configuration: Configuration): string[] {
  const { webhook } = configuration;
  if (webhook) return [webhookName(String(recordOf(webhook).method || 'POST'))];
  const { cron = '' } = scheduleOf({ configuration });
  const words = describeTriggerSchedule(cron);
  return [`Schedule (${cron.trim()})`, words, countedName(words)];
}

/** The name of a trigger once it does something else: one that told what it did tells it still, any other stays. */
export function nameAfterChange(name: string, before: Configuration, after: Configuration): string {
  return madeNames(after)[madeNames(before).indexOf(name)] ?? name;
}

/** Whether a name says nothing but when the workflow starts, so that these words needn't stand beside it. */
export function namesSchedule(name: string, trigger: Pick<WorkflowTrigger, 'configuration'>): boolean {
  const words = describeTriggerSchedule(scheduleOf(trigger).cron);
  return name === words || name === countedName(words);
}

/** What else there is to say of a schedule beside its name: when it is, and where its times are those of another zone. */
export function scheduleBeside(name: string, trigger: Pick<WorkflowTrigger, 'configuration'>) {
  const { cron, timezone } = scheduleOf(trigger);
  const words = describeTriggerSchedule(cron);
  const zone = timezone && timezone !== ownTimeZone() && /\d:\d\d/.test(words) ? timezone : undefined;
  if (namesSchedule(name, trigger)) return zone;
  return zone ? `${words} (${zone})` : words;
}
