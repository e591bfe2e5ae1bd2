'use client';

import { ExternalLink, KeyRound } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { envEntries } from '@/src/components/apps/app-env.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import { useWindowState } from '@/src/components/common/use-entered';
import { Button, ErrorNote, Field, Form, Input, Modal, useBusy } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * Asks for an Expo access token in a dialog and posts it as a secret variable of one app. The hook
 * holds the typed token and does the saving; whoever calls it hands its result to the dialog,
 * which itself remembers just the reason a save failed. After a successful save the token is
 * emptied, the dialog reports the connection and then closes. After a failed one the dialog stays
 * open with the token still in its field, so it can be corrected and sent again.
 */
const TOKENS_PAGE = 'https://expo.dev/settings/access-tokens';

/** Keeps the token as a secret of the app. The daemon reads it when it builds; no page gets it back. */
export function useExpoConnect(projectId: string, appId: string) {
  const call = useQuarnAction();
  /** Whoever looks something up meanwhile finds it again. It is kept nowhere but in this window. */
  const [token, setToken] = useWindowState(`expo token ${appId}`, '');
  // A refused call comes back as ok: false with its message, so the dialog can show the reason
  // beside the field without catching anything.
  const [connecting, connect] = useBusy(async (): Promise<{ ok: boolean; error?: string }> => {
    // A pasted token can bring spaces or a line break along; they must not become part of the
    // secret.
    const value = token.trim();
    // The preview value repeats the real one and is marked as no override, so both stand for the
    // same token.
    const variable = {
      key: 'EXPO_TOKEN',
      value,
      previewValue: value,
      hasPreviewOverride: false,
      isSecret: true,
      description: 'Builds this app on your Expo account',
    };
    const answer = await call({
      path: to('/projects/:projectId/web-apps/:appId/envs', { projectId, appId }),
      method: 'POST',
      body: { envs: envEntries(variable) },
    });
    // Leaves before the token is emptied: after a refusal the field still holds what was pasted.
    if (!answer.ok) return { ok: false, error: answer.error.message };
    // Once saved, the window lets go of its copy too; opening the dialog again starts with an
    // empty field.
    setToken('');
    return { ok: true };
  });
  return { token, setToken, connecting, connect };
}

/** A token can have ended, or been the wrong one. */
export const ExpoConnected = ({ onChange }: { onChange: () => void }) => (
  <>
    Your Expo account is connected{' '}
    <Button size="xs" variant="link" onClick={onChange}>
      Change
    </Button>
  </>
);

export function ExpoConnectDialog({
  expo: { token, setToken, connecting, connect: save },
  onConnected,
  onClose,
}: {
  /**
   * The state comes from outside, so closing the dialog doesn't by itself lose the token or the
   * busy flag.
   */
  expo: ReturnType<typeof useExpoConnect>;
  onConnected: () => void;
  onClose: () => void;
}) {
  const [error, setError] = useState<string | null>(null);
  const connect = async () => {
    // Submitting the form comes here without passing the Connect button, so the button being
    // disabled isn't enough: an empty token or a second save must be stopped here as well.
    if (!token.trim() || connecting) return;
    setError(null);
    const answer = await save();
    // An empty message falls back to the general sentence too, since an empty string would show no
    // error at all.
    if (!answer.ok) return setError(answer.error || "Couldn't save that token.");
    onConnected();
    onClose();
  };
  return (
    <Modal
      title="Connect your Expo account"
      description="This runs on your account, not Brimlet's. It's the same reason the App Store flow asks for your own key rather than a shared one."
      onClose={onClose}
      busy={connecting}
      footer={
        <>
          <Button variant="ghost" disabled={connecting} onClick={onClose}>
            Cancel
          </Button>
          <Button disabled={!token.trim()} onClick={connect} loading={connecting}>
            Connect
          </Button>
        </>
      }
    >
      <Form className="space-y-4" onSubmit={connect}>
        <Button size="sm" variant="outline" onClick={() => openExternalUrl(TOKENS_PAGE)}>
          <ExternalLink aria-hidden="true" />
          Create an access token on Expo’s website
        </Button>
        <Field label="Access token">
          {(control) => (
            <Input
              {...control}
              autoFocus
              type="password"
              autoComplete="off"
              placeholder="Paste it here"
              value={token}
              onChange={(event) => setToken(event.target.value)}
            />
          )}
        </Field>
        {error ? <ErrorNote reason={error} /> : null}
        <p className="flex gap-2 text-faint text-xs">
          <KeyRound aria-hidden="true" className="mt-0.5 size-3.5 shrink-0" />
          Stored as a secret on this app — masked everywhere it's shown, same as any other key in Keys &
          secrets.
        </p>
      </Form>
    </Modal>
  );
}
