/*
 * Turns a listing of an agent's folder, with the texts of some of its files, into a summary of
 * what the agent can do. For tools, connections, skills and subagents the names come from the
 * paths through stemsIn, and each name is then the key by which its source is looked up, so the
 * two must agree; a missing text only leaves the details open. Schedules, evals and memory are
 * listed from their source maps instead. No state is kept between calls.
 */
import type { AgentShape } from '@/common/apps/agent-shape';
import {
  approvalFrom,
  connectionAuthFrom,
  connectionKindFrom,
  dynamicCapabilityCountFrom,
  leadingCommentFrom,
  memoryBackendFrom,
  modelFrom,
  purposeFrom,
  sandboxFrom,
  scheduleCronFrom,
  skillDescriptionFrom,
  toolDescriptionFrom,
  wordCount,
} from './agent-shape-source';
import { BUILT_IN_CHANNEL, channelRoute } from './eve-contract';

/** Texts of source files by the names under which the framework knows them. */
export type Sources = ReadonlyMap<string, string>;

export interface AgentFiles {
  /** What lies in the agent folder, two levels deep; folders end with a slash. */
  paths: readonly string[];
  instructions?: string;
  /**
   * Feeds the model, the sandbox and the count of dynamic capabilities; without it the texts are
   * null and the count is 0.
   */
  config?: string;
  /**
   * Keyed by the stem that stemsIn yields: the text of tools/lookup.ts belongs under lookup.
   */
  toolSources?: Sources;
  connectionSources?: Sources;
  subagentSources?: Sources;
  skillSources?: Sources;
  scheduleSources?: Sources;
  evalSources?: Sources;
  memorySources?: Sources;
}

/**
 * 1 to 39 words count as few; 40 are enough, and 0 has a note of its own.
 */
const FEW_WORDS = 40;

const NOT_THERE =
  'This app does not have an agent folder yet, so there is nothing for it to do. Ask the team to set the agent up.';

/** What an agent can do. The layout of its folder is its configuration. */
export function readAgentShape(given: AgentFiles): AgentShape {
  // stemsIn compares the start of a path with the bare folder name, so ./tools/refund.ts would
  // match nothing without this.
  const paths = given.paths.map((path) => path.replace(/^\.\//, ''));
  // Evals alone make no agent.
  const files: AgentFiles = paths.length > 0 ? given : { paths };
  const { instructions, config } = files;
  const tools = stemsIn(paths, 'tools', '.ts').map((name) => {
    const source = files.toolSources?.get(name);
    return { name, description: toolDescriptionFrom(source), approval: approvalFrom(source) };
  });
  // channelsOf adds the built-in channel even when the owner has none, so without this check a
  // missing agent would seem reachable.
  const channels = paths.length > 0 ? channelsOf(paths) : [];
  const skills = stemsIn(paths, 'skills');
  return {
    scaffolded: paths.length > 0,
    purpose: purposeFrom(instructions),
    instructionWords: wordCount(instructions),
    model: modelFrom(config),
    tools,
    channels,
    connections: stemsIn(paths, 'connections', '.ts').map((name) => {
      const source = files.connectionSources?.get(name);
      return {
        name,
        kind: connectionKindFrom(source),
        auth: connectionAuthFrom(source),
        description: leadingCommentFrom(source),
        approval: approvalFrom(source),
      };
    }),
    skills,
    skillDetails: skills.map((name) => ({
      name,
      description: skillDescriptionFrom(files.skillSources?.get(name)),
    })),
    subagents: stemsIn(paths, 'subagents').map((id) => ({
      id,
      description: toolDescriptionFrom(files.subagentSources?.get(id)),
    })),
    schedules: each(files.scheduleSources, (id, source) => ({ id, cron: scheduleCronFrom(source) })),
    hooks: stemsIn(paths, 'hooks', '.ts'),
    evals: each(files.evalSources, (id, source) => ({ id, description: toolDescriptionFrom(source) })),
    sandbox: sandboxFrom(config),
    dynamicCapabilityCount: dynamicCapabilityCountFrom(config),
    memory: each(files.memorySources, (id, source) => ({
      id,
      description: toolDescriptionFrom(source),
      backend: memoryBackendFrom(source),
    })),
    notes: paths.length > 0 ? notesOn({ instructions, tools, channels }) : [NOT_THERE],
  };
}

const each = <T>(sources: Sources = new Map(), read: (id: string, source: string) => T): T[] =>
  [...sources].map(([id, source]) => read(id, source));

/** The owner's own ones first. */
function channelsOf(paths: readonly string[]): AgentShape['channels'] {
  const own = stemsIn(paths, 'channels', '.ts');
  // A file of the owner's for the built-in channel keeps its sorted place, and the channel isn't
  // listed twice.
  const ids = own.includes(BUILT_IN_CHANNEL) ? own : [...own, BUILT_IN_CHANNEL];
  return ids.map((id) => ({ id, route: channelRoute(id), builtIn: id === BUILT_IN_CHANNEL }));
}

/**
 * The names that the entries of a folder stand for. With an extension, those of its files, one level only, as the framework
 * finds them; without, each thing is a file or a folder.
 */
export function stemsIn(paths: readonly string[], dir: string, extension?: string): string[] {
  const rests = paths.flatMap((path) => (path.startsWith(`${dir}/`) ? [path.slice(dir.length + 1)] : []));
  // With .ts, billing/deep.ts fails for its slash and billing/ for its ending. Without an
  // extension only the first segment counts and loses its last ending: refunds.md and
  // refunds/steps.md both give refunds.
  const stems = extension
    ? rests
        .filter((rest) => rest.endsWith(extension) && !rest.includes('/'))
        .map((rest) => rest.slice(0, -extension.length))
    : rests.map((rest) => rest.split('/')[0]!.replace(/\.[^.]*$/, ''));
  // The Set merges such pairs. An entry that is the folder itself, like skills/, leaves an empty
  // stem, which the filter drops.
  return [...new Set(stems)].filter(Boolean).sort();
}

/** Only what makes it useless or unreachable: everything else is an extra. */
function notesOn({
  instructions,
  tools,
  channels,
}: Pick<AgentShape, 'tools' | 'channels'> & Pick<AgentFiles, 'instructions'>): string[] {
  const words = wordCount(instructions);
  // Each check gives its text or false, and the filter at the end keeps the texts in this order.
  // The first two can't both hold, so at most three notes come out.
  return [
    words === 0 &&
      'This agent has no instructions, so it will answer from general knowledge only. That is almost never what a business wants.',
    words > 0 &&
      words < FEW_WORDS &&
      'The instructions are very short. The more specific they are about your business, the better the answers.',
    tools.length === 0 &&
      'It can talk, but it cannot do anything yet — no tools are defined. Tools are what let it look things up or take an action.',
    channels.every(({ builtIn }) => builtIn) &&
      'It is reachable for testing, but not connected to a place your customers already are — no LINE, no email, no website widget yet.',
  ].filter((note) => note !== false);
}
