import type { ContextTag } from '@/common/mentions/context-block.pure';
import { readTime } from '@/common/text/relative-time.pure';

/** One line of a conversation as it happens. A `context` is what the line was about, shown as chips. */
export interface VoiceTranscriptEntry {
  id: string;
  text: string;
  source: 'user' | 'agent' | 'system';
  timestamp: number;
  context?: readonly Pick<ContextTag, 'type' | 'label' | 'value' | 'url' | 'icon'>[];
}

const MOODS =
  'happy|excited|sad|angry|surprised|neutral|curious|concerned|enthusiastic|cheerful|serious|thoughtful|empathetic|' +
  'confident|calm|urgent|playful|warm|professional|friendly';
const MOOD = new RegExp(`\\[(?:${MOODS})\\]\\s*`, 'gi');
const CALL = /\[call\s+\w+\([^\]]*\)\]\s*/g;

/** What an agent said, without its notes on how to say it and on the tools it used. Empty when nothing else was there. */
export const cleanAgentLine = (text: string) => text.replace(MOOD, '').replace(CALL, '').trim();

const REPEAT_MS = 10_000;

/** Tells of each agent line whether it is the one before, sent again. */
export function repeatFilter() {
  let last = { text: '', at: Number.NEGATIVE_INFINITY };
  return (text: string, now: number): boolean => {
    if (text === last.text && now - last.at < REPEAT_MS) return true;
    last = { text, at: now };
    return false;
  };
}

/** Before each line the tasks that were there by then; those that came later follow at the end. */
export function inOrder<T extends { task: { created_at: string } }>(
  lines: readonly VoiceTranscriptEntry[],
  tasks: readonly T[],
): ({ line: VoiceTranscriptEntry } | { made: T })[] {
  const madeAt = ({ task }: T) => readTime(task.created_at);
  const waiting = [...tasks].sort((a, b) => madeAt(a) - madeAt(b));
  const items: ({ line: VoiceTranscriptEntry } | { made: T })[] = [];
  for (const line of lines) {
    while (waiting[0] && madeAt(waiting[0]) <= line.timestamp) {
      items.push({ made: waiting.shift()! });
    }
    items.push({ line });
  }
  return [...items, ...waiting.map((made) => ({ made }))];
}
