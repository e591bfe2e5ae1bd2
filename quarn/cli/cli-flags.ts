import { stripAnsi } from '@/common/text/terminal-text.pure';
import { pathText } from './path-variable.pure';
import { PLAIN_OUTPUT_ENV } from './plain-output.pure';
import { runAgentTool } from './run-agent-tool';

/**
 * A tool refuses its whole command line over one flag it doesn't know, and users update their tools when
 * they like. So an optional flag is passed only when the tool's own help lists it. Leaving one out costs
 * a preference; passing a wrong one costs the turn.
 */

const HELP_TIMEOUT_MS = 10_000;
const MAX_HELP_CHARS = 4 * 1024 * 1024;

/** By command, then by the PATH it was found on: which file a name means depends on that. */
type PerPath<T> = Map<string, Map<string, T>>;

const known: PerPath<ReadonlySet<string>> = new Map();
const probing: PerPath<Promise<void>> = new Map();

/** Asks the tool for its help once per process; await it before building a command line. Never rejects. */
export async function ensureCliFlags(command: string, env: NodeJS.Dict<string>): Promise<void> {
  const path = pathText(env);
  if (known.get(command)?.has(path)) return;
  const running = probing.get(command)?.get(path);
  if (running) return running;
  const probe = readFlags(command, env)
    .then((flags) => {
      if (flags) below(known, command).set(path, flags);
    })
    .finally(() => probing.get(command)?.delete(path));
  below(probing, command).set(path, probe);
  return probe;
}

/** Whether the tool takes this flag. False while nobody has asked it. */
export function cliSupportsFlag(command: string, flag: string): boolean {
  return [...(known.get(command)?.values() ?? [])].some((flags) => flags.has(flag.toLowerCase()));
}

/** Nothing when the tool couldn't be asked, so that the next turn tries again. */
async function readFlags(command: string, env: NodeJS.Dict<string>): Promise<Set<string> | undefined> {
  const help = await runAgentTool(command, ['--help'], {
    env: { ...env, ...PLAIN_OUTPUT_ENV },
    timeoutMs: HELP_TIMEOUT_MS,
    maxChars: MAX_HELP_CHARS,
  });
  if (help.error || help.timedOut || help.truncated || help.signal) return undefined;
  // Some print it on standard error, some end with an error: what counts is what they list.
  return new Set(
    stripAnsi(`${help.stdout}\n${help.stderr}`)
      .toLowerCase()
      .match(/--[a-z\d][a-z\d-]*/g),
  );
}

function below<T>(map: PerPath<T>, command: string): Map<string, T> {
  const inner = map.get(command) ?? new Map<string, T>();
  map.set(command, inner);
  return inner;
}
