'use client';

import { Mic } from 'lucide-react';
import dynamic from 'next/dynamic';
import { useEffect, useRef, useState } from 'react';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { checkTalking } from '@/src/actions/voice';
import { cn, StatusDot } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useHudItems } from './use-hud-items';

/** Most windows are closed again without a word having been said. */
const VoiceAssistant = dynamic(() => import('./voice-assistant').then((module) => module.VoiceAssistant), {
  ssr: false,
});

const ActivityCard = dynamic(() => import('./activity-card').then((module) => module.ActivityCard), {
  ssr: false,
});

/** Without a conversation nobody would hear what agents tell or ask. */
function AgentActivity() {
  const news = useHudItems();
  return news.items.length > 0 ? <ActivityCard {...news} /> : null;
}

/** Talking to Brimlet, where it is set up. What agents tell and ask shows anyway. */
export function VoiceEntry({ hidden }: { hidden: boolean }) {
  const { data: canTalk } = useCloudRead('voice/setup', checkTalking, { about: null });
  return canTalk ? <TalkButton hidden={hidden} /> : <AgentActivity />;
}

/** The way to the voice assistant: a button, or the shortcut that works in every application. */
function TalkButton({ hidden }: { hidden: boolean }) {
  const [open, setOpen] = useState(false);
  const [used, setUsed] = useState(false);
  /** How often the shortcut was pressed: each time starts a conversation or ends it. */
  const [presses, setPresses] = useState(0);
  const [status, setStatus] = useState<string | null>(null);
  const button = useRef<HTMLButtonElement>(null);

  useEffect(
    () =>
      desktopApi()?.onVoiceToggle(() => {
        setUsed(true);
        setOpen(true);
        setPresses((count) => count + 1);
      }),
    [],
  );

  const toggle = () => {
    setUsed(true);
    setOpen(!open);
  };
  return (
    <>
      {hidden && !status ? null : (
        <button
          ref={button}
          type="button"
          aria-expanded={open}
          title="Talk to Brimlet"
          onClick={toggle}
          className={cn(
            'bm-focus flex h-7.5 items-center gap-2 rounded-md px-2 text-muted-foreground transition-colors hover:bg-accent hover:text-foreground',
            (open || status) && 'text-foreground',
          )}
        >
          {status ? (
            <StatusDot status="working" size={7} />
          ) : (
            <Mic aria-hidden="true" size={15} strokeWidth={1.75} />
          )}
          {status ?? <span className="max-[1000px]:sr-only">Talk</span>}
        </button>
      )}
      {open || status ? null : <AgentActivity />}
      {used ? (
        <VoiceAssistant
          open={open}
          opener={button}
          presses={presses}
          onClose={() => {
            setOpen(false);
            button.current?.focus();
          }}
          onStatus={setStatus}
        />
      ) : null}
    </>
  );
}
