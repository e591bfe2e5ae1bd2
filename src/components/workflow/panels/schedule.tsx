/*
 * Builds the schedule panel and the webhook panel from lists of fields for `PanelForm`. Where a
 * plain field isn't enough, a `custom` one draws itself from the node's parameters. Changes go
 * back as a whole new set of parameters, made by `withValue`.
 */
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { CronField, TimezoneField } from '@/src/components/workflow/schedule-fields';
import { WebhookAddress } from '@/src/components/workflow/webhook-address';
import { HTTP_METHODS } from './http-request';
import { type PanelField, PanelForm } from './panel-form';
import { shownText, withValue } from './panel-values.pure';

function Schedule({ parameters, onParametersChange }: NodePanelProps) {
  // An emptied field is stored as an empty text, since `withValue` removes a key only for
  // `undefined`.
  const write = (key: string) => (value: string) => onParametersChange(withValue(parameters, key, value));
  return (
    <>
      <CronField cron={shownText(parameters.cron)} onChange={write('cron')} />
      <TimezoneField value={shownText(parameters.timezone)} onChange={write('timezone')} />
    </>
  );
}

/**
 * One custom field covers two parameters, `cron` and `timezone`; `Schedule` reads nothing under
 * the key 'schedule' itself.
 */
const SCHEDULE: readonly PanelField[] = [{ kind: 'custom', key: 'schedule', draw: Schedule }];
export const ScheduleNodePanel = (props: NodePanelProps) => (
  <PanelForm {...props} fields={SCHEDULE} within="schedule" />
);

const WEBHOOK: readonly PanelField[] = [
  {
    kind: 'custom',
    key: 'address',
    draw: ({ parameters }) => <WebhookAddress path={shownText(parameters.path)} />,
    // The address is made from the path, so without one there is nothing to show.
    when: ({ path }) => Boolean(path),
  },
  { kind: 'text', key: 'path', label: 'Path', placeholder: '/webhook/my-endpoint', mono: true },
  { kind: 'choice', key: 'method', label: 'Method', options: HTTP_METHODS, initial: 'POST' },
  { kind: 'switch', key: 'is_public', label: 'Public' },
  { kind: 'switch', key: 'authentication', label: 'Authentication' },
];
export const WebhookNodePanel = (props: NodePanelProps) => (
  <PanelForm {...props} fields={WEBHOOK} within="webhook" />
);
