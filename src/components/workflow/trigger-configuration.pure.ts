import { isRecord, parseRecord, recordOf } from '@/common/daemon/json.pure';
import type { WorkflowTrigger } from './workflow-daemon-client';

/** What starts a workflow, in the three forms that the pages write. */
export interface TriggerConfiguration {
  schedule?: { cron?: string; timezone?: string };
  webhook?: {
    method?: string;
    path?: string;
    headers?: unknown;
    authentication?: boolean;
    is_public?: boolean;
    body?: unknown;
    query?: unknown;
  };
  app_event?: {
    provider?: string;
    trigger_name?: string;
    trigger_slug?: string;
    connected_account_id?: string;
    config?: unknown;
  };
  /** Older schedules have it here. */
  cron?: string;
}

export function triggerConfiguration({
  configuration,
}: Pick<WorkflowTrigger, 'configuration'>): TriggerConfiguration {
  const stored = typeof configuration === 'string' ? parseRecord(configuration) : configuration;
  return isRecord(stored) ? stored : {};
}

export function triggerCron(trigger: Pick<WorkflowTrigger, 'configuration'>): string | undefined {
  const { schedule, cron } = triggerConfiguration(trigger);
  return recordOf(schedule).cron ? String(schedule!.cron) : cron;
}

const two = (value: number) => String(value).padStart(2, '0');
const stepOf = (part: string) => (part.startsWith('*/') ? Number.parseInt(part.slice(2), 10) : Number.NaN);

/** The schedule as the canvas says it: "Every 15 min", "Daily 9:05"; what has no short form as it is written. */
export function scheduleSummary(trigger: WorkflowTrigger): string | undefined {
  if (trigger.type !== 'schedule') return undefined;
  const cron = triggerCron(trigger);
  const parts = cron?.trim().split(/\s+/) ?? [];
  const [minute = '', hour = '', day = '', month, weekday] = parts;
  // A day of the week or a month has no place in these words, and leaving it out would promise more runs than there are.
  if (parts.length !== 5 || month !== '*' || weekday !== '*') return cron;
  const time = `${Number.parseInt(hour, 10) || 0}:${two(Number.parseInt(minute, 10) || 0)}`;
  const [minutes, hours, days] = [stepOf(minute), stepOf(hour), stepOf(day)];
  if (minutes && hour === '*' && day === '*') return minutes === 1 ? 'Every minute' : `Every ${minutes} min`;
  if (/^\d+$/.test(minute)) {
    if (hours && day === '*') return hours === 1 ? 'Every hour' : `Every ${hours}h`;
    if (!/^\d+$/.test(hour)) return cron;
    if (days) return days === 1 ? `Daily ${time}` : days === 7 ? `Weekly ${time}` : `${days}d ${time}`;
    if (day === '*') return `Daily ${time}`;
  }
  return cron;
}
