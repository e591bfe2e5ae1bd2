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
  if (typeof value !== 'object' || value === null) return '';
  const { text, content, children } = value as Record<string, unknown>;
  return [text, content, children].map(plainText).filter(Boolean).join(' ');
}

/** Where the word begins in the text as it is written, which is longer or shorter than what a search compares. */
function placeOf(word: string, text: string): number {
  const before = searchText(text).indexOf(word);
  let [place, end] = [0, text.length];
  while (place < end) {
    const middle = Math.ceil((place + end) / 2);
    if (searchText(text.slice(0, middle)).length <= before) place = middle;
    else end = middle - 1;
  }
  return place;
}

function excerpt(text: string, word: string): string {
  const at = Math.max(placeOf(word, text) - 60, 0);
  const part = text
    .slice(at, at + 200)
    .replace(/\s+/g, ' ')
    .trim();
  return `${at > 0 ? '…' : ''}${part}${at + 200 < text.length ? '…' : ''}`;
}

/** Records of the project that hold every word, last changed first; a title counts before a text. */
export function searchRecords(store: Store, project: string, query: string, limit: number) {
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
      return isIn(`${title} ${text}`) ? { kind, row, title, text, inTitle: isIn(title) } : [];
    }),
  );
  found.sort(
    (a, b) => Number(b.inTitle) - Number(a.inTitle) || b.row.updated_at.localeCompare(a.row.updated_at),
  );
  const results = found.slice(0, limit).map(({ kind, row, title, text }) => {
    const shown = excerpt(text, words[0]!);
    return {
      kind,
      id: row.id,
      title: title || shown.slice(0, 80),
      excerpt: shown,
      project_id: project,
      updated_at: row.updated_at,
    };
  });
  return { results, total: found.length };
}
