'use client';

import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { type SignInProvider, SignInProviders } from '@/common/records/end-user';
import {
  Button,
  Card,
  ConfirmDialog,
  CopyButton,
  Field,
  IconButton,
  Input,
  Mono,
  Spinner,
  StatusPill,
  useBusyWith,
  ValueInput,
} from '@/src/components/kit';
import { RETRY_NOTE, toldChange } from '@/src/components/records/cloud-calls';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { useWrite } from '@/src/components/records/use-write';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { providerRows, shortenMiddle, signInProviderLabel } from './auth-text.pure';

/** Which accounts from elsewhere the apps' users can sign in with. */
export function SignInProvidersList({ projectId }: { projectId: string }) {
  // With an empty projectId the first argument is that empty string, so no route is built around a
  // blank project.
  const { data, error, loading, reload } = useQuarnFetch(
    projectId && to('/projects/:projectId/auth/oauth-providers', { projectId }),
    { reads: SignInProviders },
  );
  // Holds the whole record as it was when clicked, since the dialog needs both its id and its
  // redirect URI. A reload of the list doesn't change it.
  const [opened, open] = useState<SignInProvider | null>(null);
  // The id alone is enough here: the question's wording and the removal both work from it.
  const [marked, mark] = useState<string | null>(null);
  // `removing` is compared with each row's id, so a running removal disables the buttons of its
  // own row and leaves the others usable.
  const [removing, during] = useBusyWith();
  // An error hides the section only while there is nothing to show; if a later load fails, the
  // list that is already there stays. This return must stay below the hooks, which React needs to
  // run in the same order on each render.
  if (error && !data) return null;

  // Deletes the project's own credentials for one provider. The outcome is told through
  // `toldChange`, and the row is kept busy through `during`, so the caller needn't wait for
  // either.
  const remove = async (id: string) => {
    const path = to('/projects/:projectId/auth/oauth-providers/:provider', { projectId, provider: id });
    // Google alone has shared credentials to fall back on, so removing one's own doesn't end its
    // sign-in. For 'google' the message is "Back to shared sign-in credentials."; for another id
    // it says that sign-in was turned off.
    const isShared = id === 'google';
    const { problem } = await during(
      id,
      toldChange(askDaemon({ path, method: 'DELETE' }), {
        done: isShared
          ? 'Back to shared sign-in credentials.'
          : `${signInProviderLabel(id)} sign-in turned off.`,
        failed: "Couldn't remove those credentials.",
      }),
    );
    // Nothing is changed in the list by hand: the new state of the row comes from reading the
    // providers again. After a failure the row is still right as it stands.
    if (!problem) reload();
  };
  return (
    <section aria-label="Sign-in providers">
      <h3 className="mb-2 flex items-center gap-2 font-medium">
        Sign-in providers
        {loading ? <Spinner /> : null}
      </h3>
      {data ? (
        <Card>
          <ul className="divide-y">
            {providerRows(data).map((provider) => (
              <ProviderRow
                key={provider.id}
                provider={provider}
                busy={removing === provider.id}
                onOpen={() => open(provider)}
                onRemove={() => mark(provider.id)}
              />
            ))}
          </ul>
        </Card>
      ) : null}
      {opened ? (
        <OwnOAuthClientDialog
          projectId={projectId}
          provider={opened.id}
          redirectUri={opened.redirectUri}
          onClose={() => open(null)}
          onSaved={() => {
            // Closing unmounts the dialog and drops the typed secret from its state; the reload
            // then brings the row's new badge and buttons.
            open(null);
            reload();
          }}
        />
      ) : null}
      {marked ? (
        <ConfirmDialog
          title={`Remove your ${signInProviderLabel(marked)} credentials?`}
          description={
            marked === 'google'
              ? 'Google sign-in keeps working, but the consent screen goes back to showing Neon instead of your brand.'
              : `${signInProviderLabel(marked)} sign-in will stop working for your users.`
          }
          action="Remove"
          onClose={() => mark(null)}
          onConfirm={async () => {
            // Not awaited, so the handler returns at once while the request goes on, and the row
            // shows that it is busy. The id is passed by value, so clearing `marked` meanwhile
            // doesn't disturb the removal.
            void remove(marked);
            return null;
          }}
        />
      ) : null}
    </section>
  );
}

/**
 * Turns a provider into the pill and the sentence of its row. The order of the cases matters,
 * because the second one takes in Google whatever its credentials are.
 */
function stateOf({ id, clientId, credentials }: SignInProvider) {
  const label = signInProviderLabel(id);
  // Must come before the next case, which would otherwise call shared Google credentials the
  // user's own.
  if (id === 'google' && credentials === 'shared')
    return {
      tone: 'warning',
      badge: 'On · shared credentials',
      line: "Works right now — nothing to set up. Your users see Neon's name on the Google consent screen until you add your own credentials.",
    } as const;
  // The client ID may be missing even here, and then the line does without it. A long one is
  // shortened to keep the row readable.
  if (credentials === 'own' || id === 'google')
    return {
      tone: 'success',
      badge: 'On · your own',
      line: clientId ? `Your own OAuth client · ${shortenMiddle(clientId, 22)}` : 'Your own OAuth client.',
    } as const;
  // Left for providers other than Google without credentials of their own, so Google is never
  // shown as off.
  return {
    tone: 'neutral',
    badge: 'Off',
    line: `Needs your own ${label} OAuth client — there are no shared credentials for ${label}.`,
  } as const;
}

/**
 * Draws one provider and keeps no state: both buttons only report to the list, which owns the
 * dialogs and the request.
 */
function ProviderRow({
  provider,
  busy,
  onOpen,
  onRemove,
}: {
  provider: SignInProvider;
  busy: boolean;
  /**
   * Serves the first entry and a replacement alike; only the button's wording differs.
   */
  onOpen: () => void;
  onRemove: () => void;
}) {
  const { tone, badge, line } = stateOf(provider);
  // Decides the wording and whether there is a remove button at all: shared or absent credentials
  // leave nothing to remove.
  const isOwn = provider.credentials === 'own';
  const label = signInProviderLabel(provider.id);
  return (
    <li className="flex items-center gap-3 px-4 py-3">
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 font-medium text-sm">
          {label}
          <StatusPill tone={tone} label={badge} />
        </p>
        <p className="mt-0.5 text-muted-foreground text-xs">{line}</p>
      </div>
      <Button
        size="sm"
        variant="outline"
        disabled={busy}
        onClick={onOpen}
        aria-label={`${isOwn ? 'Replace' : 'Use my own'}: ${label}`}
      >
        {isOwn ? 'Replace' : 'Use my own'}
      </Button>
      {isOwn ? (
        <IconButton
          size="sm"
          disabled={busy}
          title="Remove these credentials"
          label={`Remove the ${label} credentials`}
          onClick={onRemove}
        >
          <Trash2 aria-hidden="true" />
        </IconButton>
      ) : null}
    </li>
  );
}

/**
 * Asks for a client ID and secret and saves them for one provider. Both fields start empty, also
 * when credentials are being replaced, so both have to be entered again.
 */
function OwnOAuthClientDialog({
  projectId,
  provider,
  redirectUri,
  onClose,
  onSaved,
}: {
  projectId: string;
  provider: string;
  /**
   * When it is null, undefined or empty, the box with the address to register is left out.
   */
  redirectUri?: string | null;
  onClose: () => void;
  onSaved: () => void;
}) {
  const call = useQuarnAction();
  const { busy, problem, write, refuse } = useWrite(RETRY_NOTE);
  const [id, setId] = useState('');
  const [secret, setSecret] = useState('');
  const label = signInProviderLabel(provider);
  const save = async () => {
    // Spaces around pasted values are cut off here, before the check, so a field with nothing but
    // spaces counts as empty.
    const body = { provider, clientId: id.trim(), clientSecret: secret.trim() };
    if (!body.clientId || !body.clientSecret)
      return refuse('Both the client ID and the client secret are required.');
    const path = to('/projects/:projectId/auth/oauth-providers', { projectId });
    // Handed to `write` as a function, so that no request starts before `write` calls it.
    const send = () => call({ path, method: 'POST', body });
    // After a failure neither the toast nor `onSaved` is reached, so the dialog stays open with
    // what was typed.
    if (!(await write(send, "Couldn't save those credentials."))) return;
    toast.success(`${label} sign-in now uses your own credentials.`);
    onSaved();
  };
  return (
    <EditorDialog
      title={`Your own ${label} sign-in`}
      description={`Created in your ${label} developer console — Brimlet never uses its own.`}
      busy={busy}
      problem={problem}
      submitLabel={busy ? 'Saving…' : 'Save credentials'}
      onSubmit={save}
      onClose={onClose}
    >
      {redirectUri ? (
        <div className="mb-4 rounded-md border bg-surface px-3 py-2.5">
          <p className="text-muted-foreground text-xs">Register this redirect URI with {label} first</p>
          <p className="mt-1 flex items-start gap-2">
            <Mono className="min-w-0 flex-1 break-all">{redirectUri}</Mono>
            <CopyButton text={redirectUri} />
          </p>
        </div>
      ) : null}
      <div className="space-y-3">
        <Field label="Client ID">
          {(control) => (
            <Input {...control} value={id} disabled={busy} onChange={({ target }) => setId(target.value)} />
          )}
        </Field>
        <Field label="Client secret">
          {(control) => (
            <ValueInput
              {...control}
              masked
              value={secret}
              disabled={busy}
              onChange={({ target }) => setSecret(target.value)}
            />
          )}
        </Field>
      </div>
    </EditorDialog>
  );
}
