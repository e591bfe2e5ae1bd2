'use client';

import { type ReactNode, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { type BusinessSettings, brandColors } from '@/common/records/business';
import { timeZoneProblem } from '@/common/text/time-zone.pure';
import { Picture } from '@/src/components/common/picture';
import { Button, Card, Chip, cn, ErrorNote, Modal, Spinner } from '@/src/components/kit';
import { textForm } from '@/src/components/records/cell-format.pure';
import type { FieldSpec } from '@/src/components/records/record-body.pure';
import { BusinessRecordEditor } from '@/src/components/records/record-editor';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { BrandLogo } from './brand-logo';
import { BUSINESS_TYPES, CAPABILITIES, CURRENCIES, networkName } from './business-catalogue';
import { BusinessSettingsForm } from './business-settings-form';
import { addressText } from './commerce/order-form.pure';
import { useBusinessConfig, useBusinessProfile } from './use-business-config';

/**
 * The keys are those under which the business config is stored, since the editor sends them in the
 * body of its PUT. A currency is stored with its value as listed; only its label is put in
 * capitals. The entries of CAPABILITIES follow as one boolean field each, so a capability added
 * there appears here as well.
 */
const BASICS: FieldSpec[] = [
  { key: 'display_name', wide: true, placeholder: 'My Store' },
  { key: 'business_type', label: 'Type', type: 'select', required: true, options: BUSINESS_TYPES },
  { key: 'business_subtype', label: 'Subtype' },
  {
    key: 'currency',
    type: 'select',
    required: true,
    options: CURRENCIES.map((value) => ({ value, label: value.toUpperCase() })),
  },
  {
    key: 'timezone',
    placeholder: 'Europe/Riga',
    // Null means that there is no problem, so a blank timezone is accepted. Spaces around a name
    // do not count against it: " Europe/Riga " is checked as "Europe/Riga".
    problem: ({ timezone }) => (timezone?.trim() ? timeZoneProblem(timezone.trim()) : null),
  },
  { key: 'locale', placeholder: 'en-GB' },
  ...CAPABILITIES.map(({ key, label }): FieldSpec => ({ key, label, type: 'boolean' })),
];

/** What the business is and how it presents itself: all that agents know of it. */
export function BusinessOverview({ projectId }: { projectId: string }) {
  const call = useQuarnAction();
  const config = useBusinessConfig(projectId);
  const profile = useBusinessProfile(projectId);
  // One state for both dialogs, so at most one of them is open; null means that neither is.
  const [editing, setEditing] = useState<'basics' | 'brand' | null>(null);
  const close = () => setEditing(null);
  const { data } = config;

  // Only the config holds the page back. The profile may still be on its way when the cards
  // appear, and BrandCard shows it once it is there.
  if (config.loading) return <Spinner className="p-8" label="Loading business overview…" />;
  const failure = config.error ?? profile.error;
  // The error takes the whole page only while neither read has any data. As soon as one of them
  // has some, the cards are shown, and the card whose read failed carries the error itself.
  if (!data && !profile.data && failure) {
    // Both are read again, because the failure shown may come from either one and the other may
    // have failed too.
    const retry = () => {
      config.reload();
      profile.reload();
    };
    // With || instead of ??, an empty message also gives way to the general sentence.
    const reason = failure.message || "Couldn't load this project's business details.";
    return <ErrorNote reason={reason} onRetry={retry} />;
  }
  return (
    <div className="space-y-4">
      <Facts title="Business basics" read={config} onEdit={() => setEditing('basics')}>
        <Fact label="Display name" value={data?.display_name} />
        <Fact label="Type" value={data?.business_type} />
        <Fact label="Subtype" value={data?.business_subtype} />
        <Fact label="Currency" value={data?.currency?.toUpperCase()} />
        <Fact label="Timezone" value={data?.timezone} />
        <Fact label="Locale" value={data?.locale} />
      </Facts>
      <BrandCard read={profile} onEdit={() => setEditing('brand')} />
      {editing === 'basics' ? (
        <OnceRead
          title="Business basics"
          read={config}
          known={data !== null || config.missing}
          onClose={close}
        >
          <BusinessRecordEditor
            draft={`business basics ${projectId}`}
            title="Edit business basics"
            fields={BASICS}
            existing={data}
            onSubmit={(body) =>
              call({ path: to('/projects/:projectId/business-config', { projectId }), method: 'PUT', body })
            }
            onClose={close}
            onDone={config.reload}
          />
        </OnceRead>
      ) : null}
      {editing === 'brand' ? (
        <OnceRead
          title="Brand & contact"
          read={profile}
          known={profile.data !== null || !(profile.loading || profile.error)}
          onClose={close}
        >
          <BusinessSettingsForm
            projectId={projectId}
            existing={profile.data}
            onClose={close}
            onSaved={profile.reload}
          />
        </OnceRead>
      ) : null}
    </div>
  );
}

/**
 * The part of a read that the cards and dialogs here need. Data and error are not exclusive: after
 * a failed reload both may be set, and Facts then prefers the data.
 */
interface Reading<T> {
  data: T | null;
  error: { message: string } | null;
  reload: () => void;
}

/** What is stored has to be known before it is edited: the rest of it would be saved as empty. */
function OnceRead({
  title,
  read: { error, reload },
  known,
  onClose,
  children,
}: {
  title: string;
  read: Omit<Reading<unknown>, 'data'>;
  /**
   * The caller decides what counts as known, because "nothing is stored" is an answer as well: the
   * config says so with `missing`, the profile by being neither in progress nor failed while its
   * data is null.
   */
  known: boolean;
  onClose: () => void;
  children: ReactNode;
}) {
  // Works as a latch: once true, it stays true for as long as the dialog is mounted. Without it, a
  // later reload that makes `known` false again would replace the form with the spinner and drop
  // what has been typed.
  const [opened, setOpened] = useState(known);
  // Setting state while rendering makes React render this component again at once, before its
  // children. The check of `opened` is what ends this after one extra round.
  if (known && !opened) setOpened(true);
  if (opened) return children;
  return (
    <Modal title={title} onClose={onClose}>
      {error ? <ErrorNote reason={error.message} onRetry={reload} /> : <Spinner label="Loading…" />}
    </Modal>
  );
}

/**
 * Shows the stored profile, with logo, palette and favicon as the lead above the list. Units
 * appear as soon as one of the two is set, and the other is filled in: a weight unit of "lb" alone
 * reads "metric · lb". If both are empty, no default is shown.
 */
function BrandCard({ read, onEdit }: { read: Reading<BusinessSettings>; onEdit: () => void }) {
  // Without data an empty record stands in, so that every field below can be read without a check
  // of its own.
  const profile = read.data ?? {};
  const { logo_url, favicon_url, measurement_system, weight_unit, address, social_media_links } = profile;
  const colors = brandColors(profile);
  // Networks whose link is empty are left out. Of the others only the names are listed, not the
  // links.
  const links = Object.entries(social_media_links ?? {}).filter(([, link]) => link);
  return (
    <Facts
      title="Brand & contact"
      read={read}
      onEdit={onEdit}
      lead={
        <div className="flex items-center gap-4 px-4 pb-4">
          <BrandLogo url={textForm(logo_url)} />
          <div className="min-w-0 space-y-1.5">
            <p className="text-faint text-xs">Palette</p>
            <div className="flex flex-wrap gap-1.5">
              {colors.length === 0 ? (
                <span className="text-muted-foreground">No brand colours set</span>
              ) : (
                colors.map(({ role, value: color }) => (
                  <Chip
                    key={role}
                    title={`${role}: ${color}`}
                    icon={
                      <span className="size-3 shrink-0 rounded-full border" style={{ background: color }} />
                    }
                  >
                    {color}
                  </Chip>
                ))
              )}
            </div>
          </div>
          {favicon_url ? (
            <div className="ml-auto space-y-1.5 text-right">
              <p className="text-faint text-xs">Favicon</p>
              <Picture src={textForm(favicon_url)} alt="Favicon" className="ml-auto size-6 object-contain" />
            </div>
          ) : null}
        </div>
      }
    >
      <Fact label="Business name" value={profile.business_name} />
      <Fact label="Email" value={profile.business_email} />
      <Fact label="Phone" value={profile.business_phone} />
      <Fact label="Tagline" value={profile.tagline} />
      <Fact wide label="Address" value={addressText(address)} />
      <Fact label="Brand voice" value={profile.brand_voice} />
      <Fact label="Target audience" value={profile.target_audience} />
      <Fact label="Mission" value={profile.mission_statement} />
      <Fact label="What makes you different" value={profile.unique_selling_proposition} />
      <Fact
        label="Units"
        value={
          (measurement_system || weight_unit) && `${measurement_system || 'metric'} · ${weight_unit || 'kg'}`
        }
      />
      <Fact label="Social" value={links.map(([network]) => networkName(network)).join(', ')} />
    </Facts>
  );
}

/**
 * The common frame of both cards. An error replaces the lead and the list only when there is no
 * data; data from an earlier read stays in view. The Edit button remains in either case, as
 * OnceRead keeps the form closed until the read has succeeded.
 */
function Facts({
  title,
  read: { data, error, reload },
  lead,
  onEdit,
  children,
}: {
  title: string;
  read: Reading<object>;
  lead?: ReactNode;
  onEdit: () => void;
  children: ReactNode;
}) {
  return (
    <Card role="region" aria-label={title}>
      <header className="flex items-center justify-between px-4 py-3">
        <h2 className="font-medium text-base">{title}</h2>
        <Button size="xs" variant="outline" aria-label={`Edit ${title}`} onClick={onEdit}>
          Edit
        </Button>
      </header>
      {error && !data ? (
        // Dashes would say that nothing is stored.
        <ErrorNote className="mx-4 mb-4" reason={error.message} onRetry={reload} />
      ) : (
        <>
          {lead}
          <dl className="grid gap-x-8 gap-y-4 border-t px-4 py-4 sm:grid-cols-2 lg:grid-cols-3">
            {children}
          </dl>
        </>
      )}
    </Card>
  );
}

function Fact({ label, value, wide = false }: { label: string; value: unknown; wide?: boolean }) {
  // Everything is turned into text before it is tested, so the dash depends on the text being
  // empty and not on the type of the value.
  const text = textForm(value);
  return (
    <div className={cn('min-w-0', wide && 'col-span-full')}>
      <dt className="text-faint text-xs">{label}</dt>
      <dd className={cn('mt-0.5 whitespace-pre-line break-words', !text && 'text-faint')}>{text || '—'}</dd>
    </div>
  );
}
