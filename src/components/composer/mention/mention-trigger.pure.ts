import {
  type Mention,
  textPieces,
  WEB_RUNTIME_MARKER,
  writeMention,
} from '@/common/mentions/mention-tokens.pure';
import { UNSPACED_SIGNS } from '@/common/text/unspaced.pure';
import type { MentionItem } from './mention-filter.pure';

export interface MentionTrigger {
  /** Where the "@" stands. */
  at: number;
  query: string;
}

/** Not inside a word, such as an address. Japanese keyboards write it wide, and right behind what was written before. */
const TYPED_AT = new RegExp(String.raw`(?<![^\s${UNSPACED_SIGNS}])[@＠]([^\s@＠]*)$`, 'u');

/** The "@" that the caret is behind, with what was typed since. */
export function findTrigger(text: string, caret: number): MentionTrigger | null {
  const before = text.slice(0, caret);
  const match = TYPED_AT.exec(before);
  const words = textPieces(before).at(-1);
  // The "@" of a mention that stands there already asks for nothing.
  if (!match || !words || words.mention || match.index < caret - words.text.length) return null;
  return { at: match.index, query: match[1]! };
}

/** Whether the text still has what opened the list; a page may have cleared or changed it since. */
export const isTriggerIn = (text: string, { at, query }: MentionTrigger) =>
  /[@＠]/.test(text.charAt(at)) && text.startsWith(query, at + 1);

/** The icon that later chips show of an item; nothing for what has none of its own. */
export function itemIcon({ type, icon, iconUrl }: MentionItem): string | undefined {
  if (type === 'browser_tab' && iconUrl) return `url:${iconUrl}`;
  return type === 'application' || type === 'executable' || type === 'browser_tab' ? icon : undefined;
}

/** The item as a mention, its icon and what agents can do with it in the value. */
export function mentionOf(item: MentionItem): Mention {
  const icon = itemIcon(item);
  const isRuntime =
    item.isWebRuntimeApp && item.type !== 'browser_tab' && (icon || item.type === 'application');
  const value = [item.value, isRuntime && WEB_RUNTIME_MARKER, icon].filter(Boolean).join('||');
  return { type: item.type, label: item.label, value };
}

/** Puts a mention and a blank in place of the "@" and the query, wherever the caret went since. */
export function insertMention(
  text: string,
  { at, query }: MentionTrigger,
  mention: Mention,
): { text: string; caret: number } {
  const head = `${text.slice(0, at)}${writeMention(mention)} `;
  return { text: head + text.slice(at + 1 + query.length), caret: head.length };
}

/** Puts mentions at the caret, apart from the words around them. */
export function insertMentionsAt(
  text: string,
  caret: number,
  mentions: readonly Mention[],
): { text: string; caret: number } {
  const tokens = mentions.map(writeMention).join(' ');
  const [before, after] = [text.slice(0, caret), text.slice(caret)];
  const lead = before === '' || /[ \n]$/.test(before) ? '' : ' ';
  const trail = after === '' || /^[ \n]/.test(after) ? '' : ' ';
  const head = before + lead + tokens;
  return { text: head + trail + after, caret: head.length };
}
