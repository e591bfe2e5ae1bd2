/*
 * Keeps notes below a project and ranks notes and documents by the share of a question's words
 * they hold. One family of routes takes the project from the path, the other from a container tag
 * in the body; both go through `keep` and `find`. There is no index: each search reads the
 * project's rows and scores them with `similarity`.
 */
import { anyRecord, numeric, text, textOr } from '@/common/records/schema';
import { plainLetters } from '@/common/text/search-text.pure';
import { UNSPACED_SIGNS } from '@/common/text/unspaced.pure';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { badRequest, notFound } from '@/stand-ins/cloud/failure';
import { initially, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';
import { plainText } from '@/stand-ins/cloud/search';

/** Notes that agents keep about a project, found again by their words. */

const words = (value: string) => plainLetters(value).match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

/** Japanese, Chinese and Thai have no blanks, so only the dictionary of `Intl` knows where their words end. */
const SEGMENTS = new Intl.Segmenter('en', { granularity: 'word' });
/**
 * The signs are placed inside a character class, so the constant has to be valid there. Without a
 * `g` flag `test` remembers no position from one word to the next.
 */
const UNSPACED = new RegExp(`[${UNSPACED_SIGNS}]`, 'u');

const wordsOfQuestion = (question: string) =>
  [...SEGMENTS.segment(question)].flatMap(({ segment, isWordLike }) => (isWordLike ? words(segment) : []));

/** How much of the question a text answers: the share of its words that the text holds, 0 to 1. */
function similarity(question: string, value: string): number {
  // A set, so a word asked twice counts once.
  const asked = new Set(wordsOfQuestion(question));
  // A question of nothing but punctuation has no words; without this the division below would be 0
  // by 0.
  if (asked.size === 0) return 0;
  // Texts are split only at signs that are not letters, marks or digits, so a Japanese sentence
  // stays one long word. That is why unspaced words are searched for inside the held ones.
  const held = new Set(words(value));
  // A word counts if it is held whole, if it has over three characters and begins a held word, or
  // if it is unspaced and occurs within one. So `deploy` finds `deployment`, but `app` does not
  // find `apple`.
  const found = [...asked].filter(
    (word) =>
      held.has(word) ||
      (word.length > 3 && [...held].some((w) => w.startsWith(word))) ||
      (UNSPACED.test(word) && [...held].some((w) => w.includes(word))),
  );
  // Rounded to two places: two words of three give 0.67.
  return Math.round((found.length / asked.size) * 100) / 100;
}

const titleOf = ({ metadata }: Row) => (metadata as { title?: string } | null)?.title;

function find(call: CloudCall, project: string, question: string, limit: number, threshold: number) {
  const notes = call.store.list('memory', { under: project, order: 'newest' });
  const results = notes.map((note) => ({
    id: note.id,
    ...(titleOf(note) && { title: titleOf(note) }),
    memory: note.content,
    similarity: question ? similarity(question, `${titleOf(note) ?? ''} ${note.content}`) : 1,
    created_at: note.created_at,
  }));
  // Sorting is stable, so notes with the same score stay newest first. Without a question each
  // note scores 1 and the order of the store is kept.
  if (question) results.sort((a, b) => b.similarity - a.similarity);
  // A threshold of 0 would let every note through, so those that share no word are dropped by a
  // test of their own. The limit is applied last, to the best ones.
  return results.filter((note) => note.similarity > 0 && note.similarity >= threshold).slice(0, limit);
}

function keep(call: CloudCall, project: string) {
  const fields = readNew({ content: required(text()), metadata: anyRecord() }, call.body);
  const { id, content, created_at } = call.store.insert('memory', project, fields);
  return created({ id, content, status: 'done', created_at });
}

function searchNotes(call: CloudCall) {
  const threshold = Number(call.asked('threshold') ?? 0);
  // Written as a negation so that text that is no number fails too: both comparisons are false for
  // `NaN`.
  if (!(threshold >= 0 && threshold <= 1)) throw badRequest('"threshold" must lie between 0 and 1.');
  return { results: find(call, call.project, call.asked('q') ?? '', call.window(10).limit, threshold) };
}

function forget(call: CloudCall) {
  const { id } = call.needBelow('memory', call.project, call.param('memory'));
  call.store.remove(id);
  return { forgotten: true, id };
}

/** The project that a container tag names. */
function tagged(call: CloudCall): string {
  // Reads the body for the tag alone; `keep` and `questionIn` read the same body again for their
  // own fields.
  const { container_tag } = readNew({ container_tag: text() }, call.body);
  if (!container_tag) throw notFound('project');
  return call.need('project', container_tag).id;
}

const QUESTION = { query: textOr(''), limit: initially(numeric(), 10) };

function questionIn(call: CloudCall) {
  const { query, limit } = readNew(QUESTION, call.body);
  // `||` also replaces 0, so a limit of 0 becomes 10, while 500 is cut to 100.
  return { query, limit: Math.min(limit || 10, 100) };
}

function searchMemories(call: CloudCall) {
  const { query, limit } = questionIn(call);
  return { results: find(call, tagged(call), query, limit, 0) };
}

function searchDocuments(call: CloudCall) {
  const { query, limit } = questionIn(call);
  const found = call.store.list('document', { under: tagged(call) }).map((document) => {
    const content = plainText(document.content_json);
    return {
      title: String(document.title),
      content,
      score: similarity(query, `${document.title} ${content}`),
    };
  });
  // An empty question scores 0 everywhere and so finds no documents, whereas `find` then returns
  // the notes.
  const best = found.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score);
  // Only the best are cut into chunks of up to 1000 characters: 2500 give 1000, 1000 and 500. The
  // `s` flag lets a chunk run across line breaks, and empty content, for which `match` gives null,
  // has no chunks.
  return {
    results: best.slice(0, limit).map(({ title, content }) => ({
      title,
      summary: content.slice(0, 300),
      chunks: content.match(/.{1,1000}/gs) ?? [],
    })),
  };
}

export const cloudMemoryRoutes: CloudRoutes = {
  'POST /projects/:project/memory': (call) => keep(call, call.project),
  'GET /projects/:project/memory/search': searchNotes,
  'POST /projects/:project/memory/:memory/forget': forget,
  'POST /v1/memories': (call) => keep(call, tagged(call)),
  'POST /v1/memories/search': searchMemories,
  'POST /v1/documents/search': searchDocuments,
};
