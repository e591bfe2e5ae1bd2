// The program behind every fake tool: `node fake-agent.mjs <folder> <name> ...arguments`.
// It records how it was called, then answers a probe or plays the next turn laid out in the folder.
// See index.ts for how tests script it.
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { isatty } from 'node:tty';
import { PROBES } from './probes.mjs';
import { SPEECH } from './speech.mjs';

const [folder, name, ...args] = process.argv.slice(2);
const session = sessionId();
const print = (value) => console.log(typeof value === 'string' ? value : JSON.stringify(value));

const probe = findProbe();
const input = probe || promptInArguments() ? '' : readInput();
writeWhole(`${folder}/calls/${name}/${Date.now()}-${process.pid}.json`, {
  args,
  cwd: process.cwd(),
  env: process.env,
  pid: process.pid,
  input,
  prompt: input || promptArgument(),
});

if (probe?.hang) await forever();
if (probe?.rpc) await answerRequests(probe.rpc);
else if (probe) {
  await sleep(probe.waitMs ?? 0);
  if (probe.stdout) print(probe.stdout);
  if (probe.stderr) console.error(probe.stderr);
  process.exitCode = probe.exitCode ?? 0;
} else await play(nextTurn());

/** Answers given by the test come first, then what the real tool says. The longest match wins. */
function findProbe() {
  const line = args.join(' ');
  for (const probes of [readJson(`${folder}/probes/${name}.json`) ?? {}, PROBES[name] ?? {}]) {
    const key = Object.keys(probes)
      .filter((start) => line === start || line.startsWith(`${start} `))
      .sort((a, b) => b.length - a.length)[0];
    if (key !== undefined) return probes[key];
  }
  return undefined;
}

function promptInArguments() {
  return name === 'cursor-agent' || name === 'copilot';
}

function promptArgument() {
  const flag = args.findIndex((arg) => arg === '-p' || arg === '--prompt');
  return (flag >= 0 ? args[flag + 1] : args.at(-1)) ?? '';
}

/** Never through `process.stdin`: once that was touched, a prompt that comes a moment later counts as none. */
function readInput() {
  try {
    return isatty(0) ? '' : readFileSync(0, 'utf8');
  } catch {
    return '';
  }
}

/** The first turn not played yet whose `when` fits the prompt; after the last one, that one again. */
function nextTurn() {
  const turns = `${folder}/turns/${name}`;
  const prompt = input || args.join('\n');
  let latest;
  for (const file of names(turns)) {
    const turn = readJson(`${turns}/${file}`);
    if (!turn || (turn.when && !prompt.includes(turn.when))) continue;
    latest = turn;
    if (file.endsWith('.played')) continue;
    try {
      renameSync(`${turns}/${file}`, `${turns}/${file}.played`);
      return turn;
    } catch {
      // Another process of the same tool took it.
    }
  }
  return latest ?? { framed: true, steps: [{ do: 'say', text: 'ok' }] };
}

async function play(turn) {
  const speech = SPEECH[name]?.(session);
  const format = turn.framed && speech ? outputFormat() : 'text';
  const tell = (events) => format === 'events' && events.forEach(print);
  let said = '';
  let calls = 0;
  tell(speech?.begin());
  for (const step of turn.steps) {
    if (step?.do === undefined) print(fill(step));
    else if (step.do === 'pause') await forever(`${folder}/goes-on`);
    else if (step.do === 'hang') await forever();
    else if (step.do === 'stderr') console.error(step.text);
    else if (step.do === 'say') {
      said = step.text;
      if (format === 'text') print(step.text);
      tell(speech?.say(step.text));
    } else if (step.do === 'write') {
      const path = resolve(step.path);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, step.text);
      tell(speech?.edit(`call_${++calls}`, path, step.text));
    } else if (step.do === 'run') {
      const id = `call_${++calls}`;
      // Most tools say what they do before they do it; one line a call means that this one doesn't.
      const [opening, ...more] = speech?.command(id, step.command, '', 0) ?? [];
      if (more.length > 0) tell([opening]);
      const { stdout, stderr, status } = spawnSync(step.command, { shell: true, encoding: 'utf8' });
      const lines = speech?.command(id, step.command, `${stdout}${stderr}`, status ?? 1);
      tell(more.length > 0 ? lines.slice(1) : lines);
    }
  }
  if (format !== 'text') speech.end(said).forEach(print);
  process.exitCode = turn.exitCode ?? 0;
}

/** Text for people, one JSON event a line, or only the closing event: as the arguments ask. */
function outputFormat() {
  if (args.includes('--json') || args.includes('stream-json')) return 'events';
  if (!args.includes('json')) return 'text';
  return name === 'opencode' || name === 'copilot' ? 'events' : 'result';
}

/** A session the caller named, else one of the tool's own. */
function sessionId() {
  const flag = args.findIndex((arg) => ['--resume', '--session-id', '--session', 'resume'].includes(arg));
  return (flag >= 0 && args[flag + 1]) || randomUUID();
}

function fill(line) {
  const text = typeof line === 'string' ? line : JSON.stringify(line);
  return text.replaceAll('{{session}}', session);
}

/** One JSON message a line in both directions, answered by method. */
async function answerRequests(answers) {
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method } = JSON.parse(line);
    if (id === undefined) continue;
    const answer = answers[method];
    print(answer ? { id, ...answer } : { id, error: { code: -32601, message: `unknown method ${method}` } });
  }
}

/** Until it is ended, its test has cleared its folder away, or a file is there. */
async function forever(unless) {
  while (existsSync(folder)) {
    if (unless && existsSync(unless)) return;
    await sleep(unless ? 50 : 1000);
  }
  process.exit();
}

function names(path) {
  try {
    return readdirSync(path).sort();
  } catch {
    return [];
  }
}

function readJson(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

function writeWhole(path, value) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.part`, JSON.stringify(value));
  renameSync(`${path}.part`, path);
}
