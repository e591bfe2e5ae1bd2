'use client';

import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { VoiceConnectionState } from '@/common/channels/shell';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { IconButton } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { cn } from '@/src/components/kit/cn';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { HudMotions, VoiceBars } from './hud-indicator';
import { HUD_CONTENT_LOADED, HudRow } from './hud-items';
import { hudWords } from './hud-words.pure';
import { useHudItems } from './use-hud-items';

/**
 * Keyed by the whole union, so a state added there won't compile until it has a word here.
 */
const STATE_WORD: Record<VoiceConnectionState, string> = {
  connected: 'Listening',
  speaking: 'Speaking',
  idle: 'Voice is off',
};

/**
 * How long after a new last item the list still follows content that grows, in milliseconds.
 */
const SETTLE_MS = 2_000;

/** A bar at the top of the screen with the voice assistant's state and what the agents report. */
export function VoiceHudPage() {
  const { items, transcript, state, leaving, dismiss } = useVoiceHud();
  const [open, setOpen] = useState(true);
  const latest = items.at(-1);
  // What is being said comes first, then the newest item if the list is folded, then the state.
  // Empty strings fall through: folded, connected and with a last item whose summary is empty, the
  // bar reads "Listening". With the list open the item is skipped, as it can be seen below.
  const line = transcript || (!open && latest && hudWords(latest.record).summary) || STATE_WORD[state];

  const list = useRef<HTMLOListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever is new is at the end
  useEffect(() => {
    // The list isn't in the page while it is folded or empty, and then this does nothing.
    const toEnd = () => list.current?.scrollTo({ top: list.current.scrollHeight });
    toEnd();
    // Steps and pictures have their height a moment later; what is opened later moves nothing.
    const until = Date.now() + SETTLE_MS;
    // A picture that loads half a second after its item came still scrolls the list; a step drawn
    // five seconds later leaves it where the reader has it.
    const onLoaded = () => Date.now() < until && toEnd();
    window.addEventListener(HUD_CONTENT_LOADED, onLoaded);
    // Runs before the effect starts anew for another last item, so only one listener with one
    // deadline is there at a time.
    return () => window.removeEventListener(HUD_CONTENT_LOADED, onLoaded);
  }, [latest?.id]);

  const fold = () => {
    // Only folding is told to the desktop app by this call. `open` still holds the value from
    // before the press here, so true means that the list is about to close.
    if (open) void desktopApi()?.voiceHudCollapse();
    setOpen(!open);
  };

  return (
    <FloatingCard
      title="Voice assistant"
      onHeight={(height) => void desktopApi()?.voiceHudResize(height)}
      className={cn('transition-[opacity,translate] duration-300', leaving && '-translate-y-3 opacity-0')}
    >
      <HudMotions />
      <header className="flex h-11 drag items-center gap-2.5 px-3">
        <BrimletMark size={20} className="shrink-0" />
        <VoiceBars active={state === 'speaking'} />
        <p className="min-w-0 flex-1 truncate text-sm">{line}</p>
        {items.length > 0 ? (
          <IconButton size="xs" label={open ? 'Show less' : 'Show more'} onClick={fold}>
            {open ? <ChevronUp aria-hidden="true" /> : <ChevronDown aria-hidden="true" />}
          </IconButton>
        ) : null}
        <IconButton size="xs" label="Hide" onClick={() => void desktopApi()?.voiceHudDismiss()}>
          <X aria-hidden="true" />
        </IconButton>
      </header>
      {open && items.length > 0 ? (
        <ol ref={list} className="max-h-[26rem] space-y-0.5 overflow-y-auto border-t p-1.5 text-sm">
          {items.map((item) => (
            <HudRow key={item.id} item={item} onDismiss={() => dismiss(item.id)} />
          ))}
        </ol>
      ) : null}
    </FloatingCard>
  );
}

/**
 * Joins the items of the feed with what the desktop app reports: the words being spoken, the state
 * of the connection, and whether the bar is on its way out, which the page turns into a fade.
 */
function useVoiceHud() {
  const { items, dismiss } = useHudItems();
  const [transcript, setTranscript] = useState('');
  const [state, setState] = useState<VoiceConnectionState>('idle');
  const [leaving, setLeaving] = useState(false);

  useEffect(() => {
    const api = desktopApi();
    // Without the desktop app there is nothing to listen to, and the state stays "idle".
    if (!api) return;
    const stops = [
      api.onVoiceHudUpdate(({ text }) => setTranscript(text)),
      api.onVoiceHudState((next) => {
        setState(next);
        // The transcript outranks the state in the bar, so words left over would hide "Voice is
        // off".
        if (next === 'idle') setTranscript('');
      }),
      api.onVoiceHudHide(() => setLeaving(true)),
      api.onVoiceHudShow(() => setLeaving(false)),
    ];
    // Comes after the listeners are set, so that nothing sent from then on is missed. Its answer
    // is the first state; if the call fails, the state stays as it is.
    api.voiceHudReady().then(setState, () => {});
    return () => {
      // Each subscription above gave back the function that ends it.
      for (const stop of stops) stop();
    };
  }, []);

  return { items, transcript, state, leaving, dismiss };
}
