import type { MessageMention } from '@/common/records/mention';

/**
 * Mentions: references inside a prompt or message to a file, an app, a teammate and the like.
 * While text is edited each is one token, `@[type:label](value)`; this is its only writer and reader.
 */

export const MENTION_TYPES = [
  'agent',
  'cloud_agent',
  'file',
  'uploaded_file',
  'folder',
  'application',
  'browser_tab',
  'skill',
  'executable',
  'connection',
  'connection_data',
  'workflow',
  'quarn_app',
] as const;
export type MentionType = (typeof MENTION_TYPES)[number];

export interface Mention {
  type: MentionType;
  label: string;
  value: string;
}

/** Says in a value that agents can drive the application like a page. */
export const WEB_RUNTIME_MARKER = 'webruntime';

const TOKEN = new RegExp(`@\\[(${MENTION_TYPES.join('|')}):([^\\]]*)\\]\\(((?:[^()]|\\([^)]*\\))*)\\)`, 'g');

/** Writes a token that every reader takes back: brackets that would end it early are written otherwise. */
export function writeMention({ type, label, value }: Mention): string {
  const isClosed = label.includes(']');
  const safeLabel = (isClosed ? label.replaceAll('[', '(').replaceAll(']', ')') : label).replace(
    /\s*\n\s*/g,
    ' ',
  );
  const whole = `@[${type}:${safeLabel}](${value})`;
  const [read] = parseMentions(whole);
  if (read?.value === value) return whole;
  const safeValue = value
    .replace(/%(?=(?:25)*2[89])/g, '%25')
    .replaceAll('(', '%28')
    .replaceAll(')', '%29');
  return `@[${type}:${safeLabel}](${safeValue})`;
}

/** A file may be called "1) Plan.pdf": its path has to come back as it is on the disk. */
const readValue = (written: string) =>
  written.replace(/%((?:25)*)2([89])/g, (_, escapes: string, bracket: string) =>
    escapes ? `%${escapes.slice(2)}2${bracket}` : bracket === '8' ? '(' : ')',
  );

export const parseMentions = (text: string): Mention[] =>
  textPieces(text).flatMap(({ mention }) => mention ?? []);

export type TextPiece = { text: string; mention?: undefined } | { text: string; mention: Mention };

/** The text in its order: words as they are, and tokens, each with the mention it stands for. */
export function textPieces(text: string): TextPiece[] {
  const pieces: TextPiece[] = [];
  let at = 0;
  for (const match of text.matchAll(TOKEN)) {
    const [token, type, label = '', value = ''] = match;
    if (match.index > at) pieces.push({ text: text.slice(at, match.index) });
    pieces.push({ text: token, mention: { type: type as MentionType, label, value: readValue(value) } });
    at = match.index + token.length;
  }
  if (at < text.length) pieces.push({ text: text.slice(at) });
  return pieces;
}

/** The text with each token replaced by what `write` makes of it. */
export function replaceMentions(text: string, write: (mention: Mention) => string): string {
  return text.replace(TOKEN, (_, type: MentionType, label: string, value: string) =>
    write({ type, label, value: readValue(value) }),
  );
}

/** The text as people read it: `@label` in place of each token. */
export const mentionsAsWords = (text: string) =>
  replaceMentions(text, ({ label }) => (label ? `@${label}` : ''));

/** The same as a message that is sent. */
export const stripMentions = (text: string) => mentionsAsWords(text).trim();

/** A mention's value without the icon and markers that only pages need. */
export const mentionValueProper = (value: string) => value.split('||', 1)[0] ?? '';

export const isWebRuntimeMention = (value: string) => value.split('||').slice(1).includes(WEB_RUNTIME_MARKER);

/** The icon a value carries: `url:` and an address, or PNG data in Base64. */
export function mentionIcon(value: string): string | undefined {
  const icon = value
    .split('||')
    .slice(1)
    .filter((segment) => segment !== WEB_RUNTIME_MARKER)
    .join('||');
  return icon === '' ? undefined : icon;
}

// Apps of the project

export interface QuarnAppMention {
  appId: string;
  localPath: string;
  appType: string;
  appFramework: string;
}

export function buildQuarnAppMentionValue(appId: string, localPath = '', type = '', framework = ''): string {
  const segments = [
    ['path:', localPath],
    ['type:', type],
    ['framework:', framework],
  ] as const;
  return appId + segments.map(([name, text]) => (text ? `||${name}${text}` : '')).join('');
}

export function parseQuarnAppMentionValue(value: string): QuarnAppMention | undefined {
  const [id = '', ...segments] = value.split('||');
  const appId = id.trim();
  if (!appId) return undefined;
  const part = (name: string) =>
    segments.find((segment) => segment.startsWith(name))?.slice(name.length) ?? '';
  return {
    appId,
    localPath: part('path:').trim(),
    appType: part('type:'),
    appFramework: part('framework:'),
  };
}

// Sent messages: the text has `@label`, the mentions stand beside it

/** Says which questions a message answers, where no teammate is mentioned who asked them. Nothing of it is shown. */
export const answerMention = (asks: readonly string[]): MessageMention => ({
  type: 'answer',
  label: '',
  value: '',
  asks: [...asks],
});

export type MentionSegment = { kind: 'text'; text: string } | { kind: 'mention'; mention: MessageMention };

/** Cuts a sent text into words and mentions; those that found no place in it come after the message. */
export function splitMentions(
  text: string,
  mentions: readonly MessageMention[],
): { segments: MentionSegment[]; trailing: MessageMention[] } {
  const segments: MentionSegment[] = [];
  const trailing: MessageMention[] = [];
  let cursor = 0;
  for (const mention of mentions) {
    if (mention.type === 'answer') continue;
    const at = mention.label ? text.indexOf(`@${mention.label}`, cursor) : -1;
    if (at < 0) {
      trailing.push(mention);
      continue;
    }
    if (at > cursor) segments.push({ kind: 'text', text: text.slice(cursor, at) });
    segments.push({ kind: 'mention', mention });
    cursor = at + 1 + mention.label.length;
  }
  if (cursor < text.length) segments.push({ kind: 'text', text: text.slice(cursor) });
  return { segments, trailing };
}

/** A sent text as it was written, to be changed and sent again. */
export function unsentText(text: string, mentions: readonly MessageMention[]): string {
  const { segments, trailing } = splitMentions(text, mentions);
  const token = (mention: MessageMention) => writeMention(mention as Mention);
  const written = segments.map((piece) => (piece.kind === 'text' ? piece.text : token(piece.mention)));
  return [written.join(''), ...trailing.map(token)].join(' ').trim();
}

const PICTURE = /\.(png|jpe?g|gif|webp|bmp|svg|heic|avif)$/i;

/** Only an address ends at these signs: a file of this computer may be called "beach #3.jpg". */
export const isImageMention = ({ type, value }: Pick<MessageMention, 'type' | 'value'>) =>
  (type === 'file' || type === 'uploaded_file') &&
  PICTURE.test(isRemoteValue(value) ? value.split(/[?#]/, 1)[0]! : value);

export const isOpenable = (mention: Pick<MessageMention, 'type'>) =>
  ['file', 'uploaded_file', 'folder', 'browser_tab', 'application'].includes(mention.type);

export const isRemoteValue = (value: string) => /^https?:\/\//i.test(value);

export interface AgentCloudIdentity {
  id: string;
  name: string;
  role: string;
  handle?: string;
  imageUrl?: string;
  description?: string;
  provider?: string;
  model?: string;
}

const AGENT_CLOUD_IDENTITY = 'agent_cloud_identity';

/** Takes the cloud agent a message comes from out of its mentions. */
export function agentCloudIdentityFromMentions(
  mentions: readonly MessageMention[] | null | undefined,
  fallbackName?: string | null,
): { identity: AgentCloudIdentity | null; mentions: MessageMention[] } {
  const list = mentions ?? [];
  const own = list.find((mention) => mention.type === AGENT_CLOUD_IDENTITY);
  const others = list.filter((mention) => mention.type !== AGENT_CLOUD_IDENTITY);
  const name = own?.label.trim() || fallbackName?.trim();
  if (!name) return { identity: null, mentions: others };
  const optional = (['handle', 'imageUrl', 'description', 'provider', 'model'] as const).flatMap((key) => {
    const text = own?.[key]?.trim();
    return text ? [[key, text] as const] : [];
  });
  return {
    identity: {
      id: own?.value || 'agent-cloud',
      name,
      role: own?.role?.trim() || 'Employee',
      ...Object.fromEntries(optional),
    },
    mentions: others,
  };
}
