/*
 * Turns an agent's shape into what its owner reads: labels, a headline, summary phrases, a tone,
 * icon keys and first questions. The label functions look up one value or choose between a few
 * words, while agentHeadline, agentSummary and agentTone weigh several fields of the shape
 * together. Summary and tone both go through customerChannels, so a builtIn channel counts neither
 * as a place it answers nor towards 'passed'. No state is kept between calls, and the order of
 * checks and table rows decides which answer wins.
 */
import type {
  AgentApproval,
  AgentMemoryBackend,
  AgentShape,
  AgentShapeConnection,
} from '@/common/apps/agent-shape';
import { plural } from '@/common/text/title-case.pure';

/** What an agent app can do, in short words for its owner. */

const CHANNELS: Readonly<Record<string, string>> = {
  qel: 'Direct testing',
  eve: 'Direct testing',
  line: 'LINE',
  slack: 'Slack',
  discord: 'Discord',
  telegram: 'Telegram',
  whatsapp: 'WhatsApp',
  messenger: 'Facebook Messenger',
  instagram: 'Instagram',
  email: 'Email',
  sms: 'SMS',
  web: 'Website widget',
  widget: 'Website widget',
  voice: 'Phone',
};

/**
 * The lookup ignores case, but an unknown id comes back as it was spelled: "sms" and "SMS" give
 * "SMS", "teams" stays "teams".
 */
export const channelLabel = (id: string): string => {
  const known = id.toLowerCase();
  // Object.hasOwn keeps names that objects inherit, such as "constructor", from passing as a
  // channel.
  return Object.hasOwn(CHANNELS, known) ? CHANNELS[known]! : id;
};

const CONNECTION_KINDS = { mcp: 'MCP server', openapi: 'API', unknown: 'Connection' };
export const connectionKindLabel = (kind: AgentShapeConnection['kind']) => CONNECTION_KINDS[kind];

const CONNECTION_AUTHS = {
  none: 'No sign-in needed',
  static: 'Signed in',
  interactive: 'Needs sign-in',
  'per-caller': 'Signed in per user',
  unknown: 'Sign-in unclear',
};
export const connectionAuthLabel = (auth: AgentShapeConnection['auth']) => CONNECTION_AUTHS[auth];

const APPROVALS = {
  never: 'No approval needed',
  once: 'Approve once per session',
  always: 'Approve every time',
  custom: 'Custom approval rule',
};
/**
 * A missing policy reads differently from 'never': nobody has decided yet, against decided that
 * none is needed.
 */
export const approvalLabel = (policy: AgentApproval | null | undefined) =>
  policy ? APPROVALS[policy] : 'No approval set';

const MEMORY_BACKENDS = {
  db: "This app's own database",
  file: "Qel's built-in file memory",
  custom: 'Custom memory provider',
  unknown: 'Unrecognised provider',
};
export const memoryBackendLabel = (backend: AgentMemoryBackend) => MEMORY_BACKENDS[backend];

/**
 * An empty model name counts as none here, whereas cronLabel replaces just null and undefined.
 */
export const modelLabel = ({ model }: Pick<AgentShape, 'model'>) => model || 'the default model';
export const cronLabel = (cron: string | null | undefined) => cron ?? 'no schedule set';

/**
 * 0 words is no instructions, 1 to 39 barely briefed, 40 to 199 briefed, and 200 or more briefed
 * in detail.
 */
export function briefingLabel(words: number): string {
  if (!words) return 'No instructions';
  if (words < 40) return 'Barely briefed';
  return words < 200 ? 'Briefed' : 'Briefed in detail';
}

/** Where customers reach it; the place to try it out isn't one. */
const customerChannels = ({ channels }: Pick<AgentShape, 'channels'>) =>
  channels.filter(({ builtIn }) => !builtIn);

/**
 * The first check that holds wins, so an agent that isn't set up never shows its purpose, and
 * tools are counted only without one.
 */
export function agentHeadline({ scaffolded, purpose, tools }: AgentShape): string {
  if (!scaffolded) return 'Not set up yet';
  if (purpose) return purpose;
  if (tools.length === 0) return 'Has not been told what it is for.';
  return `Can do ${plural(tools.length, 'thing')}, but has not been told what it is for.`;
}

export function agentSummary(shape: AgentShape): string[] {
  // Taking the last name off leaves the ones before the "and": Slack, sms and teams become "Slack,
  // SMS and teams". A single name stands alone, and with none `last` is undefined, which picks the
  // "Testable here" phrase.
  const names = customerChannels(shape).map(({ id }) => channelLabel(id));
  const last = names.pop();
  const places = names.length > 0 ? `${names.join(', ')} and ${last}` : last;
  const phrases = [
    places ? `Answers on ${places}` : 'Testable here, not connected to customers yet',
    shape.tools.length > 0 && `${plural(shape.tools.length, 'thing')} it can do`,
    shape.skills.length > 0 && plural(shape.skills.length, 'skill'),
  ];
  // An empty list of tools or skills leaves false in its place, which goes out here. The first
  // phrase is a string either way, so the result has one to three entries.
  return phrases.filter((phrase) => phrase !== false);
}

/**
 * Setup is checked before the instructions, so an agent not yet set up is 'idle' and not 'failed'.
 * 'passed' takes both a tool and a customer channel; either one missing gives 'attention'.
 */
export function agentTone(shape: AgentShape): 'idle' | 'failed' | 'attention' | 'passed' {
  if (!shape.scaffolded) return 'idle';
  if (shape.instructionWords === 0) return 'failed';
  return shape.tools.length > 0 && customerChannels(shape).length > 0 ? 'passed' : 'attention';
}

/** `lookupOrder` as "Lookup order". */
export function toolLabel(name: string): string {
  // Splits at separators and where a capital follows a small letter, then lowers all but the first
  // letter: "cancel_order" becomes "Cancel order", "getURL" becomes "Get url". A name made of
  // separators alone trims to nothing and is returned unchanged.
  const words = name
    .replace(/[_-]+/g, ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .trim();
  return words ? words[0]!.toUpperCase() + words.slice(1).toLowerCase() : name;
}

/** The first of these that a tool's name holds says what it deals with. */
const TOOL_SUBJECTS = [
  ['mail', /mail/],
  ['undo', /refund|cancel|return|undo/],
  ['calendar', /calendar|book|schedule|appointment/],
  ['clock', /hour|time|clock/],
  ['package', /order|product|inventory|stock|package|ship/],
  ['card', /pay|invoice|bill|charge|credit/],
  ['user', /customer|contact|user|profile/],
  ['message', /message|sms|chat|notify/],
  ['database', /database|record|data|report|log/],
  ['file', /file|document|upload|export/],
  ['search', /search|lookup|find|query/],
] as const;

/**
 * Derived from the table, so a new row there widens this type as well.
 */
export type ToolIcon = (typeof TOOL_SUBJECTS)[number][0] | 'generic';

/**
 * Rows are tried from the top: "cancel_order" fits both 'undo' and 'package' and gets 'undo'. The
 * patterns also match inside a word, so moving a row can change icons: "update_profile" is 'user'
 * because that row stands above 'file'.
 */
export const toolIconKey = (name: string): ToolIcon =>
  TOOL_SUBJECTS.find(([, words]) => words.test(name.toLowerCase()))?.[0] ?? 'generic';

/**
 * A description of exactly 60 characters is still used; at 61 the tool's name takes its place.
 */
const MAX_QUESTION = 60;
/** Not that of an abbreviation, such as "SMS". */
const SENTENCE_START = /^\p{Lu}(?!\p{Lu})/u;

/** First questions to try it with, one for each thing it can do. */
export function starterPrompts({ scaffolded, tools }: AgentShape): string[] {
  if (!scaffolded) return [];
  // At most three questions, from the first three tools in their given order.
  return tools.slice(0, 3).map(({ name, description }) => {
    const said = description?.trim() ?? '';
    // A description that is missing, blank, too long or broken over lines doesn't fit into one
    // question.
    const short = said && said.length <= MAX_QUESTION && !/[\r\n]/.test(said);
    const text = short
      ? said.replace(SENTENCE_START, (letter) => letter.toLowerCase())
      : toolLabel(name).toLowerCase();
    // One closing full stop gives way to the question mark: "Look up an order." becomes "Can you
    // look up an order?".
    return `Can you ${text.replace(/\.$/, '')}?`;
  });
}
