import { type Mention, WEB_RUNTIME_MARKER, writeMention } from '@/common/mentions/mention-tokens.pure';
import type { MentionItem } from './mention-filter.pure';

export interface MentionTrigger {
  /** Where the "@" stands. */
  at: number;
  query: string;
}

/** The "@" that the caret is behind, with what was typed since; none inside a word, such as an address. */
export function findTrigger(text: string, caret: number): MentionTrigger | null {
  for (let at = caret - 1; at >= 0; at--) {
    const character = text[at]!;
    if (/\s/.test(character)) return null;
    if (character !== '@') continue;
    const isFree = at === 0 || /\s/.test(text[at - 1]!);
    return isFree ? { at, query: text.slice(at + 1, caret) } : null;
  }
  return null;
}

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

/** Puts a mention and a blank in place of everything from the "@" to the caret. */
export function insertMention(
  text: string,
  { at }: Pick<MentionTrigger, 'at'>,
  caret: number,
  mention: Mention,
): { text: string; caret: number } {
  const head = `${text.slice(0, at)}${writeMention(mention)} `;
  return { text: head + text.slice(caret), caret: head.length };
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
