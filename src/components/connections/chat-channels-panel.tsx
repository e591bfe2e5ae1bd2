'use client';

import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { ChatCheck, ChatProvider } from '@/common/records/chat-provider';
import { listOf } from '@/common/records/schema';
import {
  Button,
  Card,
  ConfirmDialog,
  ErrorNote,
  Modal,
  PanelCaption,
  Spinner,
  StatusPill,
  useBusy,
  useTry,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { ChannelMark } from './channel-mark';
import { chatAppOf } from './chat-app-catalogue';
import { CredentialInputForm } from './credential-input-form';

/** The project's accounts at chat services, through which its agents write to people and answer them. */
export function ChatChannelsPanel({ projectId }: { projectId: string }) {
  // The panel owns the list and both dialogs, while the rows only report clicks. Whatever changes
  // an account ends in `reload`, so the rows show what the server says and not a local guess.
  const call = useQuarnAction();
  const { data, error, reload } = useQuarnFetch(to('/projects/:projectId/channels', { projectId }), {
    reads: listOf(ChatProvider),
  });
  // Holds the provider whose dialog is open, and null closes it. The object is the one from the
  // moment of the click; a later reload doesn't replace it.
  const [connecting, setConnecting] = useState<ChatProvider | null>(null);
  const [removing, setRemoving] = useState<ChatProvider | null>(null);
  // Gives the confirm dialog a text when it failed and null when it worked, so a refusal is
  // reported as a value and not thrown.
  const remove = async ({ id }: ChatProvider) => {
    const path = to('/projects/:projectId/channels/:provider', { projectId, provider: id });
    const reply = await call({ path, method: 'DELETE' });
    // `||` also replaces an empty message, so the failure never comes back as an empty text that
    // would read like success.
    if (!reply.ok) return reply.error.message || 'It couldn’t be disconnected. Try again.';
    reload();
    return null;
  };
  // Asks for data before looking at the error: once the list has been read, a failed reload
  // doesn't take it away. Without data, no error means that the first read is still under way.
  if (!data) {
    if (!error) return <Spinner label="Reading the chat services…" />;
    return <ErrorNote reason={error.message || 'The chat services couldn’t be read.'} onRetry={reload} />;
  }
  return (
    <div className="max-w-2xl space-y-3">
      <Card>
        <ul className="divide-y">
          {data
            .filter(({ kind }) => kind === 'provider')
            .map((provider) => (
              <ProviderRow
                key={provider.id}
                projectId={projectId}
                provider={provider}
                onConnect={() => setConnecting(provider)}
                onRemove={() => setRemoving(provider)}
              />
            ))}
        </ul>
      </Card>
      <PanelCaption>All agents of this project write from these accounts.</PanelCaption>
      {connecting ? (
        <ConnectDialog
          projectId={projectId}
          provider={connecting}
          onClose={() => setConnecting(null)}
          onConnected={reload}
        />
      ) : null}
      {removing ? (
        <ConfirmDialog
          title={`Disconnect ${removing.name}?`}
          description="Agents can’t write or answer there any more. To connect it again you need its keys."
          action="Disconnect"
          onConfirm={() => remove(removing)}
          onClose={() => setRemoving(null)}
        />
      ) : null}
    </div>
  );
}

/**
 * Each row keeps the outcome of its own check, so checking one service leaves the findings beside
 * the others alone.
 */
function ProviderRow({
  projectId,
  provider: { id, name, connected, account },
  onConnect,
  onRemove,
}: {
  projectId: string;
  provider: ChatProvider;
  onConnect: () => void;
  onRemove: () => void;
}) {
  const call = useQuarnAction();
  // Null until a check has ended. The row tests for `ok === false` and not for a falsy value, so
  // that having no finding isn't coloured as a failure.
  const [finding, setFinding] = useState<{ ok: boolean; text: string } | null>(null);
  const [checking, check] = useBusy(async () => {
    // Clears the previous finding first, or an old “It works.” would stand there while the new
    // check is still running.
    setFinding(null);
    const path = to('/projects/:projectId/channels/:provider/verify', { projectId, provider: id });
    const reply = await call({ path, method: 'POST', reads: ChatCheck });
    // Two things can go wrong: the request itself, or the check that it carried out. A reply that
    // arrives with `data.ok` false is a failure as well.
    const ok = reply.ok && reply.data.ok;
    // Takes the explanation from whichever of the two failed. If Slack's check fails with an empty
    // message, the text becomes “Slack didn’t accept the keys.”
    const reason = reply.ok ? reply.data.message : reply.error.message;
    setFinding({ ok, text: ok ? 'It works.' : reason || `${name} didn’t accept the keys.` });
  });
  return (
    <li className="flex items-center gap-3 px-3.5 py-3">
      <ChannelMark provider={id} />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 font-medium">
          {name}
          {connected ? <StatusPill tone="success" label="Connected" /> : null}
        </p>
        {connected && account && account !== name ? (
          <p className="truncate text-muted-foreground text-sm">{account}</p>
        ) : null}
        <p
          role="status"
          className={finding?.ok === false ? 'text-danger text-sm' : 'text-muted-foreground text-sm'}
        >
          {finding?.text}
        </p>
      </div>
      {connected ? (
        <>
          <Button size="sm" variant="outline" onClick={check} loading={checking}>
            Check
          </Button>
          <Button size="sm" variant="ghost" aria-label={`Disconnect ${name}`} onClick={onRemove}>
            Disconnect
          </Button>
        </>
      ) : (
        <Button size="sm" variant="outline" aria-label={`Connect ${name}`} onClick={onConnect}>
          Connect
        </Button>
      )}
    </li>
  );
}

/** The keys go to the cloud and are read back by nobody. */
function ConnectDialog({
  projectId,
  provider: { id, name, credentials },
  onClose,
  onConnected,
}: {
  projectId: string;
  provider: ChatProvider;
  onClose: () => void;
  onConnected: () => void;
}) {
  // The fields to fill in come from the provider's own `credentials`; the catalogue adds only
  // explanations. A service that it doesn't know can therefore still be connected, with a general
  // description and no hints.
  const call = useQuarnAction();
  const known = chatAppOf(id);
  // `body` maps each credential's key to what was entered, because the form's fields are named by
  // `key` below. A returned text is the failure to show above the form; on success nothing is
  // returned.
  const [busy, connect, error] = useTry(name, async (body: Record<string, string>) => {
    const path = to('/projects/:projectId/channels/:provider/connect', { projectId, provider: id });
    const reply = await call({ path, method: 'POST', body });
    // Returns before the dialog closes, so it stays open with the error and the keys can be
    // corrected.
    if (!reply.ok) return reply.error.message || `${name} couldn’t be connected. Try again.`;
    // Has the list read again, so the row behind the dialog can change to connected. Closing comes
    // after it, since that removes this component.
    onConnected();
    onClose();
  });
  return (
    <Modal
      title={`Connect ${name}`}
      description={known?.setupInstructions[0] ?? `${name} gives its keys to whoever makes an app there.`}
      busy={busy}
      onClose={onClose}
    >
      {error ? <ErrorNote className="mb-4" reason={error} /> : null}
      <CredentialInputForm
        toolkit={name}
        expectedInputFields={credentials.map(({ key, label, secret }) => ({
          name: key,
          displayName: label,
          description: known?.secretFields.find((field) => field.label === label)?.description,
          required: true,
          type: secret ? 'password' : 'string',
        }))}
        isLoading={busy}
        onSubmit={connect}
        onCancel={onClose}
      />
    </Modal>
  );
}
