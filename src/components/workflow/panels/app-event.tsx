'use client';

import { connectionName, toolkitOfActionSlug } from '@/common/connections/toolkits.pure';
import { recordOf } from '@/common/daemon/json.pure';
import { getToolkitEvents } from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { useAccountsIn } from '@/src/components/connections/use-accounts-in';
import { ErrorNote, Spinner } from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { EventFields } from '@/src/components/workflow/event-fields';
import { eventName } from '@/src/components/workflow/event-settings.pure';
import { shownText, withValue } from './panel-values.pure';

/** What has to happen in an app; another event is another trigger. */
export function AppEventPanel({ projectId, parameters, onParametersChange }: NodePanelProps) {
  // The event and its settings lie together under app_event. A change of the settings writes this
  // record back with a new config, so the event's slug is kept.
  const configured = recordOf(parameters.app_event);
  // The name serves where the slug is missing or empty.
  const slug = shownText(configured.trigger_slug || configured.trigger_name);
  // Where the toolkit isn't recognised, the part before the first underscore is taken:
  // “ACME_NEW_ITEM” gives “acme”.
  const toolkit = toolkitOfActionSlug(slug) ?? slug.split('_')[0]!.toLowerCase();
  // The toolkit is part of the key, so the events of one app aren't taken for those of another.
  const { data, error, reload } = useCloudRead(
    `composio/events ${toolkit}`,
    () => getToolkitEvents(toolkit),
    { about: null },
  );
  // A problem with the account is shown above the fields and doesn't hide them.
  const { problem } = useAccountsIn(projectId, toolkit);
  // The stored text may be any of the three names of an event. Until one matches, the text itself
  // is shown in place of the event's name.
  const event = data?.find((one) => [one.slug, one.enum, one.name].includes(slug));
  return (
    <div className="flex flex-col gap-4">
      <p className="text-sm">
        Starts the workflow when this happens in {connectionName(toolkit)}:{' '}
        <b className="font-medium">{event ? eventName(event) : slug}</b>
      </p>
      {problem ? <p className="text-warning text-xs">{problem}</p> : null}
      {event ? (
        <EventFields
          event={event}
          values={recordOf(configured.config)}
          onChange={(config) =>
            onParametersChange(withValue(parameters, 'app_event', { ...configured, config }))
          }
        />
      ) : error ? (
        <ErrorNote reason={error.message} onRetry={reload} />
      ) : data ? null : (
        <Spinner />
      )}
    </div>
  );
}
