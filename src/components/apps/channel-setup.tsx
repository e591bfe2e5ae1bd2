'use client';

import { Check, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { type ChannelCredential, ChannelNeeds, ChannelSetupStep } from '@/common/records/app-channel';
import {
  Button,
  CopyButton,
  cn,
  ErrorNote,
  Field,
  Form,
  Mono,
  Spinner,
  useTry,
  ValueInput,
} from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** What a chat service wants before people reach the app on it. */
export function ChannelSetup({
  appId,
  channelId,
  deployUrl,
  onChanged,
}: {
  appId: string;
  channelId: string;
  /** Where the app is live. */
  deployUrl?: string;
  onChanged?: () => void;
}) {
  // With either id blank this is falsy and no route is built from half an address.
  const path = appId && channelId && to('/apps/:appId/channels/:channelId/setup', { appId, channelId });
  // The live address goes along with the question here, and again with each check of a step.
  const query = deployUrl ? { deployUrl } : undefined;
  const { data, error, loading, reload } = useQuarnFetch(path, { reads: ChannelNeeds, query });
  // A saved key and a confirmed step both end here. The needs are read again, so which keys are
  // set and which steps are done comes from the reply and isn't worked out on this side; then the
  // parent is told.
  const changed = () => {
    reload();
    onChanged?.();
  };
  if (loading) return <Spinner label="Loading…" />;
  // Two cases have no data: a failure gets a note with a retry, and without a failure nothing is
  // drawn.
  if (!data) {
    const reason = error?.message || 'What this channel needs couldn’t be read.';
    return error ? <ErrorNote reason={reason} onRetry={reload} /> : null;
  }
  const { steps, env } = data;
  // Both lists must be empty. A channel whose steps are all done still has steps, so it goes on to
  // the list with its check marks.
  if (steps.length === 0 && env.length === 0) {
    return (
      <p className="flex items-center gap-2 text-sm">
        <Check aria-hidden="true" className="size-4 text-success" />
        Nothing to set up — this channel is ready to use.
      </p>
    );
  }
  return (
    <div className="space-y-4">
      {env.length > 0 ? (
        <CredentialForm appId={appId} channelId={channelId} fields={env} onSaved={changed} />
      ) : null}
      <ChannelSetupSteps
        appId={appId}
        channelId={channelId}
        steps={steps}
        deployUrl={deployUrl}
        hasDeployUrl={Boolean(deployUrl)}
        onChanged={changed}
      />
    </div>
  );
}

/** What the owner copies from the chat service. It goes to the app's keys and is shown to nobody again. */
function CredentialForm({
  appId,
  channelId,
  fields,
  onSaved,
}: {
  appId: string;
  channelId: string;
  fields: readonly ChannelCredential[];
  onSaved: () => void;
}) {
  const call = useQuarnAction();
  // By the key of the credential. It holds only what was typed since the last save; a field that
  // isn't in it shows as empty.
  const [typed, setTyped] = useState<Record<string, string>>({});
  // What would be sent: trimmed, and without blank entries, so a field left empty isn't part of
  // the request at all. Typed values of " abc " for one key and " " for another give just "abc"
  // for the first.
  const values = Object.fromEntries(
    Object.entries(typed).flatMap(([key, value]) => (value.trim() ? [[key, value.trim()]] : [])),
  );
  // One filled field is enough, so a single key can be replaced without typing the others again.
  const complete = Object.keys(values).length > 0;
  // Typed keys live only in this form's state and would be lost with it, so they are reported as
  // unsaved.
  useUnsaved('keys', complete);
  // The function closes over typed and values of one render, so what is sent and what is compared
  // after the reply belong together. If a field held "abc" when saving began and holds "abcd" at
  // the reply, it stays in the form.
  const [saving, save, error] = useTry('Channel keys', async () => {
    const path = to('/apps/:appId/channels/:channelId/config', { appId, channelId });
    const reply = await call({ path, method: 'PUT', body: { values } });
    // The returned text becomes the error below the fields. It leaves before anything is cleared,
    // so the typed keys are still there for another try.
    if (!reply.ok) return reply.error.message || 'That couldn’t be saved. Try again.';
    // What was typed meanwhile isn't saved yet.
    setTyped((now) => Object.fromEntries(Object.entries(now).filter(([key, value]) => value !== typed[key])));
    onSaved();
  });
  // Enter can submit too, so the running save is checked here and not only shown on the button.
  return (
    <Form className="space-y-3" onSubmit={() => complete && !saving && save()}>
      <div className="grid gap-3 sm:grid-cols-2">
        {fields.map(({ key, label, secret, set }) => (
          <Field key={key} label={label}>
            {(control) => (
              <ValueInput
                {...control}
                masked={secret}
                placeholder={set ? 'Saved. Enter another one to replace it.' : undefined}
                value={typed[key] ?? ''}
                onChange={(event) => setTyped({ ...typed, [key]: event.target.value })}
              />
            )}
          </Field>
        ))}
      </div>
      {error ? <ErrorNote reason={error} /> : null}
      <Button type="submit" size="sm" disabled={!complete} loading={saving}>
        Save
      </Button>
    </Form>
  );
}

/**
 * The list passes these on to each row as a rest spread, so a field added here reaches the rows
 * without a change in between.
 */
interface StepPlace {
  appId: string;
  channelId: string;
  deployUrl?: string;
  onChanged: () => void;
}

function ChannelSetupSteps({
  steps,
  hasDeployUrl,
  ...place
}: StepPlace & { steps: readonly ChannelSetupStep[]; hasDeployUrl: boolean }) {
  // Also keeps the warning about deploying first away from a channel that has keys to fill in but
  // no steps.
  if (steps.length === 0) return null;
  return (
    <div>
      {hasDeployUrl ? null : (
        <p className="mb-2 flex items-center gap-2 text-sm text-warning">
          <TriangleAlert aria-hidden="true" className="size-4 shrink-0" />
          Deploy this first — some steps need its live URL.
        </p>
      )}
      <ol className="space-y-2.5">
        {steps.map((step, index) => (
          <StepRow key={step.id} {...place} step={step} number={index + 1} />
        ))}
      </ol>
    </div>
  );
}

function StepRow({
  appId,
  channelId,
  step,
  number,
  deployUrl,
  onChanged,
}: StepPlace & { step: ChannelSetupStep; number: number }) {
  const call = useQuarnAction();
  // Taken from the fetched needs and not from the reply to a check. A successful check therefore
  // shows its mark once onChanged has brought the steps in anew.
  const done = step.status === 'done';
  const [checking, check, problem] = useTry(step.title, async () => {
    const path = to('/apps/:appId/channels/:channelId/setup/:step/verify', {
      appId,
      channelId,
      step: step.id,
    });
    const reply = await call({ reads: ChannelSetupStep, path, method: 'POST', body: { deployUrl } });
    if (!reply.ok) return reply.error.message || 'That couldn’t be checked. Try again.';
    // A request can succeed and still report an open step. Returning a text treats that as a
    // problem: it is shown under the step, and onChanged isn't called.
    if (reply.data.status !== 'done') return 'This isn’t done yet, as far as can be seen from here.';
    onChanged();
  });
  return (
    <li className="flex items-start gap-2.5 text-sm">
      <span
        className={cn(
          'mt-px grid size-5 shrink-0 place-items-center rounded-full text-2xs',
          done ? 'bg-(--bm-success-dot)/14 text-success' : 'bg-muted text-muted-foreground',
        )}
      >
        {done ? <Check aria-label="Done" className="size-3" /> : number}
      </span>
      <div className="min-w-0 flex-1">
        <p className="font-medium">{step.title}</p>
        {done ? null : <p className="text-muted-foreground">{step.description}</p>}
        {step.url ? (
          <p className="flex items-center gap-1">
            <Mono className="truncate text-muted-foreground">{step.url}</Mono>
            <CopyButton iconOnly text={step.url} />
          </p>
        ) : null}
        {problem ? <ErrorNote compact reason={problem} /> : null}
      </div>
      {step.verifiable && !done ? (
        <Button
          size="xs"
          variant="outline"
          aria-label={`Check “${step.title}”`}
          onClick={check}
          loading={checking}
        >
          Check
        </Button>
      ) : null}
    </li>
  );
}
