import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

/**
 * A voice service on this computer that speaks the messages of the real one, with a test in the place of its agent:
 *
 *     const service = await startVoiceService();
 *     const app = await launchApp({ env: service.env });
 *     const talk = await service.nextTalk();               // once the orb was pressed
 *     talk.user('Find my invoice');                        // what the service understood
 *     await talk.tool('list_windows');                     // the text that the app answers
 */
export interface Talk {
  /** The override that the conversation began with. */
  language: string | undefined;
  /** How many pieces of sound came from the microphone. */
  heard(): number;
  /** What the agent was told by the app and not by the user. */
  told: string[];
  user(text: string): void;
  /** With half a second of sound. */
  agent(text: string): void;
  tool(name: string, parameters?: object): Promise<string>;
  drop(): void;
}

const KEY = 'voice-test-key';
const HALF_A_SECOND = Buffer.alloc(16_000).toString('base64');

export async function startVoiceService() {
  const talks: Talk[] = [];
  const waiting: ((talk: Talk) => void)[] = [];
  const server = createServer((request, response) => {
    const allowed = request.headers['xi-api-key'] === KEY;
    const { port } = server.address() as AddressInfo;
    response.writeHead(allowed ? 200 : 401, { 'content-type': 'application/json' });
    response.end(JSON.stringify(allowed ? { signed_url: `ws://127.0.0.1:${port}/talk` } : {}));
  });
  const lines = new WebSocketServer({ server });
  lines.on('connection', (socket) => {
    hold(socket, (talk) => {
      const next = waiting.shift();
      if (next) next(talk);
      else talks.push(talk);
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    env: {
      ELEVENLABS_API_KEY: KEY,
      ELEVENLABS_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    },
    nextTalk: (): Promise<Talk> => {
      const there = talks.shift();
      return there ? Promise.resolve(there) : new Promise((done) => waiting.push(done));
    },
    close() {
      for (const client of lines.clients) client.terminate();
      server.close();
    },
  };
}

function hold(socket: WebSocket, begin: (talk: Talk) => void): void {
  const answers = new Map<string, (text: string) => void>();
  const told: string[] = [];
  let sounds = 0;
  let calls = 0;
  const send = (type: string, event: string, fields: object) =>
    socket.send(JSON.stringify({ type, [event]: fields }));
  socket.on('message', (data) => {
    const message = JSON.parse(String(data));
    if (message.user_audio_chunk) sounds++;
    if (message.type === 'client_tool_result') answers.get(message.tool_call_id)?.(message.result);
    if (message.type === 'user_message' || message.type === 'contextual_update') told.push(message.text);
    if (message.type !== 'conversation_initiation_client_data') return;
    send('conversation_initiation_metadata', 'conversation_initiation_metadata_event', {
      conversation_id: 'talk',
      agent_output_audio_format: 'pcm_16000',
      user_input_audio_format: 'pcm_16000',
    });
    begin({
      language: message.conversation_config_override?.agent?.language,
      heard: () => sounds,
      told,
      user: (text) => send('user_transcript', 'user_transcription_event', { user_transcript: text }),
      agent(text) {
        send('agent_response', 'agent_response_event', { agent_response: text });
        send('audio', 'audio_event', { audio_base_64: HALF_A_SECOND, event_id: 1 });
      },
      tool(tool_name, parameters = {}) {
        const tool_call_id = `call-${++calls}`;
        send('client_tool_call', 'client_tool_call', { tool_name, tool_call_id, parameters });
        return new Promise((done) => answers.set(tool_call_id, done));
      },
      drop: () => socket.terminate(),
    });
  });
}
