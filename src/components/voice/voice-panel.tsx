'use client';

import { MicOff } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { SentTags } from '@/src/components/composer/sent-prompt';
import { Button } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type VoiceTask, VoiceTaskCard } from './task-card';
import { inOrder, type VoiceTranscriptEntry } from './transcript.pure';
import { useVoiceStyles, VoiceOrbButton } from './voice-orb';

export interface VoiceConversationPanelProps {
  /**
   * The newest entry has to be the last one, as scrolling watches only that.
   */
  transcripts: readonly VoiceTranscriptEntry[];
  tasks: readonly VoiceTask[];
  isConnecting: boolean;
  isConnected: boolean;
  isSpeaking: boolean;
  micMuted?: boolean;
  /**
   * Shown as it is. Its wording also decides whether Trouble offers the system settings.
   */
  error: string | null;
  onToggleVoice: () => void;
  voiceId?: string;
}

/** A conversation while it goes on: what is said, what was started by it, and the orb. */
export function VoiceConversationPanel({
  transcripts,
  tasks,
  error,
  onToggleVoice,
  ...orb
}: VoiceConversationPanelProps) {
  useVoiceStyles();
  const items = inOrder(transcripts, tasks);
  // Null as long as there are no items, because the list isn't drawn then.
  const list = useRef<HTMLDivElement>(null);
  const last = tasks.at(-1);
  // A text that changes when there is something new at the end: another line, another task, or a
  // new status or step of the last task. "7 1 pending 0" turning into "7 1 pending 1" scrolls
  // down. A plain redraw with new arrays of the same content gives the same text and leaves the
  // reader's place alone. Changes to earlier tasks don't scroll either.
  const seen = `${transcripts.at(-1)?.id} ${tasks.length} ${last?.task.status} ${last?.steps.length}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever is new is at the end
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [seen]);
  // The hint to tap makes sense only before anything happened; after a conversation its items stay
  // and the hint doesn't return.
  const isRest = items.length === 0 && !orb.isConnected && !orb.isConnecting;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {items.length > 0 ? (
        <div
          ref={list}
          role="log"
          aria-label="Conversation"
          className="min-h-0 flex-1 space-y-3 overflow-y-auto px-4 pt-3"
        >
          {items.map((item) =>
            'line' in item ? (
              <VoiceTranscriptRow key={item.line.id} entry={item.line} />
            ) : (
              <VoiceTaskCard key={item.made.task.id} {...item.made} />
            ),
          )}
        </div>
      ) : null}
      <div
        className={
          items.length > 0
            ? 'flex shrink-0 flex-col items-center gap-3 p-5'
            : 'flex flex-1 flex-col items-center justify-center gap-4 p-6'
        }
      >
        {error ? <Trouble error={error} /> : null}
        <VoiceOrbButton {...orb} size="lg" onClick={onToggleVoice} />
        {isRest ? <p className="text-muted-foreground">Tap to start talking</p> : null}
      </div>
    </div>
  );
}

function Trouble({ error }: { error: string }) {
  const openSettings = () => void desktopApi()?.openPrivacySettings('microphone');
  // The button depends on the text of the error, whatever its case: "Permission denied" brings it
  // up, "Failed to connect to voice service" doesn't.
  return (
    <div
      role="alert"
      className="flex w-full items-start gap-2 rounded-lg border border-danger/30 bg-danger/8 p-3 text-danger"
    >
      <MicOff aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
      <div className="min-w-0 space-y-2">
        <p className="break-words">{error}</p>
        {/microphone|permission denied/i.test(error) ? (
          <Button size="xs" variant="outline" onClick={openSettings}>
            Open System Settings
          </Button>
        ) : null}
      </div>
    </div>
  );
}

/**
 * Needs neither id nor timestamp, so whoever draws a list sets the key and adds the time. The
 * fade-in depends on the keyframes of useVoiceStyles; without them in the page a row simply
 * appears.
 */
export function VoiceTranscriptRow({ entry }: { entry: Omit<VoiceTranscriptEntry, 'id' | 'timestamp'> }) {
  const style = { animation: 'voice-bubble-in 0.35s ease-out' };
  // Attached context takes the place of the text: with at least one tag, `text` isn't shown.
  if (entry.source === 'system') {
    return (
      <div className="text-center text-muted-foreground text-xs" style={style}>
        {entry.context?.length ? <SentTags tags={entry.context} /> : <p className="italic">{entry.text}</p>}
      </div>
    );
  }
  if (entry.source === 'agent') {
    return (
      <p className="whitespace-pre-wrap break-words text-base" style={style}>
        {entry.text}
      </p>
    );
  }
  // Whatever is neither system nor agent ends up here as the user's bubble on the right.
  return (
    <p
      className="ml-auto w-fit max-w-[85%] whitespace-pre-wrap break-words rounded-lg bg-muted px-3 py-2 text-base"
      style={style}
    >
      {entry.text}
    </p>
  );
}
