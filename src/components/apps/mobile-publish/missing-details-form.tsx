'use client';

import { useState } from 'react';
import type { Platform } from '@/common/apps/builds';
import { isNewBundleId, NOT_A_BUNDLE_ID } from '@/common/apps/mobile-identifier.pure';
import { Button, ErrorNote, Form, useTry } from '@/src/components/kit';
import { LabelledField } from './publish-rows';

/**
 * Asks for those details a build still lacks and hands them to the owner to save. The daemon's
 * list of missing things is matched against a fixed table of fields, and the matches decide the
 * title, the inputs and what is sent. Values are trimmed, and an app ID that differs from the
 * suggestion is checked before anything is saved. A failed check or save leaves the form filled,
 * with the reason below the inputs.
 */
export interface Details {
  name?: string;
  version?: string;
  bundleId?: string;
}

/** In the words in which the daemon says what a build lacks. An icon is chosen elsewhere. */
const FIELDS: readonly {
  name: keyof Details;
  missing: string;
  label: string;
  placeholder: string;
  hint: string;
}[] = [
  {
    name: 'name',
    missing: 'an app name',
    label: 'App name',
    placeholder: 'My Shop',
    hint: 'What shows under the icon on your phone.',
  },
  {
    name: 'version',
    missing: 'a version like 1.0.0',
    label: 'Version',
    placeholder: '1.0.0',
    hint: "Start at 1.0.0 if you're not sure.",
  },
  {
    name: 'bundleId',
    missing: 'a bundle identifier',
    label: 'App ID',
    placeholder: 'com.mybusiness.shop',
    hint: "A private ID no customer ever sees. This one is unique to your app and fine to keep; if you own a website, its address backwards is the custom. It can't change once the app is in a store.",
  },
];

/**
 * Matches whole phrases, so the wording in the table must stay equal to the daemon's. A phrase the
 * table doesn't know is passed over, and the order is the table's: ["a bundle identifier", "an app
 * name"] gives name first, then bundleId.
 */
export const asksFor = (missing: readonly string[]) =>
  FIELDS.filter((field) => missing.includes(field.missing));

/** What a phone insists on before it installs an app. */
export function MissingDetailsForm({
  missing,
  platform,
  suggestedBundleId,
  onSave,
}: {
  missing: readonly string[];
  platform: Platform;
  suggestedBundleId: string;
  onSave: (details: Details) => Promise<{ ok: boolean; error?: string }>;
}) {
  // Holds a text for the fields that aren't asked for too; these never reach the owner. The
  // suggestion is taken over on the first render, so a later one doesn't overwrite what was typed.
  const [typed, setTyped] = useState<Required<Details>>({
    name: '',
    version: '',
    bundleId: suggestedBundleId,
  });
  const fields = asksFor(missing);
  // Blanks alone don't count as filled. With no fields this is true, which is why the Save button
  // depends on first as well.
  const isFilled = fields.every(({ name }) => typed[name].trim());
  const [first] = fields;
  // Lacking version and bundleId gives the title about the ID; lacking the version alone gives
  // "One detail first".
  const title =
    first?.name === 'name'
      ? 'Name your app first'
      : fields.some(({ name }) => name === 'bundleId')
        ? 'Give your app an ID first'
        : 'One detail first';
  const [saving, save, error] = useTry('App details', async () => {
    // Built from the shown fields alone, so a detail that wasn't asked for is absent rather than
    // sent as an empty text.
    const details: Details = Object.fromEntries(fields.map(({ name }) => [name, typed[name].trim()]));
    // When no ID was asked for, the suggestion stands in and the check below lets it pass; details
    // itself still goes out without a bundleId.
    const { bundleId = suggestedBundleId } = details;
    // The suggested one may be what the app has in the other store.
    if (bundleId !== suggestedBundleId && !isNewBundleId(bundleId)) return NOT_A_BUNDLE_ID;
    // A text returned from here is the reason to show; null means it went well.
    const answer = await onSave(details);
    return answer.ok ? null : answer.error || "Couldn't save that.";
  });
  return (
    <Form className="max-w-md space-y-3" onSubmit={save}>
      <div>
        <h4 className="font-medium">{title}</h4>
        <p className="mt-1 text-muted-foreground text-sm">
          {platform === 'ios' ? 'iPhones' : 'Android'} won't install an app without{' '}
          {fields.length === 1 ? 'this' : 'these'}. Nothing is published or sent to anyone — it stays on your
          own phone.
        </p>
      </div>
      {fields.map(({ name, label, placeholder, hint }) => (
        <LabelledField
          key={name}
          label={label}
          placeholder={placeholder}
          hint={hint}
          mono={name === 'bundleId'}
          value={typed[name]}
          onChange={(text) => setTyped({ ...typed, [name]: text })}
        />
      ))}
      {error ? <ErrorNote reason={error} /> : null}
      {first ? (
        <Button type="submit" size="sm" disabled={!isFilled} loading={saving}>
          Save
        </Button>
      ) : null}
    </Form>
  );
}
