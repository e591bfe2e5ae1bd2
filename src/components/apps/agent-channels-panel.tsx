'use client';

import { MessagesSquare, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import { resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { AttachedChannel, OfferedChannel } from '@/common/records/app-channel';
import { listOf } from '@/common/records/schema';
import { ChannelMark } from '@/src/components/connections/channel-mark';
import {
  Button,
  Card,
  ConfirmDialog,
  ErrorNote,
  FoldArrow,
  IconButton,
  Spinner,
  StatusPill,
  useBusyWith,
  useFailure,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { type Ask, CapabilitySection, ChannelAddChip } from './capability-pieces';
import { ChannelSetup } from './channel-setup';

/** The app lacks the framework that makes such files. */
const HAS_NO_TOOLS = /: not found|is not recognized/;

/** The chat services on which people reach an agent app. */
export function AgentChannelsPanel({ app, onAsk }: { app: AppRecord; onAsk?: Ask }) {
  // All hooks come before the early returns further down, because React needs the same hooks in
  // the same order on every render.
  const appId = app.id;
  const path = to('/apps/:appId/channels', { appId });
  const call = useQuarnAction();
  // What this app has already. Its `reload` is called after adding and removing and is handed to
  // each card, which makes this read the single source for the list.
  const attached = useQuarnFetch(path, { reads: listOf(AttachedChannel) });
  // What can be added depends on the type of the app and not on the app itself, hence the separate
  // read.
  const offered = useQuarnFetch('/channels', { reads: listOf(OfferedChannel), query: { appType: app.type } });
  // Holds the id of the channel being added, so that only its own chip shows as busy.
  const [busy, during] = useBusyWith();
  // A single id and not a set: opening one card closes the other.
  const [open, setOpen] = useState<string | null>(null);
  // The channel that the confirmation dialog asks about; null means that no dialog is shown.
  const [removing, setRemoving] = useState<AttachedChannel | null>(null);
  const [problem, setProblem] = useFailure(`Channels of ${app.name}`);
  /** The channel whose file couldn't be made, and why. */
  const [unbuilt, setUnbuilt] = useState<{ label: string; text: string } | null>(null);
  const channels = attached.data ?? [];
  // Offers only what isn't attached yet. If Slack and Telegram are offered and Telegram is
  // attached, only the Slack chip remains; it goes once the reload lists Slack as attached.
  const more = (offered.data ?? []).filter(({ id }) => !channels.some(({ channelId }) => channelId === id));
  // A read counts as failed only when it has nothing to show. If both failed, the first one is
  // reported, and its own `reload` is what the retry runs.
  const failed = [attached, offered].find(({ error, data }) => error && !data);

  // The message and the offer to build belong to the same attempt, so they are cleared together.
  // Otherwise the button could ask for a channel that the message no longer speaks of.
  const forget = () => {
    setProblem(null);
    setUnbuilt(null);
  };
  // Works in two steps: the first request attaches the channel, the second creates its file. When
  // only the second fails, the channel stays attached and its card stays open, and the message
  // explains why the app can't answer there yet.
  const add = async ({ id, label }: OfferedChannel) => {
    forget();
    const reply = await call({ path, method: 'POST', body: { channelId: id, appType: app.type } });
    if (reply.ok) {
      // Set before the reloaded list arrives, so the new card is already open when it first
      // appears and its setup is in view.
      setOpen(id);
      attached.reload();
      // Without its file the app doesn't answer there.
      const file = await call({
        path: to('/apps/:appId/channels/:channelId/scaffold', { appId, channelId: id }),
        method: 'POST',
      });
      // A successful reply still counts as a problem when the file was neither written nor
      // skipped; its detail then says why. If it was written or skipped, this is false and nothing
      // is reported.
      const text = file.ok
        ? !file.data.written && !file.data.skipped && file.data.detail
        : file.error.message;
      if (!text) return;
      // Output such as "sh: tool: not found" tells the owner little, so a plain explanation
      // replaces it in the message. Any other text is shown as it came.
      const why = HAS_NO_TOOLS.test(text)
        ? 'It isn’t set up as an agent so far. Your agent can do that and build the channel.'
        : text;
      setProblem(`${app.name} can’t answer on ${label} yet.\n${why}`);
      // Keeps the raw text, also when the message shows the plain explanation, because the agent
      // that is asked to build the file needs the actual error.
      setUnbuilt({ label, text });
    } else setProblem(reply.error.message || `${label} couldn’t be added. Try again.`);
  };
  // Hands its outcome back to the dialog: null when the channel is gone, otherwise the reason as
  // text. It doesn't touch `problem`, which belongs to adding.
  const remove = async ({ channelId }: AttachedChannel) => {
    const reply = await call({
      path: to('/apps/:appId/channels/:channelId', { appId, channelId }),
      method: 'DELETE',
    });
    if (!reply.ok) return reply.error.message || 'It couldn’t be removed. Try again.';
    attached.reload();
    return null;
  };

  // Has to come before the spinner: a failed read has no data either, so the spinner would
  // otherwise hide the error and the way to retry.
  if (failed) {
    const reason = failed.error?.message || 'The channels couldn’t be read.';
    return <ErrorNote reason={reason} onRetry={failed.reload} />;
  }
  // Waits for both reads, since a list of offers shown without the attached ones would include
  // channels that the app already has.
  if (!attached.data || !offered.data) return <Spinner label="Reading the channels…" />;
  return (
    <div className="max-w-3xl space-y-4">
      <CapabilitySection
        icon={<MessagesSquare aria-hidden="true" />}
        title="Channels"
        hint="Where your customers or your team talk to it"
        empty="Nobody but you can reach it yet. Add a place where people already are."
        hasItems={channels.length > 0}
      >
        {problem ? <ErrorNote className="whitespace-pre-wrap" reason={problem} /> : null}
        {unbuilt && onAsk ? (
          <Button
            size="sm"
            variant="outline"
            onClick={() => {
              // Must run before `forget`, and leaves the message to the agent with the channel and
              // the raw reason in it.
              onAsk(
                `Make this agent answer on ${unbuilt.label}. Creating the file for it failed: ${unbuilt.text}`,
              );
              forget();
            }}
          >
            Ask your agent to build it
          </Button>
        ) : null}
        {channels.map((channel) => (
          <ChannelCard
            key={channel.channelId}
            app={app}
            channel={channel}
            open={open === channel.channelId}
            onToggle={() => setOpen(open === channel.channelId ? null : channel.channelId)}
            onChanged={attached.reload}
            onRemove={() => setRemoving(channel)}
          />
        ))}
        <div className="flex flex-wrap gap-2 pt-1">
          {more.map((channel) => (
            <ChannelAddChip
              key={channel.id}
              channel={channel}
              busy={busy === channel.id}
              onAdd={() => during(channel.id, add(channel))}
            />
          ))}
        </div>
      </CapabilitySection>
      {removing ? (
        <ConfirmDialog
          title={`Remove ${removing.label}?`}
          description={`${removing.label} is taken off ${app.name}. Its file stays in the code, for your agent to change or delete.`}
          action="Remove"
          onConfirm={() => remove(removing)}
          onClose={() => setRemoving(null)}
        />
      ) : null}
    </div>
  );
}

/**
 * The toggle and the remove button are siblings because a button can't contain another one. The
 * setup is mounted only while the card is open, so state that it keeps in React is lost on
 * closing. For the address it prefers production and falls back to the preview.
 */
function ChannelCard({
  app,
  channel: { channelId, label, configured },
  open,
  onToggle,
  onChanged,
  onRemove,
}: {
  app: AppRecord;
  channel: AttachedChannel;
  open: boolean;
  onToggle: () => void;
  /**
   * Reads the attached channels again, which is how the pill changes between "Needs its keys" and
   * "Has its keys".
   */
  onChanged: () => void;
  onRemove: () => void;
}) {
  // Links the toggle to the panel that it opens. Generated per card, so the ids stay distinct with
  // many cards on the page.
  const id = useId();
  return (
    <Card>
      <div className="flex items-center gap-2 p-2.5">
        <button
          type="button"
          aria-expanded={open}
          aria-controls={id}
          onClick={onToggle}
          className="bm-focus flex min-w-0 flex-1 items-center gap-3 rounded-md text-left"
        >
          <ChannelMark provider={channelId} size={30} />
          <span className="truncate font-medium">{label}</span>
          <StatusPill
            tone={configured ? 'success' : 'warning'}
            label={configured ? 'Has its keys' : 'Needs its keys'}
          />
          <FoldArrow open={open} className="ml-auto size-4 text-faint" />
        </button>
        <IconButton size="xs" title="Remove channel" label={`Remove ${label}`} onClick={onRemove}>
          <Trash2 aria-hidden="true" />
        </IconButton>
      </div>
      {open ? (
        <div id={id} className="border-t p-3.5">
          <ChannelSetup
            appId={app.id}
            channelId={channelId}
            onChanged={onChanged}
            deployUrl={resolveAppIframeUrl(app, 'production') ?? resolveAppIframeUrl(app, 'preview')}
          />
        </div>
      ) : null}
    </Card>
  );
}
