'use client';

import { ArrowLeft, Clock, Play, Plug } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { authConfigKey } from '@/common/connections/toolkits.pure';
import type { ToolkitEvent } from '@/common/records/connection';
import { checkComposioCredentialForToolkit, getToolkitEvents } from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { AppPicker } from '@/src/components/connections/app-picker';
import { ConnectAppDialog } from '@/src/components/connections/connect-app-dialog';
import {
  Button,
  ErrorNote,
  Form,
  IconButton,
  Modal,
  Spinner,
  useBusy,
  useBusyWith,
} from '@/src/components/kit';
import { addTrigger } from './add-trigger';
import { EventFields } from './event-fields';
import {
  answered,
  type EventValues,
  eventConfiguration,
  eventName,
  missingSettings,
} from './event-settings.pure';
import { ScheduleFields, TimezoneField } from './schedule-fields';
import { FIRST_CHOICE, ownTimeZone, scheduleCron, scheduleProblem } from './trigger-schedule.pure';
import { SCHEDULES_RUN } from './workflow-badges.pure';

/**
 * The slug goes into the calls, the name into the texts shown.
 */
interface App {
  slug: string;
  name: string;
}

/**
 * Each step carries what the later ones need, so an event can't be configured without an app and a
 * connected account. The account is the id that pickApp found; it travels through select-trigger
 * and configure-trigger into the trigger's configuration.
 */
type Step =
  | { at: 'initial' | 'schedule' | 'select-app' }
  | { at: 'connect-app'; app: App }
  | { at: 'select-trigger'; app: App; account: string }
  | { at: 'configure-trigger'; app: App; account: string; event: ToolkitEvent };

/**
 * Only select-app reaches the default in practice: the wizard returns the dialog for connect-app
 * before it asks for a title.
 */
function titleOf(step: Step): [title: string, subtitle: string] {
  switch (step.at) {
    case 'initial':
      return ['How should this workflow start?', 'Choose a trigger or skip to run manually / via AI agent.'];
    case 'schedule':
      return ['Configure Schedule', 'Choose how often this workflow should run.'];
    case 'select-trigger':
      return [`Select ${step.app.name} Event`, `Choose a ${step.app.name} event to listen for.`];
    case 'configure-trigger':
      return [`Configure ${eventName(step.event)}`, 'Set up the trigger configuration.'];
    default:
      return ['Select App', 'Choose an app to trigger your workflow.'];
  }
}

/** Asks how a workflow should start, and sets that up. */
export function TriggerWizard({
  projectId,
  workflowId,
  first = 'initial',
  onOpenChange,
  onCreated,
}: {
  projectId: string;
  workflowId: string;
  /** Where to begin; the way back leads no further. */
  first?: 'initial' | 'select-app';
  onOpenChange: (open: boolean) => void;
  onCreated: () => void;
}) {
  // `first` only seeds this state. If the prop changes later, the step stays where it is, though
  // the way back is worked out with the new value.
  const [step, setStep] = useState<Step>({ at: first });
  const [checking, during] = useBusyWith();
  const [error, setError] = useState<string | null>(null);
  const close = () => onOpenChange(false);

  // Both the schedule and the app event end here. A refusal comes back as a value and leaves the
  // same step open with the reason above it, so what was entered is still there. After a success,
  // onCreated runs before the dialog closes.
  const [saving, create] = useBusy(async (trigger: Parameters<typeof addTrigger>[1]) => {
    setError(null);
    const { error: refusal } = await addTrigger(workflowId, trigger);
    if (refusal) return setError(`The trigger couldn’t be added. ${refusal.message}`);
    onCreated();
    close();
  });
  // Runs when an app is picked and again when ConnectAppDialog reports a connection. The second
  // run asks anew for the account, and if there is one now, it leads on to select-trigger.
  const pickApp = async (app: App) => {
    const toolkit = authConfigKey(app.slug);
    setError(null);
    // A failed check becomes null, which keeps it apart from an answer without an account: null
    // sets the error and leaves the step as it is, while a missing account leads to connect-app.
    const check = checkComposioCredentialForToolkit({ projectId, toolkit }).catch(() => null);
    const found = await during(app.slug, check);
    if (!found) return setError(`Whether ${app.name} is connected couldn’t be checked. Try again.`);
    const { connectedAccountId: account } = found;
    const next: Step = account ? { at: 'select-trigger', app, account } : { at: 'connect-app', app };
    // A sign-in can end when its owner has long gone on with another app.
    setStep((now) => (now.at === 'select-app' || now.at === 'connect-app' ? next : now));
  };

  // This dialog takes the place of the wizard's own Modal. The return stands after the hooks, so
  // the wizard's state outlives it. Closing leads back to the app list only while the step is
  // still connect-app; otherwise a close that follows a successful connection would undo the move
  // to select-trigger.
  if (step.at === 'connect-app')
    return (
      <ConnectAppDialog
        projectId={projectId}
        toolkit={step.app.slug}
        onConnected={() => void pickApp(step.app)}
        onClose={() => setStep((now) => (now.at === 'connect-app' ? { at: 'select-app' } : now))}
      />
    );

  const [title, subtitle] = titleOf(step);
  // Null at the first step, and then no back button is shown.
  const back = previous(step, first);
  return (
    <Modal
      width={step.at === 'select-app' ? 'wide' : 'normal'}
      title={title}
      back={
        back ? (
          <IconButton size="xs" label="Back" onClick={() => setStep(back)}>
            <ArrowLeft />
          </IconButton>
        ) : null
      }
      description={subtitle}
      busy={saving}
      onClose={close}
    >
      {error ? <ErrorNote className="mb-4" reason={error} /> : null}
      {step.at === 'initial' ? (
        <div className="space-y-2">
          <Choice icon={<Clock />} title="On a schedule" onClick={() => setStep({ at: 'schedule' })}>
            At set times, {SCHEDULES_RUN}
          </Choice>
          <Choice
            icon={<Plug />}
            title="When something happens"
            onClick={() => setStep({ at: 'select-app' })}
          >
            A new mail, a new order: an event in a connected app
          </Choice>
          <Choice icon={<Play />} title="Skip" onClick={close}>
            You or an agent start it
          </Choice>
        </div>
      ) : step.at === 'schedule' ? (
        <ScheduleStep
          saving={saving}
          onCreate={(cron, timezone) =>
            void create({ type: 'schedule', configuration: { schedule: { cron, timezone } } })
          }
        />
      ) : step.at === 'select-app' ? (
        <AppPicker projectId={projectId} connected={[]} busy={checking} onPick={(app) => void pickApp(app)} />
      ) : step.at === 'select-trigger' ? (
        <Events app={step.app} onPick={(event) => setStep({ ...step, at: 'configure-trigger', event })} />
      ) : step.at === 'configure-trigger' ? (
        <EventSettings
          event={step.event}
          saving={saving}
          onCreate={(values) =>
            void create({
              type: 'app_event',
              name: eventName(step.event),
              configuration: eventConfiguration(step.event, step.account, values),
            })
          }
        />
      ) : null}
    </Modal>
  );
}

/**
 * Works out the way back from the step itself; no history is kept. The test against `first` has to
 * come before the others: a wizard opened at select-app would otherwise lead back to initial. From
 * configure-trigger the app and account are kept, so the account needn't be checked again, but the
 * event is dropped. Opened at initial, the way back from there is select-trigger, select-app,
 * initial.
 */
function previous(step: Step, first: Step['at']): Step | null {
  if (step.at === first) return null;
  if (step.at === 'configure-trigger') return { at: 'select-trigger', app: step.app, account: step.account };
  return { at: step.at === 'select-trigger' ? 'select-app' : 'initial' };
}

/**
 * One row to click, for the ways to start as well as for an app's events, which come without an
 * icon and a second line.
 */
function Choice({
  icon,
  title,
  onClick,
  children,
}: {
  icon?: ReactNode;
  title: string;
  onClick: () => void;
  children?: ReactNode;
}) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="bm-focus flex w-full items-center gap-3 rounded-lg border bg-surface px-3 py-2.5 text-left transition-colors hover:border-input hover:bg-accent [&_svg]:size-4.5 [&_svg]:text-muted-foreground"
    >
      {icon}
      <span>
        <span className="block font-medium text-sm">{title}</span>
        {children ? <span className="block text-muted-foreground text-xs">{children}</span> : null}
      </span>
    </button>
  );
}

/**
 * Has to stand inside a Form: it has no click handler and works by submitting. ScheduleStep
 * disables it while the schedule has a problem; EventSettings leaves it enabled, since what is
 * missing there is only worked out on submit.
 */
const Create = ({ saving, disabled = false }: { saving: boolean; disabled?: boolean }) => (
  <div className="flex justify-end">
    <Button size="sm" type="submit" disabled={disabled} loading={saving}>
      Create trigger
    </Button>
  </div>
);

/**
 * Asks scheduleProblem twice, for the button and again on submit, so a submit that doesn't come
 * from the button can't create a schedule that never runs. An emptied zone counts as no problem
 * and is replaced by the person's own zone on submit.
 */
function ScheduleStep({
  saving,
  onCreate,
}: {
  saving: boolean;
  onCreate: (cron: string, timezone: string) => void;
}) {
  const [choice, setChoice] = useState(FIRST_CHOICE);
  // Passed without calling it: React calls it for the initial state only, so later renders don't
  // overwrite a zone that was typed.
  const [zone, setZone] = useState(ownTimeZone);
  const cron = scheduleCron(choice);
  return (
    <Form
      className="space-y-4"
      onSubmit={() => !scheduleProblem(cron, zone) && onCreate(cron, zone.trim() || ownTimeZone())}
    >
      <ScheduleFields choice={choice} onChange={setChoice} />
      <TimezoneField value={zone} onChange={setZone} />
      <Create saving={saving} disabled={scheduleProblem(cron, zone) !== null} />
    </Form>
  );
}

/**
 * The slug is part of the key, so each app's events are read under a key of their own.
 */
function Events({ app, onPick }: { app: App; onPick: (event: ToolkitEvent) => void }) {
  const { data, error, loading, reload } = useCloudRead(
    `composio/events ${app.slug}`,
    () => getToolkitEvents(app.slug),
    { about: null },
  );
  // Asked before the data, or a read still under way could be shown as a failed one.
  if (loading) return <Spinner className="w-full justify-center py-10" />;
  if (!data) return <ErrorNote reason={error?.message || 'The events couldn’t be read.'} onRetry={reload} />;
  // An empty list is an answer, not a failure: trying again wouldn't help, so this points to
  // another app where the case above offers a retry.
  if (data.length === 0)
    return (
      <p className="text-muted-foreground text-sm">
        {app.name} has no events that can start a workflow. Go back and choose another app.
      </p>
    );
  return (
    <div className="space-y-2">
      {data.map((event) => (
        <Choice key={event.slug ?? event.name} title={eventName(event)} onClick={() => onPick(event)} />
      ))}
    </div>
  );
}

/**
 * The browser's own checks are off (noValidate), so gaps are reported through `errors` beside the
 * fields. The entries live in this component and are gone once the wizard goes back to the list of
 * events.
 */
function EventSettings({
  event,
  saving,
  onCreate,
}: {
  event: ToolkitEvent;
  saving: boolean;
  onCreate: (values: EventValues) => void;
}) {
  const [values, setValues] = useState<EventValues>({});
  const [errors, setErrors] = useState<Record<string, string>>({});
  return (
    <Form
      noValidate
      className="space-y-4"
      onSubmit={() => {
        // The check and onCreate get the same answers, not the raw values, so what was checked is
        // what is sent.
        const answers = answered(event, values);
        const missing = missingSettings(event, answers);
        // Set even when nothing is missing, which clears the marks of an earlier try. Between
        // submits they stay as they are.
        setErrors(missing);
        if (Object.keys(missing).length === 0) onCreate(answers);
      }}
    >
      <EventFields event={event} values={values} errors={errors} onChange={setValues} />
      <Create saving={saving} />
    </Form>
  );
}
