/*
 * Turns JSON blocks in an agent's text into typed cards and asks, and gives back the text without
 * them. A pattern cuts out the blocks, the body is parsed, and readCard or readAsk maps aliases to
 * known kinds and gives undefined when a field that the kind needs is missing. Such a block stays
 * in the result with read as null, so a caller can tell a broken block from none. In readBlocks
 * the cards are stripped before the asks are read. No state is kept between calls: an id comes
 * from the block's own text.
 */
import { firstText, given, isRecord, parseRecord } from '@/common/daemon/json.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import { plainTitle } from '@/common/text/words-only.pure';

/**
 * The blocks agents write into their text: JSON in fences that become cards and questions.
 * This module is the only reader of that format; it finds the blocks, checks and evens out what
 * they say, and takes them out of the text that is shown.
 */

const CARD_KINDS = [
  'file',
  'link',
  'summary',
  'result',
  'error',
  'options',
  'stats',
  'checklist',
  'scope',
  'surface',
  // Brimlet's own warning. Unlike an error it isn't over with the next answer.
  'warning',
] as const;
export type CardKind = (typeof CARD_KINDS)[number];

const CARD_FORMATS = [
  'spreadsheet',
  'document',
  'page',
  'image',
  'video',
  'data',
  'code',
  'folder',
  'other',
] as const;
export type CardFormat = (typeof CARD_FORMATS)[number];

const VERDICTS = ['done', 'partial', 'waiting', 'failed'] as const;
export type CardVerdict = (typeof VERDICTS)[number];

export interface CardChoice {
  value: string;
  label: string;
  note?: string;
}

export interface AgentCard {
  /** The same for the same block text, so that callers can drop repeats. */
  id: string;
  kind: CardKind;
  title: string;
  summary?: string;
  format: CardFormat;
  path?: string;
  url?: string;
  facts?: { label: string; value: string }[];
  points?: string[];
  changes?: string[];
  /**
   * A result can't do without it, but other kinds may carry one too. Only the pair of kind result
   * and verdict waiting is dropped by dropAnsweredWaits.
   */
  verdict?: CardVerdict;
  message?: string;
  action?: { label: string; url?: string; command?: string };
  choices?: CardChoice[];
  /**
   * True only when the JSON holds the literal true; the text "true" counts as false.
   */
  multiple: boolean;
  items?: { label: string; done: boolean }[];
  doneWhen?: string[];
  outOfScope?: string[];
  images?: string[];
  surface?: string;
  appId?: string;
}

const ASK_KINDS = [
  'secret',
  'question',
  'choice',
  'confirm',
  'create_app',
  'command',
  'open_file',
  'open_folder',
  'open_url',
  'pick_file',
  'pick_folder',
] as const;
export type AskKind = (typeof ASK_KINDS)[number];
type AskTarget = 'local' | 'preview' | 'production';

export interface AgentAsk {
  id: string;
  kind: AskKind;
  title?: string;
  why?: string;
  key?: string;
  docsUrl?: string;
  command?: string;
  cwd?: string;
  path?: string;
  url?: string;
  actionLabel?: string;
  appType?: string;
  appFramework?: string;
  appName?: string;
  targets?: AskTarget[];
  choices?: { value: string; label: string }[];
  multiple: boolean;
}

/** The suffixes after the product word in a fence's tag. */
const FENCE_TAGS = {
  card: ['card', 'file', 'link', 'summary', 'result', 'error', 'options', 'stats', 'checklist', 'scope'],
  ask: ['ask'],
} as const;

/**
 * Counted after repeats are gone, so 13 different images lose the last one, while 13 equal ones
 * become a single image.
 */
const MAX_CARD_IMAGES = 12;

type Json = Record<string, unknown>;

// Agents misspell the product's word in one way often enough to be understood.
const fence = (tags: readonly string[]) =>
  new RegExp(`\`\`\`[ \\t]*bri(?:m)?let[-_](?:${tags.join('|')})[ \\t]*\\r?\\n([\\s\\S]*?)\`\`\``, 'gi');
/**
 * Looks for the word alone, which is cheaper than the patterns. It also decides how cards are
 * read: once the word occurs, bare lines are left as plain text.
 */
const hasFences = (text: string) => text.includes('brimlet') || text.includes('brilet');
/**
 * Matches a line that is nothing but one braced text. The constant can be shared in spite of its g
 * flag, because matchAll works on a copy and replace starts from the beginning; calling test or
 * exec on it would carry lastIndex over to the next text.
 */
const BARE_LINE = /^[ \t]*(\{.*?\})[ \t]*\r?$/gm;

interface Block {
  /** The text as it stands, fence included. */
  whole: string;
  body: string;
}

const blocks = (text: string, pattern: RegExp): Block[] =>
  Array.from(text.matchAll(pattern), (match) => ({ whole: match[0], body: match[1] ?? '' }));

/** The body of every card block, in text order: what other readers of requests look at. */
export const cardBodies = (text: string) => blocks(text, fence(FENCE_TAGS.card)).map((block) => block.body);
/** The body of every ask block, in text order. */
export const askBodies = (text: string) => blocks(text, fence(FENCE_TAGS.ask)).map((block) => block.body);

/** A block as it stands in a text; nothing was read from one that makes no sense. */
interface ReadBlock<T> {
  /**
   * Kept also when nothing could be read, so that a caller can still tell people about the broken
   * block.
   */
  body: string;
  read: T | null;
}

/** Everything that stands in blocks, and the text without them. Questions are looked for behind the cards. */
export function readBlocks(text: string): {
  cards: ReadBlock<AgentCard>[];
  asks: ReadBlock<AgentAsk>[];
  rest: string;
} {
  // The order matters: asks are looked for in what is left, so an ask fence quoted inside a card's
  // block is gone before readAsks runs.
  const withoutCards = stripAgentCards(text);
  return { cards: readCards(text), asks: readAsks(withoutCards), rest: stripAgentAsks(withoutCards) };
}

function readCards(text: string): ReadBlock<AgentCard>[] {
  // Fences win over bare lines. Without fences, a line counts only if isCardLine knows its kind,
  // so other JSON in the text isn't taken for a card.
  const found = hasFences(text)
    ? blocks(text, fence(FENCE_TAGS.card))
    : blocks(text, BARE_LINE).filter((block) => isCardLine(block.body));
  return found.map(({ whole, body }) => {
    const fields = parseRecord(body);
    const card = fields && readCard(fields);
    // The hash covers the whole match, fence included, so the same JSON under another tag gets
    // another id.
    return { body, read: card ? { id: `card_${blockHash(whole)}`, ...card } : null };
  });
}

function readAsks(text: string): ReadBlock<AgentAsk>[] {
  // Unlike cards, asks have no bare-line form: without a fence there is nothing to read.
  if (!hasFences(text)) return [];
  return blocks(text, fence(FENCE_TAGS.ask)).map(({ whole, body }) => {
    const fields = parseRecord(body);
    const ask = fields && readAsk(fields);
    return { body, read: ask ? { id: `ask_${blockHash(whole)}`, ...ask } : null };
  });
}

export const parseAgentCards = (text: string | null | undefined): AgentCard[] =>
  readCards(text ?? '').flatMap(({ read }) => read ?? []);

/** The text without its card blocks, also those that were no valid card. */
export function stripAgentCards(text: string | null | undefined): string {
  if (!text) return '';
  // Must pick the same blocks as readCards, or a card would show up twice, as a card and as raw
  // JSON. Taking a bare line out leaves its line break behind, which tidy then evens out.
  return tidy(
    hasFences(text)
      ? text.replace(fence(FENCE_TAGS.card), '')
      : text.replace(BARE_LINE, (line, body: string) => (isCardLine(body) ? '' : line)),
  );
}

export const parseAgentAsks = (text: string | null | undefined): AgentAsk[] =>
  readAsks(text ?? '').flatMap(({ read }) => read ?? []);

export function stripAgentAsks(text: string | null | undefined): string {
  if (!text) return '';
  // A text without fences comes back as it is, not even trimmed, whereas stripAgentCards tidies in
  // both cases.
  return hasFences(text) ? tidy(text.replace(fence(FENCE_TAGS.ask), '')) : text;
}

/** Drops "waiting on you" cards once nothing waits any more. */
export function dropAnsweredWaits(
  cards: AgentCard[],
  states: readonly { approvalState?: string | null; status?: string | null }[],
): AgentCard[] {
  // One open state is enough to keep all cards. An empty list says nothing about whether somebody
  // waits, so it keeps them too.
  const waiting = states.some((state) => state.approvalState === 'awaiting' || state.status === 'ready');
  if (states.length === 0 || waiting) return cards;
  return cards.filter((card) => !(card.kind === 'result' && card.verdict === 'waiting'));
}

const FORMAT_LABELS: Record<CardFormat, string> = {
  spreadsheet: 'Spreadsheet',
  document: 'Document',
  page: 'Web page',
  image: 'Image',
  video: 'Video',
  data: 'Data file',
  code: 'Code',
  folder: 'Folder',
  other: 'File',
};
export const formatLabel = (format: CardFormat) => FORMAT_LABELS[format];

export function askTitle(ask: Pick<AgentAsk, 'kind' | 'title' | 'key' | 'path'>): string {
  if (ask.title) return ask.title;
  // There is no default on purpose of the types: with strict checks, a new AskKind without a case
  // here fails to compile, since the function must return a string.
  switch (ask.kind) {
    case 'secret':
      return `Your agent needs ${ask.key ?? 'a key'}`;
    case 'question':
      return 'Your agent has a question';
    case 'choice':
      return 'Your agent needs you to choose';
    case 'confirm':
      return 'Your agent needs your go-ahead';
    case 'create_app':
      return 'Add an app to this project';
    case 'command':
      return 'Your agent wants to run a command';
    case 'open_file':
      return ask.path ? `Open ${fileNameOf(ask.path)}` : 'Open a file';
    case 'open_folder':
      return 'Open your project folder';
    case 'open_url':
      return 'Open this page';
    case 'pick_file':
      return 'Your agent needs a file';
    case 'pick_folder':
      return 'Your agent needs a folder';
  }
}

/** Its title, and what it says beside that. A title that is only how the text begins, cut or not, is said once and whole. */
export function askWords(ask: AgentAsk): { title: string; text?: string } {
  const title = askTitle(ask);
  const [line = '', ...rest] = (ask.why ?? '').trim().split('\n');
  const first = plainTitle(line);
  // Titles from readAsk went through plainTitle, so the first line is compared in the same form.
  // "When do you ope…" loses its last character and is the start of "When do you open on
  // Sundays?", so the full line becomes the title. "Delete" above "Delete the old prices?" has no
  // ellipsis and isn't equal, so both are kept.
  const isBeginning = title === first || (title.endsWith('…') && first.startsWith(title.slice(0, -1)));
  return isBeginning ? { title: first, text: rest.join('\n').trim() || undefined } : { title, text: ask.why };
}

const ACTIONABLE: ReadonlySet<AskKind> = new Set([
  'command',
  'open_file',
  'open_folder',
  'open_url',
  'pick_file',
  'pick_folder',
]);
/** Whether answering the ask means doing something on this computer. */
export const isActionableAsk = (kind: AskKind) => ACTIONABLE.has(kind);

// Reading one block

const CARD_KIND_OF = new Map<string, CardKind>([
  ...CARD_KINDS.map((kind) => [kind, kind] as const),
  ['artifact', 'file'],
  ['choice', 'options'],
  ['tab', 'surface'],
  ['open_tab', 'surface'],
]);

function readCard(json: Json): Omit<AgentCard, 'id'> | undefined {
  // The kind comes from the JSON and not from the fence's suffix, so a file fence may hold a
  // result. Case and hyphens don't matter: "Open-Tab" becomes open_tab and then surface. As the
  // lookup is a Map, a word such as "constructor" finds nothing.
  const kind = CARD_KIND_OF.get(word(json.kind));
  const title = firstText(json.title, json.name);
  if (!kind || !title) return undefined;

  const path = firstText(json.path, json.file);
  const url = firstText(json.url, json.href);
  // An unknown verdict becomes undefined, which costs a result its card in the check at the end
  // but does no harm to other kinds.
  const verdict = VERDICTS.find((known) => known === firstText(json.verdict)?.toLowerCase());
  // An action without a label is left out as a whole, even if it has a url or a command.
  const actionLabel = isRecord(json.action) ? firstText(json.action.label) : undefined;
  const card = given<Omit<AgentCard, 'id'>>({
    kind,
    title,
    summary: firstText(json.summary, json.description, json.why),
    format: cardFormat(firstText(json.format), path, url),
    path,
    url,
    facts: listOf(json.facts, (fact) => {
      // A fact needs both parts as text. With a value of 3 as a number it is dropped, and a stats
      // card left without facts is dropped with it.
      const label = firstText(fact.label, fact.name, fact.key);
      const value = firstText(fact.value);
      return label && value ? { label, value } : undefined;
    }),
    points: texts(json.points ?? json.bullets),
    changes: texts(json.changes),
    verdict,
    message: firstText(json.message, json.detail),
    action:
      actionLabel && isRecord(json.action)
        ? given({
            label: actionLabel,
            url: firstText(json.action.url),
            command: firstText(json.action.command),
          })
        : undefined,
    choices: readCardChoices(json.choices ?? json.options),
    multiple: json.multiple === true,
    items: listOf(json.items, (item) => {
      const label = firstText(item.label, item.title);
      return label ? { label, done: item.done === true } : undefined;
    }),
    doneWhen: texts(json.doneWhen ?? json.done_when),
    outOfScope: texts(json.outOfScope ?? json.out_of_scope),
    images: unique(texts(json.images ?? json.screenshots))?.slice(0, MAX_CARD_IMAGES),
    surface: firstText(json.surface, json.tab),
    appId: firstText(json.appId, json.app_id),
  });
  // What a kind can't be shown without. Kinds that aren't listed, summary and surface, get by with
  // their title. A plain truth test is enough because texts and listOf give undefined instead of
  // an empty list.
  const needs: Partial<Record<CardKind, unknown>> = {
    file: card.path,
    link: card.url,
    result: card.verdict,
    error: card.message,
    warning: card.message,
    options: card.choices,
    stats: card.facts,
    checklist: card.items,
    scope: card.doneWhen,
  };
  return kind in needs && !needs[kind] ? undefined : card;
}

/** A choice in plain words stands for itself. */
function readCardChoices(value: unknown): AgentCard['choices'] {
  // Wraps a plain entry so that one reader serves both forms: "Red" becomes { value: "Red" } and
  // ends with "Red" as value and label. A wrapped number has no text and is dropped.
  const choices = Array.isArray(value)
    ? value.map((entry) => (isRecord(entry) ? entry : { value: entry }))
    : [];
  return listOf(choices, (choice) => {
    const chosen = firstText(choice.value, choice.id);
    return chosen
      ? given({
          value: chosen,
          label: firstText(choice.label, choice.title) ?? chosen,
          note: firstText(choice.note),
        })
      : undefined;
  });
}

const FORMAT_OF_EXTENSION = new Map<string, CardFormat>(
  (
    [
      ['spreadsheet', 'xlsx xls csv tsv'],
      ['document', 'md txt pdf docx rtf'],
      ['page', 'html htm'],
      ['image', 'png jpg jpeg gif svg webp'],
      ['video', 'mp4 mov webm'],
      ['data', 'json yaml yml xml'],
      ['code', 'ts tsx js jsx py sql sh'],
    ] as const
  ).flatMap(([format, extensions]) => extensions.split(' ').map((extension) => [extension, format] as const)),
);

function cardFormat(word?: string, path?: string, url?: string): CardFormat {
  // A known format that the agent names beats any guess. After that a url beats the path, so a
  // card with a url and a path to a png counts as a page.
  const named = CARD_FORMATS.find((format) => format === word?.toLowerCase());
  if (named) return named;
  if (url) return 'page';
  if (!path) return 'other';
  if (path.endsWith('/')) return 'folder';
  // "out/report.CSV" gives csv and so spreadsheet. A path without a dot is looked up whole, and
  // what the map doesn't hold becomes other.
  return FORMAT_OF_EXTENSION.get(path.toLowerCase().split('.').pop() ?? '') ?? 'other';
}

const ASK_KIND_OF = new Map<string, AskKind>([
  ...ASK_KINDS.map((kind) => [kind, kind] as const),
  ['secret_key_request', 'secret'],
  ['secret_request', 'secret'],
  ['secret_key', 'secret'],
  // As the requests are called that agents file in another way.
  ['confirmation', 'confirm'],
  ['approval', 'confirm'],
  ['input', 'question'],
  ['information', 'question'],
]);

function readAsk(json: Json): Omit<AgentAsk, 'id'> | undefined {
  // The field kind goes first because type may name the app type instead, as in a create_app ask.
  // If kind is absent, type is read as the kind.
  const kind = ASK_KIND_OF.get(word(json.kind ?? json.type));
  if (!kind) return undefined;
  // Used twice: as the ask's own url, and as its docsUrl when the agent gave none.
  const url = firstText(json.url);
  const app = readAppType(json);
  const title = firstText(json.title, json.question);
  const ask = given<Omit<AgentAsk, 'id'>>({
    kind,
    title: title && plainTitle(title),
    why: firstText(json.why, json.reason, json.message),
    key: firstText(json.key),
    docsUrl: firstText(json.docsUrl, json.docs_url) ?? url,
    command: firstText(json.command),
    cwd: firstText(json.cwd),
    path: firstText(json.path, json.file),
    url,
    actionLabel: firstText(json.actionLabel, json.action_label),
    appType: app?.type,
    appFramework: app?.framework,
    appName: firstText(json.appName, json.app_name, json.name),
    targets: readTargets(json.targets),
    choices: readAskChoices(json.choices ?? json.options),
    multiple: json.multiple === true,
  });
  // Same rule as for cards. A question, a confirm, an open_folder and both pick kinds need no
  // field here, since askTitle has words for them.
  const needs: Partial<Record<AskKind, unknown>> = {
    secret: ask.key,
    choice: ask.choices,
    command: ask.command,
    open_file: ask.path,
    open_url: ask.url,
    create_app: ask.appType,
  };
  return kind in needs && !needs[kind] ? undefined : ask;
}

/** Names under which agents ask for an API, with the framework each means. */
const API_STACKS = new Map([
  ['api', 'hono'],
  ['api-hono', 'hono'],
  ['api-python', 'fastapi'],
  ['python', 'fastapi'],
]);

function readAppType(json: Json): { type: string; framework?: string } | undefined {
  // "Python_App" becomes python-app, then python below, which API_STACKS turns into type api with
  // framework fastapi.
  const written = firstText(json.appType, json.app_type, json.type)
    ?.toLowerCase()
    .replace(/[_\s]+/g, '-');
  if (!written) return undefined;
  // Keeps what was written if cutting the ending would leave nothing, as with "-app".
  const named = written.replace(/-app$/, '') || written;
  return {
    type: API_STACKS.has(named) ? 'api' : named,
    framework: firstText(json.framework)?.toLowerCase() ?? API_STACKS.get(named),
  };
}

function readTargets(value: unknown): AskTarget[] | undefined {
  const known = texts(value)
    ?.map((target) => target.toLowerCase())
    .map((target) => (target === 'prod' ? 'production' : target))
    .filter((target): target is AskTarget => ['local', 'preview', 'production'].includes(target));
  // Repeats are removed last, after prod was renamed: "prod", "Production" and "staging" end as
  // production alone. If no known target is left, unique gives undefined.
  return unique(known);
}

function readAskChoices(value: unknown): { value: string; label: string }[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const choices = value.flatMap((entry) => {
    // A label alone is enough, and then serves as the value as well. Card choices fall back to an
    // id instead.
    const chosen = isRecord(entry) ? firstText(entry.value, entry.label) : firstText(entry);
    return chosen ? [{ value: chosen, label: (isRecord(entry) && firstText(entry.label)) || chosen }] : [];
  });
  return choices.length ? choices : undefined;
}

// Small tools

function isCardLine(line: string): boolean {
  // The text search spares most lines the parsing. The kind must be spelled exactly as in
  // CARD_KINDS, without aliases. A line that passes but lacks a needed field is still hidden,
  // although it gives no card.
  return line.includes('"kind"') && CARD_KINDS.some((kind) => kind === parseRecord(line)?.kind);
}

/**
 * Gives an empty text for a missing value, which neither kind map holds, so the lookup fails as it
 * does for an unknown word.
 */
const word = (value: unknown) => firstText(value)?.toLowerCase().replaceAll('-', '_') ?? '';

function texts(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const kept = value.flatMap((entry) => firstText(entry) ?? []);
  return kept.length ? kept : undefined;
}

function listOf<T>(value: unknown, read: (entry: Json) => T | undefined): T[] | undefined {
  if (!Array.isArray(value)) return undefined;
  // Entries that aren't records are skipped, as are those for which read gives undefined; one bad
  // entry doesn't spoil the list.
  const kept = value.filter(isRecord).flatMap((entry) => read(entry) ?? []);
  return kept.length ? kept : undefined;
}

function unique<T>(list: T[] | undefined): T[] | undefined {
  return list?.length ? [...new Set(list)] : undefined;
}

const tidy = (text: string) => text.replace(/\n{3,}/g, '\n\n').trim();

function blockHash(text: string): string {
  let hash = 5381;
  // Math.imul and the | 0 keep the value within 32 bits at any length. For "a" it is 5381 * 33 +
  // 97 = 177670, written 3t3a in base 36.
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) + text.charCodeAt(i)) | 0;
  // The shift makes the number unsigned, so that no minus sign gets into the id.
  return (hash >>> 0).toString(36);
}
