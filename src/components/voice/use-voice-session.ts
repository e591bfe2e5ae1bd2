'use client';

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageOf } from '@/common/text/error-message.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useAgentsWords } from './use-agents-words';
import { useTranscript } from './use-transcript';
import type { VoiceClient } from './voice-client';
import { openVoiceLine, type VoiceLineOptions } from './voice-line';

const MOST_RECONNECTS = 3;
/** A line that held this long wasn't part of the trouble before. */
const STEADY_MS = 60_000;
const LONGEST_MS = 3_600_000;

type State = 'idle' | 'connecting' | 'listening';

interface Live {
  state: State;
  /** Ends whatever belongs to the line that is open or being opened. */
  call?: AbortController;
  client?: VoiceClient;
  /** How often it was connected again since a line last held. */
  reconnects: number;
  muted: boolean;
}

/** One conversation with the voice agent at a time: it is started, kept alive and ended here. */
export function useVoiceSession({
  shortTranscript,
  ...options
}: VoiceLineOptions & {
  /** Shows only the newest lines, and those for a moment. */
  shortTranscript?: boolean;
}) {
  const latest = useRef<VoiceLineOptions>(options);
  latest.current = options;
  const transcript = useTranscript(shortTranscript);
  const [state, setState] = useState<State>('idle');
  const [isSpeaking, setSpeaking] = useState(false);
  const [micMuted, setMuted] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [conversationId, setConversationId] = useState<string | null>(null);

  const live = useRef<Live>({ state: 'idle', reconnects: 0, muted: false });
  /** What is to happen if the state lasts that long. */
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const become = (next: State) => {
    clearTimeout(timer.current);
    live.current.state = next;
    setState(next);
    if (next !== 'listening') setSpeaking(false);
  };

  const start = async (): Promise<void> => {
    if (live.current.state !== 'idle') return;
    const call = new AbortController();
    live.current.call = call;
    setError(null);
    become('connecting');
    try {
      const client = await openVoiceLine(() => latest.current, {
        signal: call.signal,
        onSaid: transcript.add,
        onSpeaking: setSpeaking,
        onKept: setConversationId,
        onDropped: dropped,
      });
      if (!client) return;
      live.current.client = client;
      // Whoever was muted when the line dropped isn't heard again without knowing.
      client.setMuted(live.current.muted);
      setMuted(live.current.muted);
      become('listening');
      transcript.forgetNotices();
      timer.current = setTimeout(() => {
        stop();
        setError('This conversation lasted an hour and was ended. Press the orb to start another one.');
      }, LONGEST_MS);
    } catch (reason) {
      if (call.signal.aborted) return;
      console.warn('[Voice] Start session error:', reason);
      become('idle');
      setError(messageOf(reason) || 'Failed to start voice session');
      // The line may need longer to come back than the first try.
      if (live.current.reconnects > 0) reconnect();
    }
  };

  const dropped = (lastedMs: number) => {
    live.current.client = undefined;
    become('idle');
    if (lastedMs >= STEADY_MS) live.current.reconnects = 0;
    transcript.clear();
    transcript.add('system', 'The line dropped. Connecting again…');
    reconnect();
  };

  const reconnect = () => {
    if (live.current.reconnects >= MOST_RECONNECTS) {
      console.warn('[Voice] Unexpected disconnect, max reconnect attempts reached');
      live.current.reconnects = 0;
      live.current.muted = false;
      transcript.forgetNotices();
      setError(
        'The conversation was cut off and couldn’t be taken up again. Press the orb to start a new one.',
      );
      return;
    }
    const attempt = ++live.current.reconnects;
    console.warn(
      `[Voice] Unexpected disconnect, auto-reconnecting (attempt ${attempt}/${MOST_RECONNECTS})...`,
    );
    timer.current = setTimeout(() => void start(), 1_500 + 500 * attempt);
  };

  const stop = () => {
    const { call, client } = live.current;
    live.current = { state: 'idle', reconnects: 0, muted: false };
    call?.abort();
    client?.end();
    become('idle');
    transcript.forgetNotices();
  };

  const toggle = () => {
    if (live.current.state === 'idle') void start();
    else stop();
  };

  const hudState = state !== 'listening' ? 'idle' : isSpeaking ? 'speaking' : 'connected';
  useEffect(() => void desktopApi()?.voiceHudState(hudState), [hudState]);

  const leave = useEffectEvent(stop);
  useEffect(
    () => () => {
      leave();
      // The window over other applications is still there.
      void desktopApi()?.voiceHudState('idle');
    },
    [],
  );

  useAgentsWords(() => live.current.client);

  return {
    transcripts: transcript.lines,
    isConnecting: state === 'connecting',
    isConnected: state === 'listening',
    isSpeaking,
    micMuted,
    error,
    conversationId,
    toggle,
    mute: (muted: boolean) => {
      live.current.muted = muted;
      live.current.client?.setMuted(muted);
      setMuted(muted);
    },
    /** Whether the line dropped and is being connected again. */
    isComingBack: () => live.current.reconnects > 0,
    /** Has the agent tell the user something that happened meanwhile. */
    announce: (news: string) => live.current.client?.prompt(`Tell the user briefly: ${news}`),
  };
}
