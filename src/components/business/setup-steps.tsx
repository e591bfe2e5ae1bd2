'use client';

import { type ReactNode, useState } from 'react';
import { plural } from '@/common/text/title-case.pure';
import { Button, Chip, cn, Field, Input } from '@/src/components/kit';
import { Checkbox } from '@/src/components/kit/fields';
import { fieldLabel } from '@/src/components/records/record-body.pure';
import { ChoiceField, RecordFields } from '@/src/components/records/record-fields';
import { BrandColorFields } from './brand-colors';
import {
  BRAND_COLORS,
  BUSINESS_TYPES,
  businessType,
  CAPABILITIES,
  CURRENCIES,
  DESCRIPTION_FIELD,
  IDENTITY_FIELDS,
  subtypeLabel,
} from './business-catalogue';
import { ImageUploadField } from './image-upload-field';
import { chooseType, enabled, type SetupForm, toggleFlag } from './setup-form.pure';

/**
 * `onChange` takes a function from the latest form to the next one, not a finished form. An upload
 * can end long after the step was rendered, and a copy of the form from back then would undo what
 * was typed meanwhile.
 */
interface StepProps {
  projectId: string;
  form: SetupForm;
  onChange: (change: (form: SetupForm) => SetupForm) => void;
  /** An upload began (1) or ended (-1). */
  onUploads: (change: 1 | -1) => void;
}

export function BasicsStep({ form, onChange }: StepProps) {
  // Merges a few plain fields into the latest form. The business type doesn't go through here but
  // through `chooseType`, because it also affects the subtype and the flags.
  const set = (changes: Partial<SetupForm>) => onChange((known) => ({ ...known, ...changes }));
  return (
    <div className="space-y-5">
      <fieldset>
        <legend className="mb-2 font-medium">What kind of business is this? (required)</legend>
        <div className="grid grid-cols-2 gap-2 md:grid-cols-5">
          {BUSINESS_TYPES.map(({ value, label }, at) => (
            <button
              key={value}
              // biome-ignore lint/a11y/noAutofocus: the dialog opens with its first question
              autoFocus={at === 0}
              type="button"
              aria-pressed={form.business_type === value}
              onClick={() => onChange((known) => chooseType(known, value))}
              className={cn(
                'bm-focus min-h-12 rounded-md border bg-surface px-3 py-2 text-left font-medium transition-colors hover:border-input hover:bg-accent',
                form.business_type === value &&
                  'border-primary bg-primary-soft text-link hover:bg-primary-soft',
              )}
            >
              {label}
            </button>
          ))}
        </div>
      </fieldset>
      <div className="grid gap-4 sm:grid-cols-3">
        <SubtypePicker
          type={form.business_type}
          value={form.business_subtype}
          onChange={(business_subtype) => set({ business_subtype })}
        />
        <Field label="Display name (optional)">
          {(control) => (
            <Input
              {...control}
              placeholder="My Store"
              value={form.display_name}
              onChange={({ target }) => set({ display_name: target.value })}
            />
          )}
        </Field>
        <Field label="Currency">
          {(control) => (
            <ChoiceField
              {...control}
              value={form.currency}
              onChange={(currency) => set({ currency })}
              options={CURRENCIES.map((value) => ({ value, label: value.toUpperCase() }))}
            />
          )}
        </Field>
      </div>
    </div>
  );
}

/**
 * An entry of the menu that acts as a command. `SubtypePicker` catches it before `onChange`, so
 * choosing it never stores this text as the subtype. No real subtype may have the same value, or
 * it couldn't be chosen.
 */
const OTHER = 'something else';

/** One of the type's usual kinds, or the user's own words. */
function SubtypePicker({
  type,
  value,
  onChange,
}: {
  type: string;
  value: string;
  onChange: (subtype: string) => void;
}) {
  // Empty before a type is chosen and for types without subtypes; the picker is then a plain text
  // field.
  const subtypes = businessType(type)?.subtypes ?? [];
  // Text that isn't among the type's subtypes must be the user's own, so coming back to this step
  // shows it in the text field again. This is worked out once, when the picker mounts; later on
  // `switchTo` decides.
  const [free, setFree] = useState(value !== '' && !subtypes.some((each) => each.value === value));
  // Shared by the two places that show a text field. `control` carries the props that `Field`
  // hands over to tie the input to its label. Focus is taken in free mode, so after "Something
  // else…" the user can type at once.
  const input = (control: object, placeholder: string) => (
    <Input
      {...control}
      autoFocus={free}
      placeholder={placeholder}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    />
  );
  // Clears the subtype in both directions: a listed value shouldn't turn up as the user's own
  // words, and own words would match no entry of the list.
  const switchTo = (own: boolean) => {
    onChange('');
    setFree(own);
  };
  return (
    <Field label="Subtype (optional)">
      {(control) => {
        // Comes before the check of `free`, so there is no List button where there is no list to
        // go back to.
        if (subtypes.length === 0) return input(control, 'e.g. wholesale');
        if (free) {
          return (
            <div className="flex gap-2">
              {input(control, 'Describe it in a word or two')}
              <Button size="sm" variant="outline" onClick={() => switchTo(false)}>
                List
              </Button>
            </div>
          );
        }
        // The empty value is an option of its own, so a subtype that was chosen can be taken back.
        return (
          <ChoiceField
            {...control}
            value={value}
            onChange={(next) => (next === OTHER ? switchTo(true) : onChange(next))}
            options={[
              { value: '', label: 'No subtype' },
              ...subtypes,
              { value: OTHER, label: 'Something else…' },
            ]}
          />
        );
      }}
    </Field>
  );
}

export function CapabilitiesStep({ form, onChange }: StepProps) {
  // The count and the ticks are both read from `form.flags`. Each tick goes through `toggleFlag`,
  // which also marks the form as touched, so going back and choosing another type keeps what was
  // set here.
  return (
    <div className="space-y-4">
      <div className="flex items-start justify-between gap-6">
        <p className="text-muted-foreground">
          We’ve pre-selected capabilities for your business type. Toggle anything you need — these decide
          which commerce modules appear in your project.
        </p>
        <span className="shrink-0 rounded-full bg-muted px-2 py-px text-xs tabular-nums">
          {enabled(form).length} on
        </span>
      </div>
      <div className="grid gap-2 sm:grid-cols-2 md:grid-cols-3">
        {CAPABILITIES.map(({ key, label, help }) => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside
          <label
            key={key}
            className={cn(
              'flex items-start gap-2.5 rounded-md border bg-surface px-3 py-2.5 transition-colors hover:bg-accent',
              form.flags[key] && 'border-primary/50 bg-primary-soft hover:bg-primary-soft',
            )}
          >
            <Checkbox
              className="mt-0.5"
              checked={form.flags[key] === true}
              onCheckedChange={() => onChange((known) => toggleFlag(known, key))}
            />
            <span className="min-w-0">
              <span className="block font-medium">{label}</span>
              <span className="block text-muted-foreground text-xs">{help}</span>
            </span>
          </label>
        ))}
      </div>
    </div>
  );
}

/**
 * Used by the brand step to ask and by the review to show, so a field added here appears in both.
 */
const VOICE_FIELDS = [DESCRIPTION_FIELD, ...IDENTITY_FIELDS];

export function BrandStep({ projectId, form, onChange, onUploads }: StepProps) {
  const { profile, colors } = form;
  // Copies the profile as it is at that moment and replaces one key. The logo, the contact fields
  // and the voice fields all write through this, so an upload that finishes late leaves the
  // others' texts alone. Colours are kept in a map of their own and have a similar handler below.
  const set = (key: string, value: string) =>
    onChange((known) => ({ ...known, profile: { ...known.profile, [key]: value } }));
  return (
    <div className="space-y-4">
      <p className="text-muted-foreground">
        Optional — add brand and contact details now or later. Everything below is saved as part of the
        business profile.
      </p>
      <Box title="Identity" help="How the business is named and reached.">
        <div className="grid gap-4 md:grid-cols-2">
          <Field label="Logo">
            {() => (
              <ImageUploadField
                projectId={projectId}
                label="Logo"
                folder="brand"
                shape="contain"
                hint="Drag & drop or click. PNG or SVG-exported PNG works best."
                value={profile.logo_url ?? ''}
                onChange={(url) => set('logo_url', url)}
                onUploads={onUploads}
              />
            )}
          </Field>
          <RecordFields
            className="sm:grid-cols-1"
            fields={[
              { key: 'business_name', label: 'Legal business name', placeholder: 'Acme Co., Ltd.' },
              {
                key: 'business_email',
                label: 'Contact email',
                type: 'email',
                placeholder: 'hello@example.com',
              },
            ]}
            values={profile}
            onChange={set}
          />
        </div>
      </Box>
      <Box title="Colours" help="Used across your storefront and anything the agent designs.">
        <BrandColorFields
          colors={colors}
          onChange={(role, color) =>
            onChange((known) => ({ ...known, colors: { ...known.colors, [role]: color } }))
          }
        />
      </Box>
      <Box title="Voice & positioning" help="What the agent reads before it writes anything in your name.">
        <RecordFields fields={VOICE_FIELDS} values={profile} onChange={set} />
      </Box>
    </div>
  );
}

/**
 * Shows the form as it stands and changes nothing. Values are trimmed for display, so what was
 * filled with spaces alone counts as left out, as it does in `configBody`.
 */
export function ReviewStep({ form }: StepProps) {
  const { business_type, business_subtype, display_name, currency, profile, colors } = form;
  const on = enabled(form);
  // Any of these may be undefined, since the profile holds just the fields that were touched.
  const { logo_url, business_name, business_email } = profile;
  // A colour that was set and then emptied is still a key in the map, so the text is checked and
  // not the key.
  const filled = BRAND_COLORS.filter(({ key }) => colors[key]?.trim());
  // One colour or one text is enough for the Brand box; with neither, the whole box is left out
  // instead of standing there empty.
  const branded = filled.length > 0 || Object.values(profile).some((text) => text.trim());
  // A type that isn't in the catalogue is shown by its raw value. The subtype and the colours use
  // `&&`, so when there are none `Row` receives an empty string or false and leaves itself out.
  return (
    <div className="space-y-4">
      <Box>
        <Row label="Business type" value={businessType(business_type)?.label ?? business_type} />
        <Row
          label="Subtype"
          value={business_subtype.trim() && subtypeLabel(business_type, business_subtype)}
        />
        <Row label="Display name" value={display_name.trim()} />
        <Row label="Currency" value={currency.toUpperCase()} />
      </Box>
      <Box title={plural(on.length, 'capability enabled', 'capabilities enabled')}>
        {on.length === 0 ? (
          <p className="text-warning">
            No commerce capabilities enabled — your storefront and nav will be empty. You can change this
            later.
          </p>
        ) : (
          <div className="flex flex-wrap gap-1.5">
            {on.map(({ key, label }) => (
              <Chip key={key}>{label}</Chip>
            ))}
          </div>
        )}
      </Box>
      {branded ? (
        <Box title="Brand">
          <Row label="Logo" value={logo_url?.trim()} />
          <Row label="Name" value={business_name?.trim()} />
          <Row label="Email" value={business_email?.trim()} />
          <Row
            label="Colors"
            value={
              filled.length > 0 && (
                <span className="flex gap-1.5">
                  {filled.map(({ key, label }) => (
                    <span
                      key={key}
                      title={`${label} ${colors[key]}`}
                      className="size-4.5 rounded-full border"
                      style={{ background: colors[key] }}
                    />
                  ))}
                </span>
              )
            }
          />
          {VOICE_FIELDS.map((field) => (
            <Row key={field.key} label={fieldLabel(field)} value={profile[field.key]?.trim()} />
          ))}
        </Box>
      ) : null}
    </div>
  );
}

/**
 * The title is also the section's name for screen readers. `help` sits inside the header, so
 * without a title it isn't shown.
 */
function Box({ title, help, children }: { title?: string; help?: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="rounded-lg border bg-surface p-4">
      {title ? (
        <header className="mb-3">
          <h3 className="font-medium">{title}</h3>
          {help ? <p className="text-muted-foreground text-xs">{help}</p> : null}
        </header>
      ) : null}
      {children}
    </section>
  );
}

/** Nothing for what wasn't filled in. */
function Row({ label, value }: { label: string; value: ReactNode }) {
  // Leaves out undefined, empty strings and the false of a failed `&&`. A plain 0 would vanish as
  // well, so a number that may be zero has to be passed as text.
  if (!value) return null;
  // Line breaks typed into the longer texts are kept, and long words such as addresses wrap
  // instead of widening the box.
  return (
    <div className="flex gap-4 py-1">
      <span className="w-32 shrink-0 text-muted-foreground">{label}</span>
      <span className="min-w-0 whitespace-pre-wrap break-words">{value}</span>
    </div>
  );
}
