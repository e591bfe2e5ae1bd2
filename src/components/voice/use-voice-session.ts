'use client';

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AiAgentTask } from '@/common/tasks/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { askPageServer } from '@/src/actions/page-server';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { recordTalk, type TalkRecord } from './talk-record';
import type { VoiceHost } from './tool-host';
import { cleanAgentLine, repeatFilter, type VoiceTranscriptEntry } from './transcript.pure';
import { startVoiceClient, type VoiceClient } from './voice-client';
import { forgetVoiceContext } from './voice-context';
import { buildVoiceTools, newVoiceSession } from './voice-tools';

/**
 * The agent that all users talk to. Its voice, its instructions and the list of its tools are kept by the voice service;
 * whoever brings a key of their own names their agent in the environment.
 */
const VOICE_AGENT_ID = 'brimlet-voice';

const MOST_RECONNECTS = 3;
/** A line that held this long wasn't part of the trouble before. */
const STEADY_MS = 60_000;
const LONGEST_MS = 3_600_000;
const SHORT_LINES = 5;
const SHORT_SHOWN_MS = 5_000;

export interface VoiceSessionOptions {
  host: VoiceHost;
  onTaskCreated: (task: AiAgentTask) => void;
  /** Code of the language that the agent speaks; its own without one. */
  language?: string;
  subAgentId?: string;
  /** Shows only the newest lines, and those for a moment. */
  shortTranscript?: boolean;
}

type State = 'idle' | 'connecting' | 'listening';

const line = (source: VoiceTranscriptEntry['source'], text: string): VoiceTranscriptEntry => ({
  id: `${Date.now()}-${Math.random()}`,
  text,
  source,
  timestamp: Date.now(),
});

/** One conversation with the voice agent at a time: it is started, kept alive, written down and ended here. */
export function useVoiceSession(options: VoiceSessionOptions) {
  const latest = useRef(options);
  latest.current = options;
  const [transcripts, setTranscripts] = useState<readonly VoiceTranscriptEntry[]>([]);
  const [state, setState] = useState<State>('idle');
  const [isSpeaking, setSpeaking] = useState(false);
  const [micMuted, setMuted] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [conversationId, setConversationId] = useState<string | null>(null);

  const live = useRef<{
    client?: VoiceClient;
    record?: TalkRecord;
    state: State;
    attempts: number;
    attempt: number;
    muted: boolean;
  }>({
    state: 'idle',
    attempts: 0,
    attempt: 0,
    muted: false,
  });
  const timers = useRef<Record<'reconnect' | 'limit' | 'short', ReturnType<typeof setTimeout> | undefined>>({
    reconnect: undefined,
    limit: undefined,
    short: undefined,
  });
  const become = (next: State) => {
    live.current.state = next;
    setState(next);
    if (next !== 'listening') setSpeaking(false);
  };

  const show = (entry: VoiceTranscriptEntry) => {
    const short = latest.current.shortTranscript;
    setTranscripts((known) => [...(short ? known.slice(1 - SHORT_LINES) : known), entry]);
    if (!short) return;
    clearTimeout(timers.current.short);
    timers.current.short = setTimeout(() => setTranscripts([]), SHORT_SHOWN_MS);
  };

  const openRecord = (): TalkRecord | undefined => {
    const { host, subAgentId } = latest.current;
    if (!host.projectId) return undefined;
    const talk = {
      project_id: host.projectId,
      voice_agent_id: VOICE_AGENT_ID,
      ...(subAgentId && { sub_agent_id: subAgentId }),
      metadata: {
        ...(host.deviceId && { device_id: host.deviceId }),
        ...(host.platform && { platform: host.platform }),
      },
      ...(host.directory && { is_collab: true, directory: host.directory }),
    };
    return recordTalk(talk, setConversationId);
  };

  /** Nobody waits for the line any more: it is back, or it won't come back. */
  const forgetDrop = () => setTranscripts((known) => known.filter(({ source }) => source !== 'system'));

  /** The line is closed, whoever closed it. */
  const endRecord = () => {
    live.current.record?.end();
    live.current.record = undefined;
  };

  const start = async (): Promise<void> => {
    if (live.current.state !== 'idle') return;
    clearTimeout(timers.current.reconnect);
    const attempt = ++live.current.attempt;
    const isCurrent = () => live.current.attempt === attempt;
    setError(null);
    become('connecting');
    try {
      await checkMicrophone();
      const url = await signedUrl();
      if (!isCurrent()) return;
      let startedAt = 0;
      let record: TalkRecord | undefined;
      const isRepeat = repeatFilter();
      const session = newVoiceSession({
        onTask: (task) => {
          latest.current.onTaskCreated(task);
          record?.add('tasks', { task_id: task.id });
        },
        note: (content, metadata) => record?.add('messages', { role: 'system', content, metadata }),
      });
      forgetVoiceContext();
      const hear = ({ source, text }: { source: 'user' | 'agent'; text: string }) => {
        const said = source === 'agent' ? cleanAgentLine(text) : text;
        if (!said || (source === 'agent' && isRepeat(said, Date.now()))) return;
        show(line(source, said));
        void desktopApi()?.voiceHudTranscript({ source, text: said, final: true });
        const { directory } = latest.current.host;
        const metadata = { source: 'speech', ...(source === 'user' && directory && { directory }) };
        record?.add('messages', { role: source, content: said, metadata });
      };
      const client = await startVoiceClient(url, {
        tools: buildVoiceTools(() => latest.current.host, session),
        language: latest.current.language || undefined,
        onLine: hear,
        onSpeaking: (speaking) => isCurrent() && setSpeaking(speaking),
        onDisconnect: () => isCurrent() && dropped(Date.now() - startedAt),
      });
      if (!isCurrent()) return client.end();
      startedAt = Date.now();
      live.current.client = client;
      // Whoever was muted when the line dropped isn't heard again without knowing.
      client.setMuted(live.current.muted);
      setMuted(live.current.muted);
      record = openRecord();
      live.current.record = record;
      become('listening');
      forgetDrop();
      clearTimeout(timers.current.limit);
      timers.current.limit = setTimeout(() => {
        stop();
        setError('This conversation lasted an hour and was ended. Press the orb to start another one.');
      }, LONGEST_MS);
    } catch (reason) {
      if (!isCurrent()) return;
      console.warn('[Voice] Start session error:', reason);
      become('idle');
      setError(messageOf(reason) || 'Failed to start voice session');
      // The line may need longer to come back than the first try.
      if (live.current.attempts > 0) reconnect();
    }
  };

  const dropped = (lasted: number) => {
    live.current.client = undefined;
    endRecord();
    clearTimeout(timers.current.limit);
    become('idle');
    if (lasted >= STEADY_MS) live.current.attempts = 0;
    setTranscripts([]);
    show(line('system', 'The line dropped. Connecting again…'));
    reconnect();
  };

  const reconnect = () => {
    if (live.current.attempts >= MOST_RECONNECTS) {
      console.warn('[Voice] Unexpected disconnect, max reconnect attempts reached');
      live.current.attempts = 0;
      live.current.muted = false;
      forgetDrop();
      setError(
        'The conversation was cut off and couldn’t be taken up again. Press the orb to start a new one.',
      );
      return;
    }
    const attempt = ++live.current.attempts;
    console.warn(
      `[Voice] Unexpected disconnect, auto-reconnecting (attempt ${attempt}/${MOST_RECONNECTS})...`,
    );
    timers.current.reconnect = setTimeout(() => void start(), 1_500 + 500 * attempt);
  };

  const stop = () => {
    const { client } = live.current;
    endRecord();
    live.current = { state: 'idle', attempts: 0, attempt: live.current.attempt + 1, muted: false };
    clearTimeout(timers.current.reconnect);
    clearTimeout(timers.current.limit);
    client?.end();
    become('idle');
    forgetDrop();
  };

  const toggle = () => {
    if (live.current.state === 'idle') void start();
    else stop();
  };

  const leave = useEffectEvent(stop);
  useEffect(() => () => leave(), []);

  const hudState = state !== 'listening' ? 'idle' : isSpeaking ? 'speaking' : 'connected';
  useEffect(() => void desktopApi()?.voiceHudState(hudState), [hudState]);

  // Agents reach the user through the conversation while there is one.
  useEffect(() => {
    const api = desktopApi();
    if (!api) return;
    const client = () => live.current.client;
    const stops = [
      api.onVoiceAgentSpeak(({ message }) => client()?.prompt(`Tell the user this for an agent: ${message}`)),
      api.onVoiceAgentAsk(({ question, context }) => {
        if (context) client()?.inform(context);
        client()?.prompt(`Ask the user this for an agent, and wait for the answer: ${question}`);
      }),
      api.onVoiceAgentContext(({ context }) => client()?.inform(context)),
    ];
    return () => {
      for (const end of stops) end();
    };
  }, []);

  return {
    transcripts,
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
    /** Has the agent tell the user something that happened meanwhile. */
    announce: (news: string) => live.current.client?.prompt(`Tell the user briefly: ${news}`),
  };
}

/** Asks the system and then the page for the microphone, so that a refusal is told in words that help. */
async function checkMicrophone(): Promise<void> {
  const api = desktopApi();
  const access = await api?.getMediaAccessStatus('microphone').catch(() => null);
  if (access && access.status !== 'granted') {
    const asked = await api?.requestMediaAccess('microphone').catch(() => null);
    if (asked && !asked.granted) {
      throw new Error(
        'Microphone access was denied. Please enable it in System Settings → Privacy & Security → Microphone, then restart Brimlet.',
      );
    }
  }
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    for (const track of stream.getTracks()) track.stop();
  } catch (error) {
    console.warn('[Voice] Microphone permission check failed:', error);
    const denied = ['NotAllowedError', 'PermissionDeniedError'].includes((error as Error).name);
    throw new Error(
      denied
        ? 'Microphone permission denied. Please allow microphone access in your system settings and restart Brimlet.'
        : `Microphone error: ${messageOf(error)}`,
    );
  }
}

async function signedUrl(): Promise<string> {
  const answer = await askPageServer(
    `/api/elevenlabs/signed-url?agent_id=${encodeURIComponent(VOICE_AGENT_ID)}`,
  );
  const reply = await answer.json().catch(() => null);
  if (!answer.ok || !reply?.signedUrl) throw new Error(reply?.error || 'Failed to connect to voice service');
  return reply.signedUrl;
}
