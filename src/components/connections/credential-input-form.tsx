'use client';

import { useState } from 'react';
import type { CredentialField } from '@/common/records/connection';
import { Button, Field, Form, ValueInput } from '@/src/components/kit';

/** What an app wants to be given before it lets anyone in. */
export function CredentialInputForm({
  toolkit,
  expectedInputFields,
  onSubmit,
  onCancel,
  isLoading = false,
}: {
  toolkit: string;
  /**
   * Drawn in this order, the first one focused. Each `name` must be unique, since it is both the
   * React key and the place where the value is kept.
   */
  expectedInputFields: readonly CredentialField[];
  /**
   * Gets the values as typed, spaces included. A field nobody touched is missing from the record;
   * one that was emptied again is "".
   */
  onSubmit: (credentials: Record<string, string>) => void;
  onCancel: () => void;
  isLoading?: boolean;
}) {
  // Starts without keys, so the inputs fall back to "" and stay controlled from the first render.
  const [typed, setTyped] = useState<Record<string, string>>({});
  // Trims only to check: "  " in a required field blocks the form, an empty optional one doesn't.
  // Without any fields it is true at once. Both the button and the submit handler ask it.
  const complete = expectedInputFields.every(({ name, required }) => !required || typed[name]?.trim());
  return (
    <Form
      aria-label={`Credentials of ${toolkit}`}
      className="space-y-4"
      onSubmit={() => complete && !isLoading && onSubmit(typed)}
    >
      {expectedInputFields.map(({ name, displayName, description, type, required }, index) => (
        <Field key={name} hint={description} label={displayName} required={required}>
          {(control) => (
            <ValueInput
              {...control}
              masked={type === 'password'}
              autoFocus={index === 0}
              placeholder={`Enter ${displayName}`}
              required={required}
              value={typed[name] ?? ''}
              onChange={(event) => setTyped({ ...typed, [name]: event.target.value })}
            />
          )}
        </Field>
      ))}
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" disabled={isLoading} onClick={onCancel}>
          Cancel
        </Button>
        <Button size="sm" type="submit" disabled={!complete} loading={isLoading}>
          {isLoading ? 'Authorizing...' : 'Authorize'}
        </Button>
      </div>
    </Form>
  );
}
