/*
 * Shows the form for a new or an existing scheduled job and saves it. The fields read from a
 * draft, which starts as the stored job or a blank one, and write back to it through `set`. The
 * next turn, the model and whether the form can be sent are worked out from that draft on every
 * render, so they follow the typing.
 */
import type { WorkspaceCronJob } from '@/common/records/workspace-agent';
import { useDefaultModel } from '@/src/components/agents/use-default-model';
import { useDialogChanges } from '@/src/components/common/use-changes';
import { Field, Input, OptionalNumberInput, Select, Textarea } from '@/src/components/kit';
import { ModelField } from './model-field';
import { type CronJobDraft, nextTurnOf, saveStandingJob, turnLabel } from './standing-work';
import { WorkDialog } from './work-dialog';

/** The computer is on by then. */
const USUAL_HOUR = 9;
/**
 * Has no model; the default one is filled in below.
 */
const BLANK: CronJobDraft = {
  name: '',
  agentMessage: '',
  intervalValue: 1,
  intervalUnit: 'hours',
  hour: USUAL_HOUR,
};
/**
 * These are the stored values as well as the labels. With an interval of 1 the label loses its
 * last letter, so `hours` reads `hour`.
 */
const UNITS = ['minutes', 'hours', 'days'];
/**
 * The day is only a carrier for the hour, which the user's locale then words: 14 may read 2:00 PM.
 * Values are text for the select and become numbers again on change.
 */
const HOURS = Array.from({ length: 24 }, (_, hour) => ({
  value: String(hour),
  label: new Date(2027, 0, 1, hour).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' }),
}));

/** The hour says something only of a job of days. */
const draftOf = (job: WorkspaceCronJob): CronJobDraft =>
  job.intervalUnit === 'days' ? job : { ...job, hour: USUAL_HOUR };

export function CronJobDialog({
  projectId,
  job,
  onSaved,
  onClose,
}: {
  projectId: string;
  /**
   * Null for a new job.
   */
  job: WorkspaceCronJob | null;
  onSaved: () => Promise<void>;
  onClose: () => void;
}) {
  // Changes to a new job are held under a key with its project; an existing job has no key.
  const {
    shown: draft,
    set,
    clear,
  } = useDialogChanges(job ? null : `new job ${projectId}`, job ? draftOf(job) : BLANK);
  const { name, agentMessage, intervalValue, intervalUnit, hour } = draft;
  // The draft lies over the job, so the hint is right before saving. A job that is switched off
  // has no next turn, while a new one counts as on.
  const next = job?.enabled === false ? null : nextTurnOf({ ...job, ...draft });
  const usual = useDefaultModel();
  const model = draft.model ?? usual ?? undefined;
  // An emptied interval is kept as 0 and shown as empty, which blocks the button. Fractions are
  // rounded, so 1.6 becomes 2.
  return (
    <WorkDialog
      title={job ? 'Edit job' : 'New job'}
      description="Each time, an agent gets these instructions as a new task."
      action={job ? 'Save changes' : 'Create job'}
      ready={Boolean(name.trim() && agentMessage.trim() && intervalValue > 0 && model)}
      onClose={onClose}
      onCancel={clear}
      onSubmit={async () => {
        // The order matters: the job keeps what the form doesn't show, the draft overrides it, and
        // `model` comes last so that the default on screen is what gets stored.
        await saveStandingJob(projectId, { ...job, ...draft, model });
        await onSaved();
        // Comes last, so that a failed save leaves the draft as it was typed.
        clear?.();
      }}
    >
      <Field label="Name">
        {(control) => (
          <Input
            {...control}
            placeholder="Sort my downloads"
            value={name}
            onChange={(event) => set({ name: event.target.value })}
          />
        )}
      </Field>
      <Field label="Instructions">
        {(control) => (
          <Textarea
            {...control}
            className="min-h-24"
            placeholder="What the agent should do each time"
            value={agentMessage}
            onChange={(event) => set({ agentMessage: event.target.value })}
          />
        )}
      </Field>
      <ModelField model={model} onChange={(next) => set({ model: next })} />
      <Field
        label="Every"
        hint={
          next && `Next on ${turnLabel(next)}. A turn that falls due while Brimlet is closed is left out.`
        }
      >
        {(control) => (
          <div className="flex flex-wrap items-baseline gap-2">
            <OptionalNumberInput
              {...control}
              min={1}
              step={1}
              className="w-24"
              value={intervalValue || undefined}
              onChange={(next = 0) => set({ intervalValue: Math.round(next) })}
            />
            <Select
              aria-label="Unit"
              className="w-32"
              value={intervalUnit ?? ''}
              options={UNITS.map((unit) => ({
                value: unit,
                label: intervalValue === 1 ? unit.slice(0, -1) : unit,
              }))}
              onChange={(unit) => set({ intervalUnit: unit as CronJobDraft['intervalUnit'] })}
            />
            {intervalUnit === 'days' ? (
              <>
                at
                <Select
                  aria-label="Hour"
                  className="w-32"
                  value={String(hour)}
                  options={HOURS}
                  onChange={(chosen) => set({ hour: Number(chosen) })}
                />
              </>
            ) : null}
          </div>
        )}
      </Field>
    </WorkDialog>
  );
}
