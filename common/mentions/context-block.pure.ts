import { inOneLine } from '@/common/text/text-clamp.pure';
import {
  buildQuarnAppMentionValue,
  isWebRuntimeMention,
  MENTION_TYPES,
  type Mention,
  type MentionType,
  mentionIcon,
  mentionValueProper,
  parseMentions,
  parseQuarnAppMentionValue,
  replaceMentions,
  stripMentions,
  writeMention,
} from './mention-tokens.pure';

/**
 * What the user pointed at, as agents read it: a `<system_context>` block ahead of the user's words,
 * and an element in place of each mention inside them.
 */

/** One item of context, shown as a chip beside the text field. */
export interface ContextTag {
  type: ContextTagType;
  label: string;
  value: string;
  /** Only an http or https address. */
  url?: string;
  /** Pictures for the chip; they never reach the prompt. */
  icon?: string;
  thumbnail?: string;
}

export const CONTEXT_ELEMENTS = {
  folder: 'target_folder',
  main_directory: 'main_directory',
  screen: 'active_screen',
  window: 'active_window',
  application: 'active_app',
  executable: 'executable_tool',
  browser_tab: 'browser_tab',
  skill: 'agent_skill',
} as const;
export type ContextTagType = keyof typeof CONTEXT_ELEMENTS;

/** The element of a mention type. Stored prompts hold these names, so they never change. */
const mentionElement = (type: MentionType) => `mention_${type}` as const;

const escapeText = (text: string) =>
  inOneLine(text).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

const escapeXml = (text: string) => escapeText(text).replaceAll('"', '&quot;');

const unescapeXml = (text: string) =>
  text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&quot;', '"').replaceAll('&amp;', '&');

const OPEN = '<system_context>';
const CLOSE = '</system_context>';

/** The block of the tags, ended by a line feed; empty when no tag belongs into it. */
export function contextBlock(tags: readonly Pick<ContextTag, 'type' | 'label' | 'value' | 'url'>[]): string {
  const lines = tags
    .filter((tag) => Object.hasOwn(CONTEXT_ELEMENTS, tag.type))
    .map((tag) => {
      const element = CONTEXT_ELEMENTS[tag.type];
      const url = tag.url ? ` url="${escapeXml(tag.url)}"` : '';
      return `  <${element} label="${escapeXml(tag.label)}"${url}>${escapeText(tag.value)}</${element}>`;
    });
  return lines.length > 0 ? `${[OPEN, ...lines, CLOSE].join('\n')}\n` : '';
}

/** The prompt to send: the tags' block, then the text with its mentions spelled out. */
export const formatTagsForPrompt = (tags: readonly ContextTag[], text: string) =>
  contextBlock(tags) + replaceMentions(text, writeElement);

function writeElement(mention: Mention): string {
  const element = mentionElement(mention.type);
  const child = (name: string, text: string) => `<${name}>${escapeText(text)}</${name}>`;
  const name = child('name', mention.label);
  switch (mention.type) {
    case 'quarn_app': {
      const app = parseQuarnAppMentionValue(mention.value);
      const path = app?.localPath ? child('path', app.localPath) : '';
      return `<${element}>${name}${app ? child('app_id', app.appId) + path : ''}</${element}>`;
    }
    case 'application': {
      const automatable = isWebRuntimeMention(mention.value) ? ' automatable="true"' : '';
      return `<${element}${automatable}>${name}${child('value', mentionValueProper(mention.value))}</${element}>`;
    }
    case 'executable':
    case 'browser_tab':
      return `<${element}>${name}${child('value', mentionValueProper(mention.value))}</${element}>`;
    default:
      return `<${element}>${name}${child('value', mention.value)}</${element}>`;
  }
}

export interface ParsedContext {
  tags: Pick<ContextTag, 'type' | 'label' | 'value' | 'url'>[];
  userText: string;
}

const elementNames = Object.values(CONTEXT_ELEMENTS).join('|');
const ELEMENT = new RegExp(
  `<(${elementNames})(?:\\s+label="([^"]*)")?(?:\\s+url="([^"]*)")?>([^<]*)</\\1>`,
  'g',
);
/** How prompts of early versions named an item: one line each. */
const OLD_LINE = new RegExp(`^\\[(${elementNames})\\] (.+)$`, 'gm');

const typeOfElement = new Map(
  Object.entries(CONTEXT_ELEMENTS).map(([type, element]) => [element as string, type as ContextTagType]),
);

/** How the voice assistant marks what it was asked for. */
const SPOKEN = /^\[voice_agent\] (?:\[directory: [^\]]*\] )?/;

/** Reads a stored prompt back into its tags and the user's own words. */
export function parseSystemContext(prompt: string): ParsedContext {
  const text = prompt.replace(SPOKEN, '');
  const start = text.indexOf(OPEN);
  const end = start < 0 ? -1 : text.indexOf(CLOSE, start);
  if (end >= 0) {
    const after = text.slice(end + CLOSE.length).trimStart();
    const tags = Array.from(
      text.slice(start + OPEN.length, end).matchAll(ELEMENT),
      ([, element = '', label = '', url = '', content = '']) => {
        const value = unescapeXml(content.trim());
        return {
          type: typeOfElement.get(element) as ContextTagType,
          label: unescapeXml(label) || value,
          value,
          ...(url ? { url: unescapeXml(url) } : {}),
        };
      },
    );
    return { tags, userText: (text.slice(0, start) + after).trim() };
  }

  const tags = Array.from(text.matchAll(OLD_LINE), ([, element = '', item = '']) => ({
    type: typeOfElement.get(element) as ContextTagType,
    label: item,
    value: item,
  }));
  return tags.length > 0 ? { tags, userText: text.replace(OLD_LINE, '').trim() } : { tags, userText: text };
}

const MENTION_ELEMENT = new RegExp(
  `<mention_(${MENTION_TYPES.join('|')})(?: automatable="true")?><name>([^<]*)</name>` +
    '(?:<value>([^<]*)</value>|<app_id>([^<]*)</app_id>(?:<path>([^<]*)</path>)?)?</mention_\\1>',
  'g',
);

/** The user's words of a stored prompt as they stood in the text field: each mention is a token again. */
export const readMentionElements = (text: string) =>
  text.replace(MENTION_ELEMENT, (_, type: MentionType, name: string, value = '', appId = '', path = '') =>
    writeMention({
      type,
      label: unescapeXml(name),
      value: appId ? buildQuarnAppMentionValue(unescapeXml(appId), unescapeXml(path)) : unescapeXml(value),
    }),
  );

/** What a stored prompt asks for, in plain words. */
export const wordsOfPrompt = (prompt: string) =>
  stripMentions(readMentionElements(parseSystemContext(prompt).userText));

/** The icons that the mentions of a text carry, by label; nothing when there are none. */
export function mentionIcons(text: string): Record<string, string> | undefined {
  const found = parseMentions(text).flatMap((mention) => {
    const icon =
      ['application', 'executable', 'browser_tab'].includes(mention.type) && mentionIcon(mention.value);
    return icon ? [[mention.label, icon] as const] : [];
  });
  return found.length > 0 ? Object.fromEntries(found) : undefined;
}

export interface ContextMetadata {
  source: string;
  context_tags: ParsedContext['tags'];
}

/** What a task's record keeps of its context; nothing when there is none. */
export function tagsToMetadata(
  tags: readonly ContextTag[],
  source = 'composer',
): ContextMetadata | undefined {
  if (tags.length === 0) return undefined;
  return {
    source,
    context_tags: tags.map(({ type, label, value, url }) => ({
      type,
      label,
      value,
      ...(url ? { url } : {}),
    })),
  };
}
