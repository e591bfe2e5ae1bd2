/*
 * Turns a closing message into a lead, bullets and paragraphs, and finds that message among what a
 * subtask left. `summaryProse` cuts the text at code fences, then at blank lines, and `readBlock`
 * adds each block to the one shared `prose` object, so the blocks must be read in order.
 * `asWritten` stays set once any piece would lose its form or place. `subtaskCompletionSummary`
 * chooses the text and names a note that repeats it.
 */
import { firstText } from '@/common/daemon/json.pure';
import { isFinished } from '@/common/tasks/task-status.pure';
import { splitAtFences } from '@/common/text/fences.pure';
import { plainNumbers } from '@/common/text/list-numbers.pure';
import { readTime } from '@/common/text/relative-time.pure';

export interface SummaryProse {
  lead: string | null;
  bullets: string[];
  paragraphs: string[];
  /** Taken apart, all of it makes no sense: it has headings, tables, code, dates, or lists between its paragraphs. */
  asWritten?: true;
}

/**
 * The space at the end is required: "1. Done" is a bullet, "1.5 seconds" and "---" are not.
 */
const BULLET = /^(?:[-*•]|\d+[.)])\s+/;
const HEADING = /^(?:#{1,6}\s|[-*_]{3,}$)/;
const ROW = /^[|>]/;

/** A closing message as a card shows it: its first sentence, what was done, and the rest. */
export function summaryProse(text: string): SummaryProse {
  const prose: SummaryProse = { lead: null, bullets: [], paragraphs: [] };
  const written = plainNumbers(text.trim());
  if (written !== text.trim()) prose.asWritten = true;
  for (const { code, text: piece } of splitAtFences(written)) {
    if (code) {
      prose.paragraphs.push(piece);
      prose.asWritten = true;
    } else for (const block of piece.split(/\n[ \t]*(?:\r?\n[ \t]*)+/)) readBlock(block, prose);
  }
  return prose;
}

function readBlock(block: string, prose: SummaryProse): void {
  const { bullets, paragraphs } = prose;
  let said = '';
  const tell = () => {
    // Text becomes the lead only while there is neither a lead nor a bullet; after "- a", a
    // closing line goes to the paragraphs.
    if (said && prose.lead === null && bullets.length === 0) prose.lead = said;
    else if (said) paragraphs.push(said);
    said = '';
  };
  // Starts anew with each block, so an indented line continues a bullet only without a blank line
  // between them: "- a" and "  b" give "a b".
  let isList = false;
  for (const written of block.split('\n')) {
    const line = written.trim();
    if (BULLET.test(line)) {
      tell();
      // The lead isn't among the paragraphs, so lead, bullets, rest keeps its order; a bullet
      // after a paragraph would not.
      if (paragraphs.length > 0) prose.asWritten = true;
      bullets.push(line.replace(BULLET, ''));
      isList = true;
    } else if (HEADING.test(line) || ROW.test(line)) {
      tell();
      if (ROW.test(line)) paragraphs.push(line);
      prose.asWritten = true;
      isList = false;
    } else if (isList && /^\s/.test(written)) {
      bullets.push(`${bullets.pop()} ${line}`);
    } else if (line) {
      // Dates have lines of their own.
      said += said ? (/^\d+\\/.test(line) ? '\n' : ' ') + line : line;
      isList = false;
    }
  }
  tell();
}

export const SHOWN_BULLETS = 4;

/** Whether a card shows only the beginning until it is asked for all. */
export const isLongSummary = ({ lead, bullets, paragraphs }: SummaryProse) =>
  (lead !== null || bullets.length > 0) &&
  (bullets.length > SHOWN_BULLETS ||
    paragraphs.length > 1 ||
    (lead ?? '').length + paragraphs.join('').length > 420);

/** What a finished subtask left to be read. */
export interface SummarySources {
  status: string;
  resultSummary?: string | null;
  artifacts?: readonly {
    kind: string;
    data?: Record<string, unknown> | null;
    promoted_note?: string | null;
    created_at?: string | null;
  }[];
  notes?: readonly { id: string; text: string; at: string }[];
}

const textOf = (...values: unknown[]) => firstText(...values) ?? null;

/**
 * Sorts a copy, so the caller's list keeps its order. An entry without a usable time counts as 0
 * and comes last; among equals the earlier in the list wins.
 */
const newest = <T>(list: readonly T[], at: (entry: T) => string | null | undefined): T | undefined =>
  [...list].sort((a, b) => (readTime(at(b)) || 0) - (readTime(at(a)) || 0))[0];

export interface CompletionSummary {
  text: string;
  /** The note that says the same, which needn't be shown a second time. */
  sourceNoteId: string | null;
}

export function subtaskCompletionSummary(subtask: SummarySources): CompletionSummary | null {
  const { status, resultSummary, artifacts = [], notes = [] } = subtask;
  const word = status.trim().toLowerCase();
  // Work that is being checked has its summary already, though it isn't finished.
  if (!isFinished(word) && word !== 'checking') return null;
  const written = notes.filter((note) => note.text.trim());
  const summary = newest(
    artifacts.filter(({ kind }) => kind === 'summary'),
    (artifact) => artifact.created_at,
  );
  const { data } = summary ?? {};
  // The order is the precedence: the subtask's own result, then the newest summary artifact, and
  // the newest note last.
  const text = textOf(
    resultSummary,
    data?.summary,
    data?.description,
    data?.content,
    summary?.promoted_note,
    newest(written, (note) => note.at)?.text,
  );
  if (!text) return null;
  const same = (note: { text: string }) => plain(note.text) === plain(text);
  // Compared without regard to spacing and line breaks, also when the text came from elsewhere; of
  // several equal notes the last in the list is named.
  return { text, sourceNoteId: written.findLast(same)?.id ?? null };
}

const plain = (text: string) => text.replace(/\s+/g, ' ').trim();
