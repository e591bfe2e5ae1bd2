'use client';

import { useId } from 'react';
import { Button, Field, Input, Select, Switch } from '@/src/components/kit';
import { describeTriggerSchedule, WEEKDAYS } from './schedule-words.pure';
import {
  CRON_PRESETS,
  INTERVALS,
  ownTimeZone,
  type ScheduleChoice,
  scheduleCron,
  scheduleProblem,
} from './trigger-schedule.pure';

/**
 * Values start at 0 and stay unpadded, because the selects look them up by `String(choice[name])`;
 * only the label is padded. The ninth hour is value "9" with label "09".
 */
const numbers = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ value: String(i), label: String(i).padStart(2, '0') }));
const HOURS = numbers(24);
const MINUTES = numbers(60);

/**
 * The caller holds the text: typing and presets both go out through `onChange`, and the hint and
 * error are worked out again from the `cron` that comes back. Blank text shows no error, as the
 * hint already says "No schedule set". A preset counts as pressed only while the text equals its
 * cron exactly, so one extra space releases it.
 */
export function CronField({ cron, onChange }: { cron: string; onChange: (cron: string) => void }) {
  return (
    <div className="space-y-2">
      <Field
        label="Cron Expression"
        hint={describeTriggerSchedule(cron)}
        error={cron.trim() ? scheduleProblem(cron) : null}
      >
        {(control) => (
          <Input
            {...control}
            placeholder="* * * * *"
            spellCheck={false}
            className="font-mono"
            value={cron}
            onChange={({ target }) => onChange(target.value)}
          />
        )}
      </Field>
      <div className="flex flex-wrap gap-1.5">
        {CRON_PRESETS.map((preset) => (
          <Button
            key={preset.cron}
            size="xs"
            variant={preset.cron === cron ? 'secondary' : 'outline'}
            aria-pressed={preset.cron === cron}
            onClick={() => onChange(preset.cron)}
          >
            {preset.label}
          </Button>
        ))}
      </div>
    </div>
  );
}

/**
 * The zone is tested together with a cron text that is valid in itself, so a problem found here
 * comes from the zone. Blank text isn't tested and shows the own zone as placeholder.
 */
export function TimezoneField({ value, onChange }: { value: string; onChange: (timezone: string) => void }) {
  // Ties the input to its datalist. An id made per instance keeps two of these fields on one page
  // from sharing a list.
  const list = useId();
  return (
    <Field label="Timezone" error={value.trim() ? scheduleProblem('* * * * *', value) : null}>
      {(control) => (
        <>
          <Input
            {...control}
            list={list}
            spellCheck={false}
            placeholder={ownTimeZone()}
            value={value}
            // Typed behind the old one, another is no zone, and none of the list fits.
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => onChange(target.value)}
          />
          <datalist id={list}>
            {Intl.supportedValuesOf('timeZone').map((zone) => (
              <option key={zone} value={zone} />
            ))}
          </datalist>
        </>
      )}
    </Field>
  );
}

/** How often a workflow starts: chosen, or written as cron text. */
export function ScheduleFields({
  choice,
  onChange,
}: {
  /**
   * Carries both forms at once, the picked interval and times as well as the cron text, so
   * flipping the switch discards neither.
   */
  choice: ScheduleChoice;
  onChange: (choice: ScheduleChoice) => void;
}) {
  const { unit, interval, custom } = choice;
  // Merges into the choice of this render. Two calls in one event would both start from that same
  // choice and the second would undo the first, so values that belong together go in one call, as
  // `interval` and `unit` do.
  const set = (changes: Partial<ScheduleChoice>) => onChange({ ...choice, ...changes });
  // The select deals in strings while the choice holds numbers, so the value is converted on the
  // way in and again on the way out.
  const pick = (
    name: 'hour' | 'minute' | 'weekday',
    label: string,
    options: { value: string; label: string }[],
  ) => (
    <Select
      aria-label={label}
      className="w-auto"
      value={String(choice[name])}
      options={options}
      onChange={(value) => set({ [name]: Number(value) })}
    />
  );
  // Turning the switch on with no cron text yet fills it from the picks. Text that is already
  // there is kept, and later picks don't replace it. Both forms write to the same choice, so the
  // parent needs no knowledge of which one is showing.
  return (
    <div className="space-y-3">
      {custom ? (
        <CronField cron={choice.cron} onChange={(cron) => set({ cron })} />
      ) : (
        <div className="flex flex-wrap items-center gap-2 text-sm">
          Every
          <Select
            aria-label="How often"
            className="w-auto"
            value={`${interval} ${unit}`}
            options={Object.entries(INTERVALS).flatMap(([each, steps]) =>
              steps.map((step) => ({ value: `${step} ${each}`, label: intervalLabel(step, each) })),
            )}
            onChange={(value) => {
              // Undoes the joined option value: "7 days" splits into step "7" and unit "days".
              // This relies on the keys of INTERVALS holding no space.
              const [step, each] = value.split(' ');
              set({ interval: Number(step), unit: each as ScheduleChoice['unit'] });
            }}
          />
          {unit === 'days' || unit === 'weekdays' ? (
            <>
              {interval === 7 ? (
                <>
                  on
                  {pick(
                    'weekday',
                    'Weekday',
                    WEEKDAYS.map((label, i) => ({ value: String(i), label })),
                  )}
                </>
              ) : null}
              at
              {pick('hour', 'Hour', HOURS)}:{pick('minute', 'Minute', MINUTES)}
            </>
          ) : null}
          {unit === 'hours' ? <>at minute {pick('minute', 'Minute', MINUTES)}</> : null}
        </div>
      )}
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is its control */}
      <label className="flex w-fit items-center gap-2 text-muted-foreground text-sm">
        <Switch
          checked={custom}
          onCheckedChange={(on) => set({ custom: on, cron: choice.cron || scheduleCron(choice) })}
        />
        Write it as cron text
      </label>
    </div>
  );
}

/**
 * Seven days read as "week", a step of 1 drops the plural s, so 1 and "hours" give "hour", and
 * others keep their number, as in "5 minutes". It may stand below its use because it is called
 * only while rendering, after the module has loaded.
 */
const intervalLabel = (step: number, unit: string) =>
  unit === 'days' && step === 7 ? 'week' : step === 1 ? unit.slice(0, -1) : `${step} ${unit}`;
