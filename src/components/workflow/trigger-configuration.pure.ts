/*
 * Brings a trigger's stored configuration, kept either as JSON text or as an object, into one
 * shape to read from. `triggerCron` goes through `triggerConfiguration` and then chooses between
 * the two places where cron text can stand.
 */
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

/**
 * What isn't a record becomes an empty object, so callers can destructure the result. The values
 * inside aren't checked, which is why `triggerCron` still puts `schedule` through `recordOf`.
 */
export function triggerConfiguration({
  configuration,
}: Pick<WorkflowTrigger, 'configuration'>): TriggerConfiguration {
  const stored = typeof configuration === 'string' ? parseRecord(configuration) : configuration;
  return isRecord(stored) ? stored : {};
}

/**
 * The nested text wins; an empty or missing one falls back to the outer. With `{ schedule: { cron:
 * '' }, cron: '0 9 * * *' }` the result is "0 9 * * *".
 */
export function triggerCron(trigger: Pick<WorkflowTrigger, 'configuration'>): string | undefined {
  const { schedule, cron } = triggerConfiguration(trigger);
  return recordOf(schedule).cron ? String(schedule!.cron) : cron;
}
