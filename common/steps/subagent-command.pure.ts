import { ROLE_AGENTS, type RoleAgent } from '@/common/agents/agent-ids.pure';
import { AGENT_TOOLS } from '@/common/agents/tools';
import { argsOf, basename, commandSegments, commandWordIndex } from './shell-words.pure';

/** A command line by which one agent hands work to another agent's tool. */
export interface SubagentCommand {
  agent: RoleAgent;
  /** The program as typed, without its folder. */
  bin: string;
  kind: 'cli';
  /** The task, where the command line shows it. */
  prompt?: string;
  /** The tool was only asked about itself, such as its version. */
  probe: boolean;
}

/** By program, and by package as typed after a package runner. */
const COMMANDS: ReadonlyMap<string, RoleAgent> = new Map(
  ROLE_AGENTS.flatMap((agent) => {
    const { bin, otherBins = [], packageName, runsOn } = AGENT_TOOLS[agent];
    const names = runsOn ? [] : [bin, ...otherBins, ...(packageName ? [packageName] : [])];
    return names.map((name) => [name, agent] as const);
  }),
);

const PROBE_FLAGS = new Set(['--help', '-h', '--version', '-v', '-V']);
const PROBE_SUBCOMMANDS = new Set(
  'login logout auth whoami version help doctor status config mcp update upgrade'.split(' '),
);

/**
 * The agent tool that a command line runs, or nothing. Only a command's own program counts, so that
 * reading a file named after an agent is no hand-over.
 */
export function detectSubagentCommand(command: string | null | undefined): SubagentCommand | null {
  if (typeof command !== 'string') return null;
  for (const segment of commandSegments(command)) {
    const tokens = argsOf(segment);
    const at = commandWordIndex(tokens);
    const program = tokens[at];
    if (program === undefined) continue;
    const agent = COMMANDS.get(basename(program)) ?? COMMANDS.get(program);
    if (!agent) continue;
    const args = tokens.slice(at + 1);
    const probe = isProbe(args);
    const prompt = probe ? undefined : extractPrompt(args);
    return { agent, bin: basename(program), kind: 'cli', ...(prompt && { prompt }), probe };
  }
  return null;
}

function isProbe(args: readonly string[]): boolean {
  const first = args[0];
  return first === undefined || args.some((arg) => PROBE_FLAGS.has(arg)) || PROBE_SUBCOMMANDS.has(first);
}

/** What follows "-p" or "--prompt", else a last argument of several words. */
function extractPrompt(args: readonly string[]): string | undefined {
  const isText = (arg: string | undefined): arg is string => !!arg && !arg.startsWith('-');
  const flagged = args.find((arg, i) => /^(-p|--prompt)$/.test(args[i - 1] ?? '') && isText(arg));
  if (flagged) return flagged;
  const last = args.at(-1);
  return isText(last) && /\s/.test(last) ? last : undefined;
}
