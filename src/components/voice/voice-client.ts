import { anyText, isRecord } from '@/common/daemon/json.pure';
import { openVoiceAudio, type VoiceAudio } from './voice-audio';

/** Everything the app knows of the voice service: one conversation over one line, as JSON messages with the sound in them. */

export type VoiceTool = (params: Record<string, unknown>) => Promise<string>;

export interface VoiceClientOptions {
  tools: Readonly<Record<string, VoiceTool>>;
  /** The language the agent speaks; its own without one. */
  language?: string;
  onLine: (line: { source: 'user' | 'agent'; text: string }) => void;
  onSpeaking: (speaking: boolean) => void;
  /** The line is gone, by whichever side. Told once, and only after the start succeeded. */
  onDisconnect: () => void;
}

export interface VoiceClient {
  end(): void;
  setMuted(muted: boolean): void;
  /** Has the agent react to something that the user didn't say. */
  prompt(text: string): void;
  /** Something the agent should know; it says nothing to it. */
  inform(text: string): void;
}

const CONNECT_MS = 15_000;

interface Start {
  inputRate: number;
  outputRate: number;
}

/** Opens the line, and answers once the agent listens. */
export async function startVoiceClient(signedUrl: string, options: VoiceClientOptions): Promise<VoiceClient> {
  const socket = new WebSocket(signedUrl);
  const send = (message: object) => {
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
  };
  let audio: VoiceAudio | undefined;
  /** What comes before the page is ready for it; the agent greets at once. */
  let held: Record<string, unknown>[] | undefined = [];
  let started = false;
  let over = false;
  const finish = () => {
    if (over) return;
    over = true;
    audio?.close();
    socket.close();
    if (started) options.onDisconnect();
  };

  const answerTool = async ({ tool_name, tool_call_id, parameters }: Record<string, unknown>) => {
    const tool = Object.hasOwn(options.tools, String(tool_name)) && options.tools[String(tool_name)];
    const result = tool
      ? await tool(isRecord(parameters) ? parameters : {})
      : `There is no tool named ${tool_name}.`;
    send({ type: 'client_tool_result', tool_call_id, result, is_error: !tool });
  };

  const take = (message: Record<string, unknown>) => {
    if (over) return;
    if (held && message.type !== 'ping') {
      held.push(message);
      return;
    }
    const part = (name: string) => (isRecord(message[name]) ? message[name] : {});
    const said = (source: 'user' | 'agent', text: unknown) => {
      if (typeof text === 'string' && text) options.onLine({ source, text });
    };
    switch (message.type) {
      case 'ping':
        send({ type: 'pong', event_id: part('ping_event').event_id });
        break;
      case 'audio':
        audio?.play(anyText(part('audio_event').audio_base_64) ?? '');
        break;
      case 'interruption':
        audio?.hush();
        break;
      case 'user_transcript':
        said('user', part('user_transcription_event').user_transcript);
        break;
      case 'agent_response':
        said('agent', part('agent_response_event').agent_response);
        break;
      case 'client_tool_call':
        void answerTool(part('client_tool_call'));
    }
  };

  try {
    const start = await new Promise<Start>((resolve, reject) => {
      const late = setTimeout(
        () => reject(new Error('The voice service took too long to answer. Try again.')),
        CONNECT_MS,
      );
      socket.onopen = () =>
        send({
          type: 'conversation_initiation_client_data',
          ...(options.language && {
            conversation_config_override: { agent: { language: options.language } },
          }),
        });
      socket.onmessage = ({ data }) => {
        const message = readMessage(data);
        if (!message) return;
        if (message.type !== 'conversation_initiation_metadata') {
          take(message);
          return;
        }
        clearTimeout(late);
        const facts = message.conversation_initiation_metadata_event;
        const [inputRate, outputRate] = ['user_input_audio_format', 'agent_output_audio_format'].map((key) =>
          rateOf(isRecord(facts) ? facts[key] : undefined),
        );
        if (inputRate && outputRate) return resolve({ inputRate, outputRate });
        reject(new Error('The voice agent uses a sound format that Brimlet can’t play. Set it to PCM.'));
      };
      socket.onclose = ({ reason }) => {
        clearTimeout(late);
        reject(
          new Error(reason || 'The voice service can’t be reached. Check your connection and try again.'),
        );
        finish();
      };
    });
    audio = await openVoiceAudio({
      ...start,
      onSpeaking: options.onSpeaking,
      onHeard: (sound) => send({ user_audio_chunk: sound }),
      // Called again, it takes the one that is there now.
      onMicrophoneGone: finish,
    });
    if (over) throw new Error('The voice service ended the conversation. Try again.');
  } catch (error) {
    finish();
    audio?.close();
    throw error;
  }
  started = true;
  setTimeout(() => {
    const waiting = held ?? [];
    held = undefined;
    for (const message of waiting) take(message);
  });
  return {
    end: finish,
    setMuted: audio.setMuted,
    prompt: (text) => send({ type: 'user_message', text }),
    inform: (text) => send({ type: 'contextual_update', text }),
  };
}

function readMessage(data: unknown): Record<string, unknown> | undefined {
  try {
    const message: unknown = JSON.parse(String(data));
    return isRecord(message) ? message : undefined;
  } catch {
    return undefined;
  }
}

/** "pcm_16000" has 16,000 samples a second. That is also what an agent uses that doesn't say. */
const rateOf = (format: unknown) =>
  format === undefined ? 16_000 : Number(/^pcm_(\d+)$/.exec(String(format))?.[1] ?? 0);
