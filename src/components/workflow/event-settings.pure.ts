import type { ToolkitEvent } from '@/common/records/connection';

/** What an app's event asks for before it can start a workflow. */

export type EventValues = Record<string, unknown>;

/** What was answered. A box that nobody ticked says "no" where an answer is needed. */
export function answered(event: ToolkitEvent, values: EventValues): EventValues {
  const unticked = Object.entries(event.config.properties).filter(
    ([, { type, nullable }]) => type === 'boolean' && nullable === false,
  );
  return { ...Object.fromEntries(unticked.map(([name]) => [name, false])), ...values };
}

/** A property that may not be absent and was left out. "No" and nought are answers. */
export function missingSettings(event: ToolkitEvent, values: EventValues): Record<string, string> {
  return Object.fromEntries(
    Object.entries(event.config.properties).flatMap(([name, { nullable }]) => {
      const value = values[name];
      const empty = value === undefined || value === null || value === '';
      return nullable === false && empty ? [[name, 'This field is required']] : [];
    }),
  );
}

export const eventName = ({ display_name, name }: ToolkitEvent) => display_name || name;

export function eventConfiguration(event: ToolkitEvent, accountId: string, config: EventValues) {
  const slug = event.slug || event.enum || event.name;
  return {
    app_event: {
      provider: 'composio',
      trigger_name: slug,
      trigger_slug: slug,
      connected_account_id: accountId,
      config,
    },
  };
}
