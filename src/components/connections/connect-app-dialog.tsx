'use client';

import { ExternalLink } from 'lucide-react';
import { useEffectEvent, useLayoutEffect, useState } from 'react';
import { toast } from 'sonner';
import { authConfigKey, connectionName, normalizeToolkitName } from '@/common/connections/toolkits.pure';
import type { CredentialField } from '@/common/records/connection';
import { messageOf } from '@/common/text/error-message.pure';
import {
  authorizeComposioToolkit,
  getAuthConfigByToolkitSlug,
  getToolkitInitiationFields,
  reauthorizeComposioToolkit,
} from '@/src/actions/composio';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, ErrorNote, Modal, Spinner, useBusyWith, useFailure, useIsHere } from '@/src/components/kit';
import { AppPicker } from './app-picker';
import { CredentialInputForm } from './credential-input-form';
import { followSignIn } from './follow-sign-in';

/** Without a sign-in page there is nobody to wait for. */
const NOBODY_MS = 30_000;

/**
 * The view follows this one value. 'choice' also covers an app given through `toolkit`: the picker
 * then gives way to a spinner while its needs are being read. 'credentials' and 'sign-in' carry
 * their own app, since one picked from the list isn't in the props.
 */
type Stage =
  | { at: 'choice' }
  | { at: 'credentials'; toolkit: string; fields: CredentialField[] }
  | { at: 'sign-in'; toolkit: string; url?: string };

/** Connects an app to the project: by signing in to it in the browser, or with what it wants to be given. */
export function ConnectAppDialog({
  projectId,
  toolkit: wanted,
  renews,
  connected = [],
  onClose,
  onConnected,
}: {
  projectId: string;
  /** The app, where it is known; else one is chosen. */
  toolkit?: string;
  /** The account that goes once the new one can be used. */
  renews?: string;
  connected?: readonly string[];
  onClose: () => void;
  /** Also called when the dialog was closed meanwhile. */
  onConnected: () => void;
}) {
  const [stage, setStage] = useState<Stage>({ at: 'choice' });
  const [busy, during] = useBusyWith();
  const [error, setError] = useFailure('New connection');
  const isHere = useIsHere();

  // The work has already begun when it gets here, because the argument runs up to its first await
  // before this body does. Clearing the error here is still in time: signIn and askWhatItNeeds set
  // theirs after an await. A rejection ends as the note in the dialog, with a fixed text where the
  // failure has no message.
  const attempt = async (toolkit: string, work: Promise<void>) => {
    setError(null);
    await during(toolkit, work).catch((failure) =>
      setError(messageOf(failure) || 'Failed to start authorization'),
    );
  };
  const signIn = async (toolkit: string, credentials?: Record<string, string>) => {
    // The request takes the normalized name, while the stages and messages keep the one that was
    // passed in.
    const request = { projectId, toolkit: normalizeToolkitName(toolkit.toUpperCase()), credentials };
    const { connectionId, redirectUrl } = await (renews
      ? reauthorizeComposioToolkit({ ...request, connectionId: renews })
      : authorizeComposioToolkit(request));
    // Without an address the stage stays as it is, so a credentials form remains on screen with
    // what was typed while the answer is awaited.
    if (redirectUrl) {
      openExternalUrl(redirectUrl);
      setStage({ at: 'sign-in', toolkit, url: redirectUrl });
    }
    // With a page to sign in on, no patience is set here; without one the wait is given 30
    // seconds. The outcome has three cases: 'connected', 'refused', and everything else, which
    // counts as no answer yet.
    const end = await followSignIn(connectionId, {
      replaces: renews ? [renews] : [],
      patience: redirectUrl ? undefined : NOBODY_MS,
    });
    if (end === 'connected') {
      toast.success('Connected successfully!');
      // This comes before the check for the dialog, as the list has to learn of the account even
      // if nobody is looking. Closing needs the check: the connections page answers onClose by
      // dropping whichever connect dialog is open, which could by then be a newer one.
      onConnected();
      if (isHere()) onClose();
    } else if (end === 'refused') {
      // A refusal reloads the list as well. The stage is then set through an updater, because the
      // `stage` this call closed over dates from before the sign-in page was opened.
      onConnected();
      // What was typed can be corrected.
      setStage((now) => (now.at === 'credentials' ? now : { at: 'choice' }));
      setError(`${connectionName(toolkit)} wasn’t connected: the sign-in was refused or broken off.`);
    } else if (!redirectUrl) {
      // With a page open no error is set: once busy ends, the sign-in view itself changes to say
      // that it took a while.
      setError(`${connectionName(toolkit)} hasn’t answered yet. Look again later, or try once more.`);
    }
  };
  // An app without a config, or with OAUTH2, goes straight to signing in. For another scheme the
  // fields are asked for first: two fields lead to the form, an empty list leads to signing in as
  // well.
  const askWhatItNeeds = async (toolkit: string) => {
    const config = await getAuthConfigByToolkitSlug(authConfigKey(toolkit));
    const signsIn = !config || config.authScheme === 'OAUTH2';
    const fields = signsIn ? [] : await getToolkitInitiationFields(config.toolkit, config.authScheme);
    // Awaited, so that the attempt around it lasts until the sign-in has ended and its failures
    // land in the same note.
    if (fields.length === 0) await signIn(toolkit);
    else setStage({ at: 'credentials', toolkit, fields });
  };
  const authorize = (toolkit: string) => attempt(toolkit, askWhatItNeeds(toolkit));
  // As an effect event it sees the current props without being a dependency. The effect below has
  // none, so a `toolkit` that changes later doesn't start a second sign-in.
  const begin = useEffectEvent(() => {
    if (wanted) void authorize(wanted);
  });
  // A layout effect runs before the browser paints, so the request for a known app is under way
  // before the dialog is first seen.
  useLayoutEffect(() => begin(), []);

  // While choosing, just the prop can name the app; afterwards the stage does. With neither, the
  // title stays "Connect an app".
  const toolkit = stage.at === 'choice' ? wanted : stage.toolkit;
  const name = toolkit && connectionName(toolkit);
  return (
    <Modal
      width={stage.at === 'choice' && !wanted ? 'wide' : 'normal'}
      title={name ? `${renews ? 'Reconnect' : 'Connect'} ${name}` : 'Connect an app'}
      description={
        stage.at === 'sign-in'
          ? undefined
          : 'All agents and automations of this project can then work in your account.'
      }
      onClose={onClose}
    >
      {error ? (
        <ErrorNote
          className="mb-4"
          reason={error}
          onRetry={stage.at === 'choice' && wanted ? () => authorize(wanted) : undefined}
        />
      ) : null}
      {stage.at === 'credentials' ? (
        <CredentialInputForm
          toolkit={name ?? ''}
          expectedInputFields={stage.fields}
          isLoading={busy !== null}
          onSubmit={(credentials) => attempt(stage.toolkit, signIn(stage.toolkit, credentials))}
          onCancel={wanted ? onClose : () => setStage({ at: 'choice' })}
        />
      ) : stage.at === 'sign-in' ? (
        <div className="space-y-4">
          {busy ? (
            <>
              <Spinner label={`Finish signing in to ${name} in the browser.`} />
              <p className="text-muted-foreground text-sm">
                Brimlet notices by itself when it is done, also when you close this.
              </p>
            </>
          ) : (
            <p className="text-sm">
              This took a while. You can still sign in to {name} in the browser, and close this: it then
              stands among your connections.
            </p>
          )}
          <Button size="sm" variant="outline" onClick={() => openExternalUrl(stage.url)}>
            <ExternalLink aria-hidden="true" />
            Open the page again
          </Button>
        </div>
      ) : wanted ? (
        busy ? (
          <Spinner label="Getting ready…" />
        ) : null
      ) : (
        // The dialog keeps its height while one searches.
        <div className="min-h-[27rem]">
          <AppPicker
            projectId={projectId}
            connected={connected}
            busy={busy}
            onPick={({ slug }) => authorize(slug)}
          />
        </div>
      )}
    </Modal>
  );
}
