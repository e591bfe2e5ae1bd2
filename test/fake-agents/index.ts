import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * Small programs under the names of the real agent tools. They answer `--version`, `--help` and the
 * other probes as the real ones do, record how they were called, and play the turns a test lays out.
 *
 *   const agents = fakeAgents();                       // first on PATH from here on
 *   agents.turn('claude', [say('On it.'), run('brimlet status'), write('index.html', '<h1>Hi</h1>')]);
 *   ...start whatever runs claude...
 *   agents.calls('claude').at(-1)?.prompt              // also args, cwd, env, pid
 *   agents.remove();
 *
 * `turn` reports everything in the tool's own output format, with session and closing lines around it.
 * `script` prints exactly the lines it is given (`{{session}}` stands for the session id) and ends with
 * the chosen exit code. Turns are played in order, the last one again and again; `when` keeps a turn for
 * prompts that hold a text. A tool without turns says "ok". Commands and files are real.
 */
export function fakeAgents({ only = TOOLS }: { only?: readonly FakeTool[] } = {}): FakeAgents {
  const folder = mkdtempSync(join(tmpdir(), 'brimlet-fake-agents-'));
  const bin = join(folder, 'bin');
  mkdirSync(bin);
  for (const tool of only) {
    const launcher = join(bin, tool);
    writeFileSync(launcher, `#!/bin/sh\nexec '${process.execPath}' '${PROGRAM}' '${folder}' ${tool} "$@"\n`);
    chmodSync(launcher, 0o755);
  }
  const before = { PATH: process.env.PATH, CODEX_API_KEY: process.env.CODEX_API_KEY };
  process.env.PATH = [bin, before.PATH].join(delimiter);
  // Lets Codex count as signed in under a fresh home folder; the others do by themselves.
  process.env.CODEX_API_KEY = 'fake-key';

  let count = 0;
  const save = (path: string, value: unknown) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), JSON.stringify(value));
  };
  const addTurn = (tool: FakeTool, turn: object) =>
    save(`turns/${tool}/${String(++count).padStart(4, '0')}.json`, turn);

  return {
    bin,
    turn: (tool, steps, { when } = {}) => addTurn(tool, { framed: true, steps, when }),
    script: (tool, steps, { when, exitCode } = {}) => addTurn(tool, { steps, when, exitCode }),
    answers: (tool, probes) => save(`probes/${tool}.json`, probes),
    calls: (tool) => readCalls(join(folder, 'calls', tool)),
    goOn: () => save('goes-on', true),
    remove() {
      for (const [name, value] of Object.entries(before)) {
        if (value === undefined) delete process.env[name];
        else process.env[name] = value;
      }
      // An app that still runs may be asking one of them for its version, and that is written down where the folder was.
      const gone = `${folder}-gone`;
      if (!existsSync(folder)) return;
      renameSync(folder, gone);
      rmSync(gone, { recursive: true });
    },
  };
}

const PROGRAM = fileURLToPath(new URL('./fake-agent.mjs', import.meta.url));
const TOOLS = ['claude', 'codex', 'opencode', 'cursor-agent', 'copilot', 'npm', 'npx'] as const;

export type FakeTool = (typeof TOOLS)[number];

export interface FakeAgents {
  /** The folder that stands first on PATH. */
  bin: string;
  turn(tool: FakeTool, steps: readonly FakeStep[], options?: { when?: string }): void;
  script(tool: FakeTool, steps: readonly FakeStep[], options?: { when?: string; exitCode?: number }): void;
  /** Replaces answers to probes, by the beginning of the command line, such as `--version`. */
  answers(tool: FakeTool, probes: Record<string, FakeAnswer>): void;
  /** Every call so far, probes included, oldest first. */
  calls(tool: FakeTool): FakeCall[];
  /** Ends every pause. */
  goOn(): void;
  /** Takes the tools off PATH again. */
  remove(): void;
}

interface FakeAnswer {
  stdout?: string;
  stderr?: string;
  exitCode?: number;
  waitMs?: number;
  /** Never answers and never ends. */
  hang?: boolean;
  /** For a server that is spoken to in JSON lines: `{result}` or `{error}` by method. */
  rpc?: Record<string, { result?: unknown; error?: unknown }>;
}

interface FakeCall {
  args: string[];
  cwd: string;
  env: Record<string, string>;
  pid: number;
  /** All of standard input. */
  input: string;
  /** What the agent was asked, whichever way it came. */
  prompt: string;
}

/** A line of output as it stands, an object as its JSON, or one of the steps below. */
export type FakeStep = string | object;

export const say = (text: string): FakeStep => ({ do: 'say', text });
export const run = (command: string): FakeStep => ({ do: 'run', command });
export const write = (path: string, text: string): FakeStep => ({ do: 'write', path, text });
/** Works on until the test has seen it and calls `goOn`. */
export const pause = (): FakeStep => ({ do: 'pause' });
export const stderr = (text: string): FakeStep => ({ do: 'stderr', text });
export const hang = (): FakeStep => ({ do: 'hang' });

function readCalls(folder: string): FakeCall[] {
  let files: string[];
  try {
    files = readdirSync(folder).filter((file) => file.endsWith('.json'));
  } catch {
    return [];
  }
  return files.sort().map((file) => JSON.parse(readFileSync(join(folder, file), 'utf8')));
}
