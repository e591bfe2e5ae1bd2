'use client';

import { Plus, Trash2, Zap } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { connectionName } from '@/common/connections/toolkits.pure';
import { parseJson, parseRecord } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { listOf } from '@/common/records/schema';
import { isWorkflowActive, WorkflowTrigger } from '@/common/records/workflow';
import { keepDraft, readDraft } from '@/src/components/common/drafts';
import { getNodeColors, getNodeIcon } from '@/src/components/connections/node-types';
import { useAccountsIn } from '@/src/components/connections/use-accounts-in';
import {
  Button,
  ConfirmDialog,
  cn,
  EmptyState,
  ErrorNote,
  Field,
  Form,
  IconButton,
  IconRenderer,
  Input,
  SegmentedTabs,
  Select,
  Spinner,
  StatusPill,
  Switch,
  Textarea,
  useTry,
} from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { addTrigger, newWebhook } from './add-trigger';
import { InactiveNote } from './inactive-note';
import { HTTP_METHODS } from './panels/http-request';
import { ScheduleFields } from './schedule-fields';
import { SchemaBuilder } from './schema-builder';
import { triggerLogo, triggerToolkit } from './trigger-logo';
import { scheduleBeside, webhookName } from './trigger-name.pure';
import {
  FIRST_CHOICE,
  ownTimeZone,
  scheduleCron,
  scheduleName,
  scheduleProblem,
} from './trigger-schedule.pure';
import { TriggerWizard } from './trigger-wizard';
import { WebhookAddress } from './webhook-address';
import { SCHEDULES_RUN } from './workflow-badges.pure';
import { deleteWorkflowTrigger, getWorkflowTriggers, updateWorkflowTrigger } from './workflow-daemon-client';

interface TriggerPanelProps {
  projectId: string;
  workflowId: string;
  /** Of the workflow: whether they start it already follows from it. */
  status: string;
  /**
   * Handed on to the note that appears while the workflow is inactive and has triggers.
   */
  onActivate: () => Promise<void>;
  /** The canvas reads the triggers again. */
  onChanged: () => void;
}

/** What starts a workflow: to see, to add to, to switch off. */
export function TriggerPanel({ projectId, workflowId, status, onActivate, onChanged }: TriggerPanelProps) {
  // The list is the panel's one source for what is stored: cards get their trigger from it, and
  // after a change it is read again, not patched in place.
  const { data, error, loading, reload } = useQuarnFetch(
    to('/workflows/:workflowId/triggers', { workflowId }),
    {
      reads: listOf(WorkflowTrigger),
    },
  );
  const [adding, setAdding] = useState(false);
  // Null is closed; otherwise the step at which the wizard opens. The empty state opens it at
  // "initial", the app event tab of the form straight at "select-app".
  const [wizard, setWizard] = useState<'initial' | 'select-app' | null>(null);
  // Holds the whole trigger and not a flag, so the dialog can name it and knows which id to
  // delete.
  const [deleting, setDeleting] = useState<WorkflowTrigger | null>(null);
  // The panel and the canvas each read the triggers for themselves, so both have to be told, or
  // one would go on showing the old state.
  const changed = () => {
    reload();
    onChanged();
  };
  // Sends `enabled` alone, leaving name and configuration out of the update. A refusal returns
  // before the reload; the switch is drawn from the stored value, so it then still shows what
  // holds.
  const change = async (trigger: WorkflowTrigger, enabled: boolean) => {
    const { error: refusal } = await updateWorkflowTrigger({ triggerId: trigger.id, payload: { enabled } });
    if (refusal) return void toast.error(`That couldn’t be changed. ${refusal.message}`);
    changed();
  };

  // An error takes the list's place only while there is no data. The empty state waits for a list
  // that was read and is empty, and gives way to the add form. Of the two notes, inactivity comes
  // first: while the workflow is inactive, the one on when schedules run is left out.
  return (
    <div className="flex h-full flex-col">
      <header className="flex h-11 shrink-0 items-center justify-between border-b pr-3 pl-4">
        <h2 className="font-medium text-sm">Triggers</h2>
        <Button variant="outline" size="xs" disabled={adding} onClick={() => setAdding(true)}>
          <Plus aria-hidden="true" /> Add trigger
        </Button>
      </header>
      <div className="min-h-0 flex-1 space-y-3 overflow-y-auto p-4">
        {adding ? (
          <AddForm
            workflowId={workflowId}
            onAdded={changed}
            onAppEvent={() => setWizard('select-app')}
            onClose={() => setAdding(false)}
          />
        ) : null}
        {error && !data ? <ErrorNote reason={error.message} onRetry={reload} /> : null}
        {loading ? <Spinner className="w-full justify-center py-10" /> : null}
        {data?.length === 0 && !adding ? (
          <EmptyState
            icon={<Zap />}
            title="Starts by hand"
            action={
              <Button size="sm" onClick={() => setWizard('initial')}>
                Choose how it starts
              </Button>
            }
          >
            A trigger starts this workflow by itself: at set times, or when something happens in an app. “Add
            trigger” also gives it an address that forms and programs can call.
          </EmptyState>
        ) : null}
        {!data?.length ? null : !isWorkflowActive({ status }) ? (
          <InactiveNote onActivate={onActivate}>Triggers start this workflow once it is active.</InactiveNote>
        ) : data.some(({ type }) => type === 'schedule') ? (
          <p className="text-muted-foreground text-xs">Schedules start this workflow {SCHEDULES_RUN}.</p>
        ) : null}
        {data?.map((trigger) => (
          <TriggerCard
            key={trigger.id}
            projectId={projectId}
            trigger={trigger}
            onToggle={(enabled) => void change(trigger, enabled)}
            onDelete={() => setDeleting(trigger)}
            onSaved={changed}
          />
        ))}
      </div>
      {wizard ? (
        <TriggerWizard
          projectId={projectId}
          workflowId={workflowId}
          first={wizard}
          onOpenChange={(open) => !open && setWizard(null)}
          onCreated={changed}
        />
      ) : null}
      {deleting ? (
        <ConfirmDialog
          title={`Delete “${nameOf(deleting)}”?`}
          description="It won’t start the workflow any more."
          action="Delete"
          onConfirm={async () => {
            // A refusal goes back to the dialog as text and success as null. The list is read
            // again only after success.
            const { error: refusal } = await deleteWorkflowTrigger(deleting.id);
            if (refusal) return `It couldn’t be deleted. ${refusal.message}`;
            changed();
            return null;
          }}
          onClose={() => setDeleting(null)}
        />
      ) : null}
    </div>
  );
}

/**
 * Serves the tabs of the add form and, through `nameOf`, as a fallback name for a trigger without
 * one.
 */
const TYPES = [
  { value: 'schedule', label: 'Schedule' },
  { value: 'webhook', label: 'Webhook' },
  { value: 'app_event', label: 'App event' },
];

/**
 * An empty name counts as none. An unnamed trigger of type "webhook" is called "Webhook"; a type
 * missing from the list is shown as it is stored.
 */
const nameOf = ({ name, type }: WorkflowTrigger) =>
  name || TYPES.find(({ value }) => value === type)?.label || type;

/**
 * Falsy for a trigger that isn't an app event, so the card leaves out the second line.
 */
const eventApp = (trigger: WorkflowTrigger) => {
  const toolkit = triggerToolkit(trigger);
  return toolkit && `In ${connectionName(toolkit)}`;
};

/**
 * Shows one trigger and reports what is wanted of it; toggling and deleting are carried out by the
 * panel. A webhook's card also holds its address and schemas, and saves those itself.
 */
function TriggerCard({
  projectId,
  trigger,
  onToggle,
  onDelete,
  onSaved,
}: {
  projectId: string;
  trigger: WorkflowTrigger;
  onToggle: (enabled: boolean) => void;
  onDelete: () => void;
  onSaved: () => void;
}) {
  // A trigger without an `enabled` value counts as on: the switch below is off only for an
  // explicit false.
  const { type, enabled } = trigger;
  const { bg, icon } = getNodeColors(type);
  const name = nameOf(trigger);
  // `scheduleBeside` leaves out what the name already says. An unnamed schedule of "0 8 * * *" is
  // called "Schedule" and gets "Daily at 08:00" below it, while one named "Daily at 08:00" gets
  // nothing, or just its zone where that differs from the own one.
  const words = type === 'schedule' ? scheduleBeside(name, trigger) : eventApp(trigger);
  // A hook can't be called conditionally, so it runs for schedules and webhooks too, with
  // undefined as their app.
  const { problem } = useAccountsIn(projectId, triggerToolkit(trigger));
  return (
    <section aria-label={name} className="rounded-lg border bg-surface">
      <div className="flex items-center gap-2.5 p-3">
        <span className={cn('grid size-8 shrink-0 place-items-center rounded-md', bg, icon)}>
          <IconRenderer icon={triggerLogo(trigger) ?? getNodeIcon(type)} size={16} alt="" />
        </span>
        <div className="min-w-0 flex-1">
          <p className="truncate font-medium text-sm">{name}</p>
          {words && words !== name ? <p className="text-muted-foreground text-xs">{words}</p> : null}
          {problem ? <p className="text-warning text-xs">{problem}</p> : null}
        </div>
        <Switch checked={enabled !== false} aria-label={`${name} is on`} onCheckedChange={onToggle} />
        <IconButton size="xs" label={`Delete ${name}`} title="Delete" onClick={onDelete}>
          <Trash2 />
        </IconButton>
      </div>
      {type === 'webhook' ? <WebhookPanel trigger={trigger} onSaved={onSaved} /> : null}
    </section>
  );
}

/**
 * Makes a schedule or a webhook. The state of both kinds lives here, so switching tabs loses
 * nothing that was filled in, and the kind chosen at submit decides which part is sent.
 */
function AddForm({
  workflowId,
  onAdded,
  onAppEvent,
  onClose,
}: {
  workflowId: string;
  onAdded: () => void;
  onAppEvent: () => void;
  onClose: () => void;
}) {
  // Holds "schedule" or "webhook" and never "app_event", because the tab handler leaves the form
  // for that one. The code below can therefore treat whatever isn't a schedule as a webhook.
  const [type, setType] = useState('schedule');
  const [name, setName] = useState('');
  const [choice, setChoice] = useState(FIRST_CHOICE);
  const [method, setMethod] = useState('POST');
  const [path, setPath] = useState('');
  const [isPublic, setPublic] = useState(false);
  // Worked out from the choice on each render, so the check below and the trigger that is sent use
  // the same text.
  const cron = scheduleCron(choice);
  // A webhook can be added as it stands, its name being made from the method where none is typed.
  // A schedule has to pass `scheduleProblem` first.
  const ready = type !== 'schedule' || scheduleProblem(cron) === null;

  // A refusal is returned as text before `onAdded` and `onClose` are reached, so the form stays
  // open with its input. After success the lists are read again first, and then the form closes.
  const [busy, add, error] = useTry('New trigger', async () => {
    // The zone is stored with the cron text, as "0 9 * * *" alone doesn't say whose nine o'clock
    // is meant.
    const schedule = { cron, timezone: ownTimeZone() };
    const { error: refusal } = await addTrigger(workflowId, {
      type,
      name: name.trim() || (type === 'schedule' ? scheduleName(choice) : webhookName(method)),
      configuration: type === 'schedule' ? { schedule } : newWebhook(workflowId, { method, path, isPublic }),
    });
    if (refusal) return `The trigger couldn’t be added. ${refusal.message}`;
    onAdded();
    onClose();
  });

  // The submit handler tests `ready` and `busy` for itself, so a second submit while the first is
  // running adds no second trigger. The name's placeholder is the very name that is sent when the
  // field stays blank, and it follows the choices made below it.
  return (
    <Form
      aria-label="New trigger"
      className="space-y-3 rounded-lg border bg-surface p-3"
      onSubmit={() => ready && !busy && add()}
    >
      <SegmentedTabs
        label="Kind of trigger"
        size="sm"
        value={type}
        options={TYPES}
        onChange={(next) => {
          // App events are made in the wizard. The form closes and the wizard opens in its place,
          // without `type` being changed.
          if (next !== 'app_event') return setType(next);
          onClose();
          onAppEvent();
        }}
      />
      <Field label="Name">
        {(control) => (
          <Input
            {...control}
            autoFocus
            placeholder={type === 'schedule' ? scheduleName(choice) : webhookName(method)}
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
        )}
      </Field>
      {type === 'schedule' ? (
        <ScheduleFields choice={choice} onChange={setChoice} />
      ) : (
        <>
          <div className="grid grid-cols-[7rem_minmax(0,1fr)] gap-2">
            <Field label="Method">
              {(control) => (
                <Select {...control} value={method} options={HTTP_METHODS} onChange={setMethod} />
              )}
            </Field>
            <Field label="Path">
              {(control) => (
                <Input
                  {...control}
                  spellCheck={false}
                  className="font-mono text-xs"
                  placeholder={`/webhook/${workflowId}`}
                  value={path}
                  onChange={({ target }) => setPath(target.value)}
                />
              )}
            </Field>
          </div>
          {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is its control */}
          <label className="flex w-fit items-center gap-2 text-sm">
            <Switch checked={isPublic} onCheckedChange={setPublic} />
            Public
          </label>
        </>
      )}
      {error ? <ErrorNote compact reason={error} /> : null}
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={onClose}>
          Cancel
        </Button>
        <Button size="sm" type="submit" disabled={!ready} loading={busy}>
          Add
        </Button>
      </div>
    </Form>
  );
}

/**
 * Key in the webhook configuration, title of the section, and the refusal for unreadable text. `as
 * const` keeps the keys literal, so `text[key]` and `stored[key]` are typed.
 */
const SCHEMAS = [
  ['body', 'Request Body Schema', 'Invalid JSON in Body schema'],
  ['query', 'Query Params Schema', 'Invalid JSON in Query schema'],
] as const;

/**
 * Uses the same two-space layout as `writeSchema`, since edited and stored text are compared as
 * strings. A missing schema becomes "{}", which is also what the builder writes once its last row
 * is deleted.
 */
const schemaText = (schema: unknown) => JSON.stringify(schema ?? {}, null, 2);

/** Where a webhook is called, and what a call is expected to bring. */
function WebhookPanel({ trigger, onSaved }: { trigger: WorkflowTrigger; onSaved: () => void }) {
  const { webhook = {} } = trigger.configuration;
  // Both schemas as text, the form in which they are edited and compared. `before` joins them into
  // one string, so a single comparison tells whether either has changed in the store.
  const stored = { body: schemaText(webhook.body), query: schemaText(webhook.query) };
  const before = JSON.stringify(stored);
  // Names the draft by the trigger's id, so webhooks of one workflow don't overwrite each other's
  // unsaved text.
  const place = `webhook ${trigger.id}`;
  /** Once saved, it stands until what is stored is read again. */
  const [written, setWritten] = useState<{ text: Partial<typeof stored>; savedOver?: string }>(() => ({
    text: parseRecord(readDraft(place)) ?? {},
  }));
  // Decides whether typed text still counts. Unsaved text does. Saved text does while the store
  // still reads as it did at saving, which avoids a flash of the old schema before the reload
  // arrives. Once `before` differs, it is dropped and the stored text shows.
  const own = written.savedOver && written.savedOver !== before ? {} : written.text;
  // Only schemas that were typed in cover the stored ones; the other keeps following the store.
  const text = { ...stored, ...own };
  // False as soon as the text is saved, even before the reload, and false when typing has led back
  // to the stored text. It governs the button, the "Not saved yet" note and whether a draft is
  // kept.
  const changed = !written.savedOver && SCHEMAS.some(([key]) => text[key] !== stored[key]);
  // The panel makes room for others; what was written in it waits.
  useEffect(() => keepDraft(place, changed ? JSON.stringify(written.text) : ''), [place, changed, written]);

  // Collects the changed schemas, parses them and has them merged into the stored webhook. One
  // that can't be read stops the save before anything is sent, so the two are saved together or
  // not at all.
  const [saving, save, error] = useTry(trigger.name ?? 'Webhook', async () => {
    const schemas: Record<string, unknown> = {};
    for (const [key, , refusal] of SCHEMAS) {
      // An untouched schema isn't sent, so a change made to it elsewhere since the last read isn't
      // overwritten.
      if (text[key] === stored[key]) continue;
      // Blank text means no fields and is saved as an empty object; it would not parse as JSON.
      schemas[key] = text[key].trim() ? parseJson(text[key]) : {};
      // Undefined is what unreadable text gives. A literal JSON null does parse and passes this
      // check.
      if (schemas[key] === undefined) return refusal;
    }
    // Its path may have been changed on the canvas since this was read.
    const refusal = await saveSchemas(trigger, schemas);
    if (refusal) return `The schema couldn’t be saved. ${refusal}`;
    // Compares by identity: typing during the save has put a new object in the state, and that
    // newer text must stay marked as unsaved. Otherwise `savedOver` remembers the stored text that
    // was replaced, for `own` to compare with later.
    setWritten((now) => (now === written ? { ...now, savedOver: before } : now));
    // The panel may be closed by now.
    if (readDraft(place) === JSON.stringify(written.text)) keepDraft(place, '');
    // Starts the reload after which `before` differs and the typed text gives way to the stored
    // one.
    onSaved();
  });

  // Typing sets a new state without `savedOver`, so text that was just saved becomes an unsaved
  // draft again. It starts from `own` and not from `written.text`, or typed text that the store
  // has since replaced would come back.
  return (
    <div className="space-y-4 border-t p-3">
      <WebhookAddress path={webhook.path || '/'} />
      <div className="flex gap-1.5">
        <StatusPill label={webhook.method || 'POST'} />
        {webhook.is_public ? <StatusPill tone="accent" label="Public" /> : null}
        {webhook.authentication ? <StatusPill tone="warning" label="Auth required" /> : null}
      </div>
      {SCHEMAS.map(([key, title]) => (
        <SchemaSection
          key={key}
          title={title}
          text={text[key]}
          onChange={(next) => setWritten({ text: { ...own, [key]: next } })}
        />
      ))}
      {error ? <ErrorNote compact reason={error} /> : null}
      <div className="flex items-center gap-2">
        <Button size="sm" disabled={!changed} onClick={() => void save()} loading={saving}>
          Save Schema
        </Button>
        {changed ? <span className="text-faint text-xs">Not saved yet</span> : null}
      </div>
    </div>
  );
}

/** Answers why they weren't saved. */
async function saveSchemas(trigger: WorkflowTrigger, schemas: object): Promise<string | null> {
  // Reads the triggers anew, as the one in hand may be older than what is stored. A failed read or
  // a trigger that is gone ends here, with nothing written.
  const stored = await getWorkflowTriggers(trigger.workflow_id);
  if (!stored.ok) return stored.error.message;
  const latest = stored.data.find(({ id }) => id === trigger.id);
  if (!latest) return 'This trigger was deleted meanwhile.';
  // Lays just the changed schemas over the latest webhook. If the path has become "/b" meanwhile
  // and `schemas` holds a new `body`, the result has path "/b", the new body, and the query as it
  // is stored.
  const configuration = { webhook: { ...latest.configuration.webhook, ...schemas } };
  const { error } = await updateWorkflowTrigger({ triggerId: trigger.id, payload: { configuration } });
  return error?.message ?? null;
}

/**
 * Both modes edit the same text, which the parent holds, so switching between them loses nothing.
 * Raw text that is broken halfway through typing shows the builder's alert until it can be read
 * again.
 */
function SchemaSection({
  title,
  text,
  onChange,
}: {
  title: string;
  text: string;
  onChange: (text: string) => void;
}) {
  // Kept per section and not stored, so body and query can be in different modes and both start in
  // the builder when the panel opens.
  const [mode, setMode] = useState<'builder' | 'raw'>('builder');
  return (
    <section aria-label={title}>
      <div className="mb-2 flex items-center justify-between gap-2">
        <h3 className="font-medium text-sm">{title}</h3>
        <SegmentedTabs
          label={`${title}: how to edit it`}
          size="sm"
          value={mode}
          onChange={setMode}
          options={[
            { value: 'builder', label: 'Builder' },
            { value: 'raw', label: 'Raw JSON' },
          ]}
        />
      </div>
      {mode === 'builder' ? (
        <SchemaBuilder value={text} onChange={onChange} />
      ) : (
        <Textarea
          aria-label={title}
          rows={4}
          spellCheck={false}
          className="field-sizing-fixed resize-y font-mono text-xs"
          value={text}
          onChange={({ target }) => onChange(target.value)}
        />
      )}
    </section>
  );
}
