'use client';

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { askPageServer } from '@/src/actions/page-server';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { checkMicrophone } from './microphone';
import { recordTalk, type TalkRecord } from './talk-record';
import type { VoiceHost } from './tool-host';
import { cleanAgentLine, repeatFilter } from './transcript.pure';
import { useAgentsWords } from './use-agents-words';
import { useTranscript } from './use-transcript';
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

/** One conversation with the voice agent at a time: it is started, kept alive, written down and ended here. */
export function useVoiceSession(options: VoiceSessionOptions) {
  const latest = useRef(options);
  latest.current = options;
  const transcript = useTranscript(options.shortTranscript);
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
  const timers = useRef<Record<'reconnect' | 'limit', ReturnType<typeof setTimeout> | undefined>>({
    reconnect: undefined,
    limit: undefined,
  });
  const become = (next: State) => {
    live.current.state = next;
    setState(next);
    if (next !== 'listening') setSpeaking(false);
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
        transcript.add(source, said);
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
      transcript.forgetNotices();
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
    transcript.clear();
    transcript.add('system', 'The line dropped. Connecting again…');
    reconnect();
  };

  const reconnect = () => {
    if (live.current.attempts >= MOST_RECONNECTS) {
      console.warn('[Voice] Unexpected disconnect, max reconnect attempts reached');
      live.current.attempts = 0;
      live.current.muted = false;
      transcript.forgetNotices();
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
    transcript.forgetNotices();
  };

  const toggle = () => {
    if (live.current.state === 'idle') void start();
    else stop();
  };

  const leave = useEffectEvent(stop);
  useEffect(() => () => leave(), []);

  const hudState = state !== 'listening' ? 'idle' : isSpeaking ? 'speaking' : 'connected';
  useEffect(() => void desktopApi()?.voiceHudState(hudState), [hudState]);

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
    /** Has the agent tell the user something that happened meanwhile. */
    announce: (news: string) => live.current.client?.prompt(`Tell the user briefly: ${news}`),
  };
}

async function signedUrl(): Promise<string> {
  const answer = await askPageServer(
    `/api/elevenlabs/signed-url?agent_id=${encodeURIComponent(VOICE_AGENT_ID)}`,
  );
  const reply = await answer.json().catch(() => null);
  if (!answer.ok || !reply?.signedUrl) throw new Error(reply?.error || 'Failed to connect to voice service');
  return reply.signedUrl;
}
