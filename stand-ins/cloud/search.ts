/*
 * Searches a project's records for words, comparing in memory rather than in SQL. `PLACES` says
 * which fields of each kind count as title and as text, `plainText` flattens them, and
 * `searchRecords` filters, ranks and cuts the matches.
 */
import { excerptAround } from '@/common/text/excerpt.pure';
import { searchText } from '@/common/text/search-text.pure';
import type { Store } from './store';

/** The kinds of records that a search looks through, and where their words stand. */
const PLACES: Record<string, { title: string[]; text: string[] }> = {
  document: { title: ['title'], text: ['content_json'] },
  decision: { title: ['title'], text: ['decision', 'context', 'consequences'] },
  requirement: { title: ['title'], text: ['body'] },
  work_item: { title: ['title'], text: ['description'] },
  project_task: { title: ['title'], text: ['summary', 'result_summary'] },
  memory: { title: ['title'], text: ['content'] },
  message: { title: [], text: ['content'] },
  channel_message: { title: [], text: ['content'] },
};

/** Every text inside a value, such as the blocks of a document, in reading order. */
export function plainText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(plainText).filter(Boolean).join(' ');
  // Numbers, booleans and null add nothing.
  if (typeof value !== 'object' || value === null) return '';
  const { text, content, children } = value as Record<string, unknown>;
  return [text, content, children].map(plainText).filter(Boolean).join(' ');
}

/** Records of the project that hold every word, last changed first; a title counts before a text. */
export function searchRecords(store: Store, project: string, query: string, limit: number) {
  // If nothing is left of the query, the split still gives one empty word, which every text
  // includes, so every listed record matches.
  const words = searchText(query).split(/\s+/);
  const isIn = (text: string) => {
    const compared = searchText(text);
    return words.every((word) => compared.includes(word));
  };
  const found = Object.entries(PLACES).flatMap(([kind, places]) =>
    store.list(kind, { project }).flatMap((row) => {
      const record = row as unknown as Record<string, unknown>;
      const join = (names: string[]) =>
        names
          .map((name) => plainText(record[name]))
          .join(' ')
          .trim();
      const [title, text] = [join(places.title), join(places.text)];
      // The words may be spread over both: "red fox" finds a record with the title "red" and the
      // text "a fox", but `inTitle` is false because the title alone lacks "fox".
      return isIn(`${title} ${text}`) ? { kind, row, title, text, inTitle: isIn(title) } : [];
    }),
  );
  // Times in ISO form sort correctly as text.
  found.sort(
    (a, b) => Number(b.inTitle) - Number(a.inTitle) || b.row.updated_at.localeCompare(a.row.updated_at),
  );
  const results = found.slice(0, limit).map(({ kind, row, title, text }) => {
    // The excerpt is built around the first word only. It also supplies the title, cut to 80
    // characters, for kinds without one, such as messages.
    const shown = excerptAround(words[0]!, text);
    return {
      kind,
      id: row.id,
      title: title || shown.slice(0, 80),
      excerpt: shown,
      project_id: project,
      updated_at: row.updated_at,
    };
  });
  // `total` counts all matches, including those beyond the limit.
  return { results, total: found.length };
}
