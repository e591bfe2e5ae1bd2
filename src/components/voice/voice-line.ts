import { recordOf, textOf } from '@/common/daemon/json.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { askPageServer } from '@/src/actions/page-server';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { checkMicrophone } from './microphone';
import { recordTalk, type TalkRecord } from './talk-record';
import type { VoiceHost } from './tool-host';
import { cleanAgentLine, repeatFilter } from './transcript.pure';
import { startVoiceClient, type VoiceClient } from './voice-client';
import { forgetVoiceContext } from './voice-context';
import { buildVoiceTools, newVoiceSession } from './voice-tools';

/**
 * The agent that all users talk to. Its voice, its instructions and the list of its tools are kept by the voice service;
 * whoever brings a key of their own names their agent in the environment.
 */
const VOICE_AGENT_ID = 'brimlet-voice';

export interface VoiceLineOptions {
  host: VoiceHost;
  onTaskCreated: (task: AiAgentTask) => void;
  /** Code of the language that the agent speaks; its own without one. */
  language?: string;
  subAgentId?: string;
}

interface VoiceLineEvents {
  /** Once it is aborted, nothing more is told. */
  signal: AbortSignal;
  onSaid: (source: 'user' | 'agent', text: string) => void;
  onSpeaking: (speaking: boolean) => void;
  /** The id under which the talk can be read. */
  onKept: (id: string) => void;
  onDropped: (lastedMs: number) => void;
}

/**
 * Calls the voice agent and answers once it listens; nothing when that was aborted meanwhile. What is said until the line
 * closes is written down.
 */
export async function openVoiceLine(
  options: () => VoiceLineOptions,
  { signal, onSaid, onSpeaking, onKept, onDropped }: VoiceLineEvents,
): Promise<VoiceClient | undefined> {
  await checkMicrophone();
  const url = await signedUrl();
  if (signal.aborted) return undefined;
  let record: TalkRecord | undefined;
  let startedAt = 0;
  const isRepeat = repeatFilter();
  const session = newVoiceSession({
    onTask: (task) => {
      options().onTaskCreated(task);
      record?.addTask(task.id);
    },
    note: (content, metadata) => record?.addMessage({ role: 'system', content, metadata }),
  });
  forgetVoiceContext();
  const client = await startVoiceClient(url, {
    tools: buildVoiceTools(() => options().host, session),
    language: options().language || undefined,
    onLine({ source, text }) {
      const said = source === 'agent' ? cleanAgentLine(text) : text;
      if (!said || (source === 'agent' && isRepeat(said, Date.now()))) return;
      onSaid(source, said);
      void desktopApi()?.voiceHudTranscript({ source, text: said, final: true });
      const { directory } = options().host;
      const metadata = { source: 'speech', ...(source === 'user' && directory && { directory }) };
      record?.addMessage({ role: source, content: said, metadata });
    },
    onSpeaking: (speaking) => signal.aborted || onSpeaking(speaking),
    onDisconnect() {
      record?.end();
      if (!signal.aborted) onDropped(Date.now() - startedAt);
    },
  });
  if (signal.aborted) {
    client.end();
    return undefined;
  }
  startedAt = Date.now();
  record = openRecord(options(), onKept);
  return client;
}

function openRecord(
  { host, subAgentId }: VoiceLineOptions,
  onKept: (id: string) => void,
): TalkRecord | undefined {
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
  return recordTalk(talk, onKept);
}

async function signedUrl(): Promise<string> {
  const answer = await askPageServer(
    `/api/elevenlabs/signed-url?agent_id=${encodeURIComponent(VOICE_AGENT_ID)}`,
  );
  const reply = recordOf(await answer.json().catch(() => null));
  const url = textOf(reply.signedUrl);
  if (!answer.ok || !url) throw new Error(textOf(reply.error) ?? 'Failed to connect to voice service');
  return url;
}
