import type { RoleReference } from '@/common/agents/agent-config';
import { isRecord } from '@/common/daemon/json.pure';

/**
 * What a step used of the things the owner set up for the agent. The chip beside a step claims where
 * the agent's input came from, and a wrong claim is worse than none: only strong evidence counts.
 */
export interface StepResource {
  kind: 'mcp' | 'skill' | 'reference';
  label: string;
  detail?: string;
}

export interface StepResourceInput {
  /** As the agent tool spells it. */
  tool?: string | null;
  /** The call's arguments. */
  input?: unknown;
  /** What the role that runs was given; `servers` are the names of its MCP servers. */
  context?: {
    skills?: readonly string[];
    references?: readonly RoleReference[];
    servers?: readonly string[];
  };
}

/** How the chip words each kind. */
export const RESOURCE_LABEL: Readonly<Record<StepResource['kind'], string>> = {
  mcp: 'MCP',
  skill: 'Skill',
  reference: 'Reference',
};

/** A skill's folder inside any longer text; its one group is the skill's name. */
const SKILL_FOLDER = /(?:claude|agents)[/\\]skills[/\\]([^\s"'\x60;&|/\\]+)(?:[/\\][^\s"'\x60;&|/\\]+)?/i;
const ENDS_PATH = /[\s"'\x60;&|]/;

/** The most certain answer first: an MCP name states its server, a path only suggests a skill or reference. */
export function classifyStepResource({ tool, input, context }: StepResourceInput): StepResource | null {
  const name = (typeof tool === 'string' ? tool : '').trim();
  const values = topLevelTexts(input);
  return (
    mcpServer(name) ??
    givenServer(name, context?.servers ?? []) ??
    usedSkill(name, values, context?.skills ?? []) ??
    usedReference(values, context?.references ?? [])
  );
}

function mcpServer(tool: string): StepResource | null {
  if (!tool.startsWith('mcp__')) return null;
  const [, server, ...rest] = tool.split('__').filter(Boolean);
  if (!server) return null;
  return resource('mcp', server, inWords(rest.join(' ')));
}

/** Some agent tools only join the two: `linear.create_issue`, `linear_create_issue`. */
function givenServer(tool: string, servers: readonly string[]): StepResource | null {
  const asSpelled = (server: string) => server.replace(/[^\w-]/g, '_');
  const inFront = (server: string) => new RegExp(`^${asSpelled(server)}[._](.+)$`).exec(tool)?.[1];
  const [server, next] = servers.filter(inFront).sort((a, b) => b.length - a.length);
  const isSure = server && (!next || asSpelled(next) !== asSpelled(server));
  return isSure ? resource('mcp', server, inWords(inFront(server) ?? '')) : null;
}

const inWords = (name: string) => name.replace(/[_-]+/g, ' ').trim();

function usedSkill(tool: string, values: readonly string[], enabled: readonly string[]): StepResource | null {
  if (tool === 'Skill' || tool === 'skill') {
    const named = values.find((value) => !value.includes(' ') && value.length < 80);
    if (named) return resource('skill', named.replace(/^skills?\//, ''));
  }
  for (const value of values) {
    const found = skillPath(value);
    if (found) return resource('skill', found.skill, found.path);
  }
  for (const skill of enabled) {
    if (skill.length < 3) continue;
    const value = values.find((candidate) =>
      candidate.toLowerCase().includes(`skills/${skill.toLowerCase()}`),
    );
    if (value) return resource('skill', skill);
  }
  return null;
}

/**
 * The folder is looked for first and what stands before it second: the other way round, a picture that an agent writes
 * into a page would be searched anew from each of its characters.
 */
function skillPath(text: string): { skill: string; path: string } | null {
  const found = SKILL_FOLDER.exec(text);
  if (!found?.[1]) return null;
  let start = found.index;
  while (start > 0 && !ENDS_PATH.test(text.charAt(start - 1))) start--;
  return { skill: found[1], path: text.slice(start, found.index + found[0].length) };
}

function usedReference(values: readonly string[], references: readonly RoleReference[]): StepResource | null {
  for (const reference of references) {
    const target = reference.value.trim();
    if (!target || !values.some((value) => matchesReference(value, reference))) continue;
    const description = reference.description?.trim();
    return description ? resource('reference', description, target) : resource('reference', target);
  }
  return null;
}

/**
 * The resource behind a recorded step: the daemon's own tag, else the same rules over what the step
 * kept. Older steps have no tag. The daemon's notes on an input all begin with `brimlet_`.
 */
export function stepResource(step: { input?: unknown }): StepResource | null {
  const input = isRecord(step.input) ? step.input : {};
  const tag = input.brimlet_resource;
  if (
    isRecord(tag) &&
    typeof tag.kind === 'string' &&
    tag.kind in RESOURCE_LABEL &&
    typeof tag.label === 'string'
  ) {
    const detail = typeof tag.detail === 'string' ? tag.detail : undefined;
    return resource(tag.kind as StepResource['kind'], tag.label, detail);
  }
  const tool = typeof input.brimlet_tool === 'string' ? input.brimlet_tool : undefined;
  return classifyStepResource({ tool, input });
}

/** Whether one argument names that reference, and not merely something that sounds like it. */
function matchesReference(value: string, reference: Pick<RoleReference, 'kind' | 'value'>): boolean {
  const needle = reference.value.trim().toLowerCase();
  const text = value.toLowerCase();
  if (needle.length < 4) return false;
  if (reference.kind === 'url') return needle.includes('://') && text.includes(needle.replace(/\/+$/, ''));
  if (reference.kind === 'doc') {
    for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + 1)) {
      const around = (text[at - 1] ?? '') + (text[at + needle.length] ?? '');
      if (!/[a-z0-9]/.test(around)) return true;
    }
    return false;
  }
  const path = needle.replace(/[/\\]+$/, '');
  if (path === '' || (!/[/\\]/.test(path) && path.length < 6)) return false;
  const at = text.indexOf(path);
  return at >= 0 && /^($|[/\\"' ])/.test(text.slice(at + path.length, at + path.length + 1));
}

/** Shallow on purpose: a match deep inside a request body would be a coincidence. */
function topLevelTexts(input: unknown): string[] {
  if (!isRecord(input)) return [];
  return Object.entries(input)
    .filter(([key]) => !key.startsWith('brimlet_'))
    .flatMap(([, value]) => value)
    .filter((value): value is string => typeof value === 'string')
    .map((value) => value.trim())
    .filter((value) => value !== '');
}

const resource = (kind: StepResource['kind'], label: string, detail?: string): StepResource => ({
  kind,
  label,
  ...(detail && { detail }),
});
