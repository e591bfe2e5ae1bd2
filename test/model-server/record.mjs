// Writes down what today's agent tools print for one and the same piece of work. The adapters are tested
// against these lines: run this after a tool has moved on, and read the difference.
//
//   node test/model-server/record.mjs [tool ...]
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { OPENCODE_MODEL, realToolsEnv, startModelServer } from './index.mjs';

const PROMPT = [
  '@model say On it.',
  '@model run cat missing.txt',
  '@model write notes.md Some text',
  '@model say All done.',
].join('\n');

const TOOLS = {
  claude: ['-p', '--output-format', 'stream-json', '--verbose', '--permission-mode', 'acceptEdits'],
  codex: ['exec', '--json', '--skip-git-repo-check', '--sandbox', 'workspace-write', '-'],
  opencode: ['run', '--format', 'json', '--model', OPENCODE_MODEL, '--auto'],
  copilot: ['-p', PROMPT, '--output-format', 'json', '--allow-all-tools', '--no-ask-user', '--no-color'],
};
const folder = fileURLToPath(new URL('../../quarn/daemon/agents/recorded/', import.meta.url));

const service = await startModelServer();
const wanted = process.argv.slice(2);
for (const [tool, args] of Object.entries(TOOLS)) {
  if (wanted.length > 0 && !wanted.includes(tool)) continue;
  const home = mkdtempSync(join(tmpdir(), 'brimlet-real-agents-'));
  const cwd = join(home, 'work');
  mkdirSync(cwd);
  const child = spawn(tool, args, {
    cwd,
    env: realToolsEnv(service.url, home),
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  child.stdin.end(args.includes(PROMPT) ? '' : PROMPT);
  let output = '';
  for await (const chunk of child.stdout) output += chunk;
  const lines = output.replaceAll(home, '/home/ada').split('\n').filter(Boolean);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${tool}.jsonl`), `${shorten(lines.map((line) => JSON.parse(line)))}\n`);
  console.log(`${tool}: ${lines.length} lines`);
  rmSync(home, { recursive: true, force: true });
}
service.stop();

/** One example of every fleeting event is enough, and nobody reads a list of fifty commands. */
function shorten(events) {
  const seen = new Set();
  return events
    .filter((event) => !event.ephemeral || (!seen.has(event.type) && seen.add(event.type)))
    .map((event) => JSON.stringify(event, (_key, value) => short(value)))
    .join('\n');
}

function short(value) {
  if (typeof value === 'string' && value.length > 200) return `${value.slice(0, 200)}…`;
  return Array.isArray(value) && value.length > 5 ? value.slice(0, 2) : value;
}
