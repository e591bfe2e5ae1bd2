'use client';

import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { VoiceConnectionState } from '@/common/channels/shell';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { BrimletMark } from '@/src/components/kit/brand';
import { Button } from '@/src/components/kit/button';
import { cn } from '@/src/components/kit/cn';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type HudRecord, type HudTone, hudWords } from './hud-words.pure';

interface HudItem {
  id: number;
  record: HudRecord;
}

const STATE_WORD: Record<VoiceConnectionState, string> = {
  connected: 'Listening',
  speaking: 'Speaking',
  idle: 'Voice is off',
};

const TONE: Record<HudTone, string> = {
  neutral: 'text-muted-foreground',
  accent: 'text-link',
  success: 'text-success',
  danger: 'text-danger',
};

/** A bar at the top of the screen with the voice assistant's state and what the agents report. */
export function VoiceHudPage() {
  const { items, transcript, state, leaving } = useVoiceHud();
  const [open, setOpen] = useState(true);
  const latest = items.at(-1);
  const line = transcript || (!open && latest && hudWords(latest.record).summary) || STATE_WORD[state];

  const fold = () => {
    if (open) void desktopApi()?.voiceHudCollapse();
    setOpen(!open);
  };

  return (
    <FloatingCard
      onHeight={(height) => void desktopApi()?.voiceHudResize(height)}
      className={cn('transition duration-300', leaving && '-translate-y-3 opacity-0')}
    >
      <header className="flex h-11 drag items-center gap-2.5 px-3">
        <BrimletMark size={20} className="shrink-0" />
        <VoiceBars active={state === 'speaking'} />
        <p className="min-w-0 flex-1 truncate text-sm">{line}</p>
        {items.length > 0 ? (
          <Button size="icon-xs" variant="ghost" aria-label={open ? 'Show less' : 'Show more'} onClick={fold}>
            {open ? <ChevronUp aria-hidden="true" /> : <ChevronDown aria-hidden="true" />}
          </Button>
        ) : null}
        <Button
          size="icon-xs"
          variant="ghost"
          aria-label="Hide"
          onClick={() => void desktopApi()?.voiceHudDismiss()}
        >
          <X aria-hidden="true" />
        </Button>
      </header>
      {open && items.length > 0 ? (
        <ol className="max-h-[820px] overflow-y-auto border-t px-3 py-2">
          {items.map(({ id, record }) => {
            const { label, summary, tone } = hudWords(record);
            return (
              <li key={id} className="flex gap-2.5 py-1 text-sm">
                <span className={cn('w-20 shrink-0 truncate font-medium text-xs', TONE[tone])}>{label}</span>
                <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{summary}</span>
              </li>
            );
          })}
        </ol>
      ) : null}
    </FloatingCard>
  );
}

function VoiceBars({ active }: { active: boolean }) {
  return (
    <span aria-hidden="true" className="flex h-3.5 shrink-0 items-center gap-[2.5px]">
      {[0, 1, 2, 3].map((bar) => (
        <span
          key={bar}
          className={cn(
            'w-[2.5px] rounded-full',
            active ? 'h-3 animate-brimlet-blink bg-primary' : 'h-[5px] bg-faint/50',
          )}
          style={{ animationDelay: `${bar * 0.12}s` }}
        />
      ))}
    </span>
  );
}

function useVoiceHud() {
  const [items, setItems] = useState<HudItem[]>([]);
  const [transcript, setTranscript] = useState('');
  const [state, setState] = useState<VoiceConnectionState>('idle');
  const [leaving, setLeaving] = useState(false);

  useEffect(() => {
    const api = desktopApi();
    if (!api) return;
    let lastId = 0;
    const stops = [
      api.onVoiceHudContent(({ content }) => {
        if (content.type === 'clear') setItems([]);
        else setItems((known) => [...known, { id: ++lastId, record: content }]);
      }),
      api.onVoiceHudUpdate(({ text }) => setTranscript(text)),
      api.onVoiceHudState(setState),
      api.onVoiceHudHide(() => setLeaving(true)),
      api.onVoiceHudShow(() => setLeaving(false)),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  return { items, transcript, state, leaving };
}
