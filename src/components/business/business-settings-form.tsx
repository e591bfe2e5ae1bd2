'use client';

import { type ReactNode, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { BusinessSettings } from '@/common/records/business';
import { changesTo, useDialogChanges, withEdits } from '@/src/components/common/use-changes';
import { Field } from '@/src/components/kit';
import { textForm } from '@/src/components/records/cell-format.pure';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import type { FieldSpec } from '@/src/components/records/record-body.pure';
import { RecordFields } from '@/src/components/records/record-fields';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { BrandColorFields, colorProblem } from './brand-colors';
import { DESCRIPTION_FIELD, IDENTITY_FIELDS, NETWORKS, networkName } from './business-catalogue';
import { addressFields } from './commerce/order-form.pure';
import { ImageUploadField } from './image-upload-field';
import { settingsBody, withPart } from './profile-body.pure';

/**
 * These keys, like those of the other field lists here, are top-level keys of the settings;
 * `fields` reads and writes them by that name.
 */
const CONTACT: FieldSpec[] = [
  { key: 'business_name', placeholder: 'Acme Co., Ltd.' },
  { key: 'business_email', label: 'Email', type: 'email', placeholder: 'hello@example.com' },
  { key: 'business_phone', label: 'Phone', placeholder: '+1 555 0100' },
];

const UNITS: FieldSpec[] = [
  {
    key: 'measurement_system',
    label: 'Measurements',
    type: 'select',
    options: [
      { value: 'metric', label: 'Metric' },
      { value: 'imperial', label: 'Imperial' },
    ],
  },
  {
    key: 'weight_unit',
    label: 'Weights',
    type: 'select',
    options: ['kg', 'g', 'lb', 'oz'].map((value) => ({ value, label: value })),
  },
];

/** With empty records where nothing is stored yet, so that the first parts that two people write are joined as well. */
const withParts = (stored: BusinessSettings | null): BusinessSettings => ({
  ...stored,
  address: stored?.address ?? {},
  brand_colors: stored?.brand_colors ?? {},
  social_media_links: stored?.social_media_links ?? {},
});

/**
 * Inputs take text, while a stored part may be something else, such as a number in an address.
 * This is for display only: edits are applied to the unconverted record by withPart. A missing
 * record gives an empty one.
 */
const inTexts = (parts: Record<string, unknown> | null | undefined) =>
  Object.fromEntries(Object.entries(parts ?? {}).map(([key, value]) => [key, textForm(value)]));

export function BusinessSettingsForm({
  projectId,
  existing,
  onClose,
  onSaved,
}: {
  projectId: string;
  existing: BusinessSettings | null;
  onClose: () => void;
  onSaved: () => void;
}) {
  const call = useQuarnAction();
  // A draft has a name only while nothing is stored yet, and the project is part of it, so that
  // the drafts of two projects stay apart. For existing settings there is none.
  const draft = existing ? null : `business settings ${projectId}`;
  // `shown` is the stored profile with the edits on top and feeds the fields. `edits` holds just
  // what was changed here, which `save` needs to apply it to a newer state.
  const { shown: profile, edits, set, clear } = useDialogChanges(draft, withParts(existing));
  // Counts the uploads in progress over both pictures. Each field reports a difference, which is
  // added to the latest count, so that two reports in quick succession are both counted. The
  // dialog is incomplete while it is above zero.
  const [uploads, setUploads] = useState(0);
  const { busy, problem, write, refuse } = useWrite();
  // These three are records that are edited part by part. The address fields are built from the
  // keys of the stored address and the edited one together, so a part that was there on opening
  // keeps its field even if the edit drops its key.
  const { address, brand_colors, social_media_links } = profile;
  // Replaces one top-level key. For an address, colours or links the value must therefore be the
  // whole record, which is why those callers go through withPart first.
  const change = (key: string, value: unknown) => set({ [key]: value });
  const fields = (specs: readonly FieldSpec[], className?: string) => (
    <RecordFields
      className={className}
      fields={specs}
      values={Object.fromEntries(specs.map(({ key }) => [key, textForm(profile[key])]))}
      onChange={change}
    />
  );
  const picture = (key: string, label: string, shape: 'contain' | 'icon') => (
    <Field label={label}>
      {() => (
        <ImageUploadField
          projectId={projectId}
          label={label}
          folder="brand"
          shape={shape}
          value={textForm(profile[key])}
          onChange={(url) => change(key, url)}
          onUploads={(more) => setUploads((count) => count + more)}
        />
      )}
    </Field>
  );

  // Reads the settings again, applies the edits to them and sends only the difference. The state
  // from when the dialog was opened is not used for the body, as somebody may have saved in the
  // meantime.
  const save = async () => {
    const wrong = colorProblem(brand_colors);
    if (wrong) return refuse(wrong);
    const path = to('/projects/:projectId/business-settings', { projectId });
    const done = await write(async () => {
      // Colours, addresses and links are stored as one: what others added to them since stays.
      const now = await call({ path, reads: BusinessSettings });
      // A failed read is handed to `write` like a failed save, and nothing is sent: without the
      // current state there is no telling what the edits would overwrite.
      if (!now.ok) return now;
      const stored = withParts(now.data);
      // Both sides pass through settingsBody, so they differ only by the edits. With just the
      // phone changed, the address is equal on both sides and is not sent.
      const body = changesTo(settingsBody(stored), settingsBody(withEdits(stored, edits)));
      return call({ path, method: 'PUT', body });
    }, 'Couldn’t save these settings.');
    // After a failure the dialog stays open with its edits, and `problem` tells why. The draft is
    // dropped only after a successful save.
    if (!done) return;
    onSaved();
    clear?.();
    onClose();
  };
  // The known networks come first, then those stored under other keys, which would otherwise have
  // no field. The Set keeps a key that is in both from appearing twice.
  const networks = [...new Set([...Object.keys(NETWORKS), ...Object.keys(social_media_links ?? {})])];
  return (
    <EditorDialog
      title="Brand & contact"
      width="wide"
      busy={busy}
      incomplete={uploads > 0}
      problem={problem}
      submitLabel="Save changes"
      onSubmit={save}
      onClose={onClose}
      onCancel={clear}
    >
      <div className="space-y-6">
        <ProfileSection title="Contact">{fields(CONTACT, 'sm:grid-cols-3')}</ProfileSection>
        <ProfileSection title="Look">
          <div className="mb-4 grid gap-4 md:grid-cols-2">
            {picture('logo_url', 'Logo', 'contain')}
            {picture('favicon_url', 'Favicon', 'icon')}
          </div>
          <BrandColorFields
            colors={inTexts(brand_colors)}
            onChange={(role, color) => change('brand_colors', withPart(brand_colors, role, color))}
          />
        </ProfileSection>
        <ProfileSection title="Voice & positioning">
          {fields([DESCRIPTION_FIELD, ...IDENTITY_FIELDS])}
        </ProfileSection>
        <ProfileSection title="Address">
          <RecordFields
            className="sm:grid-cols-3"
            fields={addressFields({ ...existing?.address, ...address })}
            values={inTexts(address)}
            onChange={(key, value) => change('address', withPart(address, key, value))}
          />
        </ProfileSection>
        <ProfileSection title="Social links">
          <RecordFields
            className="sm:grid-cols-3"
            fields={networks.map((key) => ({ key, label: networkName(key), placeholder: 'https://' }))}
            values={inTexts(social_media_links)}
            onChange={(key, value) => change('social_media_links', withPart(social_media_links, key, value))}
          />
        </ProfileSection>
        <ProfileSection title="Units">{fields(UNITS)}</ProfileSection>
      </div>
    </EditorDialog>
  );
}

/**
 * The label repeats the heading for screen readers, which makes each part of the long form a named
 * region.
 */
function ProfileSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="border-t pt-4 first:border-t-0 first:pt-0">
      <h3 className="mb-3 font-medium">{title}</h3>
      {children}
    </section>
  );
}
