import { beginningOf, inOneLine } from '@/common/text/text-clamp.pure';
import { mentionValueProper } from './mention-tokens.pure';

/** The longest note on an attached file that reaches a prompt, in characters. */
export const MAX_MENTION_NOTE = 500;

/** What is attached, with the word that says what it is when it is no plain file. */
const KIND_WORDS = new Map([
  ['file', ''],
  ['uploaded_file', ''],
  ['image', ' (image)'],
  ['folder', ' (folder)'],
  ['browser_tab', ' (open browser tab)'],
]);

/** One line for each attached thing that an agent can open, in the order given. */
export function fileMentionLines(mentions: unknown): string[] {
  if (!Array.isArray(mentions)) return [];
  return mentions.flatMap((mention: { type?: unknown; value?: unknown; note?: unknown } | null) => {
    const kind = typeof mention?.type === 'string' ? KIND_WORDS.get(mention.type) : undefined;
    const whole = typeof mention?.value === 'string' ? inOneLine(mention.value) : '';
    // Only a tab brings its icon along; a path is a path to its end.
    const value = mention?.type === 'browser_tab' ? mentionValueProper(whole) : whole;
    if (kind === undefined || value === '') return [];
    const note =
      typeof mention?.note === 'string'
        ? beginningOf(mention.note.replace(/\s+/g, ' ').trim(), MAX_MENTION_NOTE)
        : '';
    return [`- ${value}${kind}${note ? ` — ${note}` : ''}`];
  });
}

/** The prompt with what the sender attached; unchanged when nothing usable is. */
export function appendFileMentions(prompt: string, mentions: unknown): string {
  const lines = fileMentionLines(mentions);
  if (lines.length === 0) return prompt;
  return [
    prompt,
    '',
    'Attached by the sender (open and read these):',
    ...lines,
    '',
    'Only you receive these paths. A task you file from this message inherits none of them,',
    'and the teammate who gets the work cannot see this conversation.',
    'So attach every path the work depends on to the task, and to every step that depends on it,',
    'with --ref <path> and --ref-note "<what it is for>" of the brimlet command,',
    'using the exact paths listed above.',
  ].join('\n');
}
