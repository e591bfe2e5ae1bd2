// A model service on this computer, for running the real agent tools without an account. The prompt says
// what the model does; see conversation.mjs.
//
//   node test/model-server/index.mjs claude -p 'hello'   runs one tool against it, in an empty home folder
//   node test/model-server/index.mjs                     keeps it running and prints its address
//
// The tools are looked up on PATH and in /tmp/real-agents.
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { nextReply } from './conversation.mjs';
import { completions, messages, responses } from './protocols.mjs';

const MODEL = 'scripted-model';
const KEY = 'no-key-needed';
const ROUTES = [
  [/\/messages$/, messages],
  [/\/responses$/, responses],
  [/\/chat\/completions$/, completions],
];

/**
 * Starts the service on a free port of this computer; `requests` holds every body it was sent. With
 * `refuse` ({status, message}) every call fails, whatever the prompt says.
 */
export async function startModelServer({ refuse } = {}) {
  const requests = [];
  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      // The tool shows the sentence; the script is wrong, not the tool.
      response.writeHead(400, { 'content-type': 'application/json' });
      response.end(JSON.stringify({ error: { message: String(error.message) } }));
    });
  });
  const answer = async (request, response) => {
    const path = (request.url ?? '').split('?')[0] ?? '';
    let text = '';
    for await (const chunk of request) text += chunk;
    const json = (status, value) => {
      response.writeHead(status, { 'content-type': 'application/json' });
      response.end(JSON.stringify(value));
    };
    const protocol = ROUTES.find(([pattern]) => pattern.test(path))?.[1];
    if (request.method !== 'POST' || !protocol) {
      if (path.endsWith('/models'))
        return json(200, { object: 'list', data: [{ id: MODEL, object: 'model' }] });
      if (path.endsWith('/count_tokens')) return json(200, { input_tokens: 100 });
      return json(404, { error: { message: `Nothing is served at ${path}.` } });
    }
    const body = JSON.parse(text);
    requests.push(body);
    const { turns, tools } = protocol.read(body);
    const reply = refuse ? { fail: refuse } : nextReply(turns, tools);
    if (reply.fail) return json(reply.fail.status, protocol.fail(reply.fail.status, reply.fail.message));
    if (!body.stream) return json(200, protocol.whole(body, reply));
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (const event of protocol.stream(body, reply)) response.write(event);
    response.end();
  };
  // The tools are given this address as their way out, too: nothing leaves the computer.
  server.on('connect', (_request, socket) => {
    socket.on('error', () => {}); // A tool that is ended in the middle cuts it.
    socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
  });
  await new Promise((ready) => server.listen(0, '127.0.0.1', () => ready(undefined)));
  const address = server.address();
  const url = `http://127.0.0.1:${typeof address === 'object' && address ? address.port : 0}`;
  return {
    url,
    requests,
    stop: () => {
      server.closeAllConnections();
      server.close();
    },
  };
}

/**
 * The environment in which the real tools find this service and nothing else. `home` is an empty folder;
 * the settings that codex and opencode read from files are written into it.
 */
export function realToolsEnv(url, home) {
  const codexHome = join(home, '.codex');
  mkdirSync(codexHome, { recursive: true });
  writeFileSync(
    join(codexHome, 'config.toml'),
    `model = "${MODEL}"\nmodel_provider = "local"\n[model_providers.local]\nname = "Local"\nbase_url = "${url}/v1"\nwire_api = "responses"\nenv_key = "LOCAL_MODEL_KEY"\nrequest_max_retries = 0\nstream_max_retries = 0\n`,
  );
  const opencodeFolder = join(home, '.config/opencode');
  mkdirSync(opencodeFolder, { recursive: true });
  writeFileSync(
    join(opencodeFolder, 'opencode.json'),
    JSON.stringify({
      autoupdate: false,
      share: 'disabled',
      enabled_providers: ['local'],
      provider: {
        local: {
          npm: '@ai-sdk/openai-compatible',
          options: { baseURL: `${url}/v1`, apiKey: KEY },
          models: { [MODEL]: { name: 'Scripted model', tool_call: true, cost: { input: 1, output: 2 } } },
        },
      },
    }),
  );
  const { PATH = '', TERM = 'dumb', LANG = 'C.UTF-8' } = process.env;
  return {
    PATH: [PATH, '/tmp/real-agents/node_modules/.bin'].join(delimiter),
    TERM,
    LANG,
    HOME: home,
    HTTP_PROXY: url,
    HTTPS_PROXY: url,
    NO_PROXY: '127.0.0.1,localhost',
    CODEX_HOME: codexHome,
    LOCAL_MODEL_KEY: KEY,
    ANTHROPIC_BASE_URL: url,
    ANTHROPIC_API_KEY: KEY,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
    IS_SANDBOX: '1', // Lets claude work without prompts when the tests run as root.
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
    COPILOT_PROVIDER_BASE_URL: `${url}/v1`,
    COPILOT_PROVIDER_API_KEY: KEY,
    COPILOT_MODEL: MODEL,
    COPILOT_OFFLINE: 'true',
    COPILOT_AUTO_UPDATE: 'false',
  };
}

/** The model as opencode names it. */
export const OPENCODE_MODEL = `local/${MODEL}`;

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [tool, ...args] = process.argv.slice(2);
  const service = await startModelServer();
  if (!tool) console.log(service.url);
  else {
    const home = mkdtempSync(join(tmpdir(), 'brimlet-real-agents-'));
    const child = spawn(tool, args, { env: realToolsEnv(service.url, home), stdio: 'inherit' });
    child.on('error', (error) => console.error(error.message));
    child.on('close', (code) => {
      service.stop();
      rmSync(home, { recursive: true, force: true });
      process.exitCode = code ?? 1;
    });
  }
}
